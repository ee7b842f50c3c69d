import type { Fields } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import { namesChange } from '#services/approval/policy/connector.ts';
import { writesToPeople } from '#services/approval/policy/mail-recipients.ts';
import { recordsIn } from '#services/approval/policy/text.ts';
import { catalogApp } from '../catalog/index.ts';
import { MOST_SERIOUS_EFFECTS } from '../tools/classification.ts';
import type { VisibleTool } from './visibility.ts';

/** The flags with which a tool that changes things removes something instead. */
const REMOVING_FLAGS = ['archived', 'in_trash', 'allow_deleting_content'];

/** The effect of one call: the tool's own, unless the input makes the call do something more serious. */
export function callEffect(
  {
    appId,
    name,
    risk,
    effect,
    effectManual,
  }: Pick<VisibleTool, 'appId' | 'name' | 'risk' | 'effect' | 'effectManual'>,
  input: unknown,
): Effect {
  if (MOST_SERIOUS_EFFECTS.includes(effect)) return effect;
  const records = recordsIn(input);
  // Reading tools have the same fields as filters. But people also say that "update_page" reads, so that it asks less.
  const isReading = risk === 'read' && !(effectManual === 1 && namesChange(name));
  const removes = (record: Fields) =>
    REMOVING_FLAGS.some((flag) => Object.hasOwn(record, flag) && isSet(record[flag]));
  if (!isReading && records.some(removes)) return 'delete';
  if (records.some(writesCollection)) return 'production';
  // The built-in servers never write to the guests of an appointment.
  const isOpen = effect === 'modify-external' && effectManual === 0;
  const isBuiltin = catalogApp(appId)?.transport.type === 'internal';
  return isOpen && !isBuiltin && writesToPeople(name, records) ? 'communicate' : effect;
}

const UNSET = ['', 'false', '0', 'no', 'null'];

/** Models also send flags as texts or numbers. An object is no flag, but a column or a field that has its name. */
function isSet(flag: unknown): boolean {
  if (typeof flag === 'string') return !UNSET.includes(flag.trim().toLowerCase());
  return typeof flag !== 'object' && Boolean(flag);
}

/** Whether this is a step of a MongoDB aggregation that replaces or changes a collection, although aggregating only reads. */
function writesCollection(record: Fields): boolean {
  return Object.hasOwn(record, '$out') || Object.hasOwn(record, '$merge');
}

import { type Fields, parseJson } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import { namesChange } from '#services/approval/policy/connector.ts';
import { MOST_SERIOUS_EFFECTS } from '../tools/classification.ts';
import type { VisibleTool } from './visibility.ts';

/** The flags with which a tool that changes things removes something instead. */
const REMOVING_FLAGS = ['archived', 'in_trash', 'allow_deleting_content'];

/** The effect of one call: the tool's own, unless the input makes the call do something more serious. */
export function callEffect(
  { name, risk, effect, effectManual }: Pick<VisibleTool, 'name' | 'risk' | 'effect' | 'effectManual'>,
  input: unknown,
): Effect {
  if (MOST_SERIOUS_EFFECTS.includes(effect)) return effect;
  const records = recordsIn(input);
  // Reading tools have the same fields as filters. But people also say that "update_page" reads, so that it asks less.
  const isReading = risk === 'read' && !(effectManual === 1 && namesChange(name));
  const removes = (record: Fields) =>
    REMOVING_FLAGS.some((flag) => Object.hasOwn(record, flag) && isSet(record[flag]));
  if (!isReading && records.some(removes)) return 'delete';
  return records.some(writesCollection) ? 'production' : effect;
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

/** All objects and lists in an input, also those that a model has sent as JSON text, which many servers accept. */
function recordsIn(input: unknown): Fields[] {
  const records: Fields[] = [];
  const values = [input];
  for (const value of values) {
    if (typeof value === 'string' && /^["[{]/.test(value.trimStart())) values.push(parseJson(value));
    if (typeof value !== 'object' || value === null) continue;
    records.push(value as Fields);
    // Spreading a very long list would overflow the stack.
    for (const member of Object.values(value)) values.push(member);
  }
  return records;
}

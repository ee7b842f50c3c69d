import type { Effect } from '@norv/shared/records/approval';
import { namesChange } from '#services/approval/policy/connector.ts';
import { effectOfInput } from '#services/approval/policy/input-effect.ts';
import { writesToPeople } from '#services/approval/policy/mail-recipients.ts';
import { recordsIn } from '#services/approval/policy/text.ts';
import { catalogApp } from '../catalog/index.ts';
import { MOST_SERIOUS_EFFECTS } from '../tools/classification.ts';
import type { VisibleTool } from './visibility.ts';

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
  const weighty = effectOfInput(records, isReading);
  if (weighty) return weighty;
  // The built-in servers never write to the guests of an appointment.
  const isBuiltin = catalogApp(appId)?.transport.type === 'internal';
  const isOpenChange = effect === 'modify-external' && !isBuiltin;
  return isOpenChange && writesToPeople(name, records) ? 'communicate' : effect;
}

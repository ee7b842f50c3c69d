import { LEVEL_INFO } from './approvals/levels.ts';
import {
  AUTONOMY_LABEL,
  COMPUTER_USE_AUTONOMIES,
  LEVEL_LABEL,
  SELECTABLE_LEVELS,
} from './computer-use/settings.ts';

/** One value that a field of a setting card can take. */
export interface SettingOption {
  /** The stored value. */
  value: string;
  label: string;
}

const OPTIONS: ReadonlyMap<string, readonly SettingOption[]> = new Map<string, readonly SettingOption[]>([
  ['computerUse', SELECTABLE_LEVELS.map((value) => ({ value, label: LEVEL_LABEL[value] }))],
  ['level', LEVEL_INFO.map(({ id, name }) => ({ value: id, label: `${id} · ${name}` }))],
  ['computerUseAutonomy', COMPUTER_USE_AUTONOMIES.map((value) => ({ value, label: AUTONOMY_LABEL[value] }))],
  [
    'status',
    [
      { value: 'active', label: 'Aktiv' },
      { value: 'paused', label: 'Pausiert' },
      { value: 'done', label: 'Fertig' },
    ],
  ],
  [
    'inherits',
    [
      { value: 'true', label: 'Erbt das Briefing der Eltern' },
      { value: 'false', label: 'Erbt nicht' },
    ],
  ],
]);

/** Returns the options of a field of a setting card, in the order in which they are shown, or null for free text. */
export function settingOptions(field: string): readonly SettingOption[] | null {
  return OPTIONS.get(field) ?? null;
}

/** Returns the label of a value. */
export function settingValueLabel(field: string, value: string): string {
  return settingOptions(field)?.find((option) => option.value === value)?.label ?? value;
}

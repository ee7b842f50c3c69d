import { AUTONOMY_LABEL, COMPUTER_USE_AUTONOMIES, LEVEL_LABEL, SELECTABLE_LEVELS } from './computer-use.ts';
import { LEVEL_INFO } from './levels.ts';

/** One value that a field of a setting card can take. */
export interface SettingOption {
  /** As it is stored. */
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

/** What a field of a setting card can be set to, in the order shown; null is free text. */
export function settingOptions(field: string): readonly SettingOption[] | null {
  return OPTIONS.get(field) ?? null;
}

/** The value as people read it. */
export function settingValueLabel(field: string, value: string): string {
  return settingOptions(field)?.find((option) => option.value === value)?.label ?? value;
}

const NOT_HIDDEN = 'Nicht in ~/Library oder versteckten Ordnern.';

/**
 * Why a folder on a person's computer can't be released for an agent's shell, as a German sentence; null when it
 * can. Looks at the text alone, since the folder lies on another machine.
 */
export function invalidDir(folder: string): string | null {
  const path = folder.trim();
  if (!path.startsWith('~/') && !path.startsWith('/')) {
    return 'Ordner bitte als Pfad, z. B. ~/Norv/3D.';
  }
  const segments = path.split('/').filter((segment) => segment !== '');
  if (segments.includes('..')) return 'Pfade mit „..“ gehen nicht.';

  const [top, second = ''] = segments;
  if (path.startsWith('~/')) {
    if (segments.length === 1) {
      return 'Nicht der ganze Home-Ordner — nimm einen Unterordner, z. B. ~/Norv/3D.';
    }
    return second === 'Library' || segments.some(isHidden) ? NOT_HIDDEN : null;
  }
  if (top === 'Users' && segments.length > 2) {
    // A "." behind "Users" would shift the names that are looked at.
    return segments[2] === 'Library' || segments.some(isHidden) ? NOT_HIDDEN : null;
  }
  // The start volume leads to the root of the file system.
  const isDrive = second !== '' && second !== '.' && !second.toLowerCase().startsWith('macintosh hd');
  if (top === 'Volumes' && isDrive) return null;
  return 'Nur Ordner in deinem Home-Ordner oder auf einem Laufwerk unter /Volumes.';
}

function isHidden(name: string): boolean {
  return name.startsWith('.');
}

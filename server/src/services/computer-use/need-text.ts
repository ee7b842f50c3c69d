import type { AccessNeed } from '@norv/shared/computer-use/settings';

/** Returns the German text for a missing level, app or folder, for the agent and for access cards. */
export function needText({ kind, value }: AccessNeed): string {
  if (kind === 'app') return `die App „${value}“`;
  if (kind === 'dir') return `der Ordner ${value}`;
  const label = value === 'full' ? 'Voll' : value === 'operate' ? 'Bedienen' : 'Sehen';
  return `Stufe „${label}“ auf deinem Rechner`;
}

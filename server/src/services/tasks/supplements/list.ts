/** The stored supplements of a task: words that a person added to it and that no run has received yet. */

import { isRecord, parseJson } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Store } from '#db/store/index.ts';

export type ForwardSource = 'chat' | 'call' | 'quick-call';

export interface Supplement {
  id: string;
  text: string;
  source: ForwardSource;
  /** The words were typed during a quick call, not spoken. */
  typed?: boolean;
  /** The name of the agent through whom the person spoke; empty if unknown. */
  via: string;
  at: Timestamp;
}

export const SPOKEN_HINT =
  ' (gesprochen und per Spracherkennung übertragen — sind Namen, Zahlen oder Adressen unklar, frag lieber nach)';

const supplementKey = (taskId: string): string => `task:supplement:${taskId}`;

export function readSupplements(store: Store, taskId: string): Supplement[] {
  const stored = parseJson(store.readSetting(supplementKey(taskId))?.value);
  return Array.isArray(stored) ? stored.filter(isSupplement) : [];
}

export function writeSupplements(store: Store, taskId: string, supplements: readonly Supplement[]): void {
  store.writeSetting(supplementKey(taskId), supplements.length ? JSON.stringify(supplements) : null);
}

/** Whether the words come from speech recognition and may contain mistakes. */
export function spoken({ source, typed }: { source: ForwardSource | 'task'; typed?: boolean }): boolean {
  return (source === 'call' || source === 'quick-call') && !typed;
}

/** Returns the last block of a new run's prompt, with the supplements. Call only if there is at least one. */
export function supplementPrompt(supplements: readonly Supplement[]): string {
  const hint = supplements.some(spoken) ? SPOKEN_HINT : '';
  const heading = `Der Nutzer ergänzt den Auftrag${hint} — es gilt zusätzlich; wo es dem Auftrag widerspricht, gilt die Ergänzung:`;
  return [heading, ...supplements.map(({ text }) => text)].join('\n\n');
}

function isSupplement(entry: unknown): entry is Supplement {
  return (
    isRecord(entry) &&
    typeof entry.id === 'string' &&
    typeof entry.text === 'string' &&
    entry.text.trim() !== ''
  );
}

/** The texts about supplements for agents and for the task's chat. */

import type { McpResult } from '#base/mcp/tool.ts';
import { type ForwardSource, SPOKEN_HINT, type Supplement, spoken } from './list.ts';

export const SOURCE_NAME: Readonly<Record<ForwardSource, string>> = {
  chat: 'Chat',
  call: 'Anruf',
  'quick-call': 'Zuruf',
};

/** Describes where the words came from, such as "aus dem Anruf mit Ada (Spracherkennung)". */
export function supplementOrigin(supplement: Pick<Supplement, 'source' | 'typed' | 'via'>): string {
  const { source, via } = supplement;
  return `aus dem ${SOURCE_NAME[source]}${via && ` mit ${via}`}${spoken(supplement) ? ' (Spracherkennung)' : ''}`;
}

/** A person's words, as a supplement or from a message into the task. */
type Said = Pick<Supplement, 'text' | 'typed'> & {
  source: ForwardSource | 'task';
  /** The age of words that arrived late (`lateNote`). */
  age?: string | undefined;
};

/** The note that a running agent gets with a tool's result. */
export function supplementNote(supplements: readonly Said[]): string {
  return [
    ...supplements.map(
      (entry) =>
        `Der Nutzer ergänzt: „${entry.text}“${spoken(entry) ? SPOKEN_HINT : ''}${entry.age ? ` (${entry.age})` : ''}`,
    ),
    'Berücksichtige das ab jetzt — es gilt zusätzlich zum Auftrag; wo es ihm widerspricht, gilt die Ergänzung.',
  ].join('\n');
}

/** Appends the note, if there is one, to a tool's result. */
export function withNote(result: string | McpResult, note: string | null): string | McpResult {
  if (!note) return result;
  if (typeof result === 'string') return `${result}\n\n${note}`;
  return { ...result, content: [...result.content, { type: 'text', text: note }] };
}

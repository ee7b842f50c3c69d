export { withoutComments } from '@norv/shared/text';

/** The initial text of `NORV.md`, which holds the instructions for all agents. */
export const NORV_MD = comment(
  'Anweisungen für alle: gelten für jeden Agenten und werden an jede Stellenbeschreibung angehängt.',
  'Schreib unter diesen Kommentar, was dir wichtig ist, z. B. Tonfall, Arbeitszeiten oder was nie passieren darf.',
);

/** The initial text of the memory that all agents share. */
export const SHARED_MEMORY = comment(
  'Gemeinsames Gedächtnis: Fakten über dich und deine Arbeit, die jeder Agent kennen soll.',
  'Eine Zeile = ein Fakt. Agenten schlagen neue Einträge vor, du bestätigst sie per Karte.',
);

export function agentMemoryTemplate(agentName: string): string {
  // A name that contains "-->" would end the comment.
  const name = agentName.replaceAll('>', '');
  return comment(
    `Gedächtnis von ${name}: eine Zeile = ein Fakt. ${name} schlägt neue Einträge vor, du bestätigst sie per Karte.`,
  );
}

/** An HTML comment of indented lines, with a final line end. */
export function comment(...lines: string[]): string {
  return `<!--\n${lines.map((line) => `  ${line}\n`).join('')}-->\n`;
}

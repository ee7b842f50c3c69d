/** Instructions for all agents, as a new data folder begins with them. */
export const NORV_MD = comment(
  'Anweisungen für alle: gelten für jeden Agenten und werden an jede Stellenbeschreibung angehängt.',
  'Schreib einfach auf, was dir wichtig ist, z. B. Tonfall, Arbeitszeiten oder was nie passieren darf.',
);

/** What every agent knows, as a new data folder begins with it. */
export const SHARED_MEMORY = comment(
  'Gemeinsames Gedächtnis: Fakten über dich und deine Arbeit, die jeder Agent kennen soll.',
  'Eine Zeile = ein Fakt. Agenten schlagen neue Einträge vor, du bestätigst sie per Karte.',
);

export function agentMemoryTemplate(agentName: string): string {
  // Without this a name could end the comment.
  const name = agentName.replaceAll('>', '');
  return comment(
    `Gedächtnis von ${name}: eine Zeile = ein Fakt. ${name} schlägt neue Einträge vor, du bestätigst sie per Karte.`,
  );
}

/**
 * A text of the data folder as it goes into prompts: without HTML comments, so that the hints of these templates
 * never reach a model.
 */
export function withoutComments(text: string): string {
  let kept = '';
  let from = 0;
  for (;;) {
    const start = text.indexOf('<!--', from);
    const end = start < 0 ? -1 : text.indexOf('-->', start + 4);
    if (end < 0) break;
    kept += text.slice(from, start);
    from = end + 3;
  }
  return (kept + text.slice(from)).replace(/\n{3,}/g, '\n\n').trim();
}

/** An HTML comment of indented lines, with a final line end. */
export function comment(...lines: string[]): string {
  return `<!--\n${lines.map((line) => `  ${line}\n`).join('')}-->\n`;
}

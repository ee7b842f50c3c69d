/** The note at the end of a task from another agent. It says where to put the files and that the agent continues. */

const OPENING = 'Leg die Ergebnisdateien';

/** Adds the note to a briefing. In a project, other agents can't read the task's own folder. */
export function withDeliveryNote(briefing: string, requester: string, inProject: boolean): string {
  const place = inProject ? 'im Projektordner unter results/ ab' : 'in deinem Auftrag ab (z. B. outputs/)';
  return `${briefing}\n\n${OPENING} ${place} und nenne sie in report_result (files) — ${requester} braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was ${requester} übernimmt.`;
}

/** Removes the note from a briefing, so that tasks can be compared and found by their content. */
export function withoutDeliveryNote(briefing: string): string {
  const start = briefing.lastIndexOf(`\n\n${OPENING}`);
  return start < 0 ? briefing : briefing.slice(0, start);
}

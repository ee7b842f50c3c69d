/** The note below the briefing of a task that one agent gives another: where its files go, and who goes on with them. */

const OPENING = 'Leg die Ergebnisdateien';

/** In a project the run's own folder is closed to all other agents. */
export function withDeliveryNote(briefing: string, requester: string, inProject: boolean): string {
  const place = inProject ? 'im Projektordner unter results/ ab' : 'in deinem Auftrag ab (z. B. outputs/)';
  return `${briefing}\n\n${OPENING} ${place} und nenne sie in report_result (files) — ${requester} braucht sie danach und macht selbst weiter. Schick nichts selbst an den Nutzer oder nach außen, was ${requester} übernimmt.`;
}

/** The briefing alone, to compare tasks by their subject. */
export function withoutDeliveryNote(briefing: string): string {
  const start = briefing.lastIndexOf(`\n\n${OPENING}`);
  return start < 0 ? briefing : briefing.slice(0, start);
}

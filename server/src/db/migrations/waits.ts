/*
 * Turns German status texts into codes in new columns, so that a wait can be recognized without
 * its wording. Tasks are matched by their status and the whole text, routines and rounds by how
 * the text begins. The constants must therefore equal the stored texts to the character.
 */
import type { DB } from '../open.ts';

const TASK_STEPS = {
  mac: 'wartet auf deinen Mac',
  folder: 'wartet auf den Ordner auf deinem Mac',
  budget: 'wartet, bis andere Läufe von außen fertig sind (Rest der Kostengrenze reserviert)',
};
const HELD_BY_MISSION =
  'Kostengrenze erreicht — geht weiter, sobald wieder Rest da ist und auf der Karte „Weiter“ getippt wird.';
const NO_RESULT =
  'Ohne Ergebnis beendet — sieh dir die letzte Nachricht an und antworte im Chat, um weiterzumachen.';

/** Adds the columns that say what tasks, routines and rounds wait for, and fills them from the texts of version 0.39. */
export function storeWaits(db: DB): void {
  db.exec(`
    ALTER TABLE tasks ADD COLUMN waits_for TEXT;
    ALTER TABLE tasks ADD COLUMN obstacle TEXT;
    ALTER TABLE routines ADD COLUMN waits_for TEXT;
    ALTER TABLE group_cycles ADD COLUMN waits_for_tasks INTEGER NOT NULL DEFAULT 0;
    UPDATE routines SET waits_for = 'agent' WHERE hint LIKE 'Wartet: %';
    UPDATE routines SET waits_for = 'chat' WHERE hint LIKE 'Wartet seit %';
    UPDATE group_cycles SET waits_for_tasks = 1
      WHERE status = 'idle' AND end_reason LIKE 'Arbeitsrunde wartet auf %';`);

  const setWait = db.prepare("UPDATE tasks SET waits_for = ? WHERE status = 'waiting' AND step = ?");
  for (const [wait, step] of Object.entries(TASK_STEPS)) setWait.run(wait, step);
  db.prepare("UPDATE tasks SET waits_for = 'mission' WHERE status = 'paused' AND hint = ?").run(
    HELD_BY_MISSION,
  );

  const stuck = db
    .prepare<[], { id: string; hint: string }>(
      "SELECT id, hint FROM tasks WHERE status = 'blocked' AND hint <> ''",
    )
    .all();
  const setObstacle = db.prepare('UPDATE tasks SET obstacle = ? WHERE id = ?');
  for (const { id, hint } of stuck) {
    const obstacle = obstacleIn(hint);
    // The column stays null if no sentence was cut.
    if (obstacle !== hint) setObstacle.run(obstacle, id);
  }
}

/** Leaves out the sentences that name the task's own button. */
function obstacleIn(hint: string): string {
  if (hint === NO_RESULT) return 'Ohne Ergebnis beendet.';
  // The lookbehind keeps the full stop with its sentence: 'Ordner fehlt. Danach „Fortsetzen“.'
  // splits in two, and 'Ordner fehlt.' remains. If each sentence names the button, the result is
  // an empty string.
  const sentences = hint.split(/(?<=\.)\s/);
  return sentences.filter((sentence) => !sentence.includes('„Fortsetzen“')).join(' ');
}

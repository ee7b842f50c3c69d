import { weekdayDayTimeText } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import { tellPerson } from '../announce.ts';
import { lastImport } from './import/index.ts';

/** The key under which the database stores the id of the import that people know about. */
const TOLD_KEY = 'restore-told';
/** A move to another computer imports data that are some minutes old, and nothing is missing then. */
const MOVE_MS = 10 * 60_000;

/**
 * Tells each person once from when the data of a restored backup are. Otherwise, only the reader of the terminal would
 * know that later messages, reminders and tasks are missing. Call it at each start.
 */
export function tellOfRestore(
  engine: Pick<Engine, 'daemonOptions' | 'emitMessage' | 'push' | 'store'>,
): void {
  const { store, daemonOptions } = engine;
  const last = lastImport(daemonOptions.dataDir);
  if (!last?.dataFrom || store.readSetting(TOLD_KEY)?.value === last.id) return;
  const dataFrom = Date.parse(last.dataFrom);
  if (Date.parse(last.at) - dataFrom < MOVE_MS) return;
  const text = `Norvd ist wieder auf dem Stand vom ${weekdayDayTimeText(dataFrom)}. Was danach kam, fehlt hier, auch Erinnerungen und Aufträge. Sag deinen Agenten noch einmal, was du davon brauchst. Hast du seitdem etwas gelöscht, angehalten, zurückgenommen oder nicht mehr geteilt, etwa Routinen, Apps oder „Immer erlauben“, tu auch das noch einmal. Wartet hier etwas auf deine Freigabe, ist es vielleicht schon hinausgegangen. Sieh nach, bevor du es erlaubst.`;
  store.transaction(() => {
    store.writeSetting(TOLD_KEY, last.id);
    for (const { id } of store.users()) tellPerson(engine, id, text);
  });
}

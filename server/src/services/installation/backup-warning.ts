import { OWNER_ID } from '@norv/shared/team/people';
import { berlin } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '../announce.ts';
import { BACKUP_OVERDUE_MS, backupsDir, listBackups, readFailure } from './backups.ts';

type WarningEngine = Pick<Engine, 'store' | 'daemonOptions' | 'now' | 'emitMessage' | 'push'>;

/** The key under which the database stores the beginning of the failures that the owner knows about. */
const WARNED_KEY = 'backup-warned';
/** The key under which the database stores the list of missing files that the owner knows about. */
const LEFT_OUT_KEY = 'backup-left-out';

/**
 * Tells the owner that the newest backup lacks some files, once for each list of them. The message does not name the
 * files, because their names may be private.
 */
export function warnOfLeftOutFiles(engine: WarningEngine): void {
  const leftOut = readFailure(engine.daemonOptions.dataDir, 'left-out.json');
  if (!leftOut || engine.store.readSetting(LEFT_OUT_KEY)?.value === leftOut.reason) return;
  const text = 'Im neuesten Backup fehlen Dateien. Welche, zeigt auf dem Server: sudo norvd doctor';
  tellOwner(engine, text, LEFT_OUT_KEY, leftOut.reason);
}

/**
 * Tells the owner that there have been no new backups for a day and a half, and why. Once: the next warning comes after
 * a backup has succeeded and new ones fail again.
 */
export function warnOfMissingBackups(engine: WarningEngine): void {
  const { store, daemonOptions } = engine;
  const failure = readFailure(daemonOptions.dataDir, 'backup-failure.json');
  if (!failure || store.readSetting(WARNED_KEY)?.value === failure.since) return;
  const now = engine.now().getTime();
  const last = listBackups(backupsDir(daemonOptions.dataDir), now)[0]?.time ?? Date.parse(failure.since);
  if (now - last <= BACKUP_OVERDUE_MS) return;

  const { day, month } = berlin(last);
  const text = failure.noRoom
    ? `Seit dem ${day}.${month}. gibt es kein neues Backup, weil der Platz auf dem Server nicht reicht. Lösch dort alte Backups, oder vergrößere die Platte.`
    : `Seit dem ${day}.${month}. gibt es kein neues Backup. Den Grund zeigt auf dem Server: sudo norvd doctor`;
  tellOwner(engine, text, WARNED_KEY, failure.since);
}

/** Writes the text to the owner's main chat, and stores under the key what the owner now knows. */
function tellOwner(engine: WarningEngine, text: string, key: string, value: string): void {
  const { store } = engine;
  store.transaction(() => {
    const chat = store.norvChat(null, OWNER_ID);
    if (!chat) return;
    store.writeSetting(key, value);
    tellPeople(engine, chat.id, text);
  });
}

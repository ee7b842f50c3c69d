import { OWNER_ID } from '@norv/shared/team/people';
import { berlin } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '../announce.ts';
import { BACKUP_OVERDUE_MS, backupsDir, listBackups, readFailure } from './backups.ts';

/** The key under which the database stores the beginning of the failures that the owner knows about. */
const WARNED_KEY = 'backup-warned';

/**
 * Tells the owner that there have been no new backups for a day and a half, and why. Once: the next warning comes after a
 * backup has succeeded and new ones fail again.
 */
export function warnOfMissingBackups(
  engine: Pick<Engine, 'store' | 'daemonOptions' | 'now' | 'emitMessage' | 'push'>,
): void {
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
  store.transaction(() => {
    const chat = store.norvChat(null, OWNER_ID);
    if (!chat) return;
    store.writeSetting(WARNED_KEY, failure.since);
    tellPeople(engine, chat.id, text);
  });
}

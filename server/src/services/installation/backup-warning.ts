import { DOCS_URL } from '@norv/shared/installation/publisher';
import { OWNER_ID } from '@norv/shared/team/people';
import { isServer } from '#base/mode.ts';
import { berlin } from '#base/time/berlin-time.ts';
import type { Engine } from '#engine/index.ts';
import { tellPeople } from '../announce.ts';
import {
  BACKUP_OVERDUE_MS,
  backupsDir,
  describeHiddenBackups,
  isBackupRunning,
  listBackups,
  readFailure,
} from './backups.ts';
import { lastImport } from './import/index.ts';

type WarningEngine = Pick<Engine, 'store' | 'daemonOptions' | 'now' | 'emitMessage' | 'push'>;

/** The owner is warned if nothing has tried to make a backup, or no copy has arrived off-site, for this long. */
const UNTRIED_MS = 7 * 24 * 3_600_000;
/** The part of that time which a computer that was off gets after its start, to make up for the missed backup. */
const CATCH_UP_MS = 24 * 3_600_000;
/** The owner is told again after this time, if there are still no backups or no copies off-site. */
const REPEAT_MS = 30 * 24 * 3_600_000;
/** The key under which the database stores the newest backup when it was first found old. */
const OLD_KEY = 'backup-old';
/**
 * The key under which the database stores what the owner knows about: the beginning of the failures, or the time of the
 * newest backup.
 */
const WARNED_KEY = 'backup-warned';
/** The key under which the database stores the list of missing files that the owner knows about. */
const LEFT_OUT_KEY = 'backup-left-out';
/** The key under which the database stores the beginning of the failed copies off-site that the owner knows about. */
const OFF_SITE_KEY = 'backup-off-site';
/** The key under which the database stores the warning about Tailscale that the owner has read. */
const SIGN_IN_KEY = 'tailscale-sign-in';

/**
 * Tells the owner that the newest backup lacks some files, once for each list of them. The message does not name the
 * files, because their names may be private.
 */
export function warnOfLeftOutFiles(engine: WarningEngine): void {
  const leftOut = readFailure(engine.daemonOptions.dataDir, 'left-out.json');
  if (!leftOut || engine.store.readSetting(LEFT_OUT_KEY)?.value === leftOut.reason) return;
  const text = `Im neuesten Backup fehlen Dateien. ${advice('Welche, zeigt auf dem Server')}`;
  tellOwner(engine, text, LEFT_OUT_KEY, leftOut.reason);
}

/**
 * Tells the owner that the server's sign-in to Tailscale is about to end, once for each date. The nightly update has
 * noted it, because the daemon's container can't ask Tailscale.
 */
export function warnOfSignInEnd(engine: WarningEngine): void {
  const advice = readFailure(engine.daemonOptions.dataDir, 'tailscale-sign-in.json')?.reason;
  if (!advice || engine.store.readSetting(SIGN_IN_KEY)?.value === advice) return;
  tellOwner(engine, advice, SIGN_IN_KEY, advice);
}

/** Tells the owner when copying backups off-site has failed for a week, and every 30 days while it goes on failing. */
export function warnOfMissingCopies(engine: WarningEngine): void {
  const since = readFailure(engine.daemonOptions.dataDir, 'off-site-failure.json')?.since;
  if (!since || isToldLately(engine, OFF_SITE_KEY, since)) return;
  if (engine.now().getTime() - Date.parse(since) <= UNTRIED_MS) return;
  const { day, month } = berlin(new Date(since));
  const text = `Seit dem ${day}.${month}. kommt kein Backup mehr außer Haus an. ${advice('Den Grund zeigt auf dem Server')}`;
  tellOwner(engine, text, OFF_SITE_KEY, since);
}

/**
 * Tells the owner when new backups have failed for a day and a half, and why, or when nothing has tried to make one for
 * a week. The nightly job may be gone or unable to start, for example since Norvd or Node was installed anew. The owner
 * reads this again every 30 days until there is a new backup.
 */
export function warnOfMissingBackups(engine: WarningEngine): void {
  const { store, daemonOptions } = engine;
  const { dataDir } = daemonOptions;
  const now = engine.now().getTime();
  const failure = readFailure(dataDir, 'backup-failure.json');
  const newest = listBackups(backupsDir(dataDir), now)[0]?.time;
  const latest = newest ?? (failure ? undefined : arrivalTime(engine));
  const since = failure?.since ?? (latest && new Date(latest).toISOString());
  if (!since || isToldLately(engine, WARNED_KEY, since)) return;
  const last = latest ?? Date.parse(since);
  if (now - last <= (failure ? BACKUP_OVERDUE_MS : UNTRIED_MS - CATCH_UP_MS)) return;
  if (!failure && (!couldCatchUp(store, since, now) || isBackupRunning(dataDir))) return;

  if (describeHiddenBackups(dataDir)) {
    // The backups may well be in order, so the owner reads this only once.
    if (store.readSetting(WARNED_KEY)?.value === since) return;
    const text = `Norvd kann nicht sehen, ob es neue Backups gibt, weil sie auf einer anderen Platte liegen. ${advice('Sieh ab und zu auf dem Server nach')}`;
    tellOwner(engine, text, WARNED_KEY, since);
    return;
  }
  const { day, month } = berlin(last);
  const none = newest
    ? `Seit dem ${day}.${month}. gibt es kein neues Backup`
    : 'Es gibt hier noch kein Backup';
  const text = failure?.noRoom
    ? `${none}, weil der Platz nicht reicht. ${advice('Lösch auf dem Server alte Backups, oder vergrößere die Platte. Den Ordner zeigt')}`
    : `${none}. ${advice('Den Grund zeigt auf dem Server')}`;
  tellOwner(engine, text, WARNED_KEY, since);
}

/**
 * The sentence that tells the owner how to go on. On a server, `onServer` introduces the command for the doctor. At
 * home, each kind of installation has its own commands, and the manual names them.
 */
function advice(onServer: string): string {
  return isServer()
    ? `${onServer}: sudo norvd doctor`
    : `Was du tun kannst, steht hier: ${DOCS_URL}/guides/backup`;
}

/**
 * When the data came to this computer: from a package, which then was their newest backup, or with the installation. At
 * home, no nightly job comes along with either.
 */
function arrivalTime({ store, daemonOptions }: WarningEngine): number | undefined {
  const last = lastImport(daemonOptions.dataDir);
  const arrival = last && !last.error ? last.at : store.user(OWNER_ID)?.created;
  return arrival === undefined ? undefined : Date.parse(arrival);
}

/**
 * Whether the newest backup has been known to be old for a day. After a holiday, the nightly job only runs some minutes
 * after the start, or in the next night.
 */
function couldCatchUp(store: WarningEngine['store'], latest: string, now: number): boolean {
  const noticed = store.readSetting(OLD_KEY);
  if (noticed?.value === latest) return now - Date.parse(noticed.time) >= CATCH_UP_MS;
  store.writeSetting(OLD_KEY, latest, new Date(now).toISOString());
  return false;
}

/** Whether the owner was told during the last 30 days what the key stores. */
function isToldLately(engine: WarningEngine, key: string, value: string): boolean {
  const told = engine.store.readSetting(key);
  return told?.value === value && engine.now().getTime() - Date.parse(told.time) < REPEAT_MS;
}

/** Writes the text to the owner's main chat, and stores under the key what the owner now knows. */
function tellOwner(engine: WarningEngine, text: string, key: string, value: string): void {
  const { store } = engine;
  store.transaction(() => {
    const chat = store.norvChat(null, OWNER_ID);
    if (!chat) return;
    store.writeSetting(key, value, engine.now().toISOString());
    tellPeople(engine, chat.id, text);
  });
}

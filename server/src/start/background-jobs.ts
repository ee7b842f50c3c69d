import { errorText } from '@norv/shared/errors';
import { counted } from '@norv/shared/text';
import { attempt } from '#db/attempt.ts';
import { checkpointScheduler, flushScheduler } from '#db/checkpoints.ts';
import type { Engine } from '#engine/index.ts';
import { ensureCeo } from '#services/ceo/index.ts';
import { commitOfflineEdits } from '#services/config/sync.ts';
import {
  warnOfLeftOutFiles,
  warnOfMissingBackups,
  warnOfMissingCopies,
  warnOfSignInEnd,
} from '#services/installation/backup-warning.ts';
import { emptyOldClones } from '#services/projects/git/emptied-clones.ts';

const MINUTE = 60_000;
const HOUR = 3_600_000;
const SIX_HOURS = 6 * HOUR;

/**
 * Creates the CEO at the first start. If that fails, for example on a full disk, the reception answers in the main
 * chats.
 */
export function setUpCeo(engine: Engine): void {
  try {
    ensureCeo(engine);
  } catch (error) {
    console.warn(`[norvd] CEO nicht eingerichtet — der Empfang antwortet: ${errorText(error)}`);
  }
}

/** Deletes attachments that were uploaded but never sent, now and every six hours. */
export function cleanUpAttachments({ attachments }: Pick<Engine, 'attachments'>): void {
  const cleanUp = () => {
    try {
      const removed = attachments.cleanUp();
      if (removed > 0)
        console.log(
          `[norvd] ${counted(removed, 'nicht verschickten Anhang', 'nicht verschickte Anhänge')} aufgeräumt`,
        );
    } catch (error) {
      console.warn('[norvd] Anhänge aufräumen', error);
    }
  };
  cleanUp();
  setInterval(cleanUp, SIX_HOURS).unref();
}

/** Deletes the previews of deleted attachments, a minute after the start and then every six hours. */
export function cleanUpPreviews({ previews }: Pick<Engine, 'previews'>): void {
  const cleanUp = () =>
    previews.cleanUp().catch((error) => console.warn('[norvd] Vorschauen aufräumen', error));
  setTimeout(cleanUp, MINUTE).unref();
  setInterval(cleanUp, SIX_HOURS).unref();
}

/** Commits the edits made while the daemon was off. Waits a second, so that the start's first answers come sooner. */
export function commitOfflineEditsSoon({ config }: Pick<Engine, 'config'>): void {
  setTimeout(() => void commitOfflineEdits(config), 1000).unref();
}

/** Frees the room that old clones of tasks take, a minute after the start and then every six hours. */
export function emptyOldClonesRegularly({ projectGit }: Pick<Engine, 'projectGit'>): void {
  const empty = () =>
    emptyOldClones(projectGit).catch((error) => console.warn('[norvd] Auftragsklone leeren', error));
  setTimeout(empty, MINUTE).unref();
  setInterval(empty, SIX_HOURS).unref();
}

/**
 * Keeps the copies of people's own folders up to date, a minute after the start and then every six hours, so that
 * agents don't have to wait for them.
 */
export function copyOwnFoldersRegularly({ ownFolders }: Pick<Engine, 'ownFolders'>): void {
  const copy = () =>
    ownFolders.refreshAll().catch((error) => console.warn('[norvd] Eigene Ordner kopieren', error));
  setTimeout(copy, MINUTE).unref();
  setInterval(copy, SIX_HOURS).unref();
}

/**
 * Tells the owner when there are no new backups, files are missing in them, no copies arrive off-site, or the sign-in
 * to Tailscale is about to end. Looks a minute after the start and then every hour.
 */
export function watchNightlyJobs(engine: Engine): void {
  const look = () => {
    attempt('Backups', () => warnOfMissingBackups(engine));
    attempt('Backups: fehlende Dateien', () => warnOfLeftOutFiles(engine));
    attempt('Backups: Kopien außer Haus', () => warnOfMissingCopies(engine));
    attempt('Tailscale', () => warnOfSignInEnd(engine));
  };
  setTimeout(look, MINUTE).unref();
  setInterval(look, HOUR).unref();
}

/** Flushes and checkpoints the database's write-ahead log after changes. Every change emits an event. */
export function maintainDatabaseLog({ bus, store }: Pick<Engine, 'bus' | 'store'>): void {
  bus.on('event', flushScheduler(store.db));
  bus.on('event', checkpointScheduler(store.db));
}

/** Proposes voices for agents that have none, after a delay so that start-up is not slowed down. */
export function proposeVoicesSoon(engine: Pick<Engine, 'voicesBulkCard'>): void {
  const propose = () =>
    engine
      .voicesBulkCard()
      .catch((error: Error) => console.warn(`[norvd] Stimmen-Sammelkarte: ${error.message}`));
  setTimeout(propose, 5000).unref();
}

/** Warns if the variable disables the write guard, which is implemented in `http/access/write-guard.ts`. */
export function warnOfBrowserWrites(): void {
  if (process.env.NORV_BROWSER_WRITES !== 'on') return;
  console.warn(
    '[norvd] NORV_BROWSER_WRITES=on — Schreibsperre für Mein Rechner und Agenten mit Shell ist aus (nur für Entwicklung und Testinstanzen)',
  );
}

/**
 * Creates a link: checks settings and limits, registers the object, uploads it, and checks again. The address is
 * returned only after the second check.
 */

import { randomBytes } from 'node:crypto';
import { PUBLIC_LINKS_ACTIVE_MAX, PUBLIC_LINKS_PER_TASK } from '@norv/shared/public-links';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { sha256Hex } from '#base/sha256.ts';
import type { DeleteContext } from './delete.ts';
import {
  addPending,
  changeLinkCount,
  findPending,
  linkCount,
  readPendingLinks,
  removePending,
  updatePending,
} from './register.ts';
import { put, remove, signedUrl } from './s3/calls.ts';
import { S3Error, s3ErrorText } from './s3/errors.ts';
import { isCurrent, isTested, type LinkTarget, readSettings, resolveTarget } from './settings.ts';

export interface NewLink {
  taskId: string;
  /** The file's name, which the download gets. */
  name: string;
  mime: string;
  data: Uint8Array;
  /** Returns the reason why the run may not create links any more, or null. */
  denied?: () => string | null;
}

export interface CreatedLink {
  url: string;
  expires: Timestamp;
  key: string;
  minutes: number;
}

export const PUBLIC_LINKS_OFF =
  'Öffentliche Links sind aus — der Besitzer schaltet sie unter Einstellungen › Öffentliche Links ein.';
const NOT_READY =
  'Öffentliche Links sind nicht fertig eingerichtet — der Besitzer muss die Konfiguration unter Einstellungen › Öffentliche Links testen.';

const MINUTE_MS = 60_000;
const OBJECT_NAME_MAX = 100;

/** Uploads the file and returns its address. Throws plain errors whose German messages are meant for the agent. */
export async function createPublicLink(context: DeleteContext, link: NewLink): Promise<CreatedLink> {
  const { engine, uploads } = context;
  const settings = readSettings(engine);
  if (!settings.enabled) throw new Error(PUBLIC_LINKS_OFF);
  const target = isTested(engine, settings) ? resolveTarget(engine, settings.config) : null;
  if (!target) throw new Error(NOT_READY);
  const refusal = limitText(engine, link.taskId);
  if (refusal) throw new Error(refusal);

  const { prefix, minutes } = settings.config;
  const now = engine.now().getTime();
  const key = objectKey(prefix, objectName(link.name));
  const created = new Date(now).toISOString();
  const expires = new Date(now + minutes * MINUTE_MS).toISOString();
  const answerHeaders = {
    'response-content-type': link.mime,
    'response-content-disposition': disposition(link.name),
  };
  const { url, signature } = signedUrl(target, key, minutes * 60, answerHeaders, now);
  engine.store.transaction(() => {
    changeLinkCount(engine, link.taskId, 1);
    addPending(engine, {
      ...{ key, fingerprint: target.fingerprint, sigHash: signatureHash(signature) },
      ...{ expires, taskId: link.taskId, created, attempts: 0 },
    });
  });
  await uploads.run(key, (isDoomed) => upload(context, link, { target, key, isDoomed }));
  return { url, expires, key, minutes };
}

/** The reason why the task may not create another link, or null. */
export function limitText(engine: DeleteContext['engine'], taskId: string): string | null {
  if (linkCount(engine, taskId) >= PUBLIC_LINKS_PER_TASK)
    return `Höchstens ${PUBLIC_LINKS_PER_TASK} öffentliche Links je Auftrag — dieser Auftrag hat sie verbraucht.`;
  if (readPendingLinks(engine).length >= PUBLIC_LINKS_ACTIVE_MAX)
    return `Gerade sind ${PUBLIC_LINKS_ACTIVE_MAX} öffentliche Links offen — mehr gibt es erst, wenn welche abgelaufen und gelöscht sind.`;
  return null;
}

export function signatureHash(signature: string): string {
  return sha256Hex(signature.toLowerCase());
}

/** Creates an object key with a random part that nobody can guess. */
export function objectKey(prefix: string, name: string): string {
  return `${prefix}${randomBytes(16).toString('hex')}/${name}`;
}

interface RunningUpload {
  target: LinkTarget;
  key: string;
  isDoomed: () => boolean;
}

async function upload(context: DeleteContext, link: NewLink, running: RunningUpload): Promise<void> {
  const { engine } = context;
  const { target, key } = running;
  try {
    await put(target, key, link.data, link.mime);
  } catch (error) {
    engine.store.transaction(() => {
      changeLinkCount(engine, link.taskId, -1);
      if (hasBucketAnswered(error)) removePending(engine, key);
      // The object may have arrived in spite of the error, so mark it for the next sweep.
      else updatePending(engine, key, { expires: findPending(engine, key)?.created });
    });
    throw new Error(`Hochladen fehlgeschlagen: ${s3ErrorText(error)}`);
  }
  const refusal = refusalAfterUpload(context, link, running);
  if (refusal === null) return;
  changeLinkCount(engine, link.taskId, -1);
  await withdraw(engine, target, key);
  throw new Error(refusal);
}

/**
 * Whether the bucket itself refused the upload. After a 502 or 504 from a gateway in front of it, the object may have
 * been stored.
 */
function hasBucketAnswered(error: unknown): boolean {
  return error instanceof S3Error && ![0, 502, 504].includes(error.status);
}

function refusalAfterUpload(
  { engine }: DeleteContext,
  { denied }: NewLink,
  { target, key, isDoomed }: RunningUpload,
): string | null {
  const settings = readSettings(engine);
  const entry = findPending(engine, key);
  if (!settings.enabled) return PUBLIC_LINKS_OFF;
  if (isDoomed() || !entry) return 'Der Link wurde während des Hochladens gelöscht — es gibt keinen.';
  if (!isCurrent(engine, target) || !isTested(engine, settings))
    return 'Die Konfiguration der öffentlichen Links hat sich während des Hochladens geändert — es gibt keinen Link.';
  if (entry.expires <= engine.now().toISOString())
    return 'Der Link ist während des Hochladens abgelaufen — es gibt keinen.';
  return denied?.() ?? null;
}

async function withdraw(engine: DeleteContext['engine'], target: LinkTarget, key: string): Promise<void> {
  try {
    await remove(target, key);
  } catch (error) {
    updatePending(engine, key, { expires: engine.now().toISOString(), nextTry: null });
    console.warn(`[norvd] Öffentlicher Link ${key} nach dem Hochladen nicht gelöscht: ${s3ErrorText(error)}`);
    return;
  }
  removePending(engine, key);
}

/** The file's name with safe characters only. The download gets the real name from `disposition`. */
export function objectName(name: string): string {
  const safe = name.replace(/[^A-Za-z0-9._-]+/g, '-').replace(/^[.-]+/, '');
  return safe.slice(-OBJECT_NAME_MAX) || 'datei';
}

/** A `Content-Disposition` that shows the file, and names it for browsers with and without support for UTF-8. */
export function disposition(name: string): string {
  const ascii = name.replace(/[^\x20-\x7e]|["\\]/g, '_');
  return `inline; filename="${ascii}"; filename*=UTF-8''${encodeURIComponent(name.toWellFormed())}`;
}

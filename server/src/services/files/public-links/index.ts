/**
 * Public links: an agent hands out the address of one file for a few minutes, for services that take no file. The file
 * is uploaded to an S3 bucket of the owner, and deleted after the link has expired.
 *
 * The owner saves the settings (`update.ts`), tests them (`probe.ts`) and switches the links on. The tool (`tool/`) asks
 * for approval and makes a link (`create.ts`). A sweep once a minute deletes expired objects (`delete.ts`).
 *
 * Guarantees:
 * - An object is in the register (`register.ts`) before its upload begins, and stays there until it is deleted. Only
 *   objects in the register are deleted, each with the configuration it was uploaded with.
 * - The signed address is stored and logged nowhere. The register keeps a hash of its signature, by which the store
 *   recognises it in texts.
 * - Uploading and deleting an object never overlap (`uploads.ts`).
 *
 * Keep in mind:
 * - After every `await`, read settings and register again before you write them.
 * - The signed address goes only into the tool's answer: show and log failures of the bucket only through
 *   `s3ErrorText`, because errors of `fetch` may quote the address.
 * - `test/peers/s3-server.ts` is a real S3 server, and `test/fakes/services/bucket.ts` is a bucket that fails on
 *   request.
 */

import { errorText } from '@norv/shared/errors';
import type { Fields } from '@norv/shared/json';
import type { PublicLinksStatus, PublicLinksTestResult } from '@norv/shared/public-links';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { signatureHash } from './create.ts';
import { type DeleteContext, deleteWhere } from './delete.ts';
import { NOT_CONFIGURED, testConfiguration } from './probe.ts';
import { type PendingLink, readPendingLinks, removePending, SignatureHashes } from './register.ts';
import { boundSecret, changeSettings, fingerprintOf, isTested, readSettings } from './settings.ts';
import { publicLinkTool } from './tool/index.ts';
import type { PublicLinkRun } from './tool/run.ts';
import { updateSettings } from './update.ts';
import { Uploads } from './uploads.ts';

export type PublicLinksEngine = Pick<Engine, 'store' | 'vault' | 'now' | 'media' | 'tasks'>;

const SWEEP_MS = 60_000;
const NOT_TESTED = 'Erst „Testen“ — einschalten geht nur mit einer erfolgreich getesteten Konfiguration.';

export class PublicLinks implements DeleteContext {
  readonly engine: PublicLinksEngine;
  readonly uploads = new Uploads();
  readonly #signatureHashes = new SignatureHashes();
  #timer: NodeJS.Timeout | undefined;
  #sweeping: Promise<void> | undefined;

  constructor(engine: PublicLinksEngine) {
    this.engine = engine;
  }

  /** The settings and the state of the links. For members, the key id and the hint at the secret are left out. */
  status(forOwner = true): PublicLinksStatus {
    const settings = readSettings(this.engine);
    const { config, enabled, lastTest, warnings } = settings;
    const fingerprint = fingerprintOf(this.engine, config);
    const pending = readPendingLinks(this.engine);
    const ofThis = pending.filter((link) => link.fingerprint === fingerprint);
    return {
      enabled,
      configured: fingerprint !== null,
      config: forOwner ? config : { ...config, accessKeyId: '' },
      secretHint: (forOwner && boundSecret(this.engine)?.hint) || null,
      tested: isTested(this.engine, settings),
      lastTest,
      warnings,
      active: pending.length,
      deleteErrors: ofThis.filter(({ attempts }) => attempts > 0).length,
      lastDeleteError: ofThis.findLast(({ lastError }) => lastError)?.lastError ?? null,
      stale: this.#stale().length,
    };
  }

  /** Changes the settings. `body` has the unchecked fields of the request. Throws `HttpError` 400 or 409. */
  async update(body: Fields): Promise<PublicLinksStatus> {
    await updateSettings(this, body);
    return this.status();
  }

  /** Turns public links on or off. Turning them off deletes all open links first. */
  async setEnabled(enabled: unknown): Promise<PublicLinksStatus> {
    if (typeof enabled !== 'boolean') throw new HttpError(400, 'enabled muss true oder false sein');
    const { configured, tested } = this.status();
    if (enabled && !configured) throw new HttpError(409, NOT_CONFIGURED);
    if (enabled && !tested) throw new HttpError(409, NOT_TESTED);
    changeSettings(this.engine, { enabled });
    this.engine.store.audit('human', 'public_links.enabled', null, { enabled });
    if (!enabled) await this.#delete(() => true);
    return this.status();
  }

  async test(): Promise<PublicLinksTestResult> {
    const outcome = await testConfiguration(this);
    return { ...outcome, status: this.status() };
  }

  /** Deletes all objects of the present configuration now. */
  async purge(): Promise<PublicLinksStatus> {
    const deleted = await this.#delete(() => true);
    const left = readPendingLinks(this.engine).length;
    this.engine.store.audit('human', 'public_links.purge', null, { deleted, left });
    return this.status();
  }

  /** Removes the expired objects of earlier configurations from the register. The objects stay in their bucket. */
  discardStale(): PublicLinksStatus {
    const keys = this.#stale()
      .map(({ key }) => key)
      .filter((key) => !this.uploads.isRunning(key));
    if (keys.length > 0) {
      removePending(this.engine, ...keys);
      this.engine.store.audit('human', 'public_links.discard_stale', null, { count: keys.length, keys });
    }
    return this.status();
  }

  /** Whether the signature belongs to a link of the daemon whose object still exists. */
  issued(signature: string): boolean {
    const hashes = this.#signatureHashes.read(this.engine);
    return hashes.size > 0 && hashes.has(signatureHash(signature));
  }

  /** Deletes the links of these tasks in the background. */
  forgetTasks(match: (taskId: string) => boolean): void {
    const links = readPendingLinks(this.engine).filter(({ taskId }) => taskId && match(taskId));
    if (links.length === 0) return;
    const keys = new Set(links.map(({ key }) => key));
    this.#delete(({ key }) => keys.has(key)).catch((error) => {
      console.warn('[norvd] Öffentliche Links löschen', errorText(error));
    });
  }

  /** Deletes expired objects now, and then once a minute. */
  start(): void {
    if (this.#timer) return;
    const sweep = () => {
      this.sweep().catch((error) => {
        console.warn('[norvd] Öffentliche Links aufräumen', errorText(error));
      });
    };
    this.#timer = setInterval(sweep, SWEEP_MS).unref();
    sweep();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Deletes the objects that are due. A call during a running sweep returns that sweep. */
  sweep(): Promise<void> {
    this.#sweeping ??= this.#deleteDue().finally(() => {
      this.#sweeping = undefined;
    });
    return this.#sweeping;
  }

  /** The tool `public_link` of a task's run. */
  tool(run: PublicLinkRun): McpToolDef[] {
    return [publicLinkTool(this.engine, this, run)];
  }

  async #deleteDue(): Promise<void> {
    const now = this.#now();
    // `nextTry` is set after a failed deletion. It may be earlier than the expiry, because the link was withdrawn.
    await this.#delete(({ expires, nextTry }) => (nextTry ?? expires) <= now);
  }

  #delete(matches: (link: PendingLink) => boolean): Promise<number> {
    return deleteWhere(this, readSettings(this.engine), matches);
  }

  #stale(): PendingLink[] {
    const fingerprint = fingerprintOf(this.engine, readSettings(this.engine).config);
    const now = this.#now();
    return readPendingLinks(this.engine).filter(
      (link) => link.fingerprint !== fingerprint && link.expires <= now,
    );
  }

  #now(): string {
    return this.engine.now().toISOString();
  }
}

/**
 * Encrypted secrets, and their masking in texts (`redact.ts`).
 *
 * A value is encrypted with the master key and stored as a new version. The daemon decrypts it for a consumer with
 * `resolve`, which records the access. People see only the last four characters of a value. Reads that serve only
 * for masking are not recorded.
 */

import { errorText } from '@norv/shared/errors';
import type {
  SecretAccess,
  SecretAccessResult,
  SecretConsumerType,
  SecretInfo,
} from '@norv/shared/records/vault';
import { isOwner } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { decrypt, encrypt } from '#base/encryption.ts';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import type { DB } from '#db/open.ts';
import { tx } from '#db/tx.ts';
import { fingerprintOf, HIDDEN_HINT, hintOf, loadMasterKey, type MasterKey } from './material.ts';
import { type SecretRow, type Target, VaultQueries } from './queries.ts';
import { takeSecretsEnv } from './secrets-env.ts';

export { type Target, WEB_LOGIN_CONSUMER, WEB_LOGIN_TARGET } from './queries.ts';

/** Describes who uses a value. Recorded in the access log. */
export interface AccessContext {
  consumerType: SecretConsumerType;
  consumerId: string;
  /** The place that receives the value, such as `env.OPENAI_API_KEY`. */
  path?: string | null;
  /** Defaults to `agent` when `agentId` is given, and otherwise to `system`. */
  actorType?: 'agent' | 'human' | 'system';
  actorId?: string | null;
  agentId?: string | null;
  runId?: string | null;
  taskId?: string | null;
  /** The person on whose behalf the value is used. */
  userId?: string | null;
}

export interface NewSecret {
  key: string;
  value: string;
  name?: string | null;
  description?: string | null;
  /** The person who owns the secret. Without an owner it belongs to the workspace. */
  owner?: string | null;
  /** Hides even the last four characters from people. */
  hideHint?: boolean;
}

const NOT_FOUND = 'Secret nicht gefunden';
const MAX_VALUE = 16_000;
const MAX_NAME = 120;
const CLAUDE_TOKEN = 'CLAUDE_CODE_OAUTH_TOKEN';

/**
 * Prefix of the targets for the deploy keys of projects. Each project has its own secret, although the key name is the
 * same.
 */
const PROJECT_GIT_TARGET = 'project-git:';

export class Vault {
  /** The master key. Other services encrypt the tokens that they store themselves with it. */
  readonly key: Buffer;
  readonly keySource: MasterKey['source'];
  readonly keyPath: string | null;
  /** Increases whenever a value changes. Callers that cache values reload them when this number differs. */
  generation = 0;

  readonly #db: DB;
  readonly #rows: VaultQueries;

  constructor(db: DB, workspaceId: string, dataDir: string) {
    const { key, source, path } = loadMasterKey(dataDir);
    this.key = key;
    this.keySource = source;
    this.keyPath = path;
    this.#db = db;
    this.#rows = new VaultQueries(db, workspaceId);
    // Earlier versions used this German name for the target.
    this.#rows.renameSystemTarget('sprache', 'speech');
  }

  // Reading, without values

  /** The secrets that a person may see: their own, and for the owner also those of the workspace. */
  list(userId: string): SecretInfo[] {
    const byName = new Intl.Collator('de', { sensitivity: 'accent' });
    return this.#rows
      .visible(userId, isOwner(userId))
      .sort((one, other) => byName.compare(one.name, other.name));
  }

  visibleTo(secretId: string, userId: string): boolean {
    return this.#rows.isVisible(secretId, userId, isOwner(userId));
  }

  /** Throws 404 for an unknown secret and for one that the person can't see. The owner can't see those of members. */
  mustSee(secretId: string, userId: string, refusal = NOT_FOUND): void {
    if (!this.visibleTo(secretId, userId)) throw new HttpError(404, refusal);
  }

  get(secretId: string): SecretInfo | null {
    return this.#rows.info(secretId);
  }

  /** The names and hints of several secrets by id, in one query. Deleted secrets are left out. */
  labels(secretIds: readonly string[]): Map<string, Pick<SecretInfo, 'id' | 'name' | 'hint'>> {
    return new Map(this.#rows.secretsWithoutUsages(secretIds).map((secret) => [secret.id, secret]));
  }

  /** Finds a secret by its key: the workspace's, or with `owner` the one of that person. */
  perKey(key: string, owner: string | null = null): SecretInfo | null {
    const secretId = this.#rows.idOf(key, owner);
    return secretId ? this.get(secretId) : null;
  }

  /** The recorded accesses to one secret, or to all with null, newest first. */
  accesses(secretId: string | null, limit = 100): SecretAccess[] {
    return this.#rows.accesses(secretId, limit);
  }

  /** The recorded accesses to a person's web logins at one domain, newest first. */
  webLoginAccesses(userId: string, domain: string, limit: number): SecretAccess[] {
    return this.#rows.webLoginAccesses(userId, domain, limit);
  }

  // Changing secrets

  create(secret: NewSecret, actor = 'human'): SecretInfo {
    const key = normalizeKey(secret.key);
    const value = checkValue(secret.value);
    const owner = secret.owner || null;
    if (this.#rows.idOf(key, owner)) throw new HttpError(409, `Es gibt schon ein Secret ${key}.`);
    return tx(this.#db, () => {
      const secretId = this.#rows.addSecret({
        key,
        name: cut(secret.name?.trim() || key, MAX_NAME),
        description: secret.description?.trim() || null,
        owner,
        actor,
      });
      this.#writeVersion(secretId, 1, value, actor, secret.hideHint);
      this.#rows.audit(actor, 'secret.created', secretId, { key });
      return this.#info(secretId);
    });
  }

  /** Stores a new version of the value. Old versions are kept, with `keep` only the newest ones up to that number. */
  setValue(
    secretId: string,
    value: string,
    actor = 'human',
    options: { keep?: number; silent?: boolean; hideHint?: boolean } = {},
  ): SecretInfo {
    const version = this.#existing(secretId).version + 1;
    const checked = checkValue(value);
    return tx(this.#db, () => {
      this.#rows.rotate(secretId, version, options.keep ? version - options.keep : 0);
      this.#writeVersion(secretId, version, checked, actor, options.hideHint);
      if (!options.silent) this.#rows.audit(actor, 'secret.rotated', secretId, { version });
      return this.#info(secretId);
    });
  }

  /** Changes name and description. Fields that are missing in the patch keep their value. */
  change(secretId: string, patch: { name?: string | null; description?: string | null }): SecretInfo {
    const secret = this.#existing(secretId);
    this.#rows.setTexts(
      secretId,
      cut(patch.name?.trim() || secret.name, MAX_NAME),
      patch.description === undefined ? secret.description : patch.description?.trim() || null,
    );
    return this.#info(secretId);
  }

  delete(secretId: string, actor = 'human'): void {
    const { key } = this.#existing(secretId);
    const users = new Set(this.#rows.usages(secretId).map((usage) => usage.targetName));
    if (users.size > 0) {
      throw new HttpError(409, `Wird noch verwendet: ${[...users].join(', ')}. Erst dort entfernen.`);
    }
    tx(this.#db, () => {
      this.#rows.revoke(secretId);
      this.generation++;
      this.#rows.audit(actor, 'secret.deleted', secretId, { key });
    });
  }

  /** Deletes a secret although it is bound. Only the service that created the secret should call this. */
  unbindAndDelete(secretId: string, actor: string): void {
    tx(this.#db, () => {
      this.#rows.unbindSecret(secretId);
      this.delete(secretId, actor);
    });
  }

  /** Deletes a person's own secrets with their bindings; returns how many. */
  removeOwner(userId: string, actor = 'system'): number {
    return tx(this.#db, () => {
      const secrets = this.#rows.secretsOf(userId);
      if (secrets.length === 0) return 0;
      for (const secretId of secrets) {
        this.#rows.unbindSecret(secretId);
        this.#rows.revoke(secretId);
      }
      this.generation++;
      this.#rows.audit(actor, 'secret.deleted', null, { owner: userId, count: secrets.length });
      return secrets.length;
    });
  }

  // Bindings: which target uses which secret

  bind(
    secretId: string,
    target: Target,
    path: string,
    options: { required?: boolean; versionChoice?: number | 'latest' } = {},
  ): void {
    this.#existing(secretId);
    this.#rows.bind(
      secretId,
      target,
      path,
      String(options.versionChoice ?? 'latest'),
      options.required ?? true,
    );
  }

  removeBindings(target: Target): void {
    this.#rows.unbind(target, null);
  }

  binding(target: Target, path: string): { secretId: string; versionChoice: string } | null {
    return this.#rows.binding(target, path);
  }

  // Reading values, only for code of the daemon

  /**
   * Returns the decrypted value for a consumer, or null if it is missing or unreadable. Records the access in both
   * cases. Never throws.
   */
  resolve(secretId: string, context: AccessContext, version: number | 'latest' = 'latest'): string | null {
    try {
      return this.#resolve(secretId, context, version);
    } catch (error) {
      // The access log could not be written, for example because the disk is full. A value is never used unrecorded.
      console.error(`[norvd] Tresor: Zugriff von ${context.consumerId} nicht protokolliert:`, error);
      return null;
    }
  }

  #resolve(secretId: string, context: AccessContext, version: number | 'latest'): string | null {
    const secret = this.#rows.secret(secretId);
    if (!secret || secret.deleted) {
      this.#log(secretId, null, context, 'missing', 'Secret existiert nicht (mehr)');
      return null;
    }
    const wanted = version === 'latest' ? secret.version : version;
    const material = this.#rows.material(secretId, wanted);
    if (material === undefined) {
      this.#log(secretId, wanted, context, 'missing', `Version ${wanted} fehlt oder ist widerrufen`);
      return null;
    }
    let value: string;
    try {
      value = decrypt(this.key, JSON.parse(material));
    } catch (error) {
      const reason = errorText(error);
      this.#log(secretId, wanted, context, 'error', cut(reason, 200));
      return null;
    }
    this.#noteUse(secretId, wanted, context);
    return value;
  }

  /**
   * The current values that the redactor masks: those of the workspace, and of one person or (null) of all people.
   * Values that cannot be decrypted are left out.
   */
  plainValues(userId: string | null): string[] {
    return this.#rows.currentMaterials(userId).flatMap((material) => this.#open(material) ?? []);
  }

  /** Returns the value without recording an access. Use it only to mask the value in texts. */
  peek(secretId: string): string | null {
    const secret = this.#rows.secret(secretId);
    if (!secret || secret.deleted) return null;
    const material = this.#rows.material(secretId, secret.version);
    return material === undefined ? null : this.#open(material);
  }

  /** Records another use of a value that a consumer already holds. */
  usage(secretId: string, context: AccessContext): void {
    const secret = this.#rows.secret(secretId);
    if (secret && !secret.deleted) this.#noteUse(secretId, secret.version, context);
  }

  /** Records an access that read no value, such as a refused one. */
  logAccess(
    secretId: string | null,
    context: AccessContext,
    result: SecretAccessResult,
    error: string | null = null,
  ): void {
    const version = secretId === null ? null : (this.#rows.secret(secretId)?.version ?? null);
    this.#log(secretId, version, context, result, error);
  }

  // Values that the daemon itself uses

  /** Sets the value that a system target uses under this key. Null removes it. */
  setSystem(targetId: string, key: string, value: string | null, name?: string): void {
    const target: Target = { type: 'system', id: targetId };
    const path = systemPath(key);
    const binding = this.binding(target, path);
    const bound = binding && this.get(binding.secretId);
    tx(this.#db, () => {
      if (value !== null) {
        const secretId = this.#takenOver(target, key, bound);
        const secret = secretId
          ? this.setValue(secretId, value)
          : this.create({ key: this.#systemKey(target, key), name: name || key, value });
        this.bind(secret.id, target, path);
      } else if (binding) {
        this.#rows.unbind(target, path);
        // Other targets may use the same secret.
        if (bound && this.#rows.usages(bound.id).length === 0) this.delete(bound.id);
      }
    });
  }

  /** Whether a value is set. Does not read it, and records no access. */
  systemSet(targetId: string, key: string): boolean {
    return this.binding({ type: 'system', id: targetId }, systemPath(key)) !== null;
  }

  /** Identifies the bound value without reading it, and changes whenever the value does. Null if none is bound. */
  systemVersion(targetId: string, key: string): string | null {
    const bound = this.binding({ type: 'system', id: targetId }, systemPath(key));
    return bound && `${bound.secretId}@${this.get(bound.secretId)?.version}`;
  }

  systemResolve(
    targetId: string,
    key: string,
    context: Omit<AccessContext, 'consumerType' | 'consumerId' | 'path'> = {},
  ): string | null {
    const path = systemPath(key);
    const bound = this.binding({ type: 'system', id: targetId }, path);
    if (!bound) return null;
    return this.resolve(bound.secretId, { ...context, consumerType: 'system', consumerId: targetId, path });
  }

  // Master key and migration

  /**
   * Moves the secrets of `secrets.env`, the plain text file of earlier versions, into the vault. Returns how many were
   * moved.
   */
  applySecretsEnv(dataDir: string): number {
    const taken = takeSecretsEnv(dataDir, (name, value) => {
      if (name === CLAUDE_TOKEN) this.setSystem('claude-login', name, value, 'Claude-Login (Abo)');
      else if (!this.#rows.idOf(name, null)) {
        this.create({ key: name, value, description: 'aus secrets.env übernommen' }, 'migration');
      }
    });
    if (!taken) return 0;
    const { count, left } = taken;
    // A file with only refused lines is read again at every start, and needs no new audit entry each time.
    if (count > 0 || left === 0) {
      this.#rows.audit('system', 'secret.migration', null, { count, source: 'secrets.env' });
    }
    return count;
  }

  #existing(secretId: string): SecretRow {
    const secret = this.#rows.secret(secretId);
    if (!secret || secret.deleted) throw new HttpError(404, NOT_FOUND);
    return secret;
  }

  #info(secretId: string): SecretInfo {
    const info = this.get(secretId);
    if (!info) throw new HttpError(404, NOT_FOUND);
    return info;
  }

  #writeVersion(secretId: string, version: number, value: string, actor: string, hideHint = false): void {
    this.generation++;
    this.#rows.addVersion(
      secretId,
      {
        version,
        material: JSON.stringify(encrypt(this.key, value)),
        fingerprint: fingerprintOf(this.key, value),
        hint: hideHint ? HIDDEN_HINT : hintOf(value),
      },
      actor,
    );
  }

  #open(material: string): string | null {
    try {
      return decrypt(this.key, JSON.parse(material));
    } catch {
      return null;
    }
  }

  /**
   * Returns the existing secret that stores the new value of a system target, or undefined if a new one has to be
   * created. A secret that a connection uses is left alone, because the app would start to send the new value too. A
   * deploy key only reuses a secret that no other target uses.
   */
  #takenOver({ id }: Target, key: string, bound: SecretInfo | null): string | undefined {
    const isDeployKey = id.startsWith(PROJECT_GIT_TARGET);
    const secretId = bound?.id ?? (isDeployKey ? undefined : this.#rows.idOf(key, null));
    if (!secretId) return undefined;
    const isTaken = this.#rows
      .usages(secretId)
      .some(({ targetType, targetId }) => targetType === 'connection' || (isDeployKey && targetId !== id));
    return isTaken ? undefined : secretId;
  }

  /** Returns a free key for a new secret of a system target. The keys of deploy keys contain the project's id. */
  #systemKey({ id }: Target, key: string): string {
    const own = id.startsWith(PROJECT_GIT_TARGET)
      ? normalizeKey(`${key}_${id.slice(PROJECT_GIT_TARGET.length)}`)
      : key;
    return firstFree(
      own,
      (key) => Boolean(this.#rows.idOf(key, null)),
      (number) => `${own}_${number}`,
    );
  }

  #noteUse(secretId: string, version: number, context: AccessContext): void {
    tx(this.#db, () => {
      this.#log(secretId, version, context, 'ok');
      this.#rows.markUsed(secretId);
    });
  }

  #log(
    secretId: string | null,
    version: number | null,
    context: AccessContext,
    result: SecretAccessResult,
    error: string | null = null,
  ): void {
    const { agentId = null } = context;
    this.#rows.addAccess({
      secretId,
      version,
      actorType: context.actorType ?? (agentId ? 'agent' : 'system'),
      actorId: context.actorId ?? agentId,
      consumerType: context.consumerType,
      consumerId: context.consumerId,
      path: context.path ?? null,
      runId: context.runId ?? null,
      agentId,
      taskId: context.taskId ?? null,
      result,
      error,
      userId: context.userId ?? null,
    });
  }
}

/**
 * Converts a name that a person typed to the form of a key: "github token" becomes GITHUB_TOKEN. Throws 400 if that is
 * impossible.
 */
export function normalizeKey(text: string): string {
  const name = text.toUpperCase().replace(/[^A-Z0-9_]+/g, '_');
  // Remove underscores at both ends.
  const [key = ''] = /[A-Z0-9].*[A-Z0-9]/.exec(name) ?? [];
  if (!/^[A-Z][A-Z0-9_]{1,63}$/.test(key)) {
    throw new HttpError(
      400,
      'Schlüssel: Großbuchstaben, Ziffern und _, beginnt mit einem Buchstaben (z. B. GITHUB_TOKEN).',
    );
  }
  return key;
}

/** Removes the line breaks that pasting adds at the end. Other white space is part of the value. */
function checkValue(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n' || text[end - 1] === '\r') end--;
  const value = text.slice(0, end);
  if (!value.trim()) throw new HttpError(400, 'Wert fehlt');
  if (value.length > MAX_VALUE) throw new HttpError(400, 'Wert ist zu lang (max. 16 000 Zeichen)');
  return value;
}

function systemPath(key: string): string {
  return `env.${key}`;
}

/**
 * Logins for websites. The daemon types them into an agent's browser, so that the agent never sees the password.
 *
 * A person stores an entry (`checks.ts`, `entries.ts`) and unlocks it for individual agents. The password is a vault
 * secret; neither it nor its id is ever part of an answer. An agent calls the tool `login` (`login.ts`), and
 * `filler/` types. Removing an unlock or changing the user name also ends the agent's session there (`wipes.ts`).
 *
 * An entry is used only for its own person. The owner sees metadata of members' entries in the list, but cannot open
 * them.
 *
 * Keep in mind:
 * - The password is part of one message to the browser, and no error text of the browser or the page is passed on.
 * - Before an agent's browser call, ask `webLogins.busy` and await `flushWipes`, as
 *   `services/computers/browser-tools/obstacle.ts` does: removing an unlock stores a marker in its transaction, and the
 *   marker stays until the browser has wiped that site.
 * - A login card's title has the user name, so put a card's title into a prompt only through `titleForAgent`.
 * - Tests use the pages of `test/fakes/services/login-site.ts`.
 */

import { randomBytes } from 'node:crypto';
import type { Fields } from '@norv/shared/json';
import { isOwner } from '@norv/shared/team/people';
import { neverReason, normalizeDomain } from '@norv/shared/web-logins/domains';
import type { WebLogin, WebLoginList, WebLoginLogEntry, WebLoginMeta } from '@norv/shared/web-logins/records';
import { HttpError } from '#base/http-error.ts';
import { id, now } from '#db/store/core.ts';
import type { Engine } from '#engine/index.ts';
import { type Target, WEB_LOGIN_TARGET } from '#services/vault/index.ts';
import { checkAgents, checkHosts, checkLevel, checkPassword, checkUsername } from './checks.ts';
import { Entries, type Entry } from './entries.ts';
import type { WebLoginFiller } from './filler/types.ts';
import { login } from './login.ts';
import type { LoginCall } from './tool.ts';
import { SessionWipes } from './wipes.ts';

export type WebLoginsDeps = Pick<Engine, 'store' | 'vault' | 'workspaceId'>;

export class WebLogins {
  /** Types the logins. Null if there is none; then logins fail and wipes stay pending. */
  filler: WebLoginFiller | null = null;

  readonly #deps: WebLoginsDeps;
  readonly #entries: Entries;
  readonly #wipes: SessionWipes;

  constructor(deps: WebLoginsDeps) {
    this.#deps = deps;
    this.#entries = new Entries(deps.store.db, deps.workspaceId);
    this.#wipes = new SessionWipes(deps.store, async (key, hosts) => {
      return (await this.filler?.wipe(key, hosts).catch(() => false)) ?? false;
    });
  }

  list(userId: string): WebLoginList {
    const entries = this.#entries.of(isOwner(userId) ? null : userId);
    const names = new Map(this.#deps.store.users().map((person) => [person.id, person.name]));
    return {
      mine: entries.filter((entry) => entry.ownerUserId === userId).map(toWebLogin),
      others: entries.filter((entry) => entry.ownerUserId !== userId).map((entry) => toMeta(entry, names)),
    };
  }

  get(loginId: string, userId: string): WebLogin {
    return toWebLogin(this.#mine(loginId, userId));
  }

  /**
   * The log of the person's logins at the entry's domain, newest first. Includes those of a deleted entry for that
   * domain.
   */
  log(loginId: string, userId: string, limit = 50): WebLoginLogEntry[] {
    const { domain } = this.#mine(loginId, userId);
    return this.#deps.vault
      .webLoginAccesses(userId, domain, limit)
      .map(({ id, time, agentId, result, error }) => ({ id, time, agentId, domain, result, note: error }));
  }

  create(userId: string, body: Fields): WebLogin {
    const { store, vault } = this.#deps;
    const domain = this.#checkNewDomain(userId, body.domain);
    const values = {
      ...checkHosts(domain, body.extraHosts, body.loginUrl),
      username: checkUsername(body.username),
      level: checkLevel(body.level),
      agentIds: checkAgents(store, userId, body.agentIds),
    };
    const value = checkPassword(body.password);
    const loginId = id('wlg');
    const created = now();
    this.#change(() => {
      const key = `WEB_LOGIN_${randomBytes(6).toString('hex').toUpperCase()}`;
      const secret = vault.create({ key, name: `Web-Login ${domain}`, value, owner: userId, hideHint: true });
      vault.bind(secret.id, targetOf(loginId), 'password');
      const identity = { id: loginId, ownerUserId: userId, domain, secretId: secret.id };
      this.#entries.insert({ ...identity, ...values, lastUsed: null, created, updated: created });
      store.audit('human', 'web_login.created', loginId, { domain, level: values.level, user: userId });
    });
    return this.get(loginId, userId);
  }

  /**
   * Changes the fields that `body` contains. The domain cannot be changed, and the password only by `setPassword`. A
   * new user name is another account, so the agents' sessions end: otherwise they would go on working in the old one.
   */
  update(userId: string, loginId: string, body: Fields): WebLogin {
    const { store } = this.#deps;
    const before = this.#mine(loginId, userId);
    const { extraHosts = before.extraHosts, loginUrl = before.loginUrl } = body;
    const changesHosts = body.extraHosts !== undefined || body.loginUrl !== undefined;
    const after: Entry = {
      ...before,
      ...(body.username !== undefined && { username: checkUsername(body.username) }),
      ...(body.level !== undefined && { level: checkLevel(body.level) }),
      ...(changesHosts && checkHosts(before.domain, extraHosts, loginUrl)),
      ...(body.agentIds !== undefined && { agentIds: checkAgents(store, userId, body.agentIds) }),
    };
    this.#change(() => {
      this.#entries.update(after);
      if (body.agentIds !== undefined) this.#entries.setUnlocks(loginId, after.agentIds);
      const isSameAccount = after.username === before.username;
      for (const agentId of before.agentIds) {
        if (!isSameAccount || !after.agentIds.includes(agentId)) this.#wipes.wipeSession(agentId, before);
      }
      const { domain, level } = after;
      store.audit('human', 'web_login.changed', loginId, { domain, level, user: userId });
    });
    return this.get(loginId, userId);
  }

  setPassword(userId: string, loginId: string, password: unknown): WebLogin {
    const entry = this.#mine(loginId, userId);
    const value = checkPassword(password);
    this.#change(() => {
      this.#deps.vault.setValue(entry.secretId, value, 'human', { hideHint: true });
      this.#entries.update(entry);
    });
    return this.get(loginId, userId);
  }

  remove(userId: string, loginId: string): void {
    const entry = this.#mine(loginId, userId);
    this.#change(() => {
      for (const agentId of entry.agentIds) this.#wipes.wipeSession(agentId, entry);
      this.#drop(entry);
      this.#deps.store.audit('human', 'web_login.deleted', loginId, { domain: entry.domain, user: userId });
    });
  }

  /** Deletes all entries of a person. No wipe is needed, because the person's computers are deleted as well. */
  removeOwner(userId: string): void {
    this.#change(() => {
      for (const entry of this.#entries.of(userId)) {
        for (const agentId of entry.agentIds) this.#wipes.wipeSession(agentId, entry, false);
        this.#drop(entry);
      }
    });
  }

  /** Removes all unlocks of an agent, except for the logins of the person `keepFor`. */
  forgetAgent(agentId: string, keepFor: string | null = null): void {
    this.#deps.store.transaction(() => {
      for (const entry of this.#entries.unlockedFor(agentId)) {
        if (entry.ownerUserId === keepFor) continue;
        this.#entries.removeUnlock(entry.id, agentId);
        this.#wipes.wipeSession(agentId, entry);
      }
    });
  }

  /** Runs the tool `login` and returns the sentence for the agent. */
  login(call: LoginCall): Promise<string> {
    const { store, vault } = this.#deps;
    return login({ call, store, vault, entries: this.#entries, wipes: this.#wipes, filler: this.filler });
  }

  /** Runs the computer's pending wipes. Await this before each browser action; it is cheap if there are none. */
  flushWipes(computerKey: string): Promise<void> {
    return this.#wipes.flushWipes(computerKey);
  }

  /** Whether the agent's browser tools must be refused, because a login tab is open in that computer. */
  busy(computerKey: string): boolean {
    return this.filler?.busy(computerKey) ?? false;
  }

  /** Unlocks the browser after a second factor. Call this when the person hands the screen back or the run ends. */
  handedBack(computerKey: string): void {
    this.filler?.handedBack(computerKey);
  }

  /**
   * The values `username:password`, as in Basic headers, so that they can be masked. For one person, or for all if
   * `userId` is null.
   */
  basicAuthValues(userId: string | null): string[] {
    return this.#entries.of(userId).flatMap(({ username, secretId }) => {
      const password = this.#deps.vault.peek(secretId);
      return password === null ? [] : `${username}:${password}`;
    });
  }

  #mine(loginId: string, userId: string): Entry {
    const entry = this.#entries.byId(loginId);
    if (entry?.ownerUserId !== userId) throw new HttpError(404, 'Web-Login nicht gefunden');
    return entry;
  }

  #checkNewDomain(userId: string, input: unknown): string {
    const domain = normalizeDomain(input);
    if (!domain) throw new HttpError(400, 'Das ist keine gültige Domain (z. B. example.com).');
    const reason = neverReason(domain);
    if (reason) {
      this.#deps.store.audit('human', 'web_login.refused', null, { domain, user: userId });
      throw new HttpError(422, reason);
    }
    if (this.#entries.of(userId).some((entry) => entry.domain === domain)) {
      throw new HttpError(409, `Für ${domain} gibt es schon einen Web-Login.`);
    }
    return domain;
  }

  /**
   * Runs a change of entries in one transaction. Afterwards, the values that are masked in texts must be read again.
   * That is also necessary after a rollback, because they may have been read from the uncommitted state.
   */
  #change(write: () => void): void {
    try {
      this.#deps.store.transaction(write);
    } finally {
      this.#deps.vault.generation++;
    }
  }

  #drop({ id: loginId, secretId }: Entry): void {
    const { vault } = this.#deps;
    this.#entries.delete(loginId);
    vault.removeBindings(targetOf(loginId));
    if (vault.get(secretId)) vault.unbindAndDelete(secretId, 'system');
  }
}

function targetOf(loginId: string): Target {
  return { type: 'system', id: WEB_LOGIN_TARGET + loginId };
}

function toWebLogin({ ownerUserId: _owner, secretId: _secret, ...webLogin }: Entry): WebLogin {
  return webLogin;
}

function toMeta(entry: Entry, names: ReadonlyMap<string, string | null>): WebLoginMeta {
  const { id: loginId, domain, level, lastUsed, ownerUserId } = entry;
  const ownerName = names.get(ownerUserId) ?? null;
  return { id: loginId, domain, level, agentCount: entry.agentIds.length, lastUsed, ownerUserId, ownerName };
}

/**
 * The tool `login`. Checks the run and the entry, waits for the screen, looks for a form, asks the person if the
 * entry's level requires that, and fills in the form. Every answer is a fixed sentence that contains at most the
 * domain.
 */

import type { SecretAccessResult } from '@norv/shared/records/vault';
import { theAgent } from '@norv/shared/text';
import { hostOnDomain, neverReason, normalizeDomain } from '@norv/shared/web-logins/domains';
import { skipDuringOutage } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import {
  type AccessContext,
  type Vault,
  WEB_LOGIN_CONSUMER,
  WEB_LOGIN_TARGET,
} from '#services/vault/index.ts';
import { isActiveAgentOf } from './checks.ts';
import type { Entries, Entry } from './entries.ts';
import { originAllowed } from './filler/origin.ts';
import {
  type Credentials,
  FAILURE_TEXT,
  type LoginFailure,
  type LoginPage,
  type WebLoginFiller,
} from './filler/types.ts';
import type { LoginCall } from './tool.ts';
import type { SessionWipes } from './wipes.ts';

/** One call of the tool, with the parts of the service that it uses. */
export interface LoginAttempt {
  call: LoginCall;
  store: Store;
  vault: Vault;
  entries: Entries;
  wipes: SessionWipes;
  filler: WebLoginFiller | null;
}

const FAILED = 'Anmeldung fehlgeschlagen: ';
const DAY_MS = 24 * 60 * 60_000;
const REJECTIONS_MAX = 3;
const PAUSE =
  'PAUSE: Der Nutzer steuert deinen Bildschirm noch. Beende den Lauf mit einem kurzen Satz — du wirst fortgesetzt, sobald er zurückgibt.';

export async function login(attempt: LoginAttempt): Promise<string> {
  const { call, filler, wipes } = attempt;
  const site = normalizeDomain(call.site);
  if (!site) return 'Das ist keine gültige Domain. Gib sie so an: example.com';
  if (call.blocked) {
    record(attempt, { domain: site }, 'no-access', 'Lauf ohne Zugang');
    call.step(`Anmeldung bei ${site} nicht möglich`, 'blocked');
    return call.blocked;
  }
  const entry = findEntry(attempt, site);
  if (!mayUse(attempt, entry)) return refuseWithStep(attempt, site);

  const { domain } = entry;
  const hosts = [domain, ...entry.extraHosts];
  const url = entry.loginUrl ?? `https://${domain}/`;
  if (neverReason(domain) || !originAllowed(url, hosts)) {
    record(attempt, entry, 'error', 'Adresse nicht erlaubt');
    return `${FAILED}Die Anmeldeseite liegt nicht auf der Domain des Eintrags (oder ist ein Bank- bzw. Zahlungsdienst).`;
  }
  if (!filler?.available(call.computerKey)) {
    return `${fail(attempt, entry, 'no-browser')} (Anmelden geht nur im Browser deines Computers, nicht auf deinem Rechner.)`;
  }
  const control = await call.waitForControl();
  if (control !== 'ok') return control === 'timeout' ? PAUSE : 'Abgebrochen.';
  // Run pending wipes now. They were skipped while a person had the screen, and a later wipe would end the new
  // session.
  await wipes.flushWipes(call.computerKey);

  const open = () => filler.open(call.computerKey, url, hosts, call.signal);
  const probe = await open();
  await probe.close();
  if (probe.state === 'session') {
    call.step(`Bei ${domain} schon angemeldet`, 'auto');
    return `Auf ${domain} ist keine Anmeldemaske zu sehen — du bist vermutlich schon angemeldet. Prüf mit einem Snapshot, wo du stehst.`;
  }
  if (probe.state !== 'form') return fail(attempt, entry, failureOf(probe));
  return signIn(attempt, entry, site, open);
}

/** Gets the approval that the entry's level needs, opens the form again and fills it in. */
async function signIn(
  attempt: LoginAttempt,
  entry: Entry,
  site: string,
  open: () => Promise<LoginPage>,
): Promise<string> {
  const { domain } = entry;
  if (isRejectedOften(attempt, entry)) return fail(attempt, entry, 'rejected-often');
  if (entry.level === 'approval') {
    const refusal = await askPerson(attempt, entry);
    if (refusal !== null) return refusal;
  } else {
    attempt.call.step(`Meldet sich bei ${domain} an`, 'auto');
  }

  const page = await open();
  try {
    if (page.state === 'session') {
      return `Auf ${domain} ist keine Anmeldemaske mehr zu sehen — du bist vermutlich schon angemeldet.`;
    }
    if (page.state !== 'form') return fail(attempt, entry, failureOf(page));
    // Read the entry again: the person may have changed it while this call was waiting, which can take minutes.
    const current = attempt.entries.byId(entry.id);
    if (!mayUse(attempt, current)) return refuseWithStep(attempt, site);
    if (current.level === 'free' || entry.level === 'approval') return await fill(attempt, current, page);
    // The level was changed to `approval`. Close the tab while the card is open.
    await page.close();
    return await signIn(attempt, current, site, open);
  } finally {
    await page.close();
  }
}

/**
 * Whether the site has rejected the login several times since it last worked and the person last changed it, at most a
 * day ago. A routine would otherwise type an old password each hour, until the site locks the account.
 */
function isRejectedOften({ vault }: LoginAttempt, { secretId, updated }: Entry): boolean {
  const dayAgo = new Date(Date.now() - DAY_MS).toISOString();
  const accesses = vault.accesses(secretId);
  // Each typed password is logged as "ok". A failure follows it as an entry of its own, which is the newer one.
  const worked = accesses.findIndex(
    ({ result }, index) => result === 'ok' && (accesses[index - 1]?.result ?? 'ok') === 'ok',
  );
  const rejections = accesses
    .slice(0, worked === -1 ? undefined : worked)
    .filter(({ time, error }) => error === FAILURE_TEXT.rejected && time > updated && time > dayAgo);
  return rejections.length >= REJECTIONS_MAX;
}

/** Asks for approval with a card. Returns null if the person approves, and otherwise the answer for the agent. */
async function askPerson(attempt: LoginAttempt, entry: Entry): Promise<string | null> {
  const { call } = attempt;
  const answer = await call.ask(loginCard(call.agentName, entry), entry.domain);
  if (answer.kind === 'rejected') record(attempt, entry, 'denied', 'abgelehnt');
  if (answer.kind !== 'approved') return answer.message;

  const approvedSite = normalizeDomain(answer.site) ?? entry.domain;
  const approved = findEntry(attempt, approvedSite);
  if (!mayUse(attempt, approved)) return refuse(attempt, approvedSite);
  return approved.id === entry.id
    ? null
    : 'Die Freigabe galt einer anderen Seite. Ruf login noch einmal für die richtige Seite auf.';
}

async function fill(attempt: LoginAttempt, entry: Entry, page: LoginPage): Promise<string> {
  const { call, store, vault, entries, wipes } = attempt;
  const { domain, username } = entry;
  // Keep the password, because the filler asks for the credentials once per field. Each request to the vault is
  // logged, and there must be one log entry per login.
  let password: string | null = null;
  const result = await page.fill((): Credentials => {
    password ??= vault.resolve(entry.secretId, accessContext(call, domain));
    if (password === null) throw new Error('Passwort nicht lesbar');
    return { username, password };
  });
  skipDuringOutage(() => entries.markUsed(entry.id));

  if (!mayUse(attempt, entries.byId(entry.id))) {
    // The unlock was removed while the form was being filled in. Its wipe may have run before this session began, so
    // wipe again.
    wipes.wipeSession(call.agentId, entry, store.user(call.userId) !== null);
    return refuseWithStep(attempt, domain);
  }
  switch (result.kind) {
    case 'ok':
      // The login used a separate tab, so the agent's own tabs still show the old page.
      return `Angemeldet bei ${domain}. Lade die Seite neu und prüf mit einem Snapshot, ob sie dich angemeldet zeigt.`;
    case 'second-factor':
      record(attempt, entry, '2fa', 'zweiter Faktor oder Captcha');
      return `Zweiter Faktor nötig auf ${domain}: Bitte den Nutzer mit request_takeover, den Code oder das Captcha selbst einzugeben (Norvd speichert keinen zweiten Faktor). Der Tab mit der Seite bleibt offen.`;
    case 'failed':
      return fail(attempt, entry, result.reason);
  }
}

/** Finds the person's entry whose domain matches the site. If there are several, the longest domain wins. */
function findEntry({ call, entries }: LoginAttempt, site: string): Entry | undefined {
  return entries
    .of(call.userId)
    .filter(({ domain }) => hostOnDomain(site, domain))
    .sort((one, other) => other.domain.length - one.domain.length)[0];
}

function mayUse({ call, store }: LoginAttempt, entry: Entry | undefined): entry is Entry {
  return (
    entry?.ownerUserId === call.userId &&
    entry.agentIds.includes(call.agentId) &&
    isActiveAgentOf(store, call.userId, call.agentId)
  );
}

function loginCard(agentName: string, { domain, username }: Entry): Classification {
  return {
    effect: 'internal',
    title: `${theAgent(agentName, 'start')} will sich bei ${domain} als ${username} anmelden`,
    preview: {
      kind: 'fields',
      fields: [
        { name: 'Seite', value: domain },
        { name: 'Benutzer', value: username },
        { name: 'Passwort', value: 'bleibt im Tresor — wird nur in den Browser getippt' },
      ],
    },
    alwaysAsk: 'Anmeldungen mit einem Web-Login fragen immer — jedes Mal einzeln.',
    onceOnly: true,
    risk: 'Meldet an und tippt dein Passwort in den Browser — der Agent sieht es nicht.',
  };
}

function failureOf({ state, failure }: LoginPage): LoginFailure {
  return failure ?? (state === 'foreign' ? 'foreign-domain' : 'unreachable');
}

function fail(attempt: LoginAttempt, entry: Entry, reason: LoginFailure): string {
  record(attempt, entry, 'error', FAILURE_TEXT[reason]);
  return FAILED + FAILURE_TEXT[reason];
}

function refuseWithStep(attempt: LoginAttempt, site: string): string {
  attempt.call.step(`Anmeldung bei ${site}: kein Zugang`, 'blocked');
  return refuse(attempt, site);
}

function refuse(attempt: LoginAttempt, site: string): string {
  record(attempt, { domain: site }, 'no-access', 'kein Zugang');
  return `Für ${site} hast du keinen Zugang. Sag dem Nutzer das in einem Satz — er kann dir den Zugang in den Einstellungen unter Sicherheit › Web-Logins geben. Frag nicht nach Passwörtern.`;
}

/** Adds an entry to the vault's access log. The agent gets its answer even if this fails. */
function record(
  { call, vault }: LoginAttempt,
  { domain, secretId }: { domain: string; secretId?: string },
  result: SecretAccessResult,
  note: string,
): void {
  skipDuringOutage(() => vault.logAccess(secretId ?? null, accessContext(call, domain), result, note));
}

function accessContext({ agentId, runId, taskId, userId }: LoginCall, domain: string): AccessContext {
  return {
    consumerType: 'system',
    consumerId: WEB_LOGIN_CONSUMER,
    path: WEB_LOGIN_TARGET + domain,
    actorType: 'agent',
    agentId,
    runId,
    taskId,
    userId,
  };
}

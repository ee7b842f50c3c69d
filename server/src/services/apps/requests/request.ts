/** Handles an agent's request for an app: answers at once if nothing can or must be done, or else posts a card. */
import type { Fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { AccessScope, Connection } from '@norv/shared/records/apps';
import type { AppMatch, AppRequestCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { cut, singleLine } from '@norv/shared/text';
import type { TaskFlags } from '#services/tasks/types.ts';
import { asText } from '#services/text.ts';
import { addWakeFlags } from '#services/wake-ups.ts';
import { listConnectionTools } from '../connections/records.ts';
import { signInWords } from '../connections/sign-in.ts';
import { toolNamesText } from '../gateway/names.ts';
import {
  openRequests,
  principalOf,
  REASON_MAX,
  type RequestsEngine,
  requester,
  SCOPE_TEXT,
  suffices,
} from './cards.ts';
import { type FoundService, findService, requestKey, SERVICE_MAX } from './find.ts';
import { signInRequired } from './sign-in.ts';

export interface RequestLocation {
  chatId: string;
  taskId: string | null;
  /** The run was triggered from outside. */
  external?: boolean;
  /** The chat turn runs with work tools, so the agent can use the app in the chat. */
  withTools?: boolean;
  /** On whose word the agent acts. */
  flags?(): TaskFlags;
}

export interface RequestResult {
  /** The new card or the one that is open already; null if no card is needed. */
  card: Message | null;
  /** The answer for the agent. Empty if a task is to wait for the card. */
  message: string;
  /** The service's display name. */
  name: string;
}

/**
 * The connection or catalogue app that a service's name means. Of equal accounts, one that the agent may use wins. A
 * shared account that only the owner could enable loses to the person's own one.
 */
export function findRequestedService(
  { apps }: RequestsEngine,
  service: string,
  agentId: string,
  principal = OWNER_ID,
  wanted: AccessScope = 'read',
): FoundService {
  const preference = (connection: Connection) => {
    const current = scopeOf(connection, agentId);
    const canUse = suffices(current, wanted) || Boolean(connection.userId) || isOwner(principal);
    // An account that is switched off can't be granted.
    return Number(connection.status === 'active') * 4 + Number(canUse) * 2 + Number(current !== null);
  };
  return findService(service, {
    connections: apps.connections(principal),
    catalog: apps.catalog(principal),
    preference,
  });
}

export function scopeOf(connection: Connection, agentId: string): AccessScope | null {
  return connection.agents.find((enablement) => enablement.agentId === agentId)?.scope ?? null;
}

export function request(
  engine: RequestsEngine,
  agent: Agent,
  location: RequestLocation,
  args: Fields,
): RequestResult {
  const { chatId, taskId, external, flags = () => ({}) } = location;
  const service = cut(singleLine(asText(args.service)), SERVICE_MAX);
  const reason = cut(singleLine(asText(args.reason)), REASON_MAX);
  const scope = args.scope === 'all' ? 'all' : 'read';
  if (!service) return { card: null, message: 'Welcher Dienst? „service“ fehlt.', name: '' };

  const { person, principal } = requester(engine, chatId, taskId);
  const found = findRequestedService(engine, service, agent.id, principal, scope);
  const { match, connection } = found;
  const name = match.kind === 'search' ? service : match.name;
  const enabled =
    connection &&
    alreadyEnabled(engine, connection, principal, scopeOf(connection, agent.id), scope, location);
  const answer = enabled
    ? enabled + otherAccountsText(match)
    : refusal(found, name, person, principal, engine.store.agent(agent.id));
  if (answer) return { card: null, message: answer, name };

  // A grant continues only the task or chat of its own card, so another one's card is never reused.
  const open = openRequests(engine, agent.id).find(
    (other) =>
      other.card.taskId === taskId &&
      (taskId !== null || other.message.chatId === chatId) &&
      requestKey(other.card.match) === requestKey(match) &&
      principalOf(engine, other) === principal,
  );
  if (open) {
    addWakeFlags(engine.store, open.message.id, flags());
    const waiting = `Die Anfrage für ${name} liegt schon beim Nutzer. Sag ihm höchstens kurz, wofür du es brauchst.`;
    return { card: open.message, message: taskId ? '' : waiting, name };
  }

  const card = postCard(engine, chatId, flags(), {
    type: 'app-request',
    agentId: agent.id,
    taskId,
    service,
    reason,
    scope,
    match,
    status: 'open',
    ...(external && { external }),
  });
  return { card, message: taskId ? '' : postedText(name, match, scope, location), name };
}

/** The answer for an agent that has the connection already. Posts a sign-in card if the sign-in has expired. */
function alreadyEnabled(
  engine: RequestsEngine,
  connection: Connection,
  principal: string,
  current: AccessScope | null,
  wanted: AccessScope,
  { taskId, withTools }: RequestLocation,
): string | null {
  const { id, name, slug, status, health, healthMessage } = connection;
  // A disabled connection gets no sign-in card, so the agent must not be told that there is one.
  if (!suffices(current, wanted) || status === 'disabled') return null;
  if (health === 'sign_in_required') {
    signInRequired(engine, id, healthMessage || 'Anmeldung abgelaufen');
    const { who, tellThem } = signInWords(connection, principal);
    return `${name} ist für dich freigeschaltet, aber die Anmeldung ist abgelaufen. ${who} hat dafür eine Karte „Neu anmelden“ bekommen — sag ${tellThem} in einem Satz und versuch es danach erneut.`;
  }
  if (status !== 'active') return null;
  const answer =
    taskId || withTools
      ? `Du hast ${name} schon (${SCOPE_TEXT[current]}). Die Werkzeuge heißen ${toolNamesText(slug)}. Fehlen sie dir in diesem Lauf, beende ihn mit einem Satz — beim nächsten sind sie da.`
      : `Du hast ${name} schon (${SCOPE_TEXT[current]}, Werkzeuge ${toolNamesText(slug)}) — nutzbar in Aufträgen. Leg dafür einen Auftrag an.`;
  return current === 'all' ? answer + quarantineText(engine, connection, principal) : answer;
}

/** Names the tools that no later run has either, until somebody releases them. */
function quarantineText({ apps }: RequestsEngine, connection: Connection, principal: string): string {
  const locked = listConnectionTools(apps, connection.id).filter(({ status }) => status === 'quarantined');
  if (locked.length === 0) return '';
  const names = locked.map(({ name, title }) => `„${title || name}“`).join(', ');
  const who = connection.userId || isOwner(principal) ? 'der Nutzer' : 'der Besitzer';
  return ` Weiter fehlt dir, bis ${who} es unter Werkzeuge → Apps → ${connection.name} prüft und freigibt: ${names}. Brauchst du davon etwas, sag dem Nutzer genau das.`;
}

/** Names the accounts of the same app that the request could have meant, too. */
function otherAccountsText(match: AppMatch): string {
  if (match.kind !== 'connection' || !match.accounts) return '';
  const others = match.accounts.filter(({ connectionId }) => connectionId !== match.connectionId);
  const names = others.map(({ name, account }) => `„${name}“${account ? ` (${account})` : ''}`).join(', ');
  return ` Es gibt außerdem ${names}. Geht es darum, frag mit diesem Namen noch einmal an.`;
}

/** The answer if the person could not grant a card. */
function refusal(
  { app, connection }: FoundService,
  name: string,
  person: string,
  principal: string,
  agent: Agent | null,
): string | null {
  if (app && !app.available) {
    return `${name} lässt sich gerade nicht aus Norvd verbinden (${app.reason || 'nicht verfügbar'}). Sag dem Nutzer das kurz und arbeite ohne ${name} weiter.`;
  }
  const goOn = `Sag das dem Nutzer in einem Satz und arbeite ohne ${name} weiter.`;
  const isRound = principal !== person;
  if (isRound && (!connection || !isOwner(person))) {
    const granted = connection ? 'freigegeben und für dich freigeschaltet hat' : 'freigegeben hat';
    return `In Runden mit weiteren Menschen gibt es nur Apps, die der Besitzer für alle ${granted} — die Konten Einzelner sähe die ganze Runde. ${goOn}`;
  }
  if (connection && !connection.userId && !isOwner(person)) {
    // The owner doesn't see a member's private agent.
    const condition = agent?.visibility === 'private' ? ', wenn du nicht mehr privat bist' : '';
    return `${name} ist für alle verbunden, freischalten kann es nur der Besitzer${condition} (oder der Nutzer verbindet unter Werkzeuge → Apps ein eigenes Konto). ${goOn}`;
  }
  return null;
}

function postCard(engine: RequestsEngine, chatId: string, flags: TaskFlags, card: AppRequestCard): Message {
  const { store } = engine;
  const { agentId, taskId, service, scope, match } = card;
  return store.transaction(() => {
    const message = store.addMessage({ chatId, author: 'agent', agentId, taskId, card });
    addWakeFlags(store, message.id, flags);
    store.audit(agentId, 'app.request', message.id, { service, hit: match.kind, scope, taskId });
    store.afterCommit(() => engine.emitMessage(message, true));
    return message;
  });
}

function postedText(
  name: string,
  match: AppMatch,
  scope: AccessScope,
  { withTools }: RequestLocation,
): string {
  const action = {
    connection: `für dich freizuschalten (${SCOPE_TEXT[scope]})`,
    catalog: 'zu verbinden und für dich freizuschalten',
    search: 'zu suchen und zu verbinden (nicht im Katalog)',
  }[match.kind];
  const next = withTools
    ? 'Sobald er freischaltet, meldet sich Norvd bei dir, und du machst hier im Chat weiter.'
    : 'Sobald er freischaltet, weckt Norvd dich; dann legst du den Auftrag an.';
  return `Der Nutzer hat eine Karte bekommen, ${name} ${action}. Sag ihm in einem Satz, wofür du es brauchst — frag nie nach Tokens oder Passwörtern. ${next}`;
}

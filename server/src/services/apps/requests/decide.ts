/** Closes app requests: by a person's decision, by an enablement made elsewhere, or because a connection is gone. */
import type { AppRequestDecision } from '@norv/shared/api/cards';
import type { AccessScope, Connection } from '@norv/shared/records/apps';
import type { AppMatch } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { inertLine } from '#prompts/result-block.ts';
import { changeCard } from '#services/announce.ts';
import { appRejected } from '#services/tasks/cards/texts.ts';
import { wakeFlags } from '#services/wake-ups.ts';
import { setAgentConnection } from '../gateway/enablements.ts';
import { toolNamesText } from '../gateway/names.ts';
import {
  openRequests,
  principalOf,
  REASON_MAX,
  type RequestMessage,
  type RequestsEngine,
  SCOPE_TEXT,
  suffices,
} from './cards.ts';
import { accountChoice, activeAccounts, connectionMatch, MIN_SCORE, score } from './find.ts';
import { scopeOf } from './request.ts';

/** Grants or rejects a request. The caller checks that the person may decide cards in that chat. */
export function decideAppRequest(
  engine: RequestsEngine,
  messageId: string,
  decision: AppRequestDecision,
  userId: string,
): Message {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'app-request') throw new HttpError(404, 'Keine App-Anfrage gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Die Anfrage ist schon erledigt');
  return store.transaction(() =>
    decision.decision === 'reject'
      ? reject(engine, { message, card }, decision.rationale ?? '')
      : grant(engine, { message, card }, decision, userId),
  );
}

/** Call after a person has enabled a connection for an agent or shared it: finishes the requests that this fulfils. */
export function syncAppRequests(engine: RequestsEngine, connectionId: string): void {
  const connection = engine.apps.connection(connectionId);
  if (connection.status !== 'active') return;
  for (const open of openRequests(engine)) {
    const scope = scopeOf(connection, open.card.agentId);
    if (!isUsableFor(connection, principalOf(engine, open))) continue;
    if (!suffices(scope, open.card.scope) || !fulfils(engine, connection, open.card.match)) continue;
    engine.store.transaction(() => finishGrant(engine, open, connection, scope));
  }
}

/**
 * Lets the requests expire that agents have made in a chat outside of tasks. A granted request expires too, if its
 * agent has not continued yet.
 */
export function expireRequests(engine: RequestsEngine, chatId: string, hint: string): void {
  const { store } = engine;
  const granted = store.waitingTurns({ cause: 'app', chatId }).map(({ ref }) => store.message(ref));
  for (const message of [...granted, ...openRequests(engine).map(({ message }) => message)]) {
    if (message?.chatId !== chatId || message.card?.type !== 'app-request') continue;
    const { card } = message;
    if (card.taskId !== null) continue;
    changeCard(engine, message.id, { ...card, status: 'expired', hint });
  }
}

/** Points the open requests for a removed connection to another account of its app, or lets them expire. */
export function replaceRemoved(engine: RequestsEngine, connectionId: string, appId: string | null): void {
  const { store, apps, tasks } = engine;
  for (const open of openRequests(engine)) {
    const { message, card } = open;
    if (card.match.kind !== 'connection') continue;
    const { accounts, ...match } = card.match;
    const isTarget = match.connectionId === connectionId;
    if (!isTarget && !accounts?.some((account) => account.connectionId === connectionId)) continue;

    const remaining = activeAccounts(apps.connections(principalOf(engine, open)), appId);
    const [first] = remaining;
    const choice = accountChoice(remaining);
    if (!isTarget) {
      changeCard(engine, message.id, { ...card, match: { ...match, ...choice } });
    } else if (first && !match.named) {
      changeCard(engine, message.id, { ...card, match: { ...connectionMatch(first), ...choice } });
    } else {
      store.transaction(() => {
        changeCard(engine, message.id, { ...card, status: 'expired', hint: 'Verbindung wurde entfernt' });
        const text = `${card.service} wurde entfernt. Mach ohne weiter oder schließ den Auftrag ehrlich ab.`;
        tasks.cardDecided(message.id, card.taskId, { ok: false, text });
      });
    }
  }
}

export function wakeCallText({ store, apps }: RequestsEngine, messageId: string): string | null {
  const card = store.message(messageId)?.card;
  if (card?.type !== 'app-request' || card.status !== 'done' || !card.connectionId) return null;
  const connection = apps.findConnection(card.connectionId);
  if (!connection) return null;
  const reason = card.reason && ` („${inertLine(card.reason)}“)`;
  return [
    '<wake_up kind="app">',
    `Der Nutzer hat dir eben ${inertLine(connection.name)} freigeschaltet (${SCOPE_TEXT[card.scope]}) — du hattest danach gefragt${reason}. In Aufträgen heißen die Werkzeuge ${toolNamesText(connection.slug)}.`,
    'Hing eine Bitte des Nutzers daran, leg jetzt den Auftrag an (`create_task`, mit allem Nötigen aus dem Chat) und sag in einem Satz, dass es losgeht. Gibt es nichts mehr zu tun, antworte exakt: STILL',
    '</wake_up>',
  ].join('\n');
}

function reject(engine: RequestsEngine, { message, card }: RequestMessage, given: string): Message {
  const { store, tasks } = engine;
  const { service, taskId } = card;
  const rationale = cut(store.mask(given.trim(), store.maskUser(message)), REASON_MAX);
  const updated = changeCard(engine, message.id, {
    ...card,
    status: 'rejected',
    ...(rationale && { hint: rationale }),
  });
  store.audit('human', 'app.request.rejected', message.id, { service, rationale });
  tasks.cardDecided(message.id, taskId, { ok: false, text: appRejected({ service, hint: rationale }) });
  return updated;
}

function grant(
  engine: RequestsEngine,
  open: RequestMessage,
  decision: AppRequestDecision,
  userId: string,
): Message {
  const { apps } = engine;
  const { agentId, service, match } = open.card;
  const connectionId = decision.connectionId || (match.kind === 'connection' && match.connectionId);
  if (!connectionId) throw new HttpError(400, `Erst ${service} verbinden, dann freischalten.`);
  const connection = apps.mustManage(connectionId, userId);
  if (!isUsableFor(connection, principalOf(engine, open)))
    throw new HttpError(404, 'Verbindung nicht gefunden');
  if (connection.status !== 'active') {
    throw new HttpError(
      409,
      `${connection.name} ist nicht aktiv — erst testen und aktivieren, dann freischalten.`,
    );
  }
  const scope = decision.scope ?? open.card.scope;
  setAgentConnection(apps, agentId, connectionId, scope);
  const updated = finishGrant(engine, open, connection, scope);
  syncAppRequests(engine, connectionId);
  return updated;
}

/** Closes the card and lets the work go on. Call in a transaction, so that a task's prompt is stored with the card. */
function finishGrant(
  engine: RequestsEngine,
  open: RequestMessage,
  connection: Connection,
  scope: AccessScope,
): Message {
  const { store, tasks } = engine;
  const { message, card } = open;
  const { id: connectionId, name, slug } = connection;
  const hint = `${name} freigeschaltet (${SCOPE_TEXT[scope]})`;
  const updated = changeCard(engine, message.id, { ...card, status: 'done', connectionId, scope, hint });
  store.audit('human', 'app.request.done', message.id, { service: card.service, connectionId, scope });
  const text = `Der Nutzer hat dir ${hint}. Die Werkzeuge heißen ${toolNamesText(slug)}.`;
  if (!tasks.cardDecided(message.id, card.taskId, { ok: true, text })) {
    continueInChat(engine, open, connection, scope);
  }
  return updated;
}

/**
 * Continues the work after a grant outside a task. If the agent's chat turns have work tools, it continues in the chat.
 * Otherwise, or if it asked on the word of others, it is woken, so that it creates a task, which keeps their limits.
 */
function continueInChat(
  engine: RequestsEngine,
  { message, card }: RequestMessage,
  { name, slug }: Connection,
  scope: AccessScope,
): void {
  const { store, chatRun, waiting } = engine;
  const chat = store.chat(message.chatId);
  const agent = store.agent(card.agentId);
  const isOwnChat = chat && agent && chat.type !== 'group' && chat.agentId === agent.id;
  const { handBack, chain = [] } = wakeFlags(store, message.id);
  const isLimited = card.external || handBack || chain.length > 0;
  const goesOnHere = isOwnChat && !isLimited && chatRun.on(agent, {});
  const text = `Freigeschaltet: ${inertLine(name)} (${SCOPE_TEXT[scope]}) — du hattest danach gefragt. Die Werkzeuge heißen ${toolNamesText(slug)}. Hing eine Bitte des Nutzers daran, mach jetzt hier mit ihr weiter.`;
  const { id: ref, chatId } = message;
  waiting.add({ cause: 'app', ref, agentId: card.agentId, chatId, text: goesOnHere ? text : null });
}

/** A person's connection serves only that person's requests, never another person's or a round's. */
function isUsableFor({ userId }: Connection, principal: string): boolean {
  return !userId || userId === principal;
}

function fulfils({ apps }: RequestsEngine, { id, appId, name }: Connection, match: AppMatch): boolean {
  switch (match.kind) {
    case 'connection':
      if (match.connectionId === id) return true;
      return !match.named && appId !== null && apps.findConnection(match.connectionId)?.appId === appId;
    case 'catalog':
      return match.appId === appId;
    case 'search':
      return score(match.search, [name]) >= MIN_SCORE;
  }
}

/**
 * Routines that run when another service calls their secret address.
 *
 * An accepted call is stored as an event. A message routine posts its text in the same transaction. Otherwise the agent
 * is woken with up to ten events. They count as processed once its model has read them. Until then they wait, and every
 * tick tries again.
 */

import { type Routine, WEBHOOK_MAX_PER_DAY } from '@norv/shared/records/routine';
import { counted, cut, trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { berlin, berlinTimestamp } from '#base/time/berlin-time.ts';
import { hookTokenMatches, newHookToken, openHookToken, readBody } from '#base/webhook-intake.ts';
import { attempt } from '#db/attempt.ts';
import { dayCount, setDayCount } from '#db/store/core.ts';
import { tellPeople } from '../announce.ts';
import { EXTERNAL_BUDGET_HELD } from '../budget/texts.ts';
import { countRun, emitRoutine, postAsAgent, setHint, tellBrokenOff } from './announce.ts';
import { end } from './change.ts';
import type { Routines } from './index.ts';
import { reasonText, restingHint, wakeObstacle } from './reasons.ts';
import { isRetired } from './retired.ts';
import { fillTemplate, selectHeaders } from './template.ts';
import {
  PROBE,
  type RoutineCall,
  type RoutinesEngine,
  type RunOutcome,
  type WakeUp,
  type WebhookReply,
} from './types.ts';
import { TEXT_MAX } from './values.ts';
import { webhookWakeText } from './wake-text.ts';

const EVENT_STORE_MAX = 16_000;
const EVENTS_PER_RUN = 10;
/** The pause after a start that failed for an unknown reason, such as a revoked login or a broken command line. */
const PAUSE_MS = 60 * 60_000;
/** The beginning of a routine's hint while its events wait. */
const EVENTS_WAIT = 'Ereignisse warten: ';
const FILLED_TEXT_MAX = 2 * TEXT_MAX;

/** Makes a new token and returns it. The old address stops working. */
export function generateWebhook(engine: RoutinesEngine, routineId: string): string {
  const { store, vault } = engine;
  requireWebhook(engine, routineId);
  const { token, hash, sealed } = newHookToken(vault.key);
  store.setRoutineWebhook(routineId, hash, sealed);
  return token;
}

/**
 * Returns the address with its token. Creates a new token if the stored one cannot be decrypted with the current key.
 */
export function webhookUrl(
  engine: RoutinesEngine,
  routineId: string,
  base: string,
): { url: string; path: string } {
  const { store, vault } = engine;
  requireWebhook(engine, routineId);
  const stored = openHookToken(vault.key, store.routineWebhook(routineId).token);
  const path = `/hook/${routineId}/${stored ?? generateWebhook(engine, routineId)}`;
  return { url: trimTrailing(base, '/') + path, path };
}

/** Whether the new routine changes the replaced one in place, so that other services can go on calling its address. */
export function keepsAddress(
  engine: Pick<RoutinesEngine, 'store'>,
  replaced: Routine | null,
  { trigger, kind }: Pick<Partial<Routine>, 'trigger' | 'kind'>,
): replaced is Routine {
  const isSame = replaced?.trigger === 'webhook' && trigger === 'webhook' && replaced.kind === kind;
  return isSame && !isRetired(engine, replaced.id);
}

function requireWebhook(engine: RoutinesEngine, routineId: string): void {
  const routine = engine.store.routine(routineId);
  if (routine?.trigger !== 'webhook' || routine.status === 'ended' || isRetired(engine, routineId)) {
    throw new HttpError(404, 'Webhook-Routine nicht gefunden');
  }
}

export function webhookTokenMatches({ store }: RoutinesEngine, routineId: string, token: string): boolean {
  return hookTokenMatches(store.routineWebhook(routineId).hash, token);
}

const refusal = (status: number, error: string): WebhookReply => ({ status, body: { error } });

/**
 * Accepts or refuses a call from outside, and returns the answer for its sender. Must contain no `await`, so that
 * simultaneous calls cannot exceed the daily limit.
 */
export function receiveRoutineCall(
  routines: Routines,
  routineId: string,
  token: string | typeof PROBE,
  call: RoutineCall,
  now = routines.engine.now(),
): WebhookReply {
  const { engine, running } = routines;
  const { store } = engine;
  const routine = store.routine(routineId);
  const isKnown =
    routine?.trigger === 'webhook' &&
    routine.status !== 'ended' &&
    (token === PROBE ? !isRetired(engine, routineId) : webhookTokenMatches(engine, routineId, token));
  if (!isKnown) return refusal(404, 'Unbekannter Webhook');
  if (routine.status === 'paused' || restingHint(engine, routine)) return refusal(409, 'Routine pausiert');

  const max = routine.maxPerDay ?? WEBHOOK_MAX_PER_DAY[routine.kind];
  const today = berlin(now);
  const count = hookCount(engine, routineId, today);
  if (count >= max) {
    const hint = `Tagesgrenze von ${max} Aufrufen erreicht`;
    if (routine.hint !== hint) setHint(engine, routineId, hint);
    if (count === max) tellOfFullDay(engine, routine, max, today.date);
    return refusal(429, `Tagesgrenze erreicht (${max})`);
  }

  const { method, body, size } = call;
  const [contentType = null] = [call.headers['content-type']].flat();
  const headers = selectHeaders(call.headers);
  const event = store.transaction(() => {
    const stored = { routineId, method, contentType, headers, body: cut(body, EVENT_STORE_MAX), size };
    const { id } = store.addRoutineEvent(stored);
    setDayCount(store, hookDayKey(routineId), today.date, count + 1);
    const actor = token === PROBE ? 'human' : 'external';
    store.audit(actor, 'routine.webhook', routineId, { event: id, size, type: contentType });
    if (routine.kind === 'message') {
      const values = { value: readBody(body, contentType), body, headers };
      const text = fillTemplate(routine.text, values).trim() || routine.text;
      postAsAgent(engine, routine, cut(text, FILLED_TEXT_MAX));
      store.markRoutineEvents([id], 'processed');
      countRun(engine, routineId, now);
    }
    return id;
  });
  // The call is stored, so an error here must not make the sender repeat it.
  attempt('Webhook-Routine', () => {
    if (routine.kind === 'agent') {
      agentRun(routines, routineId);
      emitRoutine(engine, routineId);
    }
    // During a run, keep all events: those of the run may have to wait again.
    if (!running.has(routineId)) store.cleanUpRoutineEvents(routineId);
  });
  return { status: 202, body: { ok: true, event } };
}

/**
 * Tells people that further calls of the day are refused. Also counts the refused call, so that people read this only
 * once a day.
 */
function tellOfFullDay(
  engine: RoutinesEngine,
  { id, title, chatId }: Routine,
  max: number,
  day: string,
): void {
  const { store } = engine;
  store.transaction(() => {
    setDayCount(store, hookDayKey(id), day, max + 1);
    const text = `„${title}“ hat die Tagesgrenze von ${max} Aufrufen erreicht. Bis Mitternacht werden weitere abgelehnt.`;
    tellPeople(engine, chatId, text);
  });
}

function hookDayKey(routineId: string): string {
  return `routine-hook:${routineId}`;
}

/** Returns how many calls were accepted today. Also counts the stored events, because older versions had no counter. */
function hookCount(
  { store }: RoutinesEngine,
  routineId: string,
  { year, month, day, date }: ReturnType<typeof berlin>,
): number {
  const since = berlinTimestamp(year, month, day, 0, 0).toISOString();
  return Math.max(
    dayCount(store, hookDayKey(routineId), date),
    store.countRoutineEvents(routineId, { since }),
  );
}

/**
 * Wakes the agent if events are waiting and nothing prevents a start. With `again`, a reason for waiting is recorded
 * only if it has changed. Returns whether the routine is running or waits in the queue for the budget.
 */
export function agentRun(routines: Routines, routineId: string, { again = false } = {}): boolean {
  const { engine, running, pauses } = routines;
  const { store, externalBudget } = engine;
  if (running.has(routineId)) return true;
  if (store.countRoutineEvents(routineId, { status: 'new' }) === 0) {
    if (isRetired(engine, routineId) && store.routine(routineId)?.status !== 'ended') {
      end(engine, routineId, 'norv', { reason: 'ersetzt', silent: true });
    }
    return false;
  }
  const routine = store.routine(routineId);
  const agent = routine?.status === 'active' && !restingHint(engine, routine) && store.agent(routine.agentId);
  if (!agent || (again && (pauses.get(routineId) ?? 0) > engine.now().getTime())) return false;

  const obstacle = wakeObstacle(engine, routine, agent);
  if (obstacle) {
    suspend(engine, routine, obstacle, again);
    return false;
  }
  // In a round, the agent's post reserves its budget share itself.
  const isRound = store.isRound(routine.chatId);
  const budgetKey = `routine:${routineId}`;
  if (!isRound && externalBudget.wouldWait(budgetKey)) {
    externalBudget.whenFree(budgetKey, () => {
      if (!agentRun(routines, routineId, { again: true })) externalBudget.forget(budgetKey);
    });
    suspend(engine, routine, EXTERNAL_BUDGET_HELD, again);
    return true;
  }
  // The wake-up may end before `wake` returns, so register it first.
  const report = routines.begin(routineId);
  engine.wake(
    agent.id,
    { kind: 'routine', routineId },
    {
      ...report,
      ...(!isRound && { externalHold: budgetKey }),
    },
  );
  return true;
}

/**
 * Records why events wait. People read one line about each wait, but none if the events only wait for their share of
 * the budget.
 */
function suspend(
  engine: RoutinesEngine,
  { id, title, chatId }: Routine,
  reason: string,
  again: boolean,
): void {
  const { store } = engine;
  const hint = EVENTS_WAIT + reason;
  const before = store.routine(id)?.hint ?? '';
  if (again && before === hint) return;
  const isKnown = before.startsWith(EVENTS_WAIT) && before !== EVENTS_WAIT + EXTERNAL_BUDGET_HELD;
  store.transaction(() => {
    store.audit('norv', 'routine.suspended', id, { reason });
    setHint(engine, id, hint);
    if (isKnown || reason === EXTERNAL_BUDGET_HELD) return;
    const calls = counted(store.countRoutineEvents(id, { status: 'new' }), 'Aufruf', 'Aufrufe');
    tellPeople(engine, chatId, `„${title}“ wartet (${calls}) — ${reason}`);
  });
}

/**
 * Returns the wake-up text with the oldest waiting events, and notes them in the wake-up. They stay marked as waiting.
 */
export function webhookWakeCall({ engine, running }: Routines, routine: Routine): string | null {
  const { store, now } = engine;
  const { id } = routine;
  const events = store.routineEvents(id, { status: 'new', limit: EVENTS_PER_RUN });
  if (events.length === 0) return null;
  const wakeUp = running.get(id);
  if (wakeUp) wakeUp.events = events.map((event) => event.id);
  const rest = store.countRoutineEvents(id, { status: 'new' }) - events.length;
  return webhookWakeText(routine, events, rest, now());
}

/**
 * Records how the wake-up ended. If the model has read its events, they are processed, even after a failure, because
 * the agent may have acted on them. Otherwise they wait again. Call in a transaction. Returns whether the next events
 * may follow at once.
 */
export function settleEvents(
  { engine, pauses }: Routines,
  routine: Routine,
  wakeUp: WakeUp,
  outcome: RunOutcome,
  now: Date,
): boolean {
  const { store } = engine;
  const { id } = routine;
  if (outcome.kind === 'none') return true;
  const isDone = outcome.kind === 'ok' || outcome.kind === 'silent';
  const isStopped = outcome.kind === 'error' && outcome.stopped === true;
  // A person who stops the run wants no other one for the same events.
  const isRead = isDone || wakeUp.isRead || isStopped;
  store.markRoutineEvents(wakeUp.events, isRead ? 'processed' : 'new');
  store.cleanUpRoutineEvents(id);
  if (isDone) {
    countRun(engine, id, now);
  } else if (!isStopped) {
    const reason = reasonText(engine, outcome.reason);
    if (isRead) {
      store.audit('norv', 'routine.failed', id, { reason });
      setHint(engine, id, `Letzter Lauf fehlgeschlagen: ${reason}`);
      tellBrokenOff(engine, routine, wakeUp.events.length, `: ${trimTrailing(reason, '.')}`);
    } else {
      suspend(engine, routine, reason, true);
      // The harness had started, and no known obstacle says when it can work again.
      const agent = wakeUp.runId && store.agent(routine.agentId);
      if (agent && !wakeObstacle(engine, routine, agent)) pauses.set(id, now.getTime() + PAUSE_MS);
    }
  }
  return isRead;
}

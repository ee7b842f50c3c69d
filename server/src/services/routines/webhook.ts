/**
 * Routines that run when another service calls their secret address.
 *
 * An accepted call is stored as an event. A message routine posts its text in the same transaction. Otherwise the call
 * waits for the agent in the queue of waiting turns (`engine/waiting/causes/webhooks.ts`).
 */

import { type Routine, WEBHOOK_MAX_PER_DAY } from '@norv/shared/records/routine';
import { cut, cutWithEllipsis, trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { berlin, berlinTimestamp } from '#base/time/berlin-time.ts';
import { hookTokenMatches, newHookToken, openHookToken, readBody } from '#base/webhook-intake.ts';
import { attempt } from '#db/attempt.ts';
import { dayCount, setDayCount } from '#db/store/core.ts';
import { tellPeople } from '../announce.ts';
import { countRun, emitRoutine, postAsAgent, setHint } from './announce.ts';
import type { Routines } from './index.ts';
import { restingHint } from './reasons.ts';
import { isRetired } from './retired.ts';
import { fillTemplate, selectHeaders } from './template.ts';
import { EVENT_STORE_MAX, PROBE, type RoutineCall, type RoutinesEngine, type WebhookReply } from './types.ts';
import { webhookWakeText } from './wake-text.ts';

const FILLED_TEXT_MAX = 16_000;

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
  { engine }: Routines,
  routineId: string,
  token: string | typeof PROBE,
  call: RoutineCall,
  now = engine.now(),
): WebhookReply {
  const { store, waiting } = engine;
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
      postAsAgent(engine, routine, cutWithEllipsis(text, FILLED_TEXT_MAX));
      countRun(engine, routineId, now);
    } else {
      const { agentId, chatId } = routine;
      waiting.add({
        cause: 'webhook',
        ref: routineId,
        agentId,
        chatId,
        text: id,
        created: now.toISOString(),
      });
      emitRoutine(engine, routineId);
    }
    return id;
  });
  // The call is stored, so an error here must not make the sender repeat it.
  attempt('Webhook-Routine', () => store.cleanUpRoutineEvents(routineId));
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

/**
 * Tells people that a call was refused before it was stored, or lost through an error, because its sender may not
 * repeat it. They read this once a day. Does nothing for an invalid address, and while the routine is paused.
 */
export function tellRefusedRoutineCall(
  engine: RoutinesEngine,
  routineId: string,
  token: string,
  reason: string,
): void {
  const { store, now } = engine;
  const routine = store.routine(routineId);
  if (routine?.status !== 'active' || !webhookTokenMatches(engine, routineId, token)) return;
  const [key, day] = [`routine-refused:${routineId}`, berlin(now()).date];
  if (dayCount(store, key, day) > 0) return;
  const text =
    `„${routine.title}“ hat einen Aufruf abgewiesen („${reason}“). Was der Absender nicht von selbst wiederholt, fehlt. ` +
    'Weitere solche Aufrufe meldet Norvd heute nicht mehr.';
  store.transaction(() => {
    setDayCount(store, key, day, 1);
    tellPeople(engine, routine.chatId, text);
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
  return Math.max(dayCount(store, hookDayKey(routineId), date), store.countRoutineEvents(routineId, since));
}

/** Returns the wake-up text with these calls. Null if none of them is left. */
export function webhookWakeCall(
  { store, now }: RoutinesEngine,
  routine: Routine,
  calls: readonly string[],
): string | null {
  const events = calls.flatMap((id) => store.routineEvent(id) ?? []);
  if (events.length === 0) return null;
  const rest = store.waitingRoutineCalls(routine.id).count - calls.length;
  return webhookWakeText(routine, events, store.routineEvents(routine.id), rest, now());
}

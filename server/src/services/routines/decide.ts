/** A person's decision on the card of a proposed routine. */

import type { RoutineDecision } from '@norv/shared/api/cards';
import type { RoutineCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Routine } from '@norv/shared/records/routine';
import { HttpError } from '#base/http-error.ts';
import { runsPerDay, scheduleText } from '#base/time/schedule-language.ts';
import { emitRoutine, tellSilentTimes } from './announce.ts';
import { end } from './change.ts';
import { restingHint } from './reasons.ts';
import { retire } from './retired.ts';
import { countFromNow, routineSchedule } from './schedules.ts';
import type { RoutinesEngine } from './types.ts';
import { checkedText, cleanTitle, SCHEDULE_REFUSAL, WEBHOOK_SCHEDULE_TEXT } from './values.ts';
import { generateWebhook, keepsAddress } from './webhook.ts';

/**
 * Sets up a proposed routine or rejects it. The caller checks that the person may do so. The routine, its token, the
 * end of the replaced routine and the card's new state are stored in one transaction. One proposal therefore creates at
 * most one routine, even after several clicks or a crash. A webhook routine that replaces one of the same kind changes
 * it in place, because another service knows its address. Calls that wait for a replaced routine are not lost
 * (`retired.ts`).
 */
export function decideRoutine(engine: RoutinesEngine, messageId: string, decision: RoutineDecision): Message {
  const { store } = engine;
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'routine') throw new HttpError(404, 'Kein Routine-Vorschlag gefunden');
  if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
  if (!store.agent(card.agentId)) throw new HttpError(404, 'Agent nicht gefunden');
  if (decision.decision === 'create') return create(engine, message, card, decision);
  return store.transaction(() => {
    store.audit('human', 'routine.rejected', messageId, { title: card.title });
    return storeCard(engine, messageId, { ...card, status: 'rejected' });
  });
}

function create(
  engine: RoutinesEngine,
  message: Message,
  card: RoutineCard,
  decision: RoutineDecision,
): Message {
  const { store } = engine;
  const { id: messageId } = message;
  const { agentId, kind, trigger = 'time', requestedBy = store.requesterIn(message.chatId), replaces } = card;
  const values = decidedValues(card, decision);
  const { title, schedule } = values;
  return store.transaction(() => {
    const maxPerDay = trigger === 'webhook' ? card.runsPerDay : null;
    const found = replaces === null ? null : store.routine(replaces);
    const replaced = found?.status === 'ended' ? null : found;
    const chatId = replaced ? chatAfterChange(engine, replaced, message.chatId) : message.chatId;
    const changed = keepsAddress(engine, replaced, card)
      ? store.updateRoutine(replaced.id, {
          ...{ title, chatId, requestedBy, messageId, maxPerDay },
          text: values.text,
          status: 'active',
        })
      : null;
    if (changed) engine.waiting.move({ cause: 'webhook', ref: changed.id }, chatId);
    if (replaced && !changed) {
      if (store.waitingRoutineCalls(replaced.id).count > 0) {
        retire(engine, replaced.id);
        emitRoutine(engine, replaced.id);
      } else {
        end(engine, replaced.id, 'human', { reason: `ersetzt durch „${title}“`, silent: true });
      }
    }
    const routine =
      changed ??
      store.createRoutine({
        workspaceId: store.agent(agentId)?.workspaceId ?? '',
        ...{ agentId, chatId, kind, trigger, title, schedule, maxPerDay, requestedBy, messageId },
        text: values.text,
        alsoAtNight: values.alsoAtNight,
      });
    if (trigger === 'time') countFromNow(store, routine, engine.now());
    else if (!changed) generateWebhook(engine, routine.id);
    store.audit('human', 'routine.set_up', routine.id, { title, schedule, kind, trigger });
    emitRoutine(engine, routine.id);
    if (schedule !== card.schedule) tellSilentTimes(engine, routine);
    const isChanged =
      title !== card.title ||
      values.text !== card.text ||
      schedule !== card.schedule ||
      values.alsoAtNight !== card.alsoAtNight;
    return storeCard(engine, messageId, {
      ...card,
      ...values,
      status: 'applied',
      routineId: routine.id,
      ...(isChanged && { changed: true }),
    });
  });
}

/**
 * The chat of a routine that was changed on a card in `cardChat`. A routine of a project stays there if the card is in a
 * chat without a project, because its agent works with the project's folder and briefing. If the project is archived,
 * the routine would rest there.
 */
function chatAfterChange(engine: RoutinesEngine, replaced: Routine, cardChat: string): string {
  const { store } = engine;
  const keepsProject = store.chatProject(replaced.chatId) !== null && store.chatProject(cardChat) === null;
  return keepsProject && restingHint(engine, replaced) === null ? replaced.chatId : cardChat;
}

type Values = Pick<
  RoutineCard,
  'title' | 'text' | 'schedule' | 'scheduleText' | 'alsoAtNight' | 'runsPerDay'
>;

/** Returns the proposal with the person's changes. Throws if they are invalid, and the card then stays open. */
function decidedValues(card: RoutineCard, decision: RoutineDecision): Values {
  const title = cleanTitle(decision.title ?? card.title) || card.title;
  if (card.trigger === 'webhook') {
    const text = checkedText(decision.text ?? card.text);
    const { runsPerDay: maxPerDay } = card;
    const scheduleText = WEBHOOK_SCHEDULE_TEXT;
    return { title, text, schedule: '', scheduleText, alsoAtNight: false, runsPerDay: maxPerDay };
  }
  const entered = (decision.schedule ?? card.schedule).trim();
  const schedule = routineSchedule(entered);
  if (!schedule) throw new HttpError(400, SCHEDULE_REFUSAL);
  const { alsoAtNight = card.alsoAtNight } = decision;
  return {
    title,
    text: checkedText(decision.text ?? card.text),
    schedule: entered,
    scheduleText: scheduleText(schedule),
    alsoAtNight,
    runsPerDay: runsPerDay(schedule, !alsoAtNight),
  };
}

function storeCard(engine: RoutinesEngine, messageId: string, card: RoutineCard): Message {
  const { store } = engine;
  const message = store.updateMessage(messageId, { card });
  if (!message) throw new Error('The message of the card is missing');
  store.afterCommit(() => engine.emit({ type: 'message.updated', message }));
  return message;
}

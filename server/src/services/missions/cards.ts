/** The two cards of a mission, its events and its chat lines. Each function may be called inside a transaction. */

import { isDeepStrictEqual } from 'node:util';
import type { CardOf, RunningMission } from '@norv/shared/records/cards';
import type { Mission, MissionStep, MissionView } from '@norv/shared/records/mission';
import { CEO_ID } from '@norv/shared/team/people';
import { counted, truncate } from '@norv/shared/text';
import { sections } from '#prompts/text.ts';
import { changeCard } from '#services/announce.ts';
import { type OpenCheck, openChecks, proposedIn, readMission, runningIn, setMission } from './rows.ts';
import type { MissionsEngine } from './state.ts';

type CardEngine = Pick<MissionsEngine, 'store' | 'emit' | 'emitMessage'>;

const CARD_GOAL_MAX = 160;

/** Converts a mission to the form for clients, without the instructions of its steps. */
export function missionView(mission: Mission): MissionView {
  return { ...mission, steps: mission.steps.map(({ brief: _brief, ...step }) => step) };
}

/**
 * Updates a mission's status from its open decisions, stores its card with the current view and emits both. Call after
 * every change of a mission or step. `change` sets fields of the card; `hint: undefined` removes the hint. The chat's
 * open plans name the running missions, so their cards change with a mission's start and end.
 */
export function refreshMissionCard(
  engine: CardEngine,
  missionId: string,
  change: Partial<Pick<CardOf<'mission'>, 'status' | 'hint'>> = {},
): Mission | null {
  const { store } = engine;
  return store.transaction(() => {
    let mission = readMission(store, missionId);
    if (mission?.status === 'running' || mission?.status === 'waiting') {
      const status = openChecks(store, mission).length > 0 ? 'waiting' : 'running';
      if (status !== mission.status) {
        setMission(store, missionId, { status });
        mission = readMission(store, missionId);
      }
    }
    if (!mission) return null;
    const view = missionView(mission);
    const card = mission.messageId ? store.message(mission.messageId)?.card : null;
    if (mission.messageId && card?.type === 'mission') {
      const { running, ...current } = { ...card, ...change, mission: view };
      changeCard(engine, mission.messageId, {
        ...current,
        ...(current.status === 'open' && running && { running }),
      });
    }
    if (mission.status !== 'proposed') renewOpenPlans(engine, mission.chatId);
    store.afterCommit(() => engine.emit({ type: 'mission.updated', mission: view }));
    return mission;
  });
}

/** Stores the running missions on the cards of the chat's open plans, if they have changed. */
function renewOpenPlans(engine: CardEngine, chatId: string): void {
  const { store } = engine;
  const plans = proposedIn(store, chatId);
  if (plans.length === 0) return;
  const running = runningIn(store, chatId);
  for (const planId of plans) {
    const messageId = readMission(store, planId)?.messageId;
    const card = messageId ? store.message(messageId)?.card : null;
    if (!messageId || card?.type !== 'mission' || card.status !== 'open') continue;
    const isCurrent = isDeepStrictEqual(messagesOf(card.running ?? []), messagesOf(running));
    if (!isCurrent) changeCard(engine, messageId, { ...card, running });
  }
}

/** The cards identify the missions, because a stored goal may be masked. */
function messagesOf(missions: readonly RunningMission[]): (string | null)[] {
  return missions.map(({ messageId }) => messageId);
}

/** Marks a plan as replaced by a newer one, and closes its card. */
export function supersede(engine: CardEngine, missionId: string): void {
  setMission(engine.store, missionId, { status: 'superseded' });
  refreshMissionCard(engine, missionId, { status: 'outdated', hint: 'Durch einen neuen Plan ersetzt.' });
}

/** Asks the person to decide, unless the same question is open already. */
export function postCheck(
  engine: CardEngine,
  mission: Mission,
  question: Pick<CardOf<'mission-check'>, 'kind' | 'stepId' | 'title' | 'text' | 'summary' | 'costEur'>,
): void {
  const { store } = engine;
  store.transaction(() => {
    const isAsked = openChecks(store, mission).some(
      ({ card }) => card.kind === question.kind && card.stepId === question.stepId,
    );
    if (!isAsked) {
      const card: CardOf<'mission-check'> = {
        type: 'mission-check',
        missionId: mission.id,
        goal: truncate(mission.goal, CARD_GOAL_MAX),
        status: 'open',
        ...question,
      };
      const message = store.addMessage({ chatId: mission.chatId, author: 'agent', agentId: CEO_ID, card });
      store.afterCommit(() => engine.emitMessage(message, true));
      store.audit('norv', 'mission.check', mission.id, { kind: question.kind, step: question.stepId });
    }
    refreshMissionCard(engine, mission.id);
  });
}

/** Asks how to continue after a failure. `step` is the failed step, or null if no single step is the cause. */
export function askHowToGoOn(
  engine: CardEngine,
  mission: Mission,
  step: Pick<MissionStep, 'id' | 'title' | 'taskId'> | null,
  reason: string,
  question?: string,
): void {
  const short = truncate(reason, 300);
  postCheck(engine, mission, {
    kind: 'stuck',
    stepId: step?.id ?? null,
    title: 'Wie soll es weitergehen?',
    text: sections(
      step ? `„${step.title}“ kommt nicht voran: ${short}` : short,
      step?.taskId && doneText(engine, step.taskId),
      question && truncate(question, 400),
    ),
  });
}

/**
 * Names the payments, mails and the like that a task had carried out when its run broke off. Otherwise people would
 * repeat them by hand.
 */
function doneText({ store }: CardEngine, taskId: string): string {
  const titles = store
    .messagesForTask(taskId)
    .flatMap(({ card }) => (card?.type === 'approval' && card.outcome === 'done' ? `„${card.title}“` : []));
  return titles.length > 0 ? truncate(`Schon ausgeführt: ${titles.join(', ')}`, 400) : '';
}

/** Closes the card of a decision that is no longer needed. */
export function outdate(engine: CardEngine, { messageId, card }: OpenCheck): void {
  changeCard(engine, messageId, { ...card, status: 'outdated' });
}

/** Posts a system line into a chat without moving the chat up in the lists. */
export function postSystemLine(engine: CardEngine, chatId: string, text: string, taskId?: string): void {
  const { store } = engine;
  const message = store.addMessage({ chatId, author: 'system', text, taskId });
  store.afterCommit(() => engine.emitMessage(message, false));
}

/** Returns the number with "Schritt" or "Schritte". */
export function stepCount(count: number): string {
  return counted(count, 'Schritt', 'Schritte');
}

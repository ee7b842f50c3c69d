/** People's decisions on a plan and on the questions of a running mission, and the stop of a mission. */

import type { MissionDecision, PlanDecision } from '@norv/shared/api/cards';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Mission, MissionStep } from '@norv/shared/records/mission';
import { isUnfinished } from '@norv/shared/tasks';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { changeCard } from '#services/announce.ts';
import { norvLimitText } from '#services/budget/texts.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { byPerson } from '#services/people/profile.ts';
import { cancelLater, cancelOldTasks } from './cancelled-tasks.ts';
import { outdate, postSystemLine, refreshMissionCard, stepCount } from './cards.ts';
import { isUsedUp, releaseHold } from './hold.ts';
import { dropGuidance, storeGuidance } from './replan.ts';
import { openChecks, readActive, readMission, setMission, setStep, workingTasks } from './rows.ts';
import type { MissionsEngine, ReplanRequest } from './state.ts';

type CheckCard = CardOf<'mission-check'>;

/** Whether the person gave the mission, or owns its chat. */
function mayDecide(store: Store, { requestedBy, chatId }: Mission, userId: string): boolean {
  // A chat without a stored owner counts as the one of `OWNER_ID`. The person who gave the mission
  // may decide even in a chat that belongs to someone else.
  return userId === requestedBy || userId === (store.chatOwner(chatId) ?? OWNER_ID);
}

// The plan

/** Applies a decision on the card of a plan. */
export function decidePlan(
  engine: MissionsEngine,
  messageId: string,
  { decision, text }: PlanDecision,
  userId: string,
): Message {
  const { store } = engine;
  const card = store.message(messageId)?.card;
  // The mission is found through the card, so a message with another kind of card, or with none,
  // ends in the same 404 as an unknown id.
  const mission = card?.type === 'mission' ? readMission(store, card.missionId) : null;
  if (card?.type !== 'mission' || !mission) throw new HttpError(404, 'Kein Plan gefunden');
  if (!mayDecide(store, mission, userId)) {
    throw new HttpError(403, 'Über den Plan entscheidet, wer das Vorhaben gegeben hat.');
  }
  // Both states must fit. A wish for a change leaves the card open and the mission `proposed`, so
  // the same plan can still be applied, rejected or changed again afterwards.
  if (card.status !== 'open' || mission.status !== 'proposed') {
    throw new HttpError(409, 'Über den Plan wurde schon entschieden.');
  }
  switch (decision) {
    case 'reject':
      store.transaction(() => {
        setMission(store, mission.id, { status: 'rejected', finished: now() });
        store.audit('human', 'mission.rejected', mission.id, { user: userId });
        // The card gets its view from the mission as stored, so the new status has to be written
        // first. `hint: undefined` also takes away the hint that an earlier wish for a change has
        // left there.
        refreshMissionCard(engine, mission.id, { status: 'rejected', hint: undefined });
      });
      break;
    case 'change':
      changePlan(engine, messageId, mission, text?.trim() ?? '', userId);
      break;
    case 'apply':
      applyPlan(engine, mission, userId);
  }
  // The message is read again, because the one from the start of the function still has the old
  // card.
  return decided(store, messageId);
}

/** Passes the person's wish on to the CEO, who answers with a new plan. */
function changePlan(
  engine: MissionsEngine,
  messageId: string,
  { id, chatId, goal }: Mission,
  wish: string,
  userId: string,
): void {
  const { store } = engine;
  if (!wish) throw new HttpError(400, 'Was soll anders werden?');
  const message = `Änderung am Plan „${truncate(goal, 80)}“: ${wish}`;
  // The message to the CEO, the audit entry and the card's hint belong together in one
  // transaction. The mission's own status is not touched here.
  store.transaction(() => {
    engine.sendMessage(chatId, message, undefined, { userId, byNorvd: true });
    store.audit('human', 'mission.change', id, { user: userId });
    // The card stays open for the new plan, so its change alone doesn't tell that the wish has arrived.
    store.noteWish(messageId);
    refreshMissionCard(engine, id, {
      hint: 'Dein Änderungswunsch ist beim CEO — er legt einen neuen Plan vor.',
    });
  });
}

function applyPlan(engine: MissionsEngine, mission: Mission, userId: string): void {
  const { store, missions } = engine;
  const { id, chatId, goal, steps } = mission;
  // Agents are assigned before anything else changes. If some are missing, the 409 comes after the
  // transaction in `bindAgents` has ended, so the steps whose agents were found stay assigned, and
  // the plan stays open for another try.
  const missing = bindAgents(store, mission);
  if (missing.length > 0) {
    throw new HttpError(
      409,
      `Leg zuerst ${missing.join(', ')} an (Vorschlag im Gespräch) — dann übernehmen.`,
    );
  }
  // `mission` was read before the agents were assigned, so its steps may still have the old agent
  // ids. Only its id, chat, goal and number of steps are used from here on.
  store.transaction(() => {
    setMission(store, id, { status: 'running', hint: null });
    store.audit('human', 'mission.applied', id, { user: userId });
    refreshMissionCard(engine, id, { status: 'applied', hint: undefined });
    postSystemLine(
      engine,
      chatId,
      `Vorhaben übernommen: „${truncate(goal, 120)}“ — ${stepCount(steps.length)}.`,
    );
  });
  // Outside the transaction, so that the mission is already stored as running when its steps are
  // taken up.
  missions.advance(id);
}

/**
 * Assigns steps whose agent was only a proposal to the agent that now has that name. Returns the names without an
 * agent.
 */
function bindAgents(store: Store, { chatId, steps }: Mission): string[] {
  const agents = store.agentsFor(store.principalOf(chatId));
  // A set, because several steps can name the same agent: if three steps need one that doesn't
  // exist, the person is asked for it once.
  const missing = new Set<string>();
  store.transaction(() => {
    for (const { id, agentId, agentName } of steps) {
      // An agent that was deleted or archived since the plan was made counts like a mere proposal,
      // and its step is assigned again by name.
      if (agentId && store.agent(agentId) && !store.archived(agentId)) continue;
      const agent = namedAgent(agents, agentName);
      // With several agents of that name the choice would be arbitrary, so this refuses before the
      // step is assigned to one of them.
      if (sameNameRefusal(agents, agentName)) {
        const reason = `Es gibt mehrere Agenten mit dem Namen „${agentName}“`;
        throw new HttpError(409, `${reason} — gib einem einen anderen Namen, dann übernehmen.`);
      }
      if (agent) setStep(store, id, { agent_id: agent.id });
      else missing.add(agentName);
    }
  });
  return [...missing];
}

// Questions of a running mission

/** Answers a question of a running mission. */
export function decideCheck(
  engine: MissionsEngine,
  messageId: string,
  { decision, text }: MissionDecision,
  userId: string,
): Message {
  const { store } = engine;
  const card = store.message(messageId)?.card;
  if (card?.type !== 'mission-check') throw new HttpError(404, 'Keine Entscheidung gefunden');
  // Reads the mission in whatever state it is, so that the checks for permission and for an
  // answered card come first. Only then does `readActive` tell whether it still runs.
  const known = readMission(store, card.missionId);
  if (!known) throw new HttpError(404, 'Vorhaben nicht gefunden');
  if (!mayDecide(store, known, userId)) {
    throw new HttpError(403, 'Das entscheidet, wer das Vorhaben gegeben hat.');
  }
  if (card.status !== 'open') throw new HttpError(409, 'Wurde schon entschieden.');
  const mission = readActive(store, card.missionId);
  if (!mission) throw new HttpError(409, 'Das Vorhaben läuft nicht mehr.');

  const wish = text?.trim() ?? '';
  const answer: Answer = { engine, mission, card, messageId, wish, userId, decision };
  // "Beenden" is handled here for each kind of question, so the handlers in `ANSWERS` never get
  // `stop`.
  if (decision === 'stop') stopFromCard(answer);
  else ANSWERS[card.kind](answer);
  return decided(store, messageId);
}

/**
 * What the handlers share about one answer. `mission` and `card` are as they were before the
 * decision; changes go to the store and don't show up here.
 */
interface Answer {
  engine: MissionsEngine;
  mission: Mission;
  card: CheckCard;
  messageId: string;
  wish: string;
  userId: string;
  decision: MissionDecision['decision'];
}

/** Handles every decision except "Beenden", by the kind of question. */
const ANSWERS: Record<CheckCard['kind'], (answer: Answer) => void> = {
  checkpoint: (answer) => {
    const { store } = answer.engine;
    // Runs inside the transaction that closes the card. A step that has left `checkpoint` in the
    // meantime, or a card without a step, is left as it is.
    const passStep = () => {
      const step = answer.mission.steps.find(({ id }) => id === answer.card.stepId);
      if (step?.status === 'checkpoint') setStep(store, step.id, { status: 'done' });
    };
    if (answer.decision === 'change') {
      // The step counts as done here too, and no failed step is passed on: the wish concerns what
      // comes after it.
      replanWithWish(answer, null, 'Der Auftraggeber möchte es anders.', passStep);
    } else {
      continueMission(answer, 'Weiter so', passStep);
    }
  },

  deadline: (answer) => {
    const { engine, mission } = answer;
    const noteDeadline = () => setMission(engine.store, mission.id, { deadline_noted: true });
    if (answer.decision === 'change') replanWithWish(answer, null, 'Die Frist ist um.', noteDeadline);
    else continueMission(answer, 'Weiter', noteDeadline);
  },

  budget: (answer) => {
    const { engine, userId, decision } = answer;
    if (decision !== 'continue') throw new HttpError(400, 'Weiter oder beenden.');
    // Checked before the card is closed, so the question stays open and can be answered once there
    // is budget again.
    if (isUsedUp(engine)) throw new HttpError(409, norvLimitText(engine.store, isOwner(userId)));
    continueMission(answer, 'Weiter', () => {});
  },

  stuck: (answer) => {
    const { engine, mission, card, wish, decision } = answer;
    const { store } = engine;
    const step = mission.steps.find(({ id }) => id === card.stepId);
    const resetFailures = () => setMission(store, mission.id, { failures: 0 });
    // A question without a step can't be retried. It goes on below, where a hint is required, and
    // so does every other decision on this card.
    if (decision === 'retry' && step) {
      continueMission(answer, 'Nochmal versuchen', () => {
        resetFailures();
        // A step that is no longer `failed` keeps its state and its task; then only the count of
        // failures is reset.
        if (step.status === 'failed') tryAgain(engine, mission, step);
      });
      return;
    }
    if (!wish) throw new HttpError(400, 'Wie soll es weitergehen? Schreib einen Hinweis.');
    // `||` rather than `??`, so that an empty hint also gets the general reason.
    const reason = step?.hint || 'Der Auftraggeber hat einen Hinweis gegeben.';
    replanWithWish(answer, step?.id ?? null, reason, resetFailures);
  },
};

/**
 * Goes on with the step's task, which knows what is done. The step gets a new task instead if that one is finished or
 * cancelled, or if a result on which the step builds is just being corrected. It then waits for the correction.
 */
function tryAgain(engine: MissionsEngine, mission: Mission, step: MissionStep): void {
  const { store, tasks } = engine;
  const task = step.taskId ? store.taskHead(step.taskId) : null;
  const stands = task?.status === 'blocked' || task?.status === 'paused';
  const waits = mission.steps.some(({ id, status }) => step.dependsOn.includes(id) && status !== 'done');
  // For example, a step builds on A and B, and A is running again for a correction. Its paused
  // task knows the old result of A, so it is listed for cancelling and the step goes back to
  // `pending`. With A and B both done, the same task would be resumed.
  if (!task || !isUnfinished(task) || (stands && waits)) {
    if (task) cancelLater(store, [task.id]);
    setStep(store, step.id, { status: 'pending' });
    return;
  }
  setStep(store, step.id, { status: 'running', hint: null, reviews_failed: 0 });
  // An unfinished task that is neither blocked nor paused needs no push; marking its step as
  // running is enough.
  if (!stands) return;
  tasks.setStatus(task.id, 'new', { hint: null });
  tasks.resume(task.id);
}

/** Closes the card and continues the mission as planned. */
function continueMission(answer: Answer, text: string, change: () => void): void {
  const { engine, mission, card } = answer;
  // The card must be closed before the refresh, which derives the status from the open questions:
  // with one question open the mission is `waiting`, with none it is `running`. If another is
  // still open, it stays `waiting`.
  engine.store.transaction(() => {
    change();
    close(answer, 'continued', text);
    refreshMissionCard(engine, mission.id);
  });
  if (card.kind === 'budget') releaseHold(engine, mission.id);
  engine.missions.advance(mission.id);
}

/** Closes the card and replans the remaining steps with the person's wish. */
function replanWithWish(
  answer: Answer,
  failedStepId: string | null,
  reason: string,
  change: () => void,
): void {
  const { engine, mission, wish } = answer;
  // Thrown before the transaction, so an empty wish changes nothing and the card stays open.
  if (!wish) throw new HttpError(400, 'Was soll anders werden?');
  const request: ReplanRequest = { failedStepId, reason, guidance: [wish] };
  engine.store.transaction(() => {
    change();
    close(answer, 'changed', wish);
    // The wish is stored together with the closed card, so an answered question can't be left
    // without its guidance if the daemon stops before `replan` is called.
    storeGuidance(engine.store, mission.id, request);
    refreshMissionCard(engine, mission.id);
  });
  engine.missions.replan(mission.id, request);
}

function stopFromCard(answer: Answer): void {
  const { engine, mission } = answer;
  engine.store.transaction(() => {
    // Closed first, so that this card is no longer among the open questions which `markStopped`
    // marks as outdated, and keeps the person's answer.
    close(answer, 'stopped', 'Beenden');
    markStopped(engine, mission, stoppedBy(engine.store, mission, answer.userId));
  });
  // Only after the mission is stored as stopped: `cancelOldTasks` looks whether a task's mission
  // is still active, and would otherwise give a new task as the reason for the cancellation.
  cancelOldTasks(engine);
}

function stoppedBy(store: Store, { chatId }: Mission, person: string): string {
  return `Von ${byPerson(store, chatId, person)} beendet.`;
}

function close(
  { engine, mission, card, messageId, decision, userId }: Answer,
  status: CheckCard['status'],
  text: string,
): void {
  // Agents under way and later plans read the person's words here, so none may be missing.
  changeCard(engine, messageId, { ...card, status, answer: text, answered: now() });
  const data = { kind: card.kind, decision, user: userId };
  engine.store.audit('human', 'mission.decided', mission.id, data);
}

function decided(store: Store, messageId: string): Message {
  const message = store.message(messageId);
  if (!message) throw new Error('The decided message is missing');
  return message;
}

// Stopping

export function stopMission(engine: MissionsEngine, missionId: string, userId: string): Mission {
  const { store } = engine;
  const mission = readMission(store, missionId);
  if (!mission) throw new HttpError(404, 'Vorhaben nicht gefunden');
  if (!mayDecide(store, mission, userId)) {
    throw new HttpError(403, 'Beenden darf, wer das Vorhaben gegeben hat.');
  }
  if (!readActive(store, missionId)) throw new HttpError(409, 'Das Vorhaben läuft nicht.');
  store.transaction(() => {
    markStopped(engine, mission, stoppedBy(store, mission, userId));
    store.audit('human', 'mission.stopped', missionId, { user: userId });
    store.noteWish(missionId);
  });
  // The tasks were listed in the transaction above. If the daemon stops before this call, the list
  // is still there at the next start.
  cancelOldTasks(engine);
  return readMission(store, missionId) ?? mission;
}

/** Ends a mission for a reason other than a person's decision. Does nothing if it has already ended. */
export function stop(engine: MissionsEngine, missionId: string, reason: string): void {
  const mission = readMission(engine.store, missionId);
  if (!mission) return;
  markStopped(engine, mission, reason);
  cancelOldTasks(engine);
}

/** Stores the mission's end. Call before cancelling its tasks, so that the cancellations cause no replanning. */
function markStopped(engine: MissionsEngine, mission: Mission, reason: string): void {
  const { store } = engine;
  const { id, chatId, goal, status, steps } = mission;
  // A mission that has ended keeps its first reason and gets no second line in the chat.
  if (status !== 'proposed' && status !== 'running' && status !== 'waiting') return;
  store.transaction(() => {
    // Comes before the refresh below, which would otherwise set a running mission's status anew
    // from its open questions.
    setMission(store, id, { status: 'stopped', finished: now(), hint: reason });
    for (const step of steps) if (step.taskId) setStep(store, step.id, { held_prompts: null });
    cancelLater(store, workingTasks(store, mission));
    for (const check of openChecks(store, mission)) outdate(engine, check);
    dropGuidance(store, id);
    // Only a plan that nobody has decided on gets an outdated card. The card of a running mission
    // stays `applied` and shows the end through the mission's view.
    refreshMissionCard(engine, id, status === 'proposed' ? { status: 'outdated', hint: reason } : {});
    postSystemLine(engine, chatId, `Vorhaben beendet: „${truncate(goal, 120)}“ — ${reason}`);
  });
}

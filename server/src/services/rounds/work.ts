/**
 * Work rounds have a goal, and their lead continues without people. If no turn is planned, the round waits for its
 * open tasks. If it has none, the lead gets a turn and either closes the round or starts the next step.
 */

import { listOf } from '@norv/shared/json';
import type { Message } from '@norv/shared/records/message';
import { singleLine, truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { inertLine } from '#prompts/result-block.ts';
import { changeCard } from '#services/announce.ts';
import { emitChat, postNote } from './announce.ts';
import { readableText } from './mentions.ts';
import { mutedLeadPause } from './pass/limits.ts';
import { ERROR_MAX, pauseAfterRestart, pauseAt, rest, restClosed } from './pass/rest.ts';
import { type Live, newLive, schedule, type Turn } from './pass/state.ts';
import { planFirst } from './pass/turns.ts';
import { agentName } from './people.ts';
import type { RoundsEngine } from './types.ts';

const SUMMARY_MAX = 6000;
const RESULTS_MAX = 20;
const RESULT_MAX = 300;
/** The number of messages in which a work round's posts are counted. */
const COUNTED_MESSAGES = 500;

/** The reason in the lead's prompt for a turn that nobody else caused. */
export function driveReason({ store }: Pick<RoundsEngine, 'store'>, chatId: string): string {
  const goal = inertLine(truncate(store.groupWork(chatId).goal ?? '', 200));
  return `Arbeitsrunde mit dem Ziel „${goal}“ — keiner ist gerade dran. Ist das Ziel erreicht, schließ die Runde mit \`close_round\` ab. Sonst bring den nächsten Schritt in Gang: Kollegen per @ ansprechen, mit \`request_task\` um einen Auftrag bitten oder selbst einen anlegen.`;
}

export function leadOf({ store }: Pick<RoundsEngine, 'store'>, chatId: string) {
  return store.groupMembers(chatId).find(({ role }) => role === 'lead');
}

/**
 * Plans a turn for the lead. Call when nobody is planned in a work round. Returns false if the pass rests or pauses
 * instead.
 */
export function driveRound(engine: RoundsEngine, chatId: string, live: Live): boolean {
  if (restForTasks(engine, chatId, live)) return false;
  const lead = leadOf(engine, chatId);
  if (!lead) {
    rest(engine, chatId, live, 'idle');
    return false;
  }
  const { agentId, muted } = lead;
  const name = agentName(engine, agentId);
  const failure = live.failed.get(agentId);
  if (muted) {
    pauseAt(engine, chatId, live, mutedLeadPause(engine, agentId));
    return false;
  }
  if (failure && live.isModelAway) {
    restForModel(engine, chatId, live);
    return false;
  }
  // A lead whose machine was lost goes on on another one.
  if (failure && !failure.isCutOff) {
    // Pause here, because failures do not count as posts and the moderator would otherwise be asked again and again.
    const text = `${name} leitet die Arbeitsrunde, konnte aber nicht antworten: ${truncate(failure.error, ERROR_MAX)}`;
    pauseAt(engine, chatId, live, { reason: 'stuck', text });
    return false;
  }
  const reason = driveReason(engine, chatId);
  live.queue = planFirst(
    [{ agentId, reason, threadId: null, messageIds: [], drive: true, flags: {} }],
    live.queue,
  );
  const text = `Arbeitsrunde · ${name} ist dran — Ziel erreicht oder nächster Schritt?`;
  postNote(engine, chatId, { kind: 'speaker', agentId, text, cycleId: live.cycleId });
  return true;
}

/**
 * Handles a lead that passed (`error` is null) or failed on its own turn. The lead gets a second try, and after that
 * the pass pauses and a person decides.
 */
export function drivePassed(
  engine: RoundsEngine,
  chatId: string,
  live: Live,
  turn: Turn,
  error: string | null,
): void {
  const goOn = () => {
    emitChat(engine, chatId);
    schedule(engine, chatId, live);
  };
  // The mode or the lead may have changed during the post.
  if (!engine.groups.workMode(chatId) || leadOf(engine, chatId)?.agentId !== turn.agentId) {
    live.skipped.add(turn.agentId);
    goOn();
    return;
  }
  const canWait = error === null || live.isModelAway;
  // The lead has asked a colleague for something and passes to wait for it.
  if (canWait && live.queue.length > 0) {
    goOn();
    return;
  }
  if (canWait && restForTasks(engine, chatId, live)) return;
  if (live.isModelAway) {
    restForModel(engine, chatId, live);
    return;
  }

  live.drivePasses += 1;
  if (live.drivePasses > 1) {
    const name = agentName(engine, turn.agentId);
    const text =
      error === null
        ? `${name} hat als Leitung zweimal gepasst — die Arbeitsrunde kommt so nicht weiter.`
        : `${name} leitet die Arbeitsrunde, konnte aber zweimal nicht antworten: ${truncate(error, ERROR_MAX)}`;
    pauseAt(engine, chatId, live, { reason: 'stuck', text });
    return;
  }
  const why =
    error === null
      ? 'Du hast gepasst — die Arbeitsrunde läuft aber weiter, bis du sie abschließt.'
      : 'Dein letzter Versuch ist gescheitert — die Arbeitsrunde wartet auf dich.';
  const reason = `${why} ${driveReason(engine, chatId)} Fehlt dir etwas, sag der Runde, was.`;
  live.queue = planFirst([{ ...turn, reason }], live.queue);
  goOn();
}

/**
 * Lets the pass rest while the round has open tasks. The end of a task continues it. Returns whether the pass rests.
 */
function restForTasks(engine: RoundsEngine, chatId: string, live: Live): boolean {
  const open = openTasks(engine, chatId);
  if (open === 0) return false;
  // An earlier wait for the model would end this one at once.
  engine.groups.passes.withoutModel.delete(chatId);
  const tasks = open === 1 ? 'einen Auftrag' : `${open} Aufträge`;
  const note = `Arbeitsrunde wartet auf ${tasks} — sie geht weiter, sobald einer fertig ist.`;
  rest(engine, chatId, live, 'idle', note, null, true);
  return true;
}

/**
 * Lets the pass rest while the model can't be reached. `model-waits.ts` continues it. It is stored like a wait for a
 * task, so after a restart a person decides.
 */
function restForModel(engine: RoundsEngine, chatId: string, live: Live): void {
  const { withoutModel } = engine.groups.passes;
  const { cycleId, flags } = live;
  const last = withoutModel.get(chatId);
  const failures = last?.cycleId === cycleId ? last.failures + 1 : 1;
  withoutModel.set(chatId, { cycleId, flags, failures, since: engine.now().getTime() });
  const note = 'Das Modell antwortet gerade nicht — die Arbeitsrunde macht von selbst weiter.';
  rest(engine, chatId, live, 'idle', failures === 1 ? note : null, null, true);
}

/**
 * Pauses the work rounds that nothing would continue: the daemon has stopped just after the end of the task for which
 * they waited, or while they waited for the model. Call at start-up.
 */
export function settleWaiting(engine: RoundsEngine): void {
  const { store } = engine;
  for (const chatId of store.workRounds()) {
    const last = store.lastCycle(chatId);
    const waits = last?.status === 'idle' && last.waitsForTasks;
    // A person paused this task, so the round keeps waiting for it.
    const isPaused = () => store.tasksForChat(chatId).some(({ status }) => status === 'paused');
    if (!waits || openTasks({ store }, chatId) > 0 || isPaused()) continue;
    store.transaction(() => pauseAfterRestart(engine, chatId, last.id));
  }
}

function openTasks({ store }: Pick<RoundsEngine, 'store'>, chatId: string): number {
  return store
    .tasksForChat(chatId)
    .filter(({ status }) => status === 'new' || status === 'running' || status === 'waiting').length;
}

/** Closes a work round with a result card for its people. Returns the answer for the agent that called the tool. */
export function closeRound(
  engine: RoundsEngine,
  chatId: string,
  agentId: string,
  args: Record<string, unknown>,
  cycleId: string,
): string {
  const { store, groups } = engine;
  const lead = leadOf(engine, chatId);
  if (!lead || !groups.workMode(chatId) || store.chatDeleted(chatId)) {
    return 'Diese Runde ist keine Arbeitsrunde (mehr) — es gibt nichts abzuschließen.';
  }
  if (lead.agentId !== agentId) {
    return `Abschließen darf nur die Leitung (${agentName(engine, lead.agentId)}). Sag ihr, dass dein Teil fertig ist.`;
  }
  const summary = readableText(args.summary).trim();
  if (!summary) return 'summary fehlt — was ist zum Ziel herausgekommen?';
  if (summary.length > SUMMARY_MAX)
    return `summary ist zu lang (max. ${SUMMARY_MAX} Zeichen) — fass sie kürzer.`;
  const results = listOf(args.results)
    .map((result) => singleLine(readableText(result)))
    .filter((result) => result !== '')
    .slice(0, RESULTS_MAX);
  if (results.some(({ length }) => length > RESULT_MAX))
    return `Ein Eintrag in results ist zu lang (max. ${RESULT_MAX} Zeichen) — fass ihn kürzer, Einzelheiten gehören in summary.`;

  const { goal, workStartedAt } = store.groupWork(chatId);
  const message = store.transaction(() => {
    // Read both before the start time of the work is cleared below.
    const posts = workPosts(engine, chatId, workStartedAt ?? '');
    const costEur = workStartedAt ? store.roundCostSince(chatId, workStartedAt) : 0;
    const card = {
      type: 'round-result',
      cycleId,
      agentId,
      goal: goal ?? '',
      summary,
      results,
      posts,
      costEur,
      status: 'open',
    } as const;
    const stored = store.addMessage({ chatId, author: 'agent', agentId, card });
    store.setMessageGroup(stored.id, { cycleId });
    store.setGroupWork(chatId, { mode: 'talk', workStartedAt: null });
    store.audit(agentId, 'group.work_closed', chatId, { goal, results: results.length });
    return stored;
  });
  const live = groups.passes.live.get(chatId);
  if (live?.cycleId === cycleId) {
    live.closing = true;
    live.queue = [];
  } else if (groups.passes.kept.get(chatId)?.cycleId === cycleId) {
    // The pass was paused during the lead's post, and now has nothing left to continue.
    restClosed(engine, chatId, newLive(cycleId, {}));
  }
  engine.emitMessage(message, false);
  emitChat(engine, chatId);
  const chat = store.chat(chatId);
  if (chat) attempt('Ergebnis ins Gedächtnis aufnehmen', () => engine.memory.indexPass(chat, null, message));
  return 'Arbeitsrunde abgeschlossen — die Karte mit dem Ergebnis ist bei den Menschen der Runde. Schreib jetzt nur noch einen kurzen Schlusssatz.';
}

/** Counts the agents' posts since that time, including the one that is being written. */
function workPosts({ store }: RoundsEngine, chatId: string, since: string): number {
  return store.messages(chatId, COUNTED_MESSAGES, true).filter((message) => {
    const { author, card, taskId, created, status, text } = message;
    const isWritten = status === 'streaming' || (status === 'done' && text !== '');
    return author === 'agent' && !card && !taskId && created >= since && isWritten;
  }).length;
}

/** Marks a work round's result as seen, so that it no longer appears as waiting for the person. */
export function roundResultSeen(engine: RoundsEngine, messageId: string): Message {
  const card = engine.store.message(messageId)?.card;
  if (card?.type !== 'round-result') throw new HttpError(404, 'Kein Ergebnis einer Arbeitsrunde gefunden');
  return changeCard(engine, messageId, { ...card, status: 'seen' });
}

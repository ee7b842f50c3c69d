/**
 * Passes on to a working run what its person has said and decided meanwhile (`news.ts`), and a person's words from a
 * chat or a call to a task, for the tool `continue_task`.
 *
 * If the task waits on cards, the words replace the cards. Otherwise they are stored as a supplement (`list.ts`) until
 * a run receives them: with a tool's result, with the refusal of its next action, or in its prompt. A blocked task, whose
 * last words may have been a question, starts again with them, and so does a finished one on whose result a mission
 * builds. A paused one gets them when the person resumes it.
 *
 * The words are passed on unchanged and at most once, only if they are from the task's requester, and never start a
 * second task. All functions are synchronous, so the task cannot change between the checks and the write.
 */

import { randomUUID } from 'node:crypto';
import { INSTEAD_OF } from '@norv/shared/messages/replaceable-cards';
import type { Attachment } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import { now } from '#db/store/core.ts';
import { isAgentsFile } from '#db/store/messages.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { requestFiles } from '#services/files/attachments/meant-files.ts';
import { isSpoken, shortText } from '#services/files/attachments/prompt.ts';
import { excerpt, type InsteadMessage, replaceableCards } from '../cards/replace.ts';
import { taskReachable } from '../create.ts';
import { addSentFiles } from '../files.ts';
import { callKey } from '../markers.ts';
import type { TasksEngine } from '../state.ts';
import { type AssignedTask, addPendingStep, addStep, isAssigned } from '../status.ts';
import type { CallUtterance } from '../types.ts';
import { type ForwardSource, readSupplements, type Supplement, writeSupplements } from './list.ts';
import { supplementOrigin } from './texts.ts';

/** The words to pass on. */
interface Forwarded {
  /** The agent of the conversation, which calls the tool. */
  agentId: string;
  chatId: string;
  /** Trimmed. Empty if the message or utterance has no text. */
  text: string;
  /** Identifies the message or utterance, so that it is passed on only once. */
  key: string;
  user: string;
  created: Timestamp;
  /** The time at which the words were written, if they then waited for a connection. */
  written?: Timestamp | undefined;
  source: ForwardSource;
  typed?: boolean;
  messageId?: string;
  runId?: string;
  /** The files that the message means. Their names stand in the text. */
  files?: Attachment[];
}

/** Starts a blocked task again. The words follow in the same prompt. */
const GO_ON_WITH_WORDS = 'Der Nutzer hat zu deinem Auftrag etwas geschrieben. Mach damit weiter.';
/** Introduces the person's wish and the agent's questions about it, which these words answer. */
const ANSWERS = 'Damit antwortet er im Chat. Was davor zu diesem Auftrag stand, gilt auch:';
/** The most messages that an answer brings along, for two questions. Many agents end each message with one. */
const EXCHANGE_MAX = 4;
const ANSWER_BRIEFLY = 'Antworte dem Nutzer nur mit einem kurzen Satz.';

export function continueFromChat(
  engine: TasksEngine,
  taskId: string,
  { agentId, chatId, messageId }: { agentId: string; chatId: string; messageId: string },
): string {
  const { store, tasks } = engine;
  if (tasks.isWrittenByNorvd(messageId)) {
    return 'Fehler: Diese Nachricht hat Norvd für den Nutzer verfasst (Anweisung aus einem Artefakt bzw. Änderung am Plan) — sie geht nicht an Aufträge weiter. Antworte normal.';
  }
  const message = store.message(messageId);
  const isPersons = message?.author === 'human' && message.chatId === chatId;
  const ordered = store.task(taskId)?.created ?? '';
  // The task has its own files, those from before it, and those of words that it got earlier.
  const hasMessage = (id: string) => store.message(id)?.taskId === taskId || isForwarded(engine, taskId, id);
  // Voice memos that the person sent earlier are no part of these words.
  const isNew = ({ messageId: sentWith, created, kind }: Attachment) =>
    sentWith === messageId || (created > ordered && kind !== 'voice' && !hasMessage(sentWith ?? ''));
  // The results of other tasks stay out, because they may be for other customers.
  const meant = isPersons ? requestFiles(engine, chatId, messageId, { onlySent: true }) : [];
  const attachments = meant.filter(isNew);
  const files = attachments.filter(({ kind }) => kind !== 'voice');
  const told = attachments.filter((attachment) => files.includes(attachment) || isSpoken(attachment));
  return forward(engine, taskId, {
    agentId,
    chatId,
    text: isPersons ? shortText({ text: message.text.trim(), attachments: told }) : '',
    files,
    key: messageId,
    user: message?.userId || (store.chatOwner(chatId) ?? OWNER_ID),
    created: message?.created ?? '',
    written: message?.written,
    source: 'chat',
    messageId,
  });
}

export function continueFromCall(
  engine: TasksEngine,
  taskId: string,
  { agentId, chatId, utterance }: { agentId: string; chatId: string; utterance: CallUtterance },
): string {
  return forward(engine, taskId, {
    agentId,
    chatId,
    text: utterance.question.trim(),
    key: `call:${utterance.key}`,
    user: engine.store.chatOwner(chatId) ?? OWNER_ID,
    created: utterance.startedAt,
    source: utterance.quickCall ? 'quick-call' : 'call',
    typed: utterance.typed,
    runId: utterance.runId,
  });
}

export function takesSupplement(
  engine: Pick<Engine, 'missions' | 'store' | 'tasks'>,
  taskId: string,
): boolean {
  const task = engine.store.task(taskId);
  return task !== null && supplementState(engine, task) !== null;
}

function forward(engine: TasksEngine, taskId: string, words: Forwarded): string {
  const task = engine.store.task(taskId);
  if (!isAssigned(task) || !taskReachable(engine, task, words.agentId, words.chatId)) {
    return 'Fehler: Diesen Auftrag gibt es hier nicht — weitergeben kannst du nur an Aufträge aus diesem Gespräch, die du bearbeitest oder hier vergeben hast (id aus <open_tasks>).';
  }
  if (isOver(engine, task)) return `Fehler: ${titleOf(task)} läuft nicht mehr. Antworte dem Nutzer normal.`;
  const [newest, ...older] = replaceableCards(engine, task);
  return newest ? replaceCards(engine, task, [newest, ...older], words) : addWords(engine, task, words);
}

function replaceCards(
  engine: TasksEngine,
  task: AssignedTask,
  cards: [InsteadMessage, ...InsteadMessage[]],
  words: Forwarded,
): string {
  const { store, tasks } = engine;
  const { text, key, user, created, written = created, source, messageId, runId } = words;
  const what = nounFor(words);
  const newestKind = INSTEAD_OF[cards[0].card.type];
  if (!text) return noText(words);
  if (isForwarded(engine, task.id, key)) return alreadyForwarded(task, words);
  if (user !== store.taskOwner(task.id)) return notRequester(words, 'umlenken');
  if (!cards.some((card) => card.created < written)) {
    const where = source === 'chat' ? ' im Chat' : '';
    return `Fehler: Die ${newestKind} von ${titleOf(task)} kam erst nach dieser ${what} — die ${what} kann sie nicht beantworten. Frag den Nutzer${where}, falls es um den Auftrag geht.`;
  }

  const agentNote = noteFor(engine, task, words);
  store.transaction(() => {
    recordForwarding(engine, task.id, words);
    tasks.replaceOpenCards(task.id, text, { user, source, messageId, runId, agentNote }, { before: written });
  });
  const rest =
    cards[0].created < written ? '' : ` Eine neuere ${newestKind} des Auftrags wartet noch auf den Nutzer.`;
  return `Weitergegeben: ${titleOf(task)} macht jetzt mit der ${what} des Nutzers weiter (die ersetzte Karte ist erledigt).${rest} ${ANSWER_BRIEFLY}`;
}

function addWords(engine: TasksEngine, task: AssignedTask, words: Forwarded): string {
  const title = titleOf(task);
  const what = nounFor(words);
  const state = supplementState(engine, task);
  if (!state) {
    return `Fehler: ${title} wartet gerade nicht auf den Nutzer — nichts weiterzugeben. Antworte dem Nutzer normal.`;
  }
  if (!words.text) return noText(words);
  if (task.created >= words.created || task.createdFromMessage === words.messageId) {
    return `Fehler: ${title} ist erst aus dieser ${what} entstanden — die Worte stehen schon im Auftrag. Antworte dem Nutzer normal.`;
  }
  if (isForwarded(engine, task.id, words.key)) return alreadyForwarded(task, words);
  if (words.user !== engine.store.taskOwner(task.id)) return notRequester(words, 'ergänzen');

  const agentNote = noteFor(engine, task, words);
  engine.store.transaction(() => {
    storeSupplement(engine, task, words, agentNote);
    // The run is stored together with the words, so that a kill between them leaves no unread words.
    if (state === 'ended') engine.tasks.start(task.id, GO_ON_WITH_WORDS);
  });
  const now = task.step ? ` (gerade: ${inertLine(task.step)})` : '';
  const paused = ' (angehalten — weiter geht es dort mit „Fortsetzen“, sag das dem Nutzer)';
  const later = `, sobald er weiterläuft${task.status === 'paused' ? paused : now}`;
  const when = state === 'later' ? later : ' und arbeitet damit weiter';
  return `Weitergegeben: ${title} bekommt die Worte des Nutzers als Ergänzung${when} — kein neuer Auftrag. ${ANSWER_BRIEFLY}`;
}

/**
 * Returns `live` if the running harness can receive the words, `later` if a run will start by itself, `ended` if the
 * words have to start one, and null if the task takes none.
 */
function supplementState(
  engine: Pick<Engine, 'missions' | 'tasks'>,
  task: Task,
): 'live' | 'later' | 'ended' | null {
  const { status } = task;
  if (isOver(engine, task)) return null;
  if (engine.tasks.liveRun(task.id)) return 'live';
  // The status of a run that is still preparing is the one before it.
  if (status === 'blocked' || status === 'done') return engine.tasks.running(task.id) ? 'later' : 'ended';
  return status !== 'waiting' || task.waitsFor ? 'later' : null;
}

/** A finished task still takes words while a mission waits with its next step, which builds on the result. */
function isOver({ missions, tasks }: Pick<Engine, 'missions' | 'tasks'>, { id, status }: Task): boolean {
  const hasEnded = status === 'done' ? !missions.isAwaited(id) : status === 'cancelled';
  return hasEnded || tasks.state.active.get(id)?.context.result === true;
}

/**
 * Tells the task's agent about the files that came with the words, and what they answer. "Bei Meier" means nothing without
 * the question of the conversation's agent, and the wish stands before it, or before an earlier question.
 */
function noteFor(engine: TasksEngine, task: AssignedTask, words: Forwarded): string {
  const { chatId, messageId = null, files = [] } = words;
  const filesNote = addSentFiles(engine, task, files);
  // Cards can stand between the messages.
  const said = messageId ? engine.store.lastSaid(chatId, EXCHANGE_MAX, EXCHANGE_MAX * 4, messageId) : [];
  const isOwn = (message: (typeof said)[number]) =>
    message.agentId === words.agentId && !isAgentsFile(message);
  const settled = said.findLastIndex((message) => isOwn(message) && !message.text.includes('?'));
  const open = said.slice(settled + 1);
  // The task's agent knows its own question. In a round, others may have written after the question.
  const isAnswer = open.some((message) => isOwn(message) && message.text !== engine.store.lastWords(task.id));
  return sections(filesNote, isAnswer && lines(ANSWERS, engine.chatExcerpt(chatId, open.length, messageId)));
}

function storeSupplement(
  engine: TasksEngine,
  { id: taskId, chatId }: AssignedTask,
  words: Forwarded,
  agentNote: string,
): void {
  const { store, tasks } = engine;
  const { text, user, source, typed, messageId, runId } = words;
  const supplement: Supplement = {
    id: randomUUID(),
    text: sections(text, agentNote),
    source,
    typed,
    via: store.agent(words.agentId)?.name ?? '',
    at: engine.now().toISOString(),
  };
  writeSupplements(store, taskId, [...readSupplements(store, taskId), supplement]);
  recordForwarding(engine, taskId, words);

  const line = store.addMessage({
    chatId,
    taskId,
    author: 'system',
    text: `Ergänzung ${supplementOrigin(supplement)}`,
  });
  store.afterCommit(() => engine.emitMessage(line, false));
  // The step refers to a message in the task's own chat. Another message is copied there, in the name of the agent that
  // has passed it on and therefore knows it.
  const isInChat = messageId !== undefined && words.chatId === chatId;
  if (!isInChat) {
    const by = { userId: user, agentId: words.agentId };
    const copy = store.addMessage({ chatId, taskId, author: 'human', ...by, text });
    store.afterCommit(() => engine.emitMessage(copy, true));
  }
  store.audit('human', 'task.supplement', taskId, { user, source, by: words.agentId, messageId, runId });

  const step = {
    tool: 'supplement',
    text: `Ergänzung: „${excerpt(engine, taskId, text)}“`,
    input: isInChat ? { messageId } : undefined,
  };
  const run = tasks.state.active.get(taskId);
  if (run) addStep(engine, run.context, step.tool, 'internal', step.text, 'auto', step.input);
  else addPendingStep(engine, taskId, step);
}

/**
 * Records that the words were passed on. Call in the same transaction. Spoken words may have been misheard, so they
 * limit the task's level and revoke the permissions that cards gave for this task only.
 */
function recordForwarding(
  { store, tasks }: TasksEngine,
  taskId: string,
  { key, text, source }: Forwarded,
): void {
  const words = { key, taskId, text, at: now() };
  store.afterCommit(() => tasks.state.forwarded.push(words));
  if (source === 'chat') return;
  store.writeSetting(callKey(taskId), '1');
  tasks.state.dropTaskGrants(taskId);
}

function titleOf({ title }: Task): string {
  return `„${inertLine(title)}“`;
}

function nounFor({ source }: Forwarded): string {
  return source === 'chat' ? 'Nachricht' : 'Äußerung';
}

function noText(words: Forwarded): string {
  return `Fehler: Es gibt keine ${nounFor(words)} des Nutzers mit Text, die du weitergeben könntest.`;
}

function isForwarded({ tasks }: TasksEngine, taskId: string, key: string): boolean {
  return tasks.state.forwardedTo(taskId).some((words) => words.key === key);
}

function alreadyForwarded(task: Task, words: Forwarded): string {
  return `Fehler: ${titleOf(task)} hat diese ${nounFor(words)} des Nutzers schon. Antworte dem Nutzer nur kurz.`;
}

function notRequester(words: Forwarded, verb: 'umlenken' | 'ergänzen'): string {
  return `Fehler: Die ${nounFor(words)} ist nicht von dem, der den Auftrag gegeben hat — nur er kann ihn ${verb}. Antworte normal. Versprich nicht, dass der Auftrag sich danach richtet, sondern sag dazu, dass er es selbst schreiben muss.`;
}

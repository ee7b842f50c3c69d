/**
 * Tasks: work that an agent does in the background, in one or more runs.
 *
 * `create` stores a task with its card and queues the first run. Each task has its own queue (`queue.ts`), so its runs
 * never overlap. A run (`run/`) checks the obstacles, gets its folders and its computer, starts the harness, reads the
 * harness's events and stores the task's new status.
 *
 * Guarantees:
 * - A prompt is kept in the database until a model has read it (`prompts.ts`).
 * - After a pause, a cancellation or a stop, the run that was under way starts no harness.
 * - A cancelled task stays cancelled.
 * - `Engine.taskEnded` is called once each time that a task becomes done, blocked or cancelled.
 *
 * This file has the operations that other services call. The service's own files reach the in-memory state through
 * `engine.tasks.state`.
 */

import type { ComputerUseSettings } from '@norv/shared/computer-use/settings';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { grantKeyFor } from '#db/grant-keys.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import { continueAfterSignIn } from './cards/after-sign-in.ts';
import { approvalFiles, decideApproval } from './cards/approval.ts';
import { cardDecided, expired, resultReturned } from './cards/decide.ts';
import { actionBegun } from './cards/outcome.ts';
import {
  endChatWaits,
  type ReleaseOptions,
  type ReplaceOptions,
  releaseChatCards,
  replaceChatCard,
  replaceOpenCards,
  waitingOn,
} from './cards/replace.ts';
import { CardWaits, humanWait } from './cards/waits.ts';
import { check } from './check/index.ts';
import { classContext, computerAccess } from './classification-context.ts';
import * as control from './control.ts';
import { create, delegatedIn } from './create.ts';
import * as files from './files.ts';
import * as folders from './folders.ts';
import { resumeWaiting } from './machine-waits.ts';
import * as markers from './markers.ts';
import { resumeWaitingForModel } from './model-waits.ts';
import { mountsOf } from './outside-turn.ts';
import { addWaitingPrompt, GO_ON_WHERE_CUT_OFF } from './prompts.ts';
import { start } from './queue.ts';
import { dropRoundGrants, restartForRound } from './shared-round.ts';
import { type ActiveRun, type RunContext, TaskState, type TasksEngine } from './state.ts';
import * as status from './status.ts';
import * as supplements from './supplements/index.ts';
import { computerTools } from './tools/computer.ts';
import { officeTools } from './tools/office.ts';
import type {
  ApprovalBy,
  ApprovalDecision,
  CallUtterance,
  CardOutcome,
  CheckPreset,
  CheckResult,
  InsteadFrom,
  OfficeRun,
  PauseReason,
  StartOptions,
  TaskDelegation,
  TaskFlags,
  TaskOrigin,
} from './types.ts';
import { unreadByTask } from './words.ts';

export class Tasks {
  readonly state = new TaskState();
  readonly cards: CardWaits;
  readonly #engine: TasksEngine;

  constructor(engine: TasksEngine) {
    this.#engine = engine;
    this.cards = new CardWaits(engine);
  }

  // Creating and controlling tasks

  /** Stores a new task with its card in the chat and queues its first run. */
  create(
    agent: Agent,
    chatId: string,
    what: { title?: string; description?: string },
    fromMessage: string | null,
    contextText: string,
    delegation: TaskDelegation | null = null,
    flags: TaskFlags = {},
  ): Task {
    return create(this.#engine, { agent, chatId, what, fromMessage, contextText, delegation, flags });
  }

  /** Queues a run of the task and returns at once. */
  start(taskId: string, prompt: string, options: StartOptions = {}): void {
    start(this.#engine, taskId, prompt, options);
  }

  /** Starts the tasks that wait for the model, after a pause that grows with each failure. Call it each minute. */
  resumeWaitingForModel(): void {
    resumeWaitingForModel(this.#engine);
  }

  /**
   * Starts the tasks that wait for a person's machine and no longer have to. Call it after a machine or an agent's
   * workplace has changed.
   */
  resumeWaitingForMachines(): void {
    resumeWaiting(this.#engine);
  }

  /** Adds a note of the daemon to the prompt of the task's next run. Starts none. */
  noteForNextRun(taskId: string, text: string): void {
    addWaitingPrompt(this.#engine.store, taskId, { from: 'norv', text });
  }

  /** Queues a run, unless the task is working or was resumed already. */
  resume(taskId: string): Task {
    return control.resumeTask(this.#engine, taskId);
  }

  /** Pauses the task. If a harness is running, the status changes only after the harness has stopped. */
  pause(taskId: string, reason?: PauseReason): Task {
    return control.pauseTask(this.#engine, taskId, reason);
  }

  /** Begins the task's run anew. See `restartRun`. */
  restart(taskId: string, reason: PauseReason, prompt = GO_ON_WHERE_CUT_OFF): void {
    control.restartRun(this.#engine, taskId, reason, prompt);
  }

  /** Ends the task for good. People read the hint, by default that they have done it themselves. */
  cancel(taskId: string, hint?: string): Task {
    return control.cancelTask(this.#engine, taskId, hint);
  }

  /** Pauses the agent's runs that are under way and returns their number. */
  stopAgent(agentId: string): number {
    return control.stopRuns(this.#engine, (run) => run.agentId === agentId).length;
  }

  /**
   * Pauses the tasks of this chat that work or would go on by themselves, and returns them. Spares tasks that were
   * created or continued after the acting person wanted the stop.
   */
  stopChat(chatId: string): Task[] {
    return control.stopChat(this.#engine, chatId);
  }

  /**
   * Call after the first person besides its creator has joined a round. Its runs under way, and the tasks that wait for
   * the creator at the agent's screen, begin anew without the creator's own apps and device. A run that has delivered
   * its result may still finish.
   */
  roundShared(chatId: string): void {
    restartForRound(this.#engine, chatId);
  }

  /** Call after a person has left a round. Withdraws what was allowed for only one of its tasks. */
  roundPersonLeft(chatId: string): void {
    dropRoundGrants(this.#engine, chatId);
  }

  /** Whether a run of the task is under way, including one that is still preparing. */
  running(taskId: string): boolean {
    return this.state.runs.has(taskId) || this.state.active.has(taskId);
  }

  /** Whether a run of the task is under way or queued. */
  busy(taskId: string): boolean {
    return this.running(taskId) || this.state.queues.has(taskId);
  }

  /** Resolves when no run is under way or queued. */
  idle(): Promise<void> {
    return this.state.queues.idle();
  }

  /** The active run, if its agent can still receive a tool result. */
  liveRun(taskId: string): ActiveRun | null {
    const run = this.state.active.get(taskId);
    if (!run) return null;
    const { paused, pauseEnforced, timedOut } = run.context;
    return paused || pauseEnforced || timedOut ? null : run;
  }

  // Status, steps and costs

  /** Stores and emits the status. A cancelled task is returned unchanged. */
  setStatus(taskId: string, to: TaskStatus, change?: status.StatusChange): Task {
    return status.setStatus(this.#engine, taskId, to, change);
  }

  hasOpenCards(taskId: string): boolean {
    return this.#engine.store.openCardsForTask(taskId).length > 0;
  }

  // Where a task came from

  /** How the task was created. */
  flags(taskId: string): TaskFlags {
    return markers.taskFlags(this.#engine.store, taskId);
  }

  /** Whether the task was created by an external run. */
  externalOrigin(taskId: string): boolean {
    return markers.externalOrigin(this.#engine.store, taskId);
  }

  /**
   * Whether the task was created by an external run, a call or a hand-back. Its text may then contain strangers' words.
   */
  foreignOrigin(taskId: string): boolean {
    return markers.foreignOrigin(this.#engine.store, taskId);
  }

  /** Returns the person's message that led to a task delegated by the CEO. */
  taskOrigin(taskId: string): TaskOrigin | null {
    return markers.taskOrigin(this.#engine.store, taskId);
  }

  /** The unfinished tasks that the agent gave to colleagues in this chat. */
  delegatedIn(agentId: string, chatId: string): Task[] {
    return delegatedIn(this.#engine, agentId, chatId);
  }

  // Computer keys and folders

  /** Returns the task's computer key: the one of its person, or of its round if other people take part. */
  key(agentId: string, taskId: string): string {
    return folders.taskKey(this.#engine, agentId, taskId);
  }

  /** The task's run folder, which is the harness's working directory. */
  folder(agentId: string, taskId: string): string {
    return folders.runFolder(this.#engine, agentId, taskId);
  }

  /** The task's work folder, from which relative paths start. */
  base(agentId: string, taskId: string): string {
    return folders.workFolder(this.#engine, agentId, taskId);
  }

  /**
   * Returns the deepest folder above the path that a container cannot replace with a link, or null if there is none.
   */
  mountRoot(agentId: string | null, path: string): string | null {
    return folders.mountRoot(this.#engine, agentId, path);
  }

  /**
   * Returns the reason if a path in a project lies in another person's task folder that the reader may not see, else
   * null.
   */
  foreignProjectTask(
    projectFolder: string,
    taskId: string | null,
    path: string,
    principal?: string,
  ): string | null {
    return folders.foreignProjectTask(this.#engine, projectFolder, taskId, path, principal);
  }

  /** The project folders to mount read-only into an outside computer. */
  outsideProjects(computerKey: string): string[] {
    return mountsOf(this.state, computerKey).flatMap(({ project }) => project ?? []);
  }

  /** The run folders to mount into an outside computer. */
  outsideRunDirs(computerKey: string): string[] {
    return mountsOf(this.state, computerKey).map(({ runDir }) => runDir);
  }

  // Permissions of a run

  /** The context in which the approval policy classifies the task's calls. */
  classContext(agentId: string | null, taskId: string | null): ClassificationContext {
    return classContext(this.#engine, agentId, taskId);
  }

  /** The agent's access to the own computer of the task's person, including what was granted for this task. */
  computerAccess(agent: Agent, taskId: string | null): ComputerUseSettings {
    return computerAccess(this.#engine, agent, taskId);
  }

  /** The key under which an "always" grant is stored for the task's person. */
  grantKey(taskId: string | null, key: string): string {
    return grantKeyFor(this.#engine.store.taskOwner(taskId), key);
  }

  /** Allows a tool call of a run, refuses it, or holds it until a card is decided. */
  async check(
    run: RunContext,
    tool: string,
    input: unknown,
    signal: AbortSignal,
    preset?: CheckPreset,
  ): Promise<CheckResult> {
    const result = await check(this.#engine, run, tool, input, signal, preset);
    const { ownFolders, store } = this.#engine;
    const { runId, taskId, external } = run;
    const chatId = store.taskChat(taskId);
    if (result.behavior === 'allow' && !signal.aborted && !external && chatId) {
      await ownFolders.beforeCall({ runId, chatId, taskId }, null, tool, result.updatedInput ?? input);
    }
    return result;
  }

  // Cards

  /** Waits for the decision of a card, at most for the configured time and until the signal is aborted. */
  awaitCard(messageId: string, signal: AbortSignal): Promise<CardOutcome> {
    return this.cards.wait(messageId, signal);
  }

  /** Like `awaitCard`, for a run. An external task never waits, so its outcome is `timeout` at once. */
  humanWait(run: RunContext, messageId: string, signal: AbortSignal): Promise<CardOutcome> {
    return humanWait(this.#engine, run, messageId, signal);
  }

  decideApproval(messageId: string, decision: ApprovalDecision, by: ApprovalBy): Message {
    return decideApproval(this.#engine, messageId, decision, by);
  }

  /** Call when a review sends a task's result back. Its cards then leave the inbox. */
  resultReturned(taskId: string): void {
    resultReturned(this.#engine, taskId);
  }

  /** Delivers the decision of an app request. Returns whether a waiting call or a new run received it. */
  cardDecided(messageId: string, taskId: string | null, decision: { ok: boolean; text: string }): boolean {
    return cardDecided(this.#engine, messageId, taskId, decision);
  }

  /** Closes an open card that nobody can decide any more. */
  expired(message: Message): void {
    expired(this.#engine, message.id);
  }

  /**
   * Closes the approval and takeover cards on which a turn of this chat waits, because a person wrote a message there.
   * Cards whose decisions are on their way stay open, and only the wait ends.
   */
  releaseChatCards(chatId: string, text: string, from: InsteadFrom, options?: ReleaseOptions): number {
    return releaseChatCards(this.#engine, chatId, text, from, options);
  }

  /** Closes an open card of a chat on which no turn waits any more, as a message does while one waits. */
  replaceChatCard(messageId: string, text: string, from: InsteadFrom): void {
    replaceChatCard(this.#engine, messageId, text, from);
  }

  /**
   * Lets a turn of this chat end that waits on a card, because a person is calling the agent or a colleague has passed
   * their words on to it. The card stays open, and its decision starts a new turn.
   */
  endChatWaits(chatId: string): void {
    endChatWaits(this.#engine, chatId);
  }

  /** Returns the files that an approval covers, with their hashes. */
  approvalFiles(approvalId: string): PlannedFile[] | null {
    return approvalFiles(this.#engine, approvalId);
  }

  /**
   * Call when an approved action of a task or a chat begins, so that its card shows the outcome if the agent can't tell it.
   * `stop` aborts when the run is stopped.
   */
  actionBegun(approvalId: string, news: UnreadNews, stop: AbortSignal | undefined): void {
    actionBegun(this.#engine, approvalId, news, stop);
  }

  /** Continues the tasks with approved actions that lacked a sign-in. Call after it with the slug of the connection. */
  continueAfterSignIn(slug: string): void {
    continueAfterSignIn(this.#engine, slug);
  }

  // A person's messages for a task

  /**
   * Replaces the task's open cards with the requester's message. Cards whose decisions are on their way stay open, and
   * only the wait ends. Returns false if there was nothing to replace.
   */
  replaceOpenCards(taskId: string, text: string, from: InsteadFrom, options?: ReplaceOptions): boolean {
    return replaceOpenCards(this.#engine, taskId, text, from, options);
  }

  /** The card that a message of the task's requester would replace. */
  waitingOn(taskId: string): { kind: string; text: string } | null {
    return waitingOn(this.#engine, taskId);
  }

  /** Whether a person's words can currently be added to the task, without a card that asks for them. */
  takesSupplement(taskId: string): boolean {
    return supplements.takesSupplement(this.#engine, taskId);
  }

  /** Passes a person's chat message on to a task. Returns the tool result for the agent. */
  continueFromChat(taskId: string, from: { agentId: string; chatId: string; messageId: string }): string {
    return supplements.continueFromChat(this.#engine, taskId, from);
  }

  /** Like `continueFromChat`, for a person's words in a call. */
  continueFromCall(
    taskId: string,
    from: { agentId: string; chatId: string; utterance: CallUtterance },
  ): string {
    return supplements.continueFromCall(this.#engine, taskId, from);
  }

  /** Whether people have said something that may forbid what the task does, and that its agent has not read yet. */
  hasUnreadWords(taskId: string): boolean {
    return unreadByTask(this.#engine, taskId).length > 0;
  }

  /**
   * Records that the daemon wrote this message in a person's name. Such a message cannot be passed on as the person's
   * words.
   */
  markWrittenByNorvd(messageId: string): void {
    this.state.writtenByNorvd.add(messageId);
  }

  isWrittenByNorvd(messageId: string): boolean {
    return this.state.writtenByNorvd.has(messageId);
  }

  // Files

  /** The files of a task's result, divided into those that other agents can read and the others. */
  sharedFiles(task: Task, list: readonly { name: string; path: string }[]): files.SharedFiles {
    return files.sharedFiles(this.#engine, task, list);
  }

  /**
   * Writes a file below the agent's mount root without following links, and replaces an existing one. Returns false if
   * that fails.
   */
  writeIn(agentId: string, folder: string, name: string, data: string | Uint8Array, tool: string): boolean {
    return files.writeIn(this.#engine, agentId, folder, name, data, tool);
  }

  /**
   * Writes a file that an agent has made for a person into `folder`, and a copy into `project`. Returns the part of the
   * tool's answer about the copy and a replaced file, or null if the file could not be written.
   */
  writeOutput(
    agentId: string,
    folder: string,
    name: string,
    data: Uint8Array,
    tool: string,
    project: files.OutputProject | null,
  ): Promise<string | null> {
    return files.writeOutput(this.#engine, agentId, folder, name, data, tool, project);
  }

  /**
   * Reads mail attachments from paths that the run may read. `context` defaults to the task's. The error is a German
   * reason.
   */
  attachmentFiles(
    run: files.FileRun,
    paths: string[],
    context?: ClassificationContext,
  ): { files: MailAttachment[] } | { error: string } {
    return files.attachmentFiles(this.#engine, run, paths, context);
  }

  /**
   * Returns the file in the run folder or the project that a URL field of an app's tool names. Null means that the value
   * is no path and stays unchanged.
   */
  urlFile(
    run: files.UrlFileRun,
    value: string,
  ): { file: UrlFile; data: Uint8Array } | { error: string } | null {
    return files.urlFile(this.#engine, run, value);
  }

  newerInProject(
    workDir: string,
    sent: readonly PlannedFile[] = [],
    approved: readonly ApprovalRow[] = [],
  ): string | null {
    return files.newerInProject(this.#engine, workDir, sent, approved);
  }

  /** Whether the skill file in the run folder still has the safe form in which the daemon wrote it. */
  skillUntouched(run: RunContext, name: string): boolean {
    return files.skillUntouched(this.#engine, run, name);
  }

  /** The tools that write Word, Excel, PowerPoint and PDF files. */
  officeTools(run: OfficeRun, author: string, project: ProjectContext | null): McpToolDef[] {
    return officeTools(this.#engine, run, author, project);
  }

  // The agent's screen

  /** The tools `announce`, `request_takeover` and `login` of a run with a browser. */
  computerTools(run: RunContext): McpToolDef[] {
    return computerTools(this.#engine, run);
  }
}

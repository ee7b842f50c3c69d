import type { AgentWithChat } from '@norv/shared/api/agents';
import type { ServerEvent } from '@norv/shared/events';
import type { Agent, AgentProposal, AgentStatus, DepartmentProposal } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { MacDownloadsSettings, MacFolderSetting } from '@norv/shared/records/settings';
import type { OwnerProfile } from '@norv/shared/records/state';
import type { Task } from '@norv/shared/records/task';
import { isCeo } from '@norv/shared/team/people';
import type { RunMarks } from '#db/store/runs.ts';
import type { NotPromise } from '#db/tx.ts';
import type { PromptContext } from '#prompts/context.ts';
import type { RunDone, RunEnd, RuntimeAdapter } from '#runtime/adapter.ts';
import * as announce from '#services/announce.ts';
import type { CeoRunContext } from '#services/ceo/index.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import * as agentContext from './agents/agent-context.ts';
import * as agents from './agents/agents.ts';
import { agentBusy } from './agents/busy.ts';
import * as people from './agents/people.ts';
import * as voices from './agents/voices.ts';
import { callEngine } from './call/call-engine.ts';
import * as excerpt from './chats/chat-excerpt.ts';
import * as delegate from './chats/delegate.ts';
import { sendMessage } from './chats/intake.ts';
import * as projectChats from './chats/project-chats.ts';
import * as queue from './chats/queue.ts';
import * as topics from './chats/topics.ts';
import { compose } from './compose.ts';
import * as events from './events/events.ts';
import { claudeLocation } from './place/claude-location.ts';
import type { HostFolder } from './place/host-folders.ts';
import * as login from './place/login.ts';
import { awaitedMachine, type MachineState, machineState } from './place/machines.ts';
import * as ownership from './place/ownership.ts';
import { projectFolderMissing } from './place/project-folder.ts';
import { runLocation } from './place/run-location.ts';
import * as work from './place/work.ts';
import * as agentProposals from './reception/agent-proposals.ts';
import * as reception from './reception/reception.ts';
import { Services } from './services.ts';
import * as handBack from './tools/hand-back.ts';
import { startRound } from './tools/start-round.ts';
import * as turnTools from './tools/turn-tools.ts';
import * as costs from './turn/costs.ts';
import { runAgent } from './turn/run-agent.ts';
import * as timing from './turn/timing.ts';
import * as turnEnd from './turn/turn-end.ts';
import * as turnInput from './turn/turn-input.ts';
import type {
  Bubble,
  CallEngine,
  ClaudeLocation,
  LocationWish,
  MacFilesNodes,
  Recall,
  ReceptionOptions,
  RunAgentOptions,
  RunLocation,
  RunTimer,
  SendOptions,
  ToolAnswer,
  TurnTools,
  TurnToolsContext,
  WakeOptions,
  WakeReason,
  WakeText,
} from './types.ts';
import * as commitments from './wake/commitments.ts';
import * as wakeUps from './wake/wake.ts';
import * as wakeCalls from './wake/wake-calls.ts';
import { closeWarmForAgent } from './warm/warm-close.ts';

/**
 * The hub of the daemon. The engine owns the store, the event bus and the services, and has a method for each operation
 * of its own sub-folders that services call. The methods only forward; routes import the functions themselves. To
 * follow a message, start at `sendMessage`, then read `runAgent`.
 */
export class Engine extends Services {
  constructor(...dependencies: ConstructorParameters<typeof Services>) {
    super(...dependencies);
    compose(this);
  }

  // Messages and events

  /**
   * Stores and emits a person's message at once, even if the chat is busy, and queues the turn that answers it. A
   * message that was stored before is only returned. A stop command returns the system's reply. Throws `HttpError` if
   * the message is refused.
   */
  sendMessage(chatId: string, text: string, attachmentIds?: unknown, options: SendOptions = {}): Message {
    return sendMessage(this, chatId, text, attachmentIds, options);
  }

  /** Publishes an event to clients and services. Call once per change, after the change is committed. */
  emit(event: ServerEvent): void {
    events.emit(this, event);
  }

  /** Emits `message.new`. With `chatAlso`, also emits `chat.updated`, which moves the chat up in the lists. */
  emitMessage(message: Message, chatAlso: boolean): void {
    announce.emitMessage(this, message, chatAlso);
  }

  emitProject(projectId: string): void {
    announce.emitProject(this, projectId);
  }

  /**
   * Appends a job to the queue with this key, usually a chat's id. Jobs of one queue run one after another; different
   * queues run in parallel. A failure is only logged.
   */
  enqueue(key: string, job: () => unknown): void {
    queue.enqueue(this, key, job);
  }

  /**
   * Cancels the chat's running or starting turn, unless it has begun after `begunBefore`; queued turns still run. Returns
   * false if there was none.
   */
  stop(chatId: string, begunBefore?: number): boolean {
    return queue.stop(this, chatId, begunBefore);
  }

  // Turns

  /**
   * Runs one turn of an agent, and repeats it on another harness if a quota is exhausted. Call only from a job in the
   * chat's queue. If the harness cannot start, reports that in the chat and rejects.
   */
  async runAgent(chat: Chat, prompt: string, options: RunAgentOptions = {}): Promise<void> {
    await runAgent(this, chat, prompt, options);
  }

  /** Ends a run. Its costs, its status and the changes made by `write` are one transaction. */
  closeRun<T extends NotPromise>(
    runId: string,
    agentId: string | null,
    end: RunEnd | null,
    write: () => T,
  ): T {
    return turnEnd.closeRun(this, runId, agentId, end, write);
  }

  /**
   * Creates a timer that records a run's timings. While no text is streaming, it also shows the agent's current
   * activity in the bubble.
   */
  runTiming(runId: string, bubbleNow: () => Bubble | null = () => null): RunTimer {
    return timing.runTiming(this, runId, bubbleNow);
  }

  /** Stores timing marks of a run. Never throws. */
  runTimingSafe(runId: string, marks: RunMarks): void {
    timing.runTimingSafe(this, runId, marks);
  }

  /**
   * Starts the memory search for a turn, which runs while the computer and the harness start. Skips memories that the
   * session has already seen. Wake-ups and incognito agents get no memories.
   */
  recall(agent: Agent, chat: Chat, searchText: string, wakeCall: WakeReason | null): Promise<Recall | null> {
    return turnInput.recall(this, agent, chat, searchText, wakeCall);
  }

  /** Builds the daemon's MCP tools for a chat run. */
  chatTools(agent: Agent, chat: Chat, context: TurnToolsContext): TurnTools {
    return turnTools.chatTools(this, agent, chat, context);
  }

  /**
   * The last `count` messages of a chat as text, each with its time. Ends before the message `untilBefore` if the chat
   * has it.
   */
  chatExcerpt(chatId: string, count = 8, untilBefore?: string | null): string {
    return excerpt.chatExcerpt(this, chatId, count, untilBefore);
  }

  /** Returns the end of an agent's own chat, for a task that it gets from elsewhere. */
  ownChatText(chatId: string | null): string {
    return excerpt.ownChatText(this, chatId);
  }

  // Warm processes and calls

  /** Reserves the chat for a voice call until the call ends. */
  callEngine(chatId: string): CallEngine {
    return callEngine(this, chatId);
  }

  /** Closes chat processes that wait for a next message. They would keep the agent's computer on its machine. */
  closeIdleChats(agentId: string): Promise<void> {
    return closeWarmForAgent(this, agentId, { onlyIdle: true });
  }

  // Where a run executes

  /**
   * Prepares a run's location: the agent's computer, the URL of the daemon and the login. If a resource is unavailable,
   * the result gives the reason and the run continues without it. Only a refused computer must prevent the run from
   * starting.
   */
  runLocation(agent: Agent, wish: LocationWish): Promise<RunLocation> {
    return runLocation(this, agent, wish);
  }

  /** Whether the Claude command line currently runs in a container or on the host. */
  claudeLocation(): ClaudeLocation {
    return claudeLocation(this);
  }

  /** Whether no Claude login is configured at all. */
  claudeLoginMissing(): boolean {
    return login.claudeLoginMissing(this);
  }

  // The Mac's folders

  /** The Mac folders available to this computer, enabled or not. */
  macFoldersOffered(key: string): HostFolder[] {
    return this.hostFolders.offered(key);
  }

  /** The folders to mount into this computer. */
  macFoldersFor(key: string): { id: string; host: string; mount: string }[] {
    return this.hostFolders.mounted(key);
  }

  /** The connected Macs that serve their folders to the agent on this computer, if any. */
  macFilesNodes(key: string): MacFilesNodes | null {
    return this.hostFolders.filesNodes(key);
  }

  /** Records the access state that a connected Mac reported for a folder. */
  macNodeSeen(deviceId: string, folderId: string, state: 'ok' | 'waiting' | 'denied'): void {
    this.hostFolders.nodeAnswered(deviceId, folderId, state);
  }

  macFoldersNow(): MacFolderSetting[] {
    return this.hostFolders.now();
  }

  macDownloadsNow(): MacDownloadsSettings {
    return this.hostFolders.downloadsNow();
  }

  /** Like `macFoldersNow`. `probe` also rechecks access in the background; an event reports the result. */
  async macFoldersStatus(probe = false): Promise<MacFolderSetting[]> {
    if (probe) this.hostFolders.probeAll();
    return this.hostFolders.now();
  }

  async macDownloadsStatus(probe = false): Promise<MacDownloadsSettings> {
    if (probe) this.hostFolders.probeDownloads();
    return this.hostFolders.downloadsNow();
  }

  // Ownership and access

  /** The person's own computer, if agents can operate it right now. */
  computerUseDevice(userId: string): ComputerUseDevice | null {
    return ownership.computerUseDevices(this, userId)[0] ?? null;
  }

  /**
   * Whether a paired machine is there, away or gone for ever. Ask here, for example as
   * `engine.machineState(project.deviceId) === 'gone'`, instead of combining a connection with a device's record. Do not
   * keep the answer over an `await`.
   */
  machineState(deviceId: string): MachineState {
    return machineState(this, deviceId);
  }

  /**
   * The machine for which the agent's next run on this computer has to wait, because its files are there. Null if it
   * can start. `last` is the machine of the last run on the same work.
   */
  awaitedMachine(agent: Agent, key: string, last: string | null): string | null {
    return awaitedMachine(this, agent, key, last);
  }

  /** Whether the computer with this key may run on the node `deviceId`. Those of shared rounds stay on the server. */
  nodeOwns(deviceId: string, key: string): boolean {
    return ownership.nodeOwns(this, deviceId, key);
  }

  /** The id of the person for whom the computer with this key runs. A round's computer runs for the round's owner. */
  keyHuman(key: string): string {
    return ownership.keyHuman(this, key);
  }

  /** The person whose vault values are masked in a chat's tool results. */
  maskUserFor(chatId: string): string {
    return ownership.maskUserFor(this, chatId);
  }

  /** The key of the computer on which an agent works for this person. A shared round has a computer of its own. */
  computerKeyFor(agentId: string, chatId: string | null, userId: string): string {
    return ownership.computerKeyFor(this, agentId, chatId, userId);
  }

  /** Whether a run is for the owner and nobody else. False if the chat is unknown. */
  forOwner(chatId: string | null, userId?: string | null): boolean {
    return ownership.forOwner(this, chatId, userId);
  }

  /** The computer key of a run, which also names its work folder. */
  workKey(agentId: string, chatId: string | null, taskId?: string | null): string {
    return work.workKey(this, agentId, chatId, taskId);
  }

  /** The principal whose data a run may see: the chat's id in a shared round, otherwise the person's id. */
  workPrincipal(chatId: string | null, taskId?: string | null): string {
    return work.workPrincipal(this, chatId, taskId);
  }

  /** The principal whose apps a chat uses. */
  chatAppsPrincipal(chatId: string): string {
    return work.chatAppsPrincipal(this, chatId);
  }

  /**
   * Reads the agent's prompt context for this principal from the data folder, and adds the name of its person or the
   * names in its round.
   */
  promptContext(agent: Agent, principal: string): PromptContext {
    return agentContext.promptContext(this, agent, principal);
  }

  // Availability and runtime of an agent

  /**
   * The agent with the harness that its runs in this chat use now. Turns, calls and rounds must all ask here: a session
   * or a process of another harness cannot be continued.
   */
  chatAgent(agent: Agent, chatId: string): work.ChatAgent {
    return work.chatAgent(this, agent, chatId);
  }

  /** Why the agent can't run in this chat now, as a German sentence; null when it can. */
  chatObstacle(agent: Agent, chatId: string): string | null {
    return work.chatObstacle(this, agent, chatId);
  }

  /** Why no run can start in the project; null if its folder is there. */
  projectFolderMissing(projectId: string | null): string | null {
    return projectFolderMissing(this, projectId);
  }

  /**
   * Why the agent can't run now, as a German sentence; null if it can, even if only on another harness than its own.
   */
  runObstacle(agent: Agent, forOwner: boolean): string | null {
    return work.runObstacle(this, agent, forOwner);
  }

  /** The adapter of the agent's harness. */
  runtimeFor(agent: Pick<Agent, 'harness'>): RuntimeAdapter {
    return work.runtimeFor(this, agent);
  }

  /** Whether the daemon decides each tool call of the agent's runs. */
  checksApprovals(agent: Pick<Agent, 'harness'>): boolean {
    return work.checksApprovals(this, agent);
  }

  /** Whether the agent has running or queued work. */
  agentBusy(agentId: string): boolean {
    return agentBusy(this, agentId);
  }

  // Costs and budget

  /** Euros left this month; infinite while the limit is off, and 0 or less once it is reached. */
  norvRemaining(): number {
    return costs.norvRemaining(this);
  }

  /** Returns the "limit reached" text for this chat. Includes amounts only if nobody but the owner reads the chat. */
  norvLimitNote(chatId: string | null, runningEur?: number): string {
    return costs.norvLimitNote(this, chatId, runningEur);
  }

  /** The spending cap in US dollars for one harness process; undefined while the limit is off. */
  maxBudgetUsd(budgetLeftEur: number): number | undefined {
    return costs.maxBudgetUsd(this, budgetLeftEur);
  }

  /** Books a run's costs and warns the owner if they cross a warning level. */
  bookCosts(runId: string, agentId: string | null, end: Pick<RunDone, 'usage' | 'sessionRef'>): void {
    costs.bookCosts(this, runId, agentId, end);
  }

  /** Books the costs of a failed run, if it reported any. */
  bookFailed(runId: string, agentId: string | null, end: RunEnd | null): void {
    costs.bookFailed(this, runId, agentId, end);
  }

  budgetWarning(): void {
    turnEnd.budgetWarning(this);
  }

  // Wake-ups and commitments

  /**
   * Schedules a turn that no message asked for, and returns without waiting for it. Never throws: a failure is logged
   * and reported to the caller.
   */
  wake(agentId: string, reason: WakeReason, options: WakeOptions = {}): void {
    wakeUps.wake(this, agentId, reason, options);
  }

  wakeCallText(agentId: string, reason: WakeReason): WakeText | null {
    return wakeCalls.wakeCallText(this, agentId, reason);
  }

  /** Call when a task is done, blocked or cancelled. Triggers its commitments and notifies rounds and missions. */
  taskEnded(taskId: string): void {
    wakeUps.taskEnded(this, taskId);
  }

  /**
   * Wakes the agent of a due commitment, unless it waits for that already. If the agent can't run now, the commitment
   * waits.
   */
  fulfillCommitment(commitmentId: string): void {
    commitments.fulfillCommitment(this, commitmentId);
  }

  // Hand-offs and delegation between agents

  handBackFiles(task: Task, files: { name: string; path: string }[], colleague: string): string[] {
    return handBack.handBackFiles(this, task, files, colleague);
  }

  /** Whether this is the CEO in one of its own conversations, outside a round. */
  ceoChat(agent: Pick<Agent, 'id'>, chat: Pick<Chat, 'type'>, group: GroupRun | null): boolean {
    return isCeo(agent.id) && chat.type === 'norv' && !group;
  }

  /** Creates a task that the CEO delegates to another agent. */
  delegateTask(
    ceo: Agent,
    conversation: Chat,
    args: Record<string, unknown>,
    context: CeoRunContext,
  ): ToolAnswer {
    return delegate.delegateTask(this, ceo, conversation, args, context);
  }

  /** Records that the chat's current turn has read untrusted content. */
  noteForeign(chatId: string): void {
    this.foreignTurns.add(chatId);
  }

  /** Starts a round for the CEO, which sets the topic but never becomes a member. */
  startRound(
    ceo: Agent,
    args: Record<string, unknown>,
    context: CeoRunContext,
  ): ToolAnswer & { chat?: Chat } {
    return startRound(this, ceo, args, context);
  }

  // Reception and onboarding

  async runConcierge(
    chat: Chat,
    request: string,
    options: ReceptionOptions = {},
  ): Promise<AgentWithChat | null> {
    return reception.runConcierge(this, chat, request, options);
  }

  /**
   * Posts a card that proposes agents and departments. Returns null if nothing is left to propose. A null `agentId` is
   * the reception.
   */
  proposeAgentsCard(
    chat: Chat,
    agentId: string | null,
    proposals: AgentProposal[],
    departments: DepartmentProposal[],
  ): Message | null {
    return agentProposals.proposeAgentsCard(this, chat, agentId, proposals, departments);
  }

  // Agents

  /** Sets what the agent may do on this person's own computer. */
  setComputerUse(agentId: string, userId: string, patch: Record<string, unknown>, message?: string): Agent {
    return agentContext.setComputerUse(this, agentId, userId, patch, message);
  }

  /**
   * Recomputes whether the agent is working, waiting for a person or sleeping. Call it whenever one of the agent's runs
   * starts or ends, or one of its tasks changes.
   */
  updateAgentStatus(agentId: string): void {
    agents.updateAgentStatus(this, agentId);
  }

  /** Stores the status and emits `agent.updated` if it changed, or always with `force`. */
  setAgentStatus(agentId: string, status: AgentStatus, force = false): void {
    announce.setAgentStatus(this, agentId, status, force);
  }

  /** Proposes voices for all agents that have none. */
  async voicesBulkCard(options: { replace?: boolean } = {}): Promise<Message | null> {
    return voices.voicesBulkCard(this, options.replace ?? false);
  }

  // Chats, projects and people

  newProjectChat(projectId: string, agentId: string, userId: string): Chat {
    return projectChats.newProjectChat(this, projectId, agentId, userId);
  }

  /** The person's most recently used chat with the agent in this project, created if there is none. */
  projectChat(projectId: string, agentId: string, userId: string): Chat {
    return projectChats.projectChat(this, projectId, agentId, userId);
  }

  async determineTopic(chatId: string): Promise<void> {
    await topics.determineTopic(this, chatId);
  }

  updateUser(userId: string, values: { name?: unknown }): OwnerProfile {
    return people.updateUser(this, userId, values);
  }
}

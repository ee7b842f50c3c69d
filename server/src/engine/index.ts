import type { ServerEvent } from '@norv/shared/events';
import { isCeo } from '@norv/shared/people';
import type {
  Agent,
  AgentProposal,
  AgentStatus,
  DepartmentProposal,
  Harness,
} from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { Department } from '@norv/shared/records/project';
import type { Commitment } from '@norv/shared/records/routine';
import type { MacDownloadsSettings, MacFolderSetting } from '@norv/shared/records/settings';
import type { Task } from '@norv/shared/records/task';
import type { VoiceWish } from '@norv/shared/voice';
import type { RunMarks } from '#db/store/runs.ts';
import type { CeoRunContext } from '#neighbours/ceo.ts';
import type { ProjectContext } from '#neighbours/projects.ts';
import type { GroupRun } from '#neighbours/rounds.ts';
import type { RunOutcome } from '#neighbours/routines.ts';
import type { TaskOrigin } from '#neighbours/tasks.ts';
import type { PromptContext } from '#prompts/context.ts';
import type { RunDone, RunEnd, RuntimeAdapter } from '#runtime/adapter.ts';
import * as announce from '#services/announce.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { ComputerUseDevice } from '#services/computers/computer-use-device.ts';
import * as agentContext from './agents/agent-context.ts';
import * as agents from './agents/agents.ts';
import { archiveAgent } from './agents/archive-agent.ts';
import { agentBusy } from './agents/busy.ts';
import * as people from './agents/people.ts';
import * as voices from './agents/voices.ts';
import { callEngine } from './call/call-engine.ts';
import { finishCallTurn } from './call/call-turn.ts';
import * as ceoChats from './chats/ceo-chats.ts';
import * as excerpt from './chats/chat-excerpt.ts';
import * as delegate from './chats/delegate.ts';
import { deleteChat } from './chats/delete-chat.ts';
import { handOff } from './chats/hand-off.ts';
import { sendMessage } from './chats/intake.ts';
import * as projectChats from './chats/project-chats.ts';
import * as queue from './chats/queue.ts';
import * as topics from './chats/topics.ts';
import { compose } from './compose.ts';
import * as events from './events/events.ts';
import { claudeLocation } from './place/claude-location.ts';
import type { HostFolder } from './place/host-folders.ts';
import * as login from './place/login.ts';
import * as ownership from './place/ownership.ts';
import { runLocation } from './place/run-location.ts';
import * as work from './place/work.ts';
import * as onboarding from './reception/onboarding.ts';
import * as reception from './reception/reception.ts';
import { Services } from './services.ts';
import { askColleague } from './tools/ask-colleague.ts';
import * as ceoRuns from './tools/ceo.ts';
import * as handBack from './tools/hand-back.ts';
import * as turnTools from './tools/turn-tools.ts';
import { chatSystem } from './turn/chat-system.ts';
import { runAgent } from './turn/checks.ts';
import * as costs from './turn/costs.ts';
import * as timing from './turn/timing.ts';
import * as turnEnd from './turn/turn-end.ts';
import * as turnInput from './turn/turn-input.ts';
import type {
  AgentWithChat,
  AskColleagueOptions,
  Bubble,
  BuiltinTools,
  CallEngine,
  ChatInputOptions,
  ChatWarm,
  ClaudeLocation,
  CommitmentAnswer,
  CommitmentWish,
  HandOffResult,
  LocationWish,
  MacFilesNode,
  NewAgent,
  Recall,
  ReceptionOptions,
  RunAgentOptions,
  RunLocation,
  RunTimer,
  SendOptions,
  SpawnedWarm,
  ToolAnswer,
  TurnTools,
  TurnToolsContext,
  WakeReason,
} from './types.ts';
import * as commitments from './wake/commitments.ts';
import * as wakeUps from './wake/wake.ts';
import * as wakeCalls from './wake/wake-calls.ts';
import * as warm from './warm/warm.ts';
import * as warmClose from './warm/warm-close.ts';

/**
 * The hub of the daemon: it owns the store, the events and the services, and knows what all of them ask each
 * other for. This file is the table of contents. The work is done in the services and in the files beside it.
 */
export class Engine extends Services {
  constructor(...surroundings: ConstructorParameters<typeof Services>) {
    super(...surroundings);
    compose(this);
  }

  // Messages and events

  /** Takes a person's message: stores it, shows it and queues its turn. */
  sendMessage(chatId: string, text: string, attachmentIds?: unknown, options: SendOptions = {}): Message {
    return sendMessage(this, chatId, text, attachmentIds, options);
  }

  /** Tells all clients and services; everything a client must see goes through here once. */
  emit(event: ServerEvent): void {
    events.emit(this, event);
  }

  /** Announces a new message, and with `chatAlso` its chat, which moves up in the lists. */
  emitMessage(message: Message, chatAlso: boolean): void {
    announce.emitMessage(this, message, chatAlso);
  }

  emitProject(projectId: string): void {
    announce.emitProject(this, projectId);
  }

  /** Appends a job to a chat's queue: one at a time, in order. */
  enqueue(chatId: string, job: () => unknown): void {
    queue.enqueue(this, chatId, job);
  }

  /** Stops the turn that runs or starts in the chat; what waits behind it still runs. */
  stop(chatId: string): boolean {
    return queue.stop(this, chatId);
  }

  /** Resolves when nothing is left to do. */
  idle(): Promise<void> {
    return queue.idle(this);
  }

  // Turns

  /** Runs one turn of an agent. Belongs into the chat's queue. */
  async runAgent(chat: Chat, prompt: string, options: RunAgentOptions = {}): Promise<void> {
    await runAgent(this, chat, prompt, options);
  }

  /** The text so far of an answer that is being written. */
  liveText(messageId: string): string | null {
    return this.liveTexts.get(messageId)?.text ?? null;
  }

  /** Closes a run with its message and books its costs. `finalText` replaces what was streamed. */
  finish(
    runId: string,
    agentId: string | null,
    messageId: string,
    text: string,
    end: RunEnd | null,
    finalText?: string,
  ): void {
    turnEnd.finish(this, runId, agentId, messageId, text, end, finalText);
  }

  /** Closes the run of one turn of a call, which has no message. */
  finishCallTurn(runId: string, agent: Agent, chat: Chat, end: RunEnd | null): void {
    finishCallTurn(this, runId, agent, chat, end);
  }

  /** Measures where a run's time goes, and shows in the bubble what the agent is doing. */
  runTiming(runId: string, bubble: Bubble | null): RunTimer {
    return timing.runTiming(this, runId, bubble);
  }

  /** Stores moments of a run; never fails. */
  runTimingSafe(runId: string, marks: RunMarks): void {
    timing.runTimingSafe(this, runId, marks);
  }

  /** The system prompt of a chat run. */
  chatSystem(
    agent: Agent,
    chat: Chat,
    principal: string,
    project: ProjectContext | null,
    group: GroupRun | null,
    gate: ChatGate | null,
  ): string {
    return chatSystem(this, agent, chat, principal, project, group, gate);
  }

  /** What the agent reads: the text, and before it what happened since it last answered. */
  chatInput(
    agent: Agent,
    chat: Chat,
    options: ChatInputOptions,
  ): Promise<{ input: string; recalled: Recall | null }> {
    return turnInput.chatInput(this, agent, chat, options);
  }

  /** Starts looking for memories that fit a turn. */
  recall(agent: Agent, chat: Chat, searchText: string, wakeCall: WakeReason | null): Promise<Recall | null> {
    return turnInput.recall(this, agent, chat, searchText, wakeCall);
  }

  /** The daemon's own tools of a chat run. */
  chatTools(agent: Agent, chat: Chat, context: TurnToolsContext): TurnTools {
    return turnTools.chatTools(this, agent, chat, context);
  }

  /** The harness's own tools of a chat run. */
  chatBuiltin(agent: Agent, chat: Chat, group: GroupRun | null, gate: ChatGate | null): BuiltinTools {
    return ceoRuns.chatBuiltin(this, agent, chat, group, gate);
  }

  /** Whether a chat run on this computer gets a browser. */
  chatBrowser(key: string): boolean {
    return turnTools.chatBrowser(this, key);
  }

  /** The last messages of a chat as text, up to one of them. */
  chatExcerpt(chatId: string, count = 8, untilBefore?: string | null): string {
    return excerpt.chatExcerpt(this, chatId, count, untilBefore);
  }

  /** The work folder of an agent's own task, as far as this chat may know of it. */
  taskFolderFor(agentId: string, taskId: string, chatId: string): string | null {
    return excerpt.taskFolderFor(this, agentId, taskId, chatId);
  }

  // Processes that stay, and calls

  /** The chat's process for this turn, started if need be; null where none can stay. `exclude` as below. */
  async warmChat(
    agent: Agent,
    chat: Chat,
    runtime: RuntimeAdapter,
    exclude: string | null,
    withTools: boolean,
  ): Promise<ChatWarm | null> {
    return warm.warmChat(this, agent, chat, runtime, exclude, withTools);
  }

  /** Starts a process that can stay. `exclude` is the message that the excerpt must stop before. */
  async spawnWarm(
    agent: Agent,
    chat: Chat,
    runtime: RuntimeAdapter,
    built: TurnTools,
    exclude: string | null,
  ): Promise<SpawnedWarm | null> {
    return warm.spawnWarm(this, agent, chat, runtime, built, exclude);
  }

  /** Resolves when the chat's process is gone. */
  closeWarm(chatId: string): Promise<void> {
    return warmClose.closeWarm(this, chatId);
  }

  closeWarmForAgent(agentId: string): Promise<void> {
    return warmClose.closeWarmForAgent(this, agentId);
  }

  /** For the end of the daemon: waits for nothing. */
  closeAllWarm(): void {
    warmClose.closeAllWarm(this);
  }

  /** Takes the chat for a call until it is hung up. */
  callEngine(chatId: string): CallEngine {
    return callEngine(this, chatId);
  }

  // Where a run executes

  /** Prepares the place of one run: the agent's computer, the way to the daemon and the login. */
  runLocation(agent: Agent, wish: LocationWish): Promise<RunLocation> {
    return runLocation(this, agent, wish);
  }

  /** Where the Claude command line runs now. */
  claudeLocation(): ClaudeLocation {
    return claudeLocation(this);
  }

  /** Claude has no login at all. */
  claudeLoginMissing(): boolean {
    return login.claudeLoginMissing(this);
  }

  /** Tries the login with one small real run. */
  checkClaudeRun(timeoutMs = 90_000): Promise<{ ok: boolean; message: string }> {
    return login.checkClaudeRun(this, timeoutMs);
  }

  // The Mac's folders

  /** The folders that exist for this computer, switched on or not. */
  macFoldersOffered(key: string): HostFolder[] {
    return this.hostFolders.offered(key);
  }

  /** The folders to mount into this computer. */
  macFoldersFor(key: string): { id: string; host: string; mount: string }[] {
    return this.hostFolders.mounted(key);
  }

  /** The connected Mac that reads its folders for the agent on this computer. */
  macFilesNode(key: string): MacFilesNode | null {
    return this.hostFolders.filesNode(key);
  }

  /** A connected Mac answered for a folder. */
  macNodeSeen(deviceId: string, folderId: string, state: 'ok' | 'waiting' | 'denied'): void {
    this.hostFolders.nodeAnswered(deviceId, folderId, state);
  }

  macFoldersNow(): MacFolderSetting[] {
    return this.hostFolders.now();
  }

  macDownloadsNow(): MacDownloadsSettings {
    return this.hostFolders.downloadsNow();
  }

  /** As `macFoldersNow`; `probe` also looks anew in the background, and an event tells the outcome. */
  async macFoldersStatus(probe = false): Promise<MacFolderSetting[]> {
    if (probe) this.hostFolders.probeAll();
    return this.hostFolders.now();
  }

  async macDownloadsStatus(probe = false): Promise<MacDownloadsSettings> {
    if (probe) this.hostFolders.probeDownloads();
    return this.hostFolders.downloadsNow();
  }

  // Whose it is

  /** Some agent may operate a person's own computer. */
  computerUseArmed(): boolean {
    return ownership.computerUseArmed(this);
  }

  /** Some agent has a shell in a container. */
  containerShellArmed(): boolean {
    return ownership.containerShellArmed(this);
  }

  /** The person's own computer, as far as agents can operate it now. */
  computerUseDevice(userId: string): ComputerUseDevice | null {
    return ownership.computerUseDevice(this, userId);
  }

  ownsDevice(deviceId: string, userId: string): boolean {
    return ownership.ownsDevice(this, deviceId, userId);
  }

  /** Whether the computer of this key may run on that node. */
  nodeOwns(deviceId: string, key: string): boolean {
    return ownership.nodeOwns(this, deviceId, key);
  }

  /** The person for whom a computer runs. */
  keyHuman(key: string): string {
    return ownership.keyHuman(this, key);
  }

  /** The person whose vault values are masked in a chat's tool results. */
  maskUserFor(chatId: string): string {
    return ownership.maskUserFor(this, chatId);
  }

  /** The key of the computer on which an agent works for this person, or in this round. */
  computerKeyFor(agentId: string, chatId: string | null, userId: string): string {
    return ownership.computerKeyFor(this, agentId, chatId, userId);
  }

  /** Whether a run is for the owner and nobody else. */
  forOwner(chatId: string | null, userId?: string | null): boolean {
    return ownership.forOwner(this, chatId, userId);
  }

  /** The computer key of a run, which names its work folder, too. */
  workKey(agentId: string, chatId: string | null, taskId?: string | null): string {
    return work.workKey(this, agentId, chatId, taskId);
  }

  /** Whose data a run may see. */
  workPrincipal(chatId: string | null, taskId?: string | null): string {
    return work.workPrincipal(this, chatId, taskId);
  }

  /** Whose apps a chat uses. */
  chatAppsPrincipal(chatId: string): string {
    return work.chatAppsPrincipal(this, chatId);
  }

  /** What the data folder gives the agent's prompt for this person or round. */
  promptContext(agent: Agent, principal: string): PromptContext {
    return agentContext.promptContext(this, agent, principal);
  }

  // Whether it can run, and on what

  /** Why the agent can't run now, as a German sentence; null when it can. */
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

  /** Whether the agent works or has work waiting. */
  agentBusy(agentId: string): boolean {
    return agentBusy(this, agentId);
  }

  // Money

  /** Euros left this month; infinite while the limit is off, and 0 or less once it is reached. */
  norvRemaining(): number {
    return costs.norvRemaining(this);
  }

  /** Says in this chat that the limit is reached. */
  norvLimitNote(chatId: string | null): string {
    return costs.norvLimitNote(this, chatId);
  }

  /** The most dollars that one harness process may spend. */
  maxBudgetUsd(restEur: number): number | undefined {
    return costs.maxBudgetUsd(this, restEur);
  }

  /** Books what a run cost, and warns the owner near the limit. */
  bookCosts(runId: string, agentId: string | null, end: Pick<RunDone, 'usage' | 'sessionRef'>): void {
    costs.bookCosts(this, runId, agentId, end);
  }

  /** Books what a failed run cost all the same. */
  bookFailed(runId: string, agentId: string | null, end: RunEnd | null): void {
    costs.bookFailed(this, runId, agentId, end);
  }

  /** Tells the owner when a booking has crossed 80 or 100 percent of the limit. */
  budgetWarning(): void {
    turnEnd.budgetWarning(this);
  }

  /** Whether strangers can trigger this wake-up. */
  externalWake(reason: WakeReason | null | undefined): boolean {
    return costs.externalWake(this, reason);
  }

  /** Says once a day in the chat that an artifact's wake-up can't run on this harness. */
  externalHarnessNote(chatId: string): void {
    costs.externalHarnessNote(this, chatId);
  }

  // Wake-ups and promises

  /** Wakes an agent without a message. Returns at once. */
  wake(agentId: string, reason: WakeReason, options: { externalHold?: string } = {}): void {
    wakeUps.wake(this, agentId, reason, options);
  }

  /** What the agent reads when it is woken; null when there is nothing to do. */
  wakeCallText(agentId: string, reason: WakeReason): string | null {
    return wakeCalls.wakeCallText(this, agentId, reason);
  }

  wakeInRound(chat: Chat, agentId: string, reason: WakeReason): void {
    wakeCalls.wakeInRound(this, chat, agentId, reason);
  }

  /** Closes the run of a wake-up and shows what the agent had to say, if anything. */
  finishWakeCall(
    runId: string,
    agent: Agent,
    chat: Chat,
    text: string,
    end: RunEnd | null,
    reason: WakeReason,
    commitmentId: string | null,
  ): RunOutcome {
    return wakeCalls.finishWakeCall(this, runId, agent, chat, text, end, reason, commitmentId);
  }

  /** A task is done, blocked or cancelled: keeps promises, tells rounds and missions. */
  taskEnded(taskId: string): void {
    wakeUps.taskEnded(this, taskId);
  }

  /** Stores an agent's promise. `anyAgent`: it may hang on a colleague's task. */
  createCommitment(
    agent: Agent,
    chat: Chat,
    wish: CommitmentWish,
    source: Commitment['source'],
    options: { anyAgent?: boolean } = {},
  ): CommitmentAnswer {
    return commitments.createCommitment(this, agent, chat, wish, source, options);
  }

  /** A promise is due: wakes its agent, once. */
  fulfillCommitment(commitmentId: string): void {
    commitments.fulfillCommitment(this, commitmentId);
  }

  /** Settles a promise and its card. */
  finishCommitment(
    commitmentId: string,
    status: Exclude<Commitment['status'], 'open'>,
    hint?: string,
  ): Commitment | null {
    return commitments.finishCommitment(this, commitmentId, status, hint);
  }

  /** A person calls a promise off. */
  cancelCommitment(commitmentId: string): Commitment {
    return wakeUps.cancelCommitment(this, commitmentId);
  }

  /** Makes a promise of what only sounded like one. */
  safetyNet(agent: Agent, chat: Chat, text: string, newTasks: string[]): void {
    commitments.safetyNet(this, agent, chat, text, newTasks);
  }

  // Agents among themselves

  /** Passes a person's request to a colleague, who answers in their own chat. `from` null is the reception. */
  handOff(
    source: { chat: Chat; agent: Agent | null },
    to: string,
    args: { reason?: unknown; context?: unknown },
    original: string,
    chain: string[],
    options: { call?: boolean } = {},
  ): HandOffResult {
    return handOff(this, source, to, args, original, chain, options);
  }

  /** Gives a colleague a part of an agent's work. */
  askColleague(
    agent: Agent,
    chat: Chat,
    args: Record<string, unknown>,
    options: AskColleagueOptions,
  ): ToolAnswer {
    return askColleague(this, agent, chat, args, options);
  }

  /** Whether what comes of this wake-up stays capped, since a colleague's result may hold what others wrote. */
  handBackWake(agent: Agent, reason: WakeReason | null): boolean {
    return handBack.handBackWake(this, agent, reason);
  }

  /** The lines on a colleague's files for the agent that asked for them. */
  handBackFiles(task: Task, files: { name: string; path: string }[], colleague: string): string[] {
    return handBack.handBackFiles(this, task, files, colleague);
  }

  /** Whether the CEO speaks in its own conversation. */
  ceoChat(agent: Pick<Agent, 'id'>, chat: Pick<Chat, 'type'>, group: GroupRun | null): boolean {
    return isCeo(agent.id) && chat.type === 'norv' && !group;
  }

  /** The CEO hands out a task. */
  delegateTask(
    ceo: Agent,
    conversation: Chat,
    args: Record<string, unknown>,
    context: CeoRunContext,
  ): ToolAnswer {
    return delegate.delegateTask(this, ceo, conversation, args, context);
  }

  /** The person's sentence to which a delegation goes back, if it surely is theirs. */
  delegationOrigin(conversation: Chat, context: CeoRunContext): TaskOrigin | null {
    return delegate.delegationOrigin(this, conversation, context);
  }

  /** The turn running in this conversation has read what others wrote. */
  noteForeign(chatId: string): void {
    this.foreignTurns.add(chatId);
  }

  /** The CEO opens a round. */
  startRound(
    ceo: Agent,
    args: Record<string, unknown>,
    context: CeoRunContext,
  ): ToolAnswer & { chat?: Chat } {
    return ceoRuns.startRound(this, ceo, args, context);
  }

  // The reception, and how agents come into being

  /** Answers in a main chat without an agent. Returns the agent that it made, if it had to. */
  async runConcierge(
    chat: Chat,
    request: string,
    options: ReceptionOptions = {},
  ): Promise<AgentWithChat | null> {
    return reception.runConcierge(this, chat, request, options);
  }

  /** The files that a person sent shortly before this message. */
  recentNorvFiles(chatId: string, messageId: string): Attachment[] {
    return reception.recentNorvFiles(this, chatId, messageId);
  }

  /** The last messages of a main chat as text. */
  norvExcerpt(chatId: string, messageId: string | null, count = 16): string {
    return reception.norvExcerpt(this, chatId, messageId, count);
  }

  /** Makes the first agent out of what the owner wants. */
  async onboarding(text: string): Promise<AgentWithChat> {
    return onboarding.onboarding(this, text);
  }

  /** Lays a card with proposed agents and departments before the person. */
  proposeAgentsCard(
    chat: Chat,
    agentId: string | null,
    proposals: AgentProposal[],
    departments: DepartmentProposal[],
  ): Message | null {
    return ceoRuns.proposeAgentsCard(this, chat, agentId, proposals, departments);
  }

  acceptProposal(messageId: string, changes?: Partial<AgentProposal>, userId?: string): AgentWithChat {
    return onboarding.acceptProposal(this, messageId, changes, userId);
  }

  acceptTeam(
    messageId: string,
    team: { proposals?: unknown; departments?: unknown },
    userId?: string,
  ): { agents: Agent[]; departments: Department[] } {
    return onboarding.acceptTeam(this, messageId, team, userId);
  }

  dismissProposal(messageId: string): Message {
    return ceoRuns.dismissProposal(this, messageId);
  }

  /** The harness of an agent for which nobody chose one. */
  newAgentHarness(): Harness {
    return onboarding.newAgentHarness(this);
  }

  /** The proposal with the harness that the agent would get. */
  withNewHarness(proposal: AgentProposal): AgentProposal {
    return onboarding.withNewHarness(this, proposal);
  }

  // Agents

  /** The values come as they were sent, here and in the next two. */
  createAgent(values: NewAgent, userId?: string): AgentWithChat {
    return agents.createAgent(this, values, userId);
  }

  updateAgent(agentId: string, patch: Record<string, unknown>, userId?: string): Agent {
    return agents.updateAgent(this, agentId, patch, userId);
  }

  setAgentPrivacy(
    agentId: string,
    change: { visibility?: unknown; incognito?: unknown },
    userId: string,
  ): void {
    agents.setAgentPrivacy(this, agentId, change, userId);
  }

  /** What the agent may do on this person's own computer. */
  setComputerUse(agentId: string, userId: string, patch: Record<string, unknown>, message?: string): Agent {
    return agentContext.setComputerUse(this, agentId, userId, patch, message);
  }

  /** Derives anew whether the agent works, waits or sleeps. */
  updateAgentStatus(agentId: string): void {
    agents.updateAgentStatus(this, agentId);
  }

  /** `force` announces the agent although its status is the same. */
  setAgentStatus(agentId: string, status: AgentStatus, force = false): void {
    announce.setAgentStatus(this, agentId, status, force);
  }

  /** Takes an agent out of service; `archive` is where its folder went. */
  async archiveAgent(agentId: string): Promise<{ ok: true; archive: string }> {
    return archiveAgent(this, agentId);
  }

  /** Looks for a voice in the background. */
  voiceForNew(agent: Agent, wish?: VoiceWish): void {
    voices.voiceForNew(this, agent, wish);
  }

  /** Proposes voices for all agents that have none. */
  async voicesBulkCard(options: { replace?: boolean } = {}): Promise<Message | null> {
    return voices.voicesBulkCard(this, options.replace ?? false);
  }

  async applyVoices(messageId: string, choice: { agentIds?: string[]; dismiss?: boolean }): Promise<Message> {
    return voices.applyVoices(this, messageId, choice);
  }

  // Chats, projects and people

  newCeoChat(userId: string): Chat {
    return ceoChats.newCeoChat(this, userId);
  }

  /** Renames, pins or archives a conversation with the CEO. */
  updateCeoChat(chatId: string, change: Record<string, unknown>): Chat {
    return ceoChats.updateCeoChat(this, chatId, change);
  }

  /** The owner's conversation for the CEO's weekly check. */
  weeklyCeoChat(ceoId: string): Chat {
    return ceoChats.weeklyCeoChat(this, ceoId);
  }

  newProjectChat(projectId: string, agentId: string, userId: string): Chat {
    return projectChats.newProjectChat(this, projectId, agentId, userId);
  }

  /** The person's current chat with the agent in this project; made when there is none. */
  projectChat(projectId: string, agentId: string, userId: string): Chat {
    return projectChats.projectChat(this, projectId, agentId, userId);
  }

  /** Opens a project chat, with a first message if there is one. */
  startProject(
    projectId: string,
    userId: string,
    start: { agentId: string; text?: string; attachments?: unknown; new?: boolean },
  ): { chat: Chat; message: Message | null } {
    return projectChats.startProject(this, projectId, userId, start);
  }

  archiveProject(projectId: string): { ok: true; archive: string; projectIds: string[] } {
    return projectChats.archiveProject(this, projectId);
  }

  /** Finds a name for a chat. Never fails. */
  async determineTopic(chatId: string): Promise<void> {
    await topics.determineTopic(this, chatId);
  }

  /** The same for older chats, one after another. */
  async backfillTopics(): Promise<void> {
    await topics.backfillTopics(this);
  }

  /** `replacement` is the agent's new chat with the person. */
  deleteChat(chatId: string): { ok: true; replacement: Chat | null } {
    return deleteChat(this, chatId);
  }

  /** Returns the new person's id. */
  inviteUser(name: string | null): string {
    return people.inviteUser(this, name);
  }

  removeUser(userId: string): void {
    people.removeUser(this, userId);
  }
}

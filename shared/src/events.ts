import type { Agent } from './records/agent.ts';
import type { CeoApprovalsState } from './records/approval.ts';
import type { Artifact } from './records/artifact.ts';
import type { Chat } from './records/chat.ts';
import type { Computer } from './records/computer.ts';
import type { NodeInfo, PairingRequest } from './records/devices.ts';
import type {
  LiveActivity,
  LiveDataset,
  LivePushRuleState,
  LiveSummary,
  LiveTriggerState,
} from './records/live.ts';
import type { Message } from './records/message.ts';
import type { MissionView } from './records/mission.ts';
import type { Department, MirrorStatus, Project } from './records/project.ts';
import type { GroupInfo } from './records/round.ts';
import type { Routine } from './records/routine.ts';
import type {
  BudgetSettings,
  CardDisplay,
  MacDownloadsSettings,
  MacFolderSetting,
  ViewSettings,
} from './records/settings.ts';
import type { CostOverview, OwnerProfile } from './records/state.ts';
import type { Screen, Step, Task } from './records/task.ts';

type Nothing = Record<never, never>;

/**
 * What each event carries. Where a setting names a `userId` it is that person's; without one it is the
 * owner's.
 */
interface Payloads {
  /** First frame on the socket: the daemon's version, its boot id and the last event number. */
  hello: { version: string; boot?: string; seq?: number };
  /** What was missed can't be replayed: load the whole state again. */
  reload: Nothing;
  'devices.updated': Nothing;
  'users.updated': Nothing;
  /** A pairing waits for confirmation. */
  'devices.request': { request: PairingRequest };
  'nodes.updated': { nodes: NodeInfo[] };
  /** The sign-in of a harness changed. */
  'harness.updated': Nothing;
  'message.new': { message: Message };
  /** A further piece of a streamed answer; `at` is the length of the text before it, in UTF-16 code units. */
  'message.delta': { messageId: string; chatId: string; delta: string; at?: number };
  /** What the agent is doing before or while text arrives. */
  'message.activity': { messageId: string; chatId: string; label: string };
  /** A person starts or stops typing in a round or a conversation between people. */
  'chat.typing': { chatId: string; userId: string; on: boolean };
  /** A message or its card changed; also the end of streaming. */
  'message.updated': { message: Message };
  'chat.updated': { chat: Chat };
  /** Who speaks in a round and who is next. */
  'group.state': { chatId: string; group: GroupInfo; reason?: string | null };
  'agent.updated': { agent: Agent };
  /** Archived; with `hidden` it was made private and still exists, but no longer for this person. */
  'agent.removed': { agentId: string; chatId: string | null; hidden?: true };
  /** With `userId` only that person loses the chat; `replacement` is the agent's new direct chat. */
  'chat.removed': { chatId: string; replacement: string | null; userId?: string };
  'task.updated': { task: Task };
  'project.updated': { project: Project };
  'project.removed': { projectIds: string[] };
  'project.mirror': { projectId: string; mirror: MirrorStatus };
  'project.git': { projectId: string };
  'departments.updated': { departments: Department[] };
  'cardDisplay.updated': { cardDisplay: CardDisplay; userId?: string };
  'ceoReads.updated': { ceoReads: string[]; userId?: string };
  'ceoApprovals.updated': { ceoApprovals: CeoApprovalsState; userId?: string };
  'budgets.updated': { budgets: BudgetSettings };
  'macDownloads.updated': { macDownloads: MacDownloadsSettings };
  'macFolders.updated': { macFolders: MacFolderSetting[] };
  'view.updated': { view: ViewSettings; userId?: string };
  'owner.updated': { owner: OwnerProfile; userId?: string };
  'step.new': { step: Step };
  'computer.updated': { computer: Computer };
  'computer.availability': { available: boolean; hint: string | null };
  'screen.new': { screen: Screen };
  'artifact.updated': { artifact: Artifact };
  'artifact.removed': { artifactId: string };
  /** A null dataset was deleted; with `same` only the state of its source changed. */
  'artifact.data': {
    artifactId: string;
    dataset: LiveDataset | null;
    name: string;
    summary?: LiveSummary;
    same?: true;
  };
  'artifact.activity': { activity: LiveActivity };
  /** Freshness changed without a new value. */
  'artifact.summary': { summary: LiveSummary };
  'artifact.trigger': { artifactId: string; triggers: LiveTriggerState[] };
  /** A push rule reports to the person who created it. */
  'artifact.push': {
    artifactId: string;
    userId: string;
    rule: string;
    title: string;
    text: string;
    rules: LivePushRuleState[];
  };
  'routine.updated': { routine: Routine };
  'mission.updated': { mission: MissionView };
  'costs.updated': { costs: CostOverview };
  'memory.updated': Nothing;
}

export type ServerEventType = keyof Payloads;

/** The event of one type. */
export type ServerEventOf<T extends ServerEventType> = { type: T } & Payloads[T];

/** Something that the daemon tells its clients, told apart by `type`. */
export type ServerEvent = { [T in ServerEventType]: ServerEventOf<T> }[ServerEventType];

/** An event with its number, as clients that were away receive it. */
export interface Numbered<E extends ServerEvent = ServerEvent> {
  seq: number;
  event: E;
}

import type { SeenMarkers } from './messages/seen.ts';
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
 * The content of each event. Events about a person's setting contain the person's `userId`, or none if it is the
 * owner's.
 */
interface Payloads {
  /**
   * The first message on the socket: the daemon's version, an id that changes with each start of the daemon, and the
   * number of the last event.
   */
  hello: { version: string; boot?: string; seq?: number };
  /** Missed events can't be repeated, so the client has to load the whole state again. */
  reload: Nothing;
  'devices.updated': Nothing;
  'users.updated': Nothing;
  /** A pairing waits for confirmation. */
  'devices.request': { request: PairingRequest };
  'nodes.updated': { nodes: NodeInfo[] };
  /** The sign-in of a harness changed. */
  'harness.updated': Nothing;
  'message.new': { message: Message };
  /** A piece of streamed text. `at` is the length of the text before it, in UTF-16 code units. */
  'message.delta': { messageId: string; chatId: string; delta: string; at?: number };
  /** The agent's current activity, before or while text arrives. */
  'message.activity': { messageId: string; chatId: string; label: string };
  /** A person starts or stops typing in a round or a conversation between people. */
  'chat.typing': { chatId: string; userId: string; on: boolean };
  /** A message or its card has changed, or its streaming has ended. */
  'message.updated': { message: Message };
  'chat.updated': { chat: Chat };
  /** The markers that have moved since the person has looked at something, on any device. */
  'seen.updated': { seen: SeenMarkers; userId: string };
  /** The state of a round, with the current and the next speakers. */
  'group.state': { chatId: string; group: GroupInfo; reason?: string | null };
  /**
   * An agent was created or changed. With `appeared`, its folder was put into the data folder. It may have been archived
   * until then, and its tasks and live pages only come with the snapshot.
   */
  'agent.updated': { agent: Agent; appeared?: true };
  /**
   * An agent was archived. With `hidden` it was made private instead, so it still exists but this person can no longer
   * see it.
   */
  'agent.removed': { agentId: string; chatId: string | null; hidden?: true };
  /** A chat was removed, with `userId` only for that person. `replacement` is the agent's new direct chat. */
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
  /**
   * A dataset has changed, or was deleted if `dataset` is null. With `same`, only the state of its source has changed.
   * `by` is the person who changed it, if one did.
   */
  'artifact.data': {
    artifactId: string;
    dataset: LiveDataset | null;
    name: string;
    summary?: LiveSummary;
    same?: true;
    by?: string | undefined;
  };
  'artifact.activity': { activity: LiveActivity };
  /** The freshness has changed without a new value. */
  'artifact.summary': { summary: LiveSummary };
  'artifact.trigger': { artifactId: string; triggers: LiveTriggerState[] };
  /** A notification of a push rule for the person who created the rule. */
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

/** An event that the daemon sends to its clients. `type` determines its fields. */
export type ServerEvent = { [T in ServerEventType]: ServerEventOf<T> }[ServerEventType];

/** An event with its number, which clients need to catch up after an interruption. */
export interface Numbered<E extends ServerEvent = ServerEvent> {
  seq: number;
  event: E;
}

import type { TranscriptLine, VoiceWish } from '../team/voice.ts';
import type { AgentProposal, DepartmentProposal, SettingChange } from './agent.ts';
import type {
  ActionOutcome,
  ApprovalStatus,
  CeoApprovalEffect,
  Effect,
  GrantScope,
  Preview,
  Question,
} from './approval.ts';
import type { AccessScope } from './apps.ts';
import type { ArtifactKind } from './artifact.ts';
import type { MissionView } from './mission.ts';
import type { ProjectMergePreview } from './project.ts';
import type { GroupPauseReason } from './round.ts';
import type { CommitmentStatus, RoutineKind, RoutineTrigger } from './routine.ts';
import type { RuleAction } from './rules.ts';
import type { SkillProposalItem } from './skills.ts';
import type { TaskMoveFile } from './task.ts';
import type { Timestamp } from './timestamp.ts';

/**
 * The structured part of a message, for information, decisions or actions. A card needs a person's attention while its
 * `status` is "open" or "new". Commitments and cards without a status never do.
 */
export type Card =
  | AgentProposalCard
  | TeamProposalCard
  | AgentCreatedCard
  | TaskCard
  | ApprovalCard
  | QuestionCard
  | ResultCard
  | SettingCard
  | LessonCard
  | TaskNewsCard
  | TrustSuggestionCard
  | HandoffCard
  | ArtifactCard
  | CommitmentCard
  | AppRequestCard
  | SignInCard
  | RoutineCard
  | SkillProposalCard
  | MissionCard
  | MissionCheckCard
  | ProjectProposalCard
  | VoicesProposalCard
  | CallCard
  | TakeoverCard
  | GroupPausedCard
  | GroupNoteCard
  | GroupSummaryCard
  | RoundResultCard
  | RoundProposalCard;

export type CardType = Card['type'];

/** The card of one type. */
export type CardOf<T extends CardType> = Extract<Card, { type: T }>;

/** The common fields of proposals. */
interface Proposed {
  /** The person edited the proposal before accepting it. */
  changed?: boolean;
  /**
   * Set if the proposal comes from a run that was started by a webhook or an artifact, and so possibly by strangers.
   */
  external?: boolean;
}

/** The reception proposes one new agent. */
export interface AgentProposalCard {
  type: 'agent-proposal';
  /** The proposed agent. After acceptance, these are the accepted values. */
  proposal: AgentProposal;
  status: 'open' | 'accepted' | 'dismissed';
  /** The created agent. */
  agentId?: string;
}

/** The reception proposes several agents and departments. */
export interface TeamProposalCard {
  type: 'team-proposal';
  /** The proposed agents. After acceptance, only the created ones. */
  proposals: AgentProposal[];
  departments: DepartmentProposal[];
  status: 'open' | 'accepted' | 'dismissed';
  /** The created agents, in the order of `proposals`. */
  agentIds?: string[];
}

interface AgentCreatedCard {
  type: 'agent-created';
  agentId: string;
  /** The agent's new chat. */
  chatId: string;
}

/** A task was started. Clients show its current state. */
interface TaskCard {
  type: 'task';
  taskId: string;
}

/** An action waits for permission. */
export interface ApprovalCard {
  type: 'approval';
  approvalId: string;
  /** The task, or null for a run of a chat. */
  taskId: string | null;
  effect: Effect;
  /** One sentence of what will happen. */
  title: string;
  tool: string;
  /** The connected app that the call goes to. */
  app?: CardApp;
  /** The parameters of the call. After a decision, the ones that the person decided on. */
  input: Record<string, unknown>;
  preview: Preview;
  /** The reason why the action needs an approval. */
  reason: string;
  /** The effect of the action, and whether it can be undone. Missing on old cards, which show `reason` instead. */
  risk?: string;
  /** An explanation in a few sentences, created on the person's request. */
  why?: string;
  status: ApprovalStatus;
  /** The reason given by the person who decided. */
  rationale?: string;
  /** The person edited the input. */
  changed?: boolean;
  /** The permission that can be stored with the decision, and for how long. */
  grant?: { key: string; label: string; scopes: GrantScope[] };
  /** Replaces the default label "Erlauben" or "Freigeben" of the confirm button. */
  confirmLabel?: string;
  /** How long the approval applies, unless it was given only once. */
  scope?: GrantScope;
  /** The message that the person wrote instead of a decision. The card then counts as rejected. */
  instead?: string;
  decidedBy?: { kind: 'ceo'; agentId: string; reason: string } | { kind: 'human'; userId: string };
  /** While the card is open: the CEO's recommendation, or why the CEO didn't decide. */
  ceoNote?: string;
  /** Set if the action met an error, or if the run ended before the agent could tell what became of it. */
  outcome?: ActionOutcome;
}

/** A connection as a card shows it. */
export interface CardApp {
  name: string;
  logo: string | null;
  /**
   * The account that is signed in, and null if it is unknown. An approval is for this account only. Missing on old cards.
   */
  account?: string | null;
}

/** An agent asks the person. */
interface QuestionCard extends Question {
  type: 'question';
  taskId: string | null;
  status: 'open' | 'answered' | 'expired';
  answer?: string;
  /** When the person has answered. Missing on cards of older releases. */
  answered?: Timestamp;
  /** A section of the agent's screen that the question refers to. */
  screenId?: string;
  /** Answered by a message instead of on the card. */
  instead?: string;
}

export interface ResultCard {
  type: 'result';
  taskId: string | null;
  title: string;
  /** Markdown. */
  content: string;
  /** Paths are relative to the task's working folder. */
  files: { name: string; path: string }[];
  links: { title: string; url: string }[];
  status: 'new' | 'seen';
  /** A review has sent the result back, and the agent works on a better one. */
  returned?: boolean;
}

/** A proposal to remember, forget or change something; nothing is stored before the person agrees. */
interface SettingCard extends Proposed {
  type: 'setting';
  /** The agent that changes. Empty if the card concerns no agent. */
  agentId: string;
  /** The kind of change. "move" and "merge" concern projects and are proposed only by the CEO. */
  kind: 'remember' | 'forget' | 'change' | 'move' | 'merge' | 'rule';
  /** The owner of the file that changes. */
  scope: 'agent' | 'norv' | 'person' | 'project';
  /** Only for the scope "project": the project that changes, or from which a task is moved. */
  projectId?: string;
  move?: { taskId: string; taskTitle: string; toProjectId: string; files: TaskMoveFile[] };
  merge?: ProjectMergePreview;
  title: string;
  rationale: string;
  /** The memory line to remember or forget. */
  fact?: string;
  /** The approval rule that agreeing creates. */
  rule?: { action: RuleAction; effect?: Effect; target?: string; agentId?: string; note: string };
  /** A note about what the rule doesn't cover. */
  caveat?: string;
  /** Existing rules that this one replaces, or the fact whose memory line this one corrects. */
  replaces?: { id: string; sentence: string }[];
  /** The member who proposes a fact for the shared memory, which the owner decides. */
  proposedBy?: string;
  /** The section of the personal notes. If it is missing, "Sonstiges" is used. */
  section?: string;
  changes?: SettingChange[];
  taskId: string | null;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  /** The git commit of the applied change. */
  commit?: string;
  hint?: string;
  /** An agent wants to learn from a correction; agreeing creates a lesson instead of a memory line. */
  lesson?: { taskId: string; topic: string; replaces?: string | null; entryId?: string };
}

/** A note that an agent has learned something from a task. */
interface LessonCard {
  type: 'lesson';
  agentId: string;
  taskId: string | null;
  /** The lesson's memory entry. */
  entryId: string;
  text: string;
  status: 'active' | 'undone';
}

/** A task that the CEO assigned is waiting for a decision. Clients show the card of the message `refMessageId`. */
interface TaskNewsCard {
  type: 'task-news';
  /**
   * The task that is waiting. The field isn't called `taskId`, because that would add the card to the task's timeline.
   */
  forTask: string;
  event: 'question' | 'approval';
  refMessageId: string;
}

/** The CEO offers to decide a recurring approval in future. */
export interface TrustSuggestionCard {
  type: 'trust-suggestion';
  effect: CeoApprovalEffect;
  /** A mail domain for "communicate", else a tool name. */
  target: string;
  agentId: string;
  text: string;
  status: 'open' | 'accepted' | 'dismissed';
}

/** A conversation was handed over to another agent. A null agent means the reception. */
export interface HandoffCard {
  type: 'handoff';
  direction: 'outgoing' | 'incoming';
  fromAgentId: string | null;
  toAgentId: string | null;
  /** The chat at the other end of the handover. */
  chatId: string;
  reason: string;
}

/** A new version of a document or page. */
export interface ArtifactCard {
  type: 'artifact';
  artifactId: string;
  title: string;
  kind: ArtifactKind;
  version: number;
  /** The changes since the previous version. */
  change?: string;
  taskId: string | null;
  live?: boolean;
  /** Set if the artifact was deleted. Its card remains in the chat. */
  deleted?: boolean;
}

/** Shows a commitment and its current status. */
interface CommitmentCard {
  type: 'commitment';
  commitmentId: string;
  agentId: string;
  text: string;
  trigger: 'task' | 'time';
  taskId: string | null;
  due: Timestamp | null;
  status: CommitmentStatus;
  hint?: string;
}

/** The result of the daemon's search for the requested app. */
export type AppMatch =
  | {
      kind: 'connection';
      connectionId: string;
      name: string;
      logo: string | null;
      /** The signed-in account, if it is known. */
      account?: string;
      /** All connected accounts of the app, if there are several. */
      accounts?: { connectionId: string; name: string; account: string | null }[];
      /** Set if the agent asked for exactly this account. */
      named?: true;
    }
  | { kind: 'catalog'; appId: string; name: string; logo: string | null; auth: 'token' | 'none' | 'oauth' }
  | { kind: 'search'; search: string };

/** An agent needs an app that it doesn't have. */
export interface AppRequestCard {
  type: 'app-request';
  agentId: string;
  taskId: string | null;
  /** The agent's name for the service. */
  service: string;
  reason: string;
  /** The requested access or, after the decision, the granted one. */
  scope: AccessScope;
  match: AppMatch;
  status: 'open' | 'done' | 'rejected' | 'expired';
  external?: boolean;
  /** The connection that was switched on. */
  connectionId?: string;
  hint?: string;
  /** The message that the person wrote instead of a decision. The card then counts as rejected. */
  instead?: string;
}

/** An app's sign-in has expired. */
export interface SignInCard {
  type: 'sign-in';
  connectionId: string;
  name: string;
  logo: string | null;
  reason: string;
  /** The agents that use the app. */
  agents: string[];
  status: 'open' | 'done' | 'dismissed' | 'expired';
}

/** An agent proposes a routine. */
export interface RoutineCard extends Proposed {
  type: 'routine';
  agentId: string;
  title: string;
  kind: RoutineKind;
  /** Missing on old cards, which means "time". */
  trigger?: RoutineTrigger;
  text: string;
  /** The schedule as it was entered. Empty for a webhook routine. */
  schedule: string;
  scheduleText: string;
  alsoAtNight: boolean;
  /** @deprecated Not read. */
  budgetEur: number;
  /** The average number of runs per day. For a webhook, this is the maximum per day. */
  runsPerDay: number;
  rationale: string;
  /** The person who has asked for the routine. Null if that is not known. Missing on old cards. */
  requestedBy?: string | null;
  /** The routine that this one ends. */
  replaces: string | null;
  /** For a webhook that replaces another one: whether the address stays the same. Missing on old cards. */
  keepsAddress?: boolean;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  routineId?: string;
  hint?: string;
}

/** Proposes to install, assign or change skills. */
export interface SkillProposalCard {
  type: 'skill-proposal';
  agentId: string;
  items: SkillProposalItem[];
  rationale: string;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  /** Whether the proposal changes installed skills. */
  change?: boolean;
  /** Whether the skills are installed for all people. */
  shared?: boolean;
  /** The reason why nothing was applied. */
  hint?: string;
}

/** Shows the plan of a mission for approval, and its progress after that. */
interface MissionCard {
  type: 'mission';
  missionId: string;
  /** The id of the CEO, who coordinates the mission. */
  agentId: string;
  mission: MissionView;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  hint?: string;
  /** On an open plan: the missions of the same chat that are under way, and that the plan will not replace. */
  running?: RunningMission[];
}

export interface RunningMission {
  goal: string;
  /** The message with the mission's card. */
  messageId: string | null;
}

/** A decision inside a running mission. */
export interface MissionCheckCard {
  type: 'mission-check';
  missionId: string;
  kind: 'checkpoint' | 'stuck' | 'budget' | 'deadline';
  stepId: string | null;
  goal: string;
  title: string;
  text: string;
  /** For "checkpoint": a summary of the step's result. */
  summary?: string;
  /** For "budget": the mission's costs so far. */
  costEur?: number;
  /** @deprecated Only on old cards. */
  budgetEur?: number;
  status: 'open' | 'continued' | 'changed' | 'stopped' | 'outdated';
  answer?: string;
  /** When the person has answered. Missing on cards of older releases. */
  answered?: Timestamp;
}

/** An agent proposes a project or subproject. */
export interface ProjectProposalCard extends Proposed {
  type: 'project-proposal';
  agentId: string;
  name: string;
  goal: string;
  parentId: string | null;
  lead: string | null;
  /** The agents that become members, without the lead. */
  members: string[];
  /** The briefing as Markdown. If it is empty, the template is used. */
  briefing: string;
  /** The first message in the new project chat. Empty if there is none. */
  kickoff: string;
  rationale: string;
  /** The project's folder on the Mac. If it is missing, the project lies on the server. */
  macFolder?: string | null;
  /** The department. If it is missing or null, it is inherited. */
  departmentId?: string | null;
  status: 'open' | 'created' | 'rejected';
  projectId?: string;
  /** The new chat in the project. */
  targetChatId?: string;
}

/** Proposes voices for existing agents, which can be accepted individually or all at once. */
interface VoicesProposalCard {
  type: 'voices-proposal';
  entries: { agentId: string; provider: string; voice: string; voiceName: string; wish: VoiceWish }[];
  /** The agents whose voice was accepted. */
  applied: string[];
  status: 'open' | 'done' | 'dismissed';
}

/** A finished voice call. */
interface CallCard {
  type: 'call';
  durationMs: number;
  transcript: TranscriptLine[];
  /** How often the person interrupted the agent. */
  interruptions: number;
  /** The recorded costs of the model. */
  costEur: number;
  /** The estimated costs of speech recognition and speech output, which their provider bills. */
  estimatedCostEur: number;
  /** The ids of provider and voice, joined by a slash. Null means the browser's own voice. */
  voice: string | null;
  /** The ids of messages with cards that were created during the call. */
  during?: string[];
  quickCall?: boolean;
}

/** An agent needs the person at its screen. */
interface TakeoverCard {
  type: 'takeover';
  /** The task, or null for a run of a chat. */
  taskId: string | null;
  agentId: string;
  reason: string;
  status: 'open' | 'done' | 'expired';
  /** The person's note when they returned control to the agent. */
  note?: string;
  instead?: string;
}

/** A round has paused and needs a person to continue. */
interface GroupPausedCard {
  type: 'group-paused';
  /** The pass in which the round has paused. */
  cycleId: string;
  reason: GroupPauseReason;
  /** The agent that asked. Only set on old cards. */
  agentId?: string | null;
  text: string;
  posts: number;
  costEur: number;
  status: 'open' | 'continued' | 'stopped' | 'answered';
}

/** A short note of the moderator, or a line about a person who joined or left. */
export interface GroupNoteCard {
  type: 'group-note';
  /**
   * The content of the note: who speaks next, who passes, or why the round rests. Notes of the kind "people" are always
   * shown, so that everybody knows who reads the round.
   */
  kind: 'speaker' | 'pass' | 'rest' | 'people';
  agentId?: string | null;
  text: string;
}

interface GroupSummaryCard {
  type: 'group-summary';
  text: string;
  /** The last message it covers. */
  untilId: string | null;
  /** Posts since the previous summary. */
  posts: number;
}

/** A work round is closed with its result. */
interface RoundResultCard {
  type: 'round-result';
  cycleId: string | null;
  /** The lead that closed it. */
  agentId: string;
  goal: string;
  /** Markdown. */
  summary: string;
  results: string[];
  posts: number;
  costEur: number;
  status: 'open' | 'seen';
}

/** An agent proposes a round. */
export interface RoundProposalCard extends Proposed {
  type: 'round-proposal';
  agentId: string;
  title: string;
  members: string[];
  leadId: string | null;
  reason: string;
  /** The first post in the round. If it is empty, the round waits for a message of the person. */
  kickoff: string;
  projectId: string | null;
  status: 'open' | 'created' | 'rejected';
  /** The new round. */
  targetChatId?: string;
}

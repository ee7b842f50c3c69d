import type { TranscriptLine, VoiceWish } from '../voice.ts';
import type { AgentProposal, DepartmentProposal, SettingChange } from './agent.ts';
import type { ApprovalStatus, CeoApprovalEffect, Effect, GrantScope, Preview, Question } from './approval.ts';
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
 * The part of a message on which a person looks, decides or acts. A card needs somebody while its `status` is
 * "open" or "new"; commitments and cards without a status never do.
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

/** What proposals share. */
interface Proposed {
  /** The person edited the proposal before accepting it. */
  changed?: boolean;
  /** From a run that a webhook or an artifact started: the occasion came from strangers. */
  external?: boolean;
}

/** The reception proposes one new agent. */
export interface AgentProposalCard {
  type: 'agent-proposal';
  /** After acceptance as it was accepted. */
  proposal: AgentProposal;
  status: 'open' | 'accepted' | 'dismissed';
  /** The created agent. */
  agentId?: string;
}

/** The reception proposes several agents and departments. */
export interface TeamProposalCard {
  type: 'team-proposal';
  /** After acceptance those that were created. */
  proposals: AgentProposal[];
  departments: DepartmentProposal[];
  status: 'open' | 'accepted' | 'dismissed';
  /** The created agents, in the order of `proposals`. */
  agentIds?: string[];
}

export interface AgentCreatedCard {
  type: 'agent-created';
  agentId: string;
  /** The agent's new chat. */
  chatId: string;
}

/** A task was started; clients show it live. */
export interface TaskCard {
  type: 'task';
  taskId: string;
}

/** An action waits for permission. */
export interface ApprovalCard {
  type: 'approval';
  approvalId: string;
  /** Null in a chat run without a task. */
  taskId: string | null;
  effect: Effect;
  /** One sentence of what will happen. */
  title: string;
  tool: string;
  /** The connected app that the call goes to. */
  app?: CardApp;
  /** The action's raw parameters; after a decision as decided. */
  input: Record<string, unknown>;
  preview: Preview;
  /** Why this needs an approval. */
  reason: string;
  /** What happens and how final it is; missing on old cards, which show `reason`. */
  risk?: string;
  /** An explanation in a few sentences, made when the person asks for it. */
  why?: string;
  status: ApprovalStatus;
  /** The decider's reason. */
  rationale?: string;
  /** The person edited the input. */
  changed?: boolean;
  /** What may be remembered, and for how long. */
  grant?: { key: string; label: string; scopes: GrantScope[] };
  /** In place of "Erlauben" or "Freigeben". */
  confirmLabel?: string;
  /** How it was approved, unless only once. */
  scope?: GrantScope;
  /** What the person wrote instead of deciding; counts as rejected. */
  instead?: string;
  decidedBy?: { kind: 'ceo'; agentId: string; reason: string } | { kind: 'human'; userId: string };
  /** While open: the CEO's recommendation, or why he didn't decide. */
  ceoNote?: string;
}

/** A connection as a card shows it. */
export interface CardApp {
  name: string;
  logo: string | null;
}

/** An agent asks the person. */
export interface QuestionCard extends Question {
  type: 'question';
  taskId: string | null;
  status: 'open' | 'answered' | 'expired';
  answer?: string;
  /** A cut-out of the agent's screen that the question is about. */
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
}

/** A proposal to remember, forget or change something; nothing is stored before the person agrees. */
export interface SettingCard extends Proposed {
  type: 'setting';
  /** Empty on cards without an agent. */
  agentId: string;
  /** "move" and "merge" concern projects and come from the CEO. */
  kind: 'remember' | 'forget' | 'change' | 'move' | 'merge' | 'rule';
  /** Whose file it is. */
  scope: 'agent' | 'norv' | 'person' | 'project';
  /** Only for scope "project": the one that changes, or from which the task comes. */
  projectId?: string;
  move?: { taskId: string; taskTitle: string; toProjectId: string; files: TaskMoveFile[] };
  merge?: ProjectMergePreview;
  title: string;
  rationale: string;
  /** The memory line to remember or forget. */
  fact?: string;
  /** The approval rule that agreeing creates. */
  rule?: { action: RuleAction; effect?: Effect; target?: string; agentId?: string; note: string };
  /** What the rule doesn't cover. */
  caveat?: string;
  /** Existing rules that this one replaces. */
  replaces?: { id: string; sentence: string }[];
  /** Section of the personal notes; missing is "Sonstiges". */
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

/** A quiet line: an agent learned from a task. */
export interface LessonCard {
  type: 'lesson';
  agentId: string;
  taskId: string | null;
  /** The lesson's memory entry. */
  entryId: string;
  text: string;
  status: 'active' | 'undone';
}

/** A decision waits in a task that the CEO gave; clients show the card it refers to. */
export interface TaskNewsCard {
  type: 'task-news';
  /** Not `taskId`: the card belongs to no task's timeline. */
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

/** A request was handed to another agent; null agents are the reception. */
export interface HandoffCard {
  type: 'handoff';
  direction: 'outgoing' | 'incoming';
  fromAgentId: string | null;
  toAgentId: string | null;
  /** The other chat. */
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
  /** What changed against the previous version. */
  change?: string;
  taskId: string | null;
  live?: boolean;
  /** The artifact is gone; its card stays as a trace. */
  deleted?: boolean;
}

/** Mirrors a commitment. */
export interface CommitmentCard {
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

/** What the daemon found for the wanted app. */
export type AppMatch =
  | {
      kind: 'connection';
      connectionId: string;
      name: string;
      logo: string | null;
      /** The signed-in account, if it is known. */
      account?: string;
      /** When several accounts of the app are connected. */
      accounts?: { connectionId: string; name: string; account: string | null }[];
      /** The agent meant exactly this account. */
      named?: true;
    }
  | { kind: 'catalog'; appId: string; name: string; logo: string | null; auth: 'token' | 'none' | 'oauth' }
  | { kind: 'search'; search: string };

/** An agent needs an app that it doesn't have. */
export interface AppRequestCard {
  type: 'app-request';
  agentId: string;
  taskId: string | null;
  /** How the agent names the service. */
  service: string;
  reason: string;
  /** Wanted; on success granted. */
  scope: AccessScope;
  match: AppMatch;
  status: 'open' | 'done' | 'rejected' | 'expired';
  external?: boolean;
  /** The connection that was switched on. */
  connectionId?: string;
  hint?: string;
  /** What the person wrote instead; counts as rejected. */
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
  /** Missing on old cards: "time". */
  trigger?: RoutineTrigger;
  text: string;
  /** As typed; empty for a webhook routine. */
  schedule: string;
  scheduleText: string;
  alsoAtNight: boolean;
  /** @deprecated Not read. */
  budgetEur: number;
  /** On average; for a webhook its daily cap. */
  runsPerDay: number;
  rationale: string;
  /** The routine that this one ends. */
  replaces: string | null;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  routineId?: string;
  hint?: string;
}

/** Skills to install, assign or change. */
export interface SkillProposalCard {
  type: 'skill-proposal';
  agentId: string;
  items: SkillProposalItem[];
  rationale: string;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  /** It changes installed skills. */
  change?: boolean;
  /** Installed for the whole workforce. */
  shared?: boolean;
  /** Why nothing was applied. */
  hint?: string;
}

/** First the plan, afterwards its progress. */
export interface MissionCard {
  type: 'mission';
  missionId: string;
  /** The CEO. */
  agentId: string;
  mission: MissionView;
  status: 'open' | 'applied' | 'rejected' | 'outdated';
  hint?: string;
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
  /** For "checkpoint": the step's result. */
  summary?: string;
  /** For "budget": what the mission has used. */
  costEur?: number;
  /** @deprecated Only on old cards. */
  budgetEur?: number;
  status: 'open' | 'continued' | 'changed' | 'stopped' | 'outdated';
  answer?: string;
}

/** An agent proposes a project or subproject. */
export interface ProjectProposalCard extends Proposed {
  type: 'project-proposal';
  agentId: string;
  name: string;
  goal: string;
  parentId: string | null;
  lead: string | null;
  /** Without the lead. */
  members: string[];
  /** Markdown; empty is the template. */
  briefing: string;
  /** First message in the new project chat; empty is none. */
  kickoff: string;
  rationale: string;
  /** Folder on the Mac; missing is on the server. */
  macFolder?: string | null;
  /** Missing or null is inherited. */
  departmentId?: string | null;
  status: 'open' | 'created' | 'rejected';
  projectId?: string;
  /** The new chat in the project. */
  targetChatId?: string;
}

/** Voices for existing agents, taken one by one or all at once. */
export interface VoicesProposalCard {
  type: 'voices-proposal';
  entries: { agentId: string; provider: string; voice: string; voiceName: string; wish: VoiceWish }[];
  /** Agents that have theirs. */
  applied: string[];
  status: 'open' | 'done' | 'dismissed';
}

/** A finished voice call. */
export interface CallCard {
  type: 'call';
  durationMs: number;
  transcript: TranscriptLine[];
  /** How often the person cut in. */
  interruptions: number;
  /** Booked model costs. */
  costEur: number;
  /** Speech in and out, billed by its provider. */
  estimatedCostEur: number;
  /** Provider and voice joined by a slash; null is the browser's voice. */
  voice: string | null;
  /** Messages with cards that arose during the call. */
  during?: string[];
  quickCall?: boolean;
}

/** An agent needs the person at its screen. */
export interface TakeoverCard {
  type: 'takeover';
  /** Null from a chat run. */
  taskId: string | null;
  agentId: string;
  reason: string;
  status: 'open' | 'done' | 'expired';
  /** What the person said on handing back. */
  note?: string;
  instead?: string;
}

/** A round rests and needs a person. */
export interface GroupPausedCard {
  type: 'group-paused';
  /** The pass of the round. */
  cycleId: string;
  reason: GroupPauseReason;
  /** Who asked; only on old cards. */
  agentId?: string | null;
  text: string;
  posts: number;
  costEur: number;
  status: 'open' | 'continued' | 'stopped' | 'answered';
}

/** A quiet line of the moderator. */
export interface GroupNoteCard {
  type: 'group-note';
  /** Who is next, who passes, or why the round rests. */
  kind: 'speaker' | 'pass' | 'rest';
  agentId?: string | null;
  text: string;
}

export interface GroupSummaryCard {
  type: 'group-summary';
  text: string;
  /** The last message it covers. */
  untilId: string | null;
  /** Posts since the previous summary. */
  posts: number;
}

/** A work round is closed with its result. */
export interface RoundResultCard {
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
  /** First post in the round; empty waits for the person. */
  kickoff: string;
  projectId: string | null;
  status: 'open' | 'created' | 'rejected';
  /** The new round. */
  targetChatId?: string;
}

import type { Agent } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import type { Computer } from '@norv/shared/records/computer';
import type { Message } from '@norv/shared/records/message';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import type { Execution } from '#runtime/adapter.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { CardWaits } from '#services/tasks/card-waits.ts';
import { missing, notFound } from './missing.ts';

/** Background work: tasks, their runs, and the cards that wait for a person. */
export interface Tasks {
  /** Stores a new task with its card in the chat and queues its first run. */
  create(
    agent: Agent,
    chatId: string,
    what: { title?: string; description?: string },
    fromMessage: string | null,
    contextText: string,
    delegation?: TaskDelegation | null,
    origin?: { external?: boolean; call?: boolean; handBack?: boolean },
  ): Task;
  /** Queues a run of the task and returns at once. */
  start(taskId: string, prompt: string): void;
  /** Once, when the server listens: starts again what a stop of the daemon interrupted. */
  resumeInterrupted(): void;

  /** A person writes into the task. */
  message(taskId: string, text: string, userId: string): Message;
  resume(taskId: string): Task;
  pause(taskId: string): Task;
  cancel(taskId: string): Task;
  setStatus(
    taskId: string,
    status: TaskStatus,
    change?: { hint?: string | null; step?: string | null; planDone?: boolean },
  ): Task;
  /** Cancels the running runs of one agent; returns how many. */
  stopAgent(agentId: string): number;
  /** Cancels the running runs that were started from this chat; returns how many. */
  stopChat(chatId: string): number;

  /** An agent passes on the person's message to a task; returns the sentence for the agent. */
  continueFromChat(taskId: string, from: { agentId: string; chatId: string; messageId: string }): string;
  /** The same with what the person said in a call; each utterance counts once. */
  continueFromCall(
    taskId: string,
    from: { agentId: string; chatId: string; utterance: CallUtterance },
  ): string;

  /** Whether a run of the task is active. */
  running(taskId: string): boolean;
  /** Whether one is active or queued. */
  busy(taskId: string): boolean;
  /** Resolves when no queue of runs is busy. */
  idle(): Promise<void>;
  /** What a message of the task's requester would replace. */
  waitingOn(taskId: string): { kind: TaskWait; text: string } | null;
  /** Whether the person's words can be added now without a card. */
  takesSupplement(taskId: string): boolean;
  /** The person's sentence from which a task delegated by the CEO stems. */
  taskOrigin(taskId: string): TaskOrigin | null;
  /** Whether its result may hold words that no person of the workforce wrote. */
  foreignOrigin(taskId: string): boolean;
  /** Whether its approvals are capped because it came from the wake-up after a colleague's part. */
  handBackCapped(taskId: string): boolean;
  /** The unfinished tasks that the CEO delegated in this chat; of no other agent. */
  delegatedIn(agentId: string, chatId: string): Task[];
  /** The task with the estimate of its running run in its costs, for display. */
  withLiveCost<T extends Task | null>(task: T): T;
  /** Publishes the task with its live costs. */
  emitTask(taskId: string): void;

  /** Remembers that the daemon wrote this message in the person's name, so that it counts for nobody's words. */
  markWrittenByNorvd(messageId: string): void;
  isWrittenByNorvd(messageId: string): boolean;

  /** Waits for the decision of a card: at most the configured time, and until the signal fires. */
  awaitCard(messageId: string, signal: AbortSignal): Promise<CardOutcome>;
  decideApproval(messageId: string, decision: ApprovalDecision, by: ApprovalBy): Message;
  answerQuestion(messageId: string, answer: string): Message;
  resultSeen(messageId: string): Message;
  /** Closes an open card that nobody can decide any more. */
  expired(message: Message): void;
  /** A person wrote in the chat: closes its cards without a task on which a call waits; returns how many. */
  releaseChatCards(chatId: string, text: string, from: InsteadFrom): number;
  /** The files bound to an approval. */
  approvalFiles(approvalId: string): PlannedFile[] | null;

  /** A person takes over the screen of an agent's computer. */
  apply(computerKey: string, userId: string): Promise<Computer>;
  /** And gives it back, which closes the takeover cards with the note. */
  handBack(computerKey: string, note: string): Promise<Computer>;

  /** The project folders and the run folder of the task that holds an outside computer now. */
  outsideProjects(computerKey: string): string[];
  outsideRunDirs(computerKey: string): string[];

  /** The task's work folder. */
  base(agentId: string, taskId: string): string;
  /** Opens a file of the task for a person; the caller closes the descriptor. */
  openFile(taskId: string, name: string, userId: string): { path: string; fd: number };
  /** The deepest folder above the path that an agent's container can't swap for a link. */
  mountRoot(agentId: string | null, path: string): string | null;
  /** Writes a file link-safely below the agent's mount root; false when that fails. */
  writeIn(agentId: string, folder: string, name: string, data: string | Uint8Array, tool: string): boolean;
  /** Why a path in a project belongs to somebody else's task, or null. */
  foreignProjectTask(
    projectFolder: string,
    taskId: string | null,
    path: string,
    principal?: string,
  ): string | null;
  /** Mail attachments from paths that the run may read, or the German reason why not. */
  attachmentFiles(
    run: { agentId: string; taskId: string | null; workDir: string; runDir: string },
    paths: string[],
    context?: ClassificationContext,
  ): { files: MailAttachment[] } | { error: string };
  /** The file behind a path in a URL field; null leaves the value as it is. */
  urlFile(
    run: { agentId: string; runDir: string; external: boolean },
    value: string,
  ): { file: UrlFile; data: Uint8Array } | { error: string } | null;

  /** The tools that write Word, Excel, PowerPoint and PDF files. */
  officeTools(run: OfficeRun, author: string, project: unknown): McpToolDef[];
}

export type TaskWait = 'Freigabe' | 'Rückfrage' | 'Übernahme' | 'App-Anfrage';

/** The person's sentence in a conversation with the CEO to which a delegation goes back. */
export interface TaskOrigin {
  chatId: string;
  messageId: string;
  text: string;
}

export interface TaskDelegation {
  /** The agent that hands the work on. */
  by: string;
  sourceChatId: string;
  /** The message whose attachments the task takes along. */
  sourceMessage: string | null;
  origin?: TaskOrigin;
}

/** What a person said in one turn of a call. */
export interface CallUtterance {
  /** Stays the same when the turn is repeated. */
  key: string;
  runId: string;
  /** The recognised words. */
  question: string;
  startedAt: Timestamp;
  quickCall?: boolean;
  typed?: boolean;
}

export interface ApprovalDecision {
  decision: 'approve' | 'reject';
  rationale?: string;
  /** The person's own version of the call. */
  input?: unknown;
  scope?: GrantScope;
}

export type ApprovalBy = { kind: 'human'; userId: string } | { kind: 'ceo'; agentId: string; reason: string };

/** Who wrote instead of deciding, and where. */
export interface InsteadFrom {
  user: string;
  source: 'task' | 'chat' | 'call' | 'quick-call';
  messageId?: string;
  runId?: string;
}

/** What a waiting call learns from the person. */
export type Verdict =
  /** `input` is the person's own version where they changed it, else the stored one. */
  | { kind: 'approved'; input: unknown; changed: boolean }
  | { kind: 'rejected'; rationale: string | null; byCeo: boolean }
  | { kind: 'answer'; text: string }
  | InsteadVerdict;

export interface InsteadVerdict {
  kind: 'instead';
  text: string;
  /** The words reach the agent with another call's result, or with the continuation. */
  elsewhere?: 'other' | 'next';
}

export type CardOutcome = Verdict | { kind: 'timeout' } | { kind: 'aborted' };

/** What the office tools need of a run. */
export interface OfficeRun {
  runId: string;
  taskId: string | null;
  agentId: string;
  computerKey: string;
  workDir: string;
  runDir: string;
  /** Only there is a PDF rendered. */
  execution: Execution | null;
  /** A chat has no end of a run at which files are collected: it takes them at once. */
  chat?: {
    /** Returns what the answer adds about the place, or null where nothing could be written. */
    save(file: string, data: Uint8Array, tool: string): string | null;
    /** Shows the file to the person and returns the answer for the agent. */
    done(file: string, addition: string): string;
  };
}

/** The harness's own tools in a run that works. */
export const WORK_TOOLS = ['WebSearch', 'WebFetch', 'Read', 'Write', 'Edit', 'Glob', 'Grep'];

/** The tool with which an agent passes a person's words to a task. */
export const CONTINUE_TASK_TOOL = 'continue_task';

/** The tool that an agent calls before each click with an effect. */
export const ANNOUNCE_DEF = {
  name: 'announce',
  description:
    'Kündigt eine Wirkung an, die du gleich im Browser auslöst (Absenden, Kaufen, Posten, Löschen, Termin buchen …). PFLICHT vor jedem solchen Klick. Norvd holt bei Bedarf die Freigabe des Nutzers ein; erst bei „freigegeben“ darfst du klicken.',
  inputSchema: {
    type: 'object',
    properties: {
      effect: {
        type: 'string',
        enum: [
          'communicate',
          'publish',
          'modify-external',
          'delete',
          'money',
          'permissions',
          'production',
          'legal',
          'internal',
        ],
      },
      title: {
        type: 'string',
        description: 'Ein Satz, z. B. „Bestellung über 49,90 € bei Hetzner absenden“',
      },
      wording: {
        type: 'string',
        description: 'Exakt, was passiert: Empfänger, Text, Betrag, Formularinhalt.',
      },
    },
    required: ['effect', 'title', 'wording'],
  },
};

/** The tool with which an agent asks the person to take over its screen. */
export const TAKEOVER_DEF = {
  name: 'request_takeover',
  description:
    'Bittet den Nutzer, kurz deinen Bildschirm zu übernehmen — für Login, Passwort, 2FA-Code, Captcha oder Zahlungsdaten. Frag NIE im Chat nach Passwörtern. Wartet, bis er zurückgibt.',
  inputSchema: {
    type: 'object',
    properties: {
      reason: {
        type: 'string',
        description: 'Was er tun soll, z. B. „Bitte bei lexoffice einloggen (2FA)“',
      },
    },
    required: ['reason'],
  },
};

/** What a waiting call answers when the person wrote something instead of deciding. */
export function insteadResult({ text, elsewhere }: InsteadVerdict): string {
  if (elsewhere === 'other') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben; die Anweisung steht im Ergebnis eines anderen Werkzeugaufrufs.';
  }
  if (elsewhere === 'next') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben, du bekommst es mit der Fortsetzung. Beende deinen Lauf jetzt mit einem kurzen Satz.';
  }
  return `Der Nutzer hat stattdessen geschrieben: „${text}“ — folge dieser Anweisung; die Bitte ist hinfällig.`;
}

/** No task exists, and none can be made; the cards of chats are decided all the same. */
export function noTasks(engine: Engine): Tasks {
  const writtenByNorvd = new Set<string>();
  const cards = new CardWaits(engine);
  return {
    create: () => missing('Aufträge'),
    start: () => missing('Aufträge'),
    resumeInterrupted: () => {},

    message: () => notFound(NO_TASK),
    resume: () => notFound(NO_TASK),
    pause: () => notFound(NO_TASK),
    cancel: () => notFound(NO_TASK),
    setStatus: () => notFound(NO_TASK),
    stopAgent: () => 0,
    stopChat: () => 0,

    continueFromChat: () => missing('Aufträge'),
    continueFromCall: () => missing('Aufträge'),

    running: () => false,
    busy: () => false,
    idle: async () => {},
    waitingOn: () => null,
    takesSupplement: () => false,
    taskOrigin: () => null,
    foreignOrigin: () => false,
    handBackCapped: () => false,
    delegatedIn: () => [],
    withLiveCost: (task) => task,
    emitTask: () => {},

    markWrittenByNorvd: (messageId) => {
      writtenByNorvd.add(messageId);
    },
    isWrittenByNorvd: (messageId) => writtenByNorvd.has(messageId),

    awaitCard: (messageId, signal) => cards.awaitCard(messageId, signal),
    decideApproval: (messageId, decision, by) => cards.decideApproval(messageId, decision, by),
    answerQuestion: () => notFound('Keine Rückfrage gefunden'),
    resultSeen: () => notFound('Kein Ergebnis gefunden'),
    expired: (message) => cards.expired(message),
    releaseChatCards: (chatId, text, from) => cards.releaseChatCards(chatId, text, from),
    approvalFiles: (approvalId) => cards.approvalFiles(approvalId),

    apply: async () => noComputer(),
    handBack: async () => noComputer(),

    outsideProjects: () => [],
    outsideRunDirs: () => [],
    base: () => notFound(NO_TASK),
    openFile: () => notFound(NO_TASK),
    mountRoot: () => null,
    writeIn: () => false,
    foreignProjectTask: () => null,
    attachmentFiles: () => ({ error: 'Dateien gehen in diesem norvd noch nicht an Apps.' }),
    urlFile: () => null,

    officeTools: () => [],
  };
}

const NO_TASK = 'Auftrag nicht gefunden';

function noComputer(): never {
  throw new HttpError(409, 'Kein Computer verfügbar');
}

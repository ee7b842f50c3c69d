import { randomBytes } from 'node:crypto';
import type { Harness } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import type { McpEndpoint } from '#base/mcp/index.ts';
import type { Store } from '#db/store/index.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import type { CeoTrust } from '#services/approval/ceo/ceo-trust.ts';
import type { ApprovalRules } from '#services/approval/rules/approval-rules.ts';
import type { Apps } from '#services/apps/index.ts';
import type { McpRegistry } from '#services/apps/registry/index.ts';
import type { AppRequests } from '#services/apps/requests/index.ts';
import type { Artifacts } from '#services/artifacts/index.ts';
import type { ExternalBudget } from '#services/budget/external.ts';
import type { Departments } from '#services/ceo/departments/index.ts';
import type { CeoProjects } from '#services/ceo/projects/index.ts';
import type { ChatTools } from '#services/chat-tools/index.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import type { LocalDevice } from '#services/computer-use/local-device.ts';
import type { BrowserUse } from '#services/computers/browser-tools/needed-page.ts';
import type { Computers } from '#services/computers/index.ts';
import type { MacFoldersEnv } from '#services/computers/mac-folders.ts';
import type { Configuration } from '#services/config/index.ts';
import type { Devices } from '#services/devices/index.ts';
import type { OpenPages, PushService } from '#services/devices/push/index.ts';
import type { NostrBridge } from '#services/devices/relay/index.ts';
import type { Files } from '#services/files/area/index.ts';
import type { Attachments } from '#services/files/attachments/index.ts';
import type { Media } from '#services/files/media/index.ts';
import type { PublicLinks } from '#services/files/public-links/index.ts';
import type { HarnessService } from '#services/harness/index.ts';
import type { LlmProxy } from '#services/harness/llm-proxy/index.ts';
import type { HarnessOrder } from '#services/harness/order/index.ts';
import type { Heartbeat } from '#services/heartbeat/index.ts';
import type { LiveArtifacts } from '#services/live/index.ts';
import type { ArtifactRules } from '#services/live/rules/index.ts';
import type { ArtifactShare } from '#services/live/share/index.ts';
import type { Memory } from '#services/memory/index.ts';
import type { Learning } from '#services/memory/learning/index.ts';
import type { Missions } from '#services/missions/index.ts';
import type { Office } from '#services/office/index.ts';
import type { Previews } from '#services/preview/index.ts';
import type { ProjectGit } from '#services/projects/git/index.ts';
import type { Projects } from '#services/projects/index.ts';
import type { Mirror } from '#services/projects/mirror/index.ts';
import type { OwnFolders } from '#services/projects/own-folders/index.ts';
import type { ProjectProposals } from '#services/projects/proposals/index.ts';
import type { Groups } from '#services/rounds/index.ts';
import type { RoundProposals } from '#services/rounds/proposals.ts';
import type { Routines } from '#services/routines/index.ts';
import type { Settings } from '#services/settings/index.ts';
import type { Skills } from '#services/skills/index.ts';
import type { SkillProposals } from '#services/skills/proposals/index.ts';
import type { SkillsSh } from '#services/skills/sources/directory.ts';
import type { Tasks } from '#services/tasks/index.ts';
import type { Vault } from '#services/vault/index.ts';
import type { Redactor } from '#services/vault/redact.ts';
import type { Voices } from '#services/voice/index.ts';
import type { Speech } from '#services/voice/speech.ts';
import type { WebLogins } from '#services/web-logins/index.ts';
import type { DaemonOptions } from './config.ts';
import { EventBuffer } from './events/buffer.ts';
import { Bus } from './events/events.ts';
import type { HostFolders } from './place/host-folders.ts';
import type { ActiveTurn, CallWake, ChatWarm, RunningCall, StartingTurn } from './types.ts';
import type { WaitingTurns } from './waiting/index.ts';

/**
 * The engine's fields: its dependencies, its in-memory state, and one field per service. Services reach each other
 * through these fields and never reassign them. Only start-up sets the optional, machine-dependent ones.
 */
export class Services {
  readonly store: Store;
  /** The main adapter. Runs Claude agents, or all agents when it is the mock runtime. */
  readonly runtime: RuntimeAdapter;
  readonly daemonOptions: DaemonOptions;
  readonly workspaceId: string;
  readonly now: () => Date;

  // Optional parts, set at start-up if this machine supports them. Check for their presence before use.

  /** The adapters of Codex and Grok. */
  moreRuntimes: Partial<Record<Harness, RuntimeAdapter>> = {};
  /** The agents' computers. */
  computer?: Computers;
  /** The owner's Mac, if agents may operate it. */
  localDevice?: ComputerUseDevice & Pick<LocalDevice, 'close' | 'ready'>;
  /** Secret shared with the desktop app; proves that a request comes from that app. */
  uiSecret?: string;
  /** Notifications to phones. Undefined while they are switched off. */
  push?: PushService;
  /** Set by the HTTP server, which knows the pages that people have open. */
  openPages?: OpenPages;
  /** The way to devices that cannot connect to the daemon. Undefined while it is switched off. */
  nostr?: Pick<NostrBridge, 'status' | 'stop' | 'updateRelayList'>;

  // In-memory state, lost on restart.

  /** Delivers each event synchronously to the listeners in this process. */
  readonly bus = new Bus();
  /** Recent events, replayed to clients that reconnect. */
  readonly events = new EventBuffer();
  /** Random token that proves that a request comes from this process. */
  readonly internal = randomBytes(24).toString('hex');
  /** The chats' job queues, by chat id. */
  readonly queues = new KeyedQueue();
  /** Turns whose harness is running, by chat id. */
  readonly active = new Map<string, ActiveTurn>();
  /** Dequeued turns, by chat id. Lets `stop` cancel a turn before its harness has started. */
  readonly starting = new Map<string, StartingTurn>();
  /** The text so far and the activity of each streaming answer, by message id. */
  readonly liveTexts = new Map<string, { shownText: string; activity: string | null }>();
  /** Warm processes (harness processes kept alive between turns), by chat id. */
  readonly warmChats = new Map<string, ChatWarm>();
  readonly closingWarm = new Map<string, Promise<void>>();
  /** The voice calls that are open. Shutting down hangs them up, which stores them. */
  readonly runningCalls = new Set<RunningCall>();
  /** By chat id: resolves when the last words of a call that was hung up have become a message. Never rejects. */
  readonly lastWords = new Map<string, Promise<void>>();
  /** Callbacks that announce a due commitment in a running call, by chat id. */
  readonly callWakeCalls = new Map<string, CallWake>();
  /** Counter that gives each external wake-up a unique key for its budget reservation. */
  externalWakes = 0;
  /** Ids of the chats whose current turn has read untrusted content. Limits the CEO's delegated approvals. */
  readonly foreignTurns = new Set<string>();
  /** Running title generations, by chat id. */
  readonly topics = new Map<string, Promise<void>>();
  /** The voice proposal card being built, if any. The next request waits for it. */
  bulkCardRunning: Promise<Message | null> | null = null;
  /** The choice of voices for new agents. The next new agent waits for it. */
  newVoiceRunning: Promise<void> = Promise.resolve();
  /** The running check of Claude's login, if any. */
  claudeCheck: Promise<{ ok: boolean; message: string }> | null = null;
  /** Keys of the once-per-process warnings that have been logged. */
  readonly warned = new Set<string>();
  /** Overrides for the values that are otherwise read from the Mac. */
  macFoldersEnv: MacFoldersEnv = {};

  // The services, created by `compose`.

  /** The folders of the Mac that agents may access. */
  declare readonly hostFolders: HostFolders;
  /** MCP endpoint for the daemon's own tools. Each harness process gets its own token. */
  declare readonly mcp: McpEndpoint;
  /** Proxy to the model vendor, which keeps credentials out of the containers. */
  declare readonly llm: Pick<LlmProxy, 'wrap' | 'handle' | 'stop'>;
  /** Everything that waits until its agent can begin. */
  declare readonly waiting: WaitingTurns;
  /** The jobs that have used the browser of an agent's computer, the last one at the end. */
  declare readonly browserUses: BrowserUse[];
  /** File, web and shell tools in chat turns. */
  declare readonly chatRun: ChatTools;
  /** The public directory of skills. */
  declare readonly skillsSh: SkillsSh;
  /** The public list of tool servers. */
  declare readonly registry: McpRegistry;
  /** Divides the remaining monthly budget among externally triggered runs. */
  declare readonly externalBudget: ExternalBudget;
  declare readonly tasks: Tasks;
  declare readonly heartbeat: Heartbeat;
  declare readonly routines: Routines;
  /** Offers to delegate to the CEO the approvals that a person always grants. */
  declare readonly trust: CeoTrust;
  declare readonly projectProposals: ProjectProposals;
  /** The CEO's rights over projects, and the cards on which it proposes changes. */
  declare readonly ceoProjects: CeoProjects;
  declare readonly roundProposals: RoundProposals;
  declare readonly skillProposals: SkillProposals;
  declare readonly missions: Missions;
  declare readonly files: Files;
  declare readonly vault: Vault;
  declare readonly redactor: Redactor;
  declare readonly webLogins: WebLogins;
  declare readonly harness: HarnessService;
  declare readonly harnessOrder: HarnessOrder;
  declare readonly speech: Speech;
  declare readonly attachments: Attachments;
  declare readonly apps: Apps;
  declare readonly devices: Devices;
  declare readonly skills: Skills;
  /** Agents' requests for access to an app. */
  declare readonly requests: AppRequests;
  /** Setting cards, on which agents propose something to remember or change. */
  declare readonly settings: Settings;
  /** People's standing rules for approvals. */
  declare readonly approvalRules: ApprovalRules;
  declare readonly artifacts: Artifacts;
  /** Live artifacts (artifacts with their own data). `rules` and `share` hold their rules and share links. */
  declare readonly live: LiveArtifacts;
  declare readonly rules: ArtifactRules;
  declare readonly share: ArtifactShare;
  declare readonly media: Media;
  declare readonly publicLinks: PublicLinks;
  declare readonly previews: Previews;
  declare readonly office: Office;
  declare readonly departments: Departments;
  declare readonly config: Configuration;
  declare readonly voices: Voices;
  declare readonly projects: Projects;
  declare readonly mirror: Mirror;
  declare readonly projectGit: ProjectGit;
  /** Brings back what agents replace in people's own folders on this machine. */
  declare readonly ownFolders: OwnFolders;
  declare readonly memory: Memory;
  declare readonly learning: Learning;
  /** Rounds (group chats). */
  declare readonly groups: Groups;

  constructor(
    store: Store,
    runtime: RuntimeAdapter,
    cfg: DaemonOptions,
    workspaceId: string,
    now: () => Date = () => new Date(),
  ) {
    this.store = store;
    this.runtime = runtime;
    this.daemonOptions = cfg;
    this.workspaceId = workspaceId;
    this.now = now;
  }
}

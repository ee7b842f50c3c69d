import { randomBytes } from 'node:crypto';
import type { Harness } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { McpEndpoint } from '#base/mcp/index.ts';
import type { Store } from '#db/store/index.ts';
import type { AppRequests, Apps, McpRegistry } from '#neighbours/apps.ts';
import type { ArtifactRules } from '#neighbours/artifact-rules.ts';
import type { ArtifactShare } from '#neighbours/artifact-share.ts';
import type { Artifacts } from '#neighbours/artifacts.ts';
import type { CeoProjects } from '#neighbours/ceo.ts';
import type { ComputerDispatcher } from '#neighbours/computers.ts';
import type { Departments } from '#neighbours/departments.ts';
import type { Mirror, ProjectGit } from '#neighbours/device-projects.ts';
import type { Files } from '#neighbours/files.ts';
import type { Learning } from '#neighbours/learning.ts';
import type { LiveArtifacts } from '#neighbours/live-artifacts.ts';
import type { LocalDevice } from '#neighbours/local-device.ts';
import type { Media } from '#neighbours/media.ts';
import type { Memory } from '#neighbours/memory.ts';
import type { Missions } from '#neighbours/missions.ts';
import type { Previews } from '#neighbours/previews.ts';
import type { ProjectProposals, Projects } from '#neighbours/projects.ts';
import type { PublicLinks } from '#neighbours/public-links.ts';
import type { PushService } from '#neighbours/push.ts';
import type { NostrBridge } from '#neighbours/relay.ts';
import type { Groups, RoundProposals } from '#neighbours/rounds.ts';
import type { Routines } from '#neighbours/routines.ts';
import type { SkillProposals, Skills, SkillsSh } from '#neighbours/skills.ts';
import type { Speech } from '#neighbours/speech.ts';
import type { Tasks } from '#neighbours/tasks.ts';
import type { Voices } from '#neighbours/voices.ts';
import type { WebLogins } from '#neighbours/web-logins.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import type { CeoTrust } from '#services/approval/ceo/ceo-trust.ts';
import type { ApprovalRules } from '#services/approval/rules/approval-rules.ts';
import type { ExternalBudget } from '#services/budget/external.ts';
import type { ChatTools } from '#services/chat-tools/index.ts';
import type { MacFoldersEnv } from '#services/computers/mac-folders.ts';
import type { Configuration } from '#services/config/index.ts';
import type { Devices } from '#services/devices/index.ts';
import type { Attachments } from '#services/files/attachments/index.ts';
import type { HarnessService } from '#services/harness/index.ts';
import type { LlmProxy } from '#services/harness/llm-proxy/index.ts';
import type { HarnessOrder } from '#services/harness/order/index.ts';
import type { Heartbeat } from '#services/heartbeat/index.ts';
import type { Settings } from '#services/settings/index.ts';
import type { Vault } from '#services/vault/index.ts';
import type { Redactor } from '#services/vault/redact.ts';
import type { EngineConfig } from './config.ts';
import { EventBuffer } from './events/buffer.ts';
import { Bus } from './events/events.ts';
import type { HostFolders } from './place/host-folders.ts';
import type { ActiveTurn, CallWake, ChatWarm, StartingTurn } from './types.ts';

/**
 * What the engine holds: its surroundings, what passes through it, and one field per service. Services read each
 * other here and never replace one; only start-up fills in what depends on the machine.
 */
export class Services {
  readonly store: Store;
  /** Runs Claude, and with the mock runtime every agent. */
  readonly runtime: RuntimeAdapter;
  readonly cfg: EngineConfig;
  readonly workspaceId: string;
  readonly now: () => Date;

  // What start-up adds where the machine has it; whoever needs one checks that it is there.

  /** The adapters of Codex and Grok. */
  moreRuntimes: Partial<Record<Harness, RuntimeAdapter>> = {};
  /** The agents' computers. */
  computer?: ComputerDispatcher;
  /** The owner's own Mac, where agents may operate it. */
  localDevice?: LocalDevice;
  /** What only the desktop app knows, as proof that a request comes from it. */
  uiSecret?: string;
  push?: PushService;
  /** The way to devices outside. */
  nostr?: NostrBridge;

  // What passes through the engine.

  /** Every event as it happens. */
  readonly bus = new Bus();
  /** The last events, for clients that were away. */
  readonly events = new EventBuffer();
  /** Proves that a request comes from this process itself. */
  readonly internal = randomBytes(24).toString('hex');
  /** By chat, what waits and runs in it; settles with the last job. */
  readonly queues = new Map<string, Promise<void>>();
  /** By chat, the turn whose harness runs. */
  readonly active = new Map<string, ActiveTurn>();
  /** By chat, the turn that was taken from the queue: it can be stopped on its way there, too. */
  readonly starting = new Map<string, StartingTurn>();
  /** By message, the answer that is being written. */
  readonly liveTexts = new Map<string, { text: string }>();
  /** By chat, the harness process that stays between turns. */
  readonly warmChats = new Map<string, ChatWarm>();
  readonly closingWarm = new Map<string, Promise<void>>();
  /** By chat, the call that runs in it and says what falls due. */
  readonly callWakeCalls = new Map<string, CallWake>();
  /** The promises whose wake-up is under way. */
  readonly woken = new Set<string>();
  /** How many wake-ups artifacts have caused, to tell their shares of the cost limit apart. */
  externalWakes = 0;
  /** The CEO's conversations whose turn has read what others wrote. */
  readonly foreignTurns = new Set<string>();
  /** By chat, the run that looks for its name. */
  readonly topics = new Map<string, Promise<void>>();
  /** The card on voices that is being made now. */
  bulkCardRunning: Promise<Message | null> | null = null;
  /** The test of Claude's login that runs now. */
  claudeCheck: Promise<{ ok: boolean; message: string }> | null = null;
  /** Warnings that are written once in the life of the process. */
  readonly warned = new Set<string>();
  /** In place of the Mac's own values. */
  macFoldersEnv: MacFoldersEnv = {};

  // The services, made by `compose`.

  /** The Mac's folders. */
  declare readonly hostFolders: HostFolders;
  /** The daemon's own tools, which each run reaches under a token of its own. */
  declare readonly mcp: McpEndpoint;
  /** Stands in for the model vendor, so that no login lies in a container. */
  declare readonly llm: Pick<LlmProxy, 'wrap' | 'handle'>;
  /** Real tools in chats. */
  declare readonly chatRun: ChatTools;
  /** The public directory of skills. */
  declare readonly skillsSh: SkillsSh;
  /** The public list of tool servers. */
  declare readonly registry: McpRegistry;
  /** What is left of the month, shared among runs that strangers cause. */
  declare readonly externalBudget: ExternalBudget;
  declare readonly tasks: Tasks;
  declare readonly heartbeat: Heartbeat;
  declare readonly routines: Routines;
  /** Offers to let the CEO decide what a person always approves. */
  declare readonly trust: CeoTrust;
  declare readonly projectProposals: ProjectProposals;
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
  /** Agents ask for apps. */
  declare readonly requests: AppRequests;
  /** What agents propose to remember or change, on cards. */
  declare readonly settings: Settings;
  /** What people say once and for all about approvals. */
  declare readonly approvalRules: ApprovalRules;
  declare readonly artifacts: Artifacts;
  /** Artifacts with data of their own, their rules, and links to them. */
  declare readonly live: LiveArtifacts;
  declare readonly rules: ArtifactRules;
  declare readonly share: ArtifactShare;
  declare readonly media: Media;
  declare readonly publicLinks: PublicLinks;
  declare readonly previews: Previews;
  declare readonly departments: Departments;
  declare readonly config: Configuration;
  declare readonly voices: Voices;
  declare readonly projects: Projects;
  declare readonly mirror: Mirror;
  declare readonly projectGit: ProjectGit;
  declare readonly memory: Memory;
  declare readonly learning: Learning;
  /** The rounds. */
  declare readonly groups: Groups;

  constructor(
    store: Store,
    runtime: RuntimeAdapter,
    cfg: EngineConfig,
    workspaceId: string,
    now: () => Date = () => new Date(),
  ) {
    this.store = store;
    this.runtime = runtime;
    this.cfg = cfg;
    this.workspaceId = workspaceId;
    this.now = now;
  }
}

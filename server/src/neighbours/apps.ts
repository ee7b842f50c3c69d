import type { Agent } from '@norv/shared/records/agent';
import type {
  AccessScope,
  CatalogApp,
  Connection,
  ConnectionEnvVar,
  McpImportEntry,
  OAuthDeviceCheck,
  OAuthStartResult,
  Tool,
  ToolRule,
} from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { oneOf, schema, text } from '#base/mcp/schema.ts';
import type { McpResult, McpToolDef } from '#base/mcp/tool.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { missing, notFound } from './missing.ts';

/**
 * Connections to apps and tool servers. A person sees their own and the shared ones. A principal is a person or
 * a round; a round has only the shared ones.
 */
export interface Apps {
  /** What the service reports about its connections; set by the engine. */
  watcher: AppsWatcher | null;
  /** Ends clients and local servers. */
  close(): Promise<void>;

  /** One line per app for the system prompt; null when the agent has none. */
  agentAppsText(agentId: string, principal: string): string | null;
  /** One tool per tool of a connection that the agent may use. */
  gatewayTools(context: GatewayContext, check: GatewayCheck, after?: GatewayAfter): McpToolDef[];
  /** Null when the agent may not use the tool. */
  classification(agentId: string, tool: string, input: unknown, principal: string): Classification | null;

  /** The files that an input names in its URL fields. Null when the agent may not use the tool. */
  plannedFiles(
    agentId: string,
    tool: string,
    input: unknown,
    principal: string,
    urlFile: GatewayContext['urlFile'],
  ): { files: PlannedFile[] } | { error: string } | null;

  catalog(userId?: string): CatalogApp[];
  connections(userId?: string): Connection[];
  connectionFor(connectionId: string, userId: string): Connection;
  /** As `connectionFor`, for somebody who wants to change it. */
  mustManage(connectionId: string, userId: string): Connection;
  /** Without the names of secrets for whom they are not. */
  viewFor(connection: Connection, userId: string): Connection;
  tools(connectionId: string): Tool[];

  /** The values come as they were sent. */
  create(values: NewConnection, userId: string): Connection;
  change(
    connectionId: string,
    patch: { name?: unknown; status?: unknown; options?: unknown; secrets?: unknown },
    userId: string,
  ): Connection;
  remove(connectionId: string): Promise<void>;
  removeUserConnections(userId: string): Promise<void>;
  setShared(connectionId: string, shared: boolean, userId: string): Connection;
  /** Connects to the server and reads its tools anew. */
  check(connectionId: string): Promise<ConnectionCheck>;
  changeTool(
    toolId: string,
    change: { rule?: unknown; effect?: unknown; status?: unknown },
    userId: string,
  ): Tool;
  /** How to sign in at an address. */
  detect(
    url: string,
    fetch: typeof globalThis.fetch | undefined,
    userId: string,
  ): Promise<{ oauth: boolean; open: boolean; provider: string | null }>;

  oauthStart(connectionId: string, base: string, options?: { desktop?: boolean }): Promise<OAuthStartResult>;
  oauthDeviceCheck(connectionId: string): Promise<OAuthDeviceCheck & { connection: Connection | null }>;
  /** The browser comes back from the provider. */
  oauthCallback(query: OAuthReturn): Promise<Connection>;
  signOutOauth(connectionId: string): Promise<Connection>;
  setOauthClient(
    connectionId: string,
    client: { clientId: unknown; clientSecret: unknown },
    userId: string,
  ): Connection;

  envOf(connectionId: string, userId: string): ConnectionEnvVar[];
  changeEnv(connectionId: string, env: unknown, userId: string): ConnectionEnvVar[];
  /** The servers of a desktop configuration, marked where one is connected already. */
  claudeEntries(text: string, resolved: unknown, userId: string): McpImportEntry[];

  /** Null takes the connection away from the agent. */
  setAgent(agentId: string, connectionId: string, scope: AccessScope | null): void;
  agentConnections(
    agentId: string,
    userId?: string,
  ): { connectionId: string; scope: AccessScope | null; visible: number }[];
}

export interface AppsWatcher {
  signInRequired(connectionId: string, reason: string): void;
  signedIn(connectionId: string): void;
  removed(connectionId: string, appId: string | null): void;
}

/** The run for which the gateway works. */
export interface GatewayContext {
  agentId: string;
  runId: string;
  /** Null in a chat. */
  taskId: string | null;
  principal: string;
  /** Reads mail attachments by path, or says why not. */
  files?: (paths: string[]) => { files: MailAttachment[] } | { error: string };
  /** The file behind a path in a URL field; null leaves the value as it is. */
  urlFile?: (value: string) => { file: UrlFile; data: Uint8Array } | { error: string } | null;
  /** Adds a line to the task's timeline. */
  step?: (text: string) => void;
}

/** Asks the run's gate before a call. */
export type GatewayCheck = (call: {
  /** With its prefix `mcp__apps__`. */
  tool: string;
  input: unknown;
  classification: Classification;
  rule: ToolRule;
  signal: AbortSignal;
  files?: PlannedFile[];
}) => Promise<
  | { allowed: true; input?: unknown; files?: PlannedFile[] | null }
  /** The message is for the agent. */
  | { allowed: false; message: string }
>;

/** May replace a result; `fetch` is the one that counts for the connection's owner. */
export type GatewayAfter = (
  result: McpResult,
  source: { app: string; fetch: typeof globalThis.fetch },
) => Promise<McpResult>;

export interface NewConnection {
  /** Null for an own server. */
  appId: string | null;
  name: unknown;
  url: unknown;
  options: unknown;
  secrets: unknown;
  authHeader: unknown;
  auth: 'token' | 'oauth';
  oauthClient: { clientId: unknown; clientSecret: unknown } | null;
  command: object | null;
}

export interface ConnectionCheck {
  connection: Connection;
  /** How many tools. */
  new: number;
  quarantine: number;
  removed: number;
}

export interface OAuthReturn {
  code?: string | null;
  state?: string | null;
  error?: string | null;
  error_description?: string | null;
}

/** The instructions of the MCP server `apps`. */
export const APPS_INSTRUCTIONS =
  'Externe Dienste, über Norvd verbunden. Aufrufe mit Wirkung brauchen ggf. die Freigabe des Nutzers; die Zugangsdaten verwaltet Norvd.';

export const APP_REQUESTS_TOOL = 'request_app';

export const APP_REQUESTS_SCHEMA = schema(
  {
    service: text(
      'Name des Dienstes, z. B. „Linear“, „Notion“, „GitHub“, „Google Kalender“, „Venice“. Kennst du keinen Anbieter, nenn die Fähigkeit kurz auf Englisch (danach wird gesucht), z. B. „image generation“, „text to speech“.',
    ),
    reason: text('Ein Satz, wofür du ihn brauchst, z. B. „um die offenen Tickets aus dem Sprint zu lesen“.'),
    scope: oneOf(
      ['read', 'all'],
      '„read“ reicht zum Nachschauen; „all“, wenn du dort auch anlegen/ändern musst. Standard: read.',
    ),
  },
  ['service', 'reason'],
);

/** Agents ask for an app, and a person connects it or says no. */
export interface AppRequests extends AppsWatcher {
  /** Posts a request card or finds the open one. Without a card, `message` tells the agent why there is none. */
  requests(
    agent: Agent,
    where: { chatId: string; taskId: string | null; external: boolean },
    args: Record<string, unknown>,
  ): { card: Message | null; message: string; name: string };
  /** The tool `request_app` of a chat turn. `onCard` hears of each card it makes. */
  chatTool(
    agent: Agent,
    chatId: string,
    onCard: (message: Message) => void,
    options?: { external?: boolean; withTools?: boolean },
  ): McpToolDef[];
  decide(
    messageId: string,
    decision: {
      decision: 'grant' | 'reject';
      connectionId?: string;
      scope?: AccessScope;
      rationale?: string;
    },
    userId: string,
  ): Message;
  /** A person switched a connection on for an agent: settles the requests that this answers. */
  sync(agentId: string, connectionId: string): void;
  /** What the agent reads when it is woken after a grant; null when there is nothing to say any more. */
  wakeCallText(messageId: string): string | null;
  dismissSignIn(messageId: string): Message;
}

export const noApps = (): Apps => ({
  watcher: null,
  close: async () => {},

  agentAppsText: () => null,
  gatewayTools: () => [],
  classification: () => null,
  plannedFiles: () => null,

  catalog: () => [],
  connections: () => [],
  connectionFor: () => notFound(NO_CONNECTION),
  mustManage: () => notFound(NO_CONNECTION),
  viewFor: (connection) => connection,
  tools: () => notFound(NO_CONNECTION),

  create: () => missing('Apps'),
  change: () => notFound(NO_CONNECTION),
  remove: async () => notFound(NO_CONNECTION),
  removeUserConnections: async () => {},
  setShared: () => notFound(NO_CONNECTION),
  check: async () => notFound(NO_CONNECTION),
  changeTool: () => notFound('Werkzeug nicht gefunden'),
  detect: async () => missing('Apps'),

  oauthStart: async () => notFound(NO_CONNECTION),
  oauthDeviceCheck: async () => notFound(NO_CONNECTION),
  oauthCallback: async () => missing('Apps'),
  signOutOauth: async () => notFound(NO_CONNECTION),
  setOauthClient: () => notFound(NO_CONNECTION),

  envOf: () => notFound(NO_CONNECTION),
  changeEnv: () => notFound(NO_CONNECTION),
  claudeEntries: () => missing('Apps'),

  setAgent: () => notFound(NO_CONNECTION),
  agentConnections: () => [],
});

export const noAppRequests = (): AppRequests => ({
  signInRequired: () => {},
  signedIn: () => {},
  removed: () => {},

  requests: () => ({ card: null, message: 'Apps gibt es in diesem norvd noch nicht.', name: '' }),
  chatTool: () => [],
  decide: () => notFound('Keine App-Anfrage gefunden'),
  sync: () => {},
  wakeCallText: () => null,
  dismissSignIn: () => notFound('Keine Anmelde-Karte gefunden'),
});

/** Where providers send the browser back to. */
export function redirectUriOf(_base: string): string {
  return missing('Apps');
}

const NO_CONNECTION = 'Verbindung nicht gefunden';

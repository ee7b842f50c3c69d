import type { Effect } from './approval.ts';
import type { Timestamp } from './timestamp.ts';

/** The tools of a connection that an agent may use: only the reading ones, or all. */
export const ACCESS_SCOPES = ['read', 'all'] as const;
export type AccessScope = (typeof ACCESS_SCOPES)[number];

const RISKS = ['read', 'write', 'destructive'] as const;
export type Risk = (typeof RISKS)[number];

/**
 * The rule for a tool. With "default" the agent's level decides, and "allow" needs no card, except where one is always
 * required.
 */
export const TOOL_RULES = ['default', 'allow', 'ask', 'block'] as const;
export type ToolRule = (typeof TOOL_RULES)[number];

/** The status of a tool. Quarantined tools aren't offered to agents until a person releases them. */
const TOOL_STATUSES = ['active', 'quarantined', 'disabled', 'removed'] as const;
export type ToolStatus = (typeof TOOL_STATUSES)[number];

export const CONNECTION_STATUSES = ['draft', 'active', 'disabled'] as const;
export type ConnectionStatus = (typeof CONNECTION_STATUSES)[number];

const CONNECTION_HEALTHS = ['unchecked', 'ok', 'error', 'secret_missing', 'sign_in_required'] as const;
export type ConnectionHealth = (typeof CONNECTION_HEALTHS)[number];

/** How an app authenticates: with a token or key, not at all, or with an OAuth sign-in. */
type AppAuth = 'token' | 'none' | 'oauth';

/** An app of the catalogue, without commands and header details. */
export interface CatalogApp {
  id: string;
  name: string;
  description: string;
  category: string;
  logo: string | null;
  /** Whether the provider itself or the community runs the server. */
  source: 'official' | 'community';
  docs: string;
  featured: boolean;
  /** Whether the app can be connected. If not, it is still listed, and `reason` contains the explanation. */
  available: boolean;
  reason: string | null;
  searchTerms: string[];
  hint: string | null;
  /** How the app is reached. "internal" means that it is built into the daemon. */
  transport: 'http' | 'stdio' | 'internal';
  /** The address or command, only for display. */
  target: string;
  secrets: {
    key: string;
    label: string;
    helpUrl: string | null;
    hint: string | null;
    optional: boolean;
  }[];
  options: CatalogAppOption[];
  auth: AppAuth;
  /** The details of the OAuth sign-in. Only set if `auth` is "oauth". */
  oauth: { ownApp: 'required' | 'optional'; clientHelp: string | null; clientHint: string | null } | null;
  /** The number of connections to this app that the requesting person can see. */
  connectionCount: number;
}

export type CatalogAppOption = {
  id: string;
  label: string;
  description: string | null;
} & ({ kind: 'toggle'; default: boolean } | { kind: 'text'; default: string });

/** A sign-in by code on the provider's page. */
export interface OAuthDeviceStart {
  userCode: string;
  verificationUri: string;
  /** The time between two status requests, in seconds. */
  interval: number;
  /** The time until the code expires, in seconds. */
  expiresIn: number;
}

/** A sign-in in the browser, or one by code. */
export type OAuthStartResult = { url: string; redirectUri: string } | { device: OAuthDeviceStart };

export interface OAuthDeviceCheck {
  status: 'pending' | 'ok';
  /** The time until the next status request, in seconds. */
  interval: number;
}

/** An environment variable of a custom local tool server, for editing. */
export interface ConnectionEnvVar {
  name: string;
  /** The value, or null if it is secret. */
  value: string | null;
  secret: boolean;
  secretId: string | null;
  secretName: string | null;
  hint: string | null;
  required: boolean;
}

/** A connection to an app or tool server. */
export interface Connection {
  id: string;
  /** The person to whom the connection belongs. Null means that everybody can use it, including rounds. */
  userId?: string | null;
  /** The app of the catalogue, or null for a custom server. */
  appId: string | null;
  appName: string | null;
  /** The prefix of the connection's tools for agents. */
  slug: string;
  name: string;
  logo: string | null;
  transport: 'http' | 'stdio';
  /** Address or command line, without secrets. */
  target: string;
  /** For a custom local server: the names of its non-secret environment variables. */
  env?: string[];
  options: Record<string, boolean | string>;
  secrets: {
    key: string;
    label: string;
    secretId: string | null;
    secretName: string | null;
    hint: string | null;
    optional: boolean;
  }[];
  auth: AppAuth;
  /** The details of the OAuth sign-in. Only set if `auth` is "oauth". */
  oauth: ConnectionOAuth | null;
  status: ConnectionStatus;
  health: ConnectionHealth;
  healthMessage: string | null;
  healthTime: Timestamp | null;
  /** The number of active tools. */
  toolCount: number;
  quarantinedCount: number;
  agents: { agentId: string; scope: AccessScope }[];
  created: Timestamp;
  updated: Timestamp;
}

export interface ConnectionOAuth {
  /** Whether there is a valid session. */
  signedIn: boolean;
  since: Timestamp | null;
  renewed: Timestamp | null;
  /** When the current access token expires. With a refresh token, it is renewed automatically. */
  expires: Timestamp | null;
  refresh: boolean;
  account: string | null;
  scope: string | null;
  error: string | null;
  /** The client id of the person's own OAuth app, or null if the daemon registered one automatically. */
  clientId: string | null;
}

export interface Tool {
  id: string;
  connectionId: string;
  name: string;
  title: string | null;
  description: string;
  risk: Risk;
  effect: Effect;
  /** Whether a person set the effect. A new tool list of the server doesn't change it then. */
  effectManual: boolean;
  /**
   * Whether the tool asks before each call although only its name suggests that it must. Only set in the list of a
   * connection's tools.
   */
  isUnclear?: boolean;
  rule: ToolRule;
  status: ToolStatus;
  quarantineReason: string | null;
  firstSeen: Timestamp;
  lastSeen: Timestamp;
}

/** A local tool server that the daemon starts on its own machine. */
export interface AppCommand {
  command: string;
  args: string[];
  env: {
    name: string;
    value: string | null;
    /** Whether the value is stored in the vault. */
    secret: boolean;
    required: boolean;
    description: string | null;
  }[];
}

/** A template for a custom app, made from a registry hit, a pasted configuration or a command line. */
export interface AppTemplate {
  name: string;
  kind: 'url' | 'command';
  /** Only for "url", as are `mode`, `header` and `token`. */
  url?: string;
  mode?: 'token' | 'oauth';
  /** The header that carries a token, and the text before it. */
  header?: { name: string; prefix: string } | null;
  /** A token from the pasted configuration. It is stored in the vault when the connection is created. */
  token?: string | null;
  /** The command to start. Only for the kind "command". */
  command?: AppCommand;
  hint?: string | null;
}

/** A server from the desktop assistant's configuration on the Mac, offered for import. */
export interface McpImportEntry {
  key: string;
  status: 'ready' | 'remote' | 'blocked';
  /** The reason why it is blocked. */
  reason: string | null;
  /** The fields that the person has to check before the import. Set if one click isn't enough. */
  review: string | null;
  /** Whether this person already has such a connection. */
  exists: boolean;
  template: AppTemplate | null;
  /** The command line or address, with its secrets masked. */
  display: string | null;
}

/** The public registry of tool servers. */
export const MCP_REGISTRY_URL = 'https://registry.modelcontextprotocol.io';

/** A hit in the public registry of tool servers. */
export interface RegistryHit {
  id: string;
  name: string;
  description: string;
  version: string | null;
  /** Null for a server that exists only as a package. */
  url: string | null;
  transport: 'streamable-http' | 'sse' | 'package';
  header: { name: string; prefix: string; description: string | null; required: boolean } | null;
  website: string | null;
  repo: string | null;
  /** Whether the entry was published by the provider itself. */
  verified: boolean;
  /** The catalogue app and the existing connection with the same address. */
  appId: string | null;
  connectionId: string | null;
  connectable: boolean;
  /** The reason why it can't be connected. */
  reason: string | null;
  logo: string | null;
  /** Only for a package. */
  command?: AppCommand | null;
}

/** The apps and skills that are switched on for an agent, as the requesting person sees them. */
export interface AgentTools {
  connections: {
    connectionId: string;
    /** The name of the connection. Older daemons leave it out. */
    name?: string;
    /** The agent's access, or null if the connection isn't switched on. */
    scope: AccessScope | null;
    /** The number of the connection's tools that the agent can use for this person. */
    visible: number;
  }[];
  skills: {
    skillId: string;
    active: boolean;
    /** The pinned version. Null means the current one. */
    versionId: string | null;
  }[];
}

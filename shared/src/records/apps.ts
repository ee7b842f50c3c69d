import type { Effect } from './approval.ts';
import type { Timestamp } from './timestamp.ts';

/** What an agent may use of a connection: its reading tools, or all of them. */
export const ACCESS_SCOPES = ['read', 'all'] as const;
export type AccessScope = (typeof ACCESS_SCOPES)[number];

export const RISKS = ['read', 'write', 'destructive'] as const;
export type Risk = (typeof RISKS)[number];

/** "default": the agent's level decides; "allow": no card, except where one is always needed. */
export const TOOL_RULES = ['default', 'allow', 'ask', 'block'] as const;
export type ToolRule = (typeof TOOL_RULES)[number];

/** Tools in quarantine aren't offered to agents until a person releases them. */
export const TOOL_STATUSES = ['active', 'quarantined', 'disabled', 'removed'] as const;
export type ToolStatus = (typeof TOOL_STATUSES)[number];

export const CONNECTION_STATUSES = ['draft', 'active', 'disabled'] as const;
export type ConnectionStatus = (typeof CONNECTION_STATUSES)[number];

export const CONNECTION_HEALTHS = ['unchecked', 'ok', 'error', 'secret_missing', 'sign_in_required'] as const;
export type ConnectionHealth = (typeof CONNECTION_HEALTHS)[number];

/** How access works: a token or key, nothing, or an OAuth sign-in. */
export type AppAuth = 'token' | 'none' | 'oauth';

/** An app of the catalogue, without commands and header details. */
export interface CatalogApp {
  id: string;
  name: string;
  description: string;
  category: string;
  logo: string | null;
  /** Who runs the server. */
  source: 'official' | 'community';
  docs: string;
  featured: boolean;
  /** False: visible but not connectable; `reason` says why. */
  available: boolean;
  reason: string | null;
  searchTerms: string[];
  hint: string | null;
  /** "internal" is built into the daemon. */
  transport: 'http' | 'stdio' | 'internal';
  /** For information only. */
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
  /** Only for "oauth". */
  oauth: { ownApp: 'required' | 'optional'; clientHelp: string | null; clientHint: string | null } | null;
  /** Among the connections the asking person sees. */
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
  /** Seconds between polls. */
  interval: number;
  /** Seconds. */
  expiresIn: number;
}

/** A sign-in in the browser, or one by code. */
export type OAuthStartResult = { url: string; redirectUri: string } | { device: OAuthDeviceStart };

export interface OAuthDeviceCheck {
  status: 'pending' | 'ok';
  /** Seconds until the next poll. */
  interval: number;
}

/** An environment variable of an own local tool server, for editing. */
export interface ConnectionEnvVar {
  name: string;
  /** Null for a secret one. */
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
  /** Whose it is; null is for everybody, rounds included. */
  userId?: string | null;
  /** Null for an own server. */
  appId: string | null;
  appName: string | null;
  /** Its tools appear to agents under this name. */
  slug: string;
  name: string;
  logo: string | null;
  transport: 'http' | 'stdio';
  /** Address or command line, without secrets. */
  target: string;
  /** For an own local server: the names of its plain environment variables. */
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
  /** Only for "oauth". */
  oauth: ConnectionOAuth | null;
  status: ConnectionStatus;
  health: ConnectionHealth;
  healthMessage: string | null;
  healthTime: Timestamp | null;
  /** Active tools. */
  toolCount: number;
  quarantinedCount: number;
  agents: { agentId: string; scope: AccessScope }[];
  created: Timestamp;
  updated: Timestamp;
}

export interface ConnectionOAuth {
  /** A session exists without error. */
  signedIn: boolean;
  since: Timestamp | null;
  renewed: Timestamp | null;
  /** When the current access token expires; it renews itself when there is a refresh token. */
  expires: Timestamp | null;
  refresh: boolean;
  account: string | null;
  scope: string | null;
  error: string | null;
  /** The own OAuth app; null when it was registered by itself. */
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
  /** Set by hand; a new listing of the server doesn't change it. */
  effectManual: boolean;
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
    /** The value goes into the vault. */
    secret: boolean;
    required: boolean;
    description: string | null;
  }[];
}

/** A template for an own app, from a registry hit, a pasted configuration or a command line. */
export interface AppTemplate {
  name: string;
  kind: 'url' | 'command';
  /** Only for "url", as are `mode`, `header` and `token`. */
  url?: string;
  mode?: 'token' | 'oauth';
  /** The header that carries a token, and the text before it. */
  header?: { name: string; prefix: string } | null;
  /** Found in the pasted configuration; goes into the vault when the connection is made. */
  token?: string | null;
  /** Only for "command". */
  command?: AppCommand;
  hint?: string | null;
}

/** One server of the desktop configuration on the Mac, offered for takeover. */
export interface McpImportEntry {
  key: string;
  status: 'ready' | 'remote' | 'blocked';
  /** Why it is blocked. */
  reason: string | null;
  /** What to look at first, when one click isn't enough. */
  review: string | null;
  /** Already a connection of this person. */
  exists: boolean;
  template: AppTemplate | null;
  /** Command line or address with access values made unreadable. */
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
  /** The entry comes from the provider itself. */
  verified: boolean;
  /** The catalogue app and the existing connection with the same address. */
  appId: string | null;
  connectionId: string | null;
  connectable: boolean;
  /** Why it isn't connectable. */
  reason: string | null;
  logo: string | null;
  /** Only for a package. */
  command?: AppCommand | null;
}

/** What an agent has switched on, as the asking person sees it. */
export interface AgentTools {
  connections: {
    connectionId: string;
    /** Null when it isn't switched on. */
    scope: AccessScope | null;
    /** How many of its tools the agent sees for this person. */
    visible: number;
  }[];
  skills: {
    skillId: string;
    active: boolean;
    /** The pinned version; null is the current one. */
    versionId: string | null;
  }[];
}

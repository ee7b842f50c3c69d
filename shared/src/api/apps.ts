import type { ClaudeMcpConfig } from '../installation/desktop-bridge.ts';
import type { Effect } from '../records/approval.ts';
import type {
  AppTemplate,
  CatalogApp,
  Connection,
  ConnectionEnvVar,
  ConnectionStatus,
  McpImportEntry,
  OAuthDeviceCheck,
  OAuthStartResult,
  RegistryHit,
  Tool,
  ToolRule,
} from '../records/apps.ts';
import type { Done } from './answers.ts';

/** Apps, the connections to them, and their tools. */
export interface AppRoutes {
  'GET /api/apps': { answer: { catalog: CatalogApp[]; connections: Connection[] } };
  'POST /api/apps/connections': { body: NewConnection; answer: Connection };
  /** Finds the servers in a pasted address, command line or configuration. */
  'POST /api/apps/read-config': { body: { text: string }; answer: { templates: AppTemplate[] } };
  /** Finds the servers in the desktop assistant's configuration, which the desktop app has read. */
  'POST /api/apps/import/claude': {
    body: { text: string; resolved?: ClaudeMcpConfig['resolved'] };
    answer: { entries: McpImportEntry[] };
  };
  'GET /api/apps/registry': { query: { q: string }; answer: RegistryHit[] };
  'POST /api/apps/detect': { body: { url: string }; answer: DetectedSignIn };

  /** `base` is the origin of the page. */
  'GET /api/apps/oauth/redirect': { query: { base: string }; answer: { redirectUri: string } };
  /**
   * Starts an OAuth sign-in. `base` is the origin of the page. `desktop` says that the page runs in the desktop app,
   * which catches redirects to this computer. Some providers need that.
   */
  'POST /api/apps/connections/:id/oauth/start': {
    body: { base: string; desktop: boolean };
    answer: OAuthStartResult;
  };
  /** Asks the provider once whether the person has entered the code. The connection is null until then. */
  'POST /api/apps/connections/:id/oauth/device': {
    answer: OAuthDeviceCheck & { connection: Connection | null };
  };
  'DELETE /api/apps/connections/:id/oauth': { answer: Connection };
  'PUT /api/apps/connections/:id/oauth/client': { body: OAuthClient; answer: Connection };

  'GET /api/apps/connections/:id': { answer: { connection: Connection; tools: Tool[] } };
  'PATCH /api/apps/connections/:id': { body: ConnectionChanges; answer: Connection };
  'DELETE /api/apps/connections/:id': { answer: Done };
  /** The environment variables of a custom local server. */
  'GET /api/apps/connections/:id/env': { answer: { env: ConnectionEnvVar[] } };
  'PUT /api/apps/connections/:id/env': { body: { env: EnvVarInput[] }; answer: { env: ConnectionEnvVar[] } };
  /** Connects to the server and lists its tools anew. A failure is not an error, but the connection's health. */
  'POST /api/apps/connections/:id/check': { answer: ConnectionCheck & { tools: Tool[] } };
  'PUT /api/apps/connections/:id/shared': { body: { shared: boolean }; answer: Connection };
  'PATCH /api/apps/tools/:id': { body: ToolChanges; answer: Tool };
}

/** A person's own OAuth app. An empty client id removes it. */
export interface OAuthClient {
  clientId: string | null;
  clientSecret: string | null;
}

/** Either an existing secret of the vault or the value of a new one. */
export type SecretChoice = { secretId: string } | { value: string };

/** An environment variable as it is sent to the daemon. `secretId` names a stored secret to use instead of `value`. */
export interface EnvVarInput {
  name: string;
  value: string | null;
  secretId: string | null;
  secret: boolean;
  required: boolean;
}

/** A new connection: to an app of the catalogue, to a custom address or to a command on the daemon's machine. */
export interface NewConnection {
  appId?: string | null;
  name?: string;
  url?: string;
  options?: Record<string, boolean | string>;
  secrets?: Record<string, SecretChoice>;
  authHeader?: { name: string; prefix: string } | null;
  auth?: 'token' | 'oauth';
  oauthClient?: OAuthClient | null;
  command?: { command: string; args: string[]; env: EnvVarInput[] } | null;
}

export interface ConnectionChanges {
  name?: string;
  status?: ConnectionStatus;
  options?: Record<string, boolean | string>;
  secrets?: Record<string, SecretChoice>;
}

/** How to sign in at a remote address. All are false or null if the server doesn't say. */
export interface DetectedSignIn {
  /** The server offers an OAuth sign-in. */
  oauth: boolean;
  /** The server answers without a sign-in. */
  open: boolean;
  /** The host name of the sign-in server. */
  provider: string | null;
}

/** How many tools a listing added, put into quarantine and removed. */
export interface ListingCounts {
  new: number;
  quarantine: number;
  removed: number;
}

export interface ConnectionCheck extends ListingCounts {
  connection: Connection;
}

export interface ToolChanges {
  rule?: ToolRule;
  status?: 'active' | 'disabled';
  /** Null makes the daemon derive the effect again. */
  effect?: Effect | null;
}

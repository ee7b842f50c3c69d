import type { Effect } from '@norv/shared/records/approval';
import type {
  AppTemplate,
  CatalogApp,
  Connection,
  ConnectionEnvVar,
  McpImportEntry,
  OAuthDeviceCheck,
  OAuthStartResult,
  RegistryHit,
  Tool,
  ToolRule,
} from '@norv/shared/records/apps';
import { desktopBridge } from '../http.ts';
import { type Done, get, patch, post, put, remove } from './untyped-requests.ts';

export interface OAuthClient {
  clientId: string | null;
  clientSecret: string | null;
}

/** Either an existing secret of the vault or the value of a new one. */
export type SecretChoice = { secretId: string } | { value: string };

/**
 * An environment variable as it is sent to the daemon. For a secret variable, `secretId` names the stored secret to use
 * when `value` is null.
 */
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

export interface ConnectionCheck {
  connection: Connection;
  new: number;
  quarantine: number;
  removed: number;
  tools: Tool[];
}

export interface ToolChanges {
  rule?: ToolRule;
  status?: 'active' | 'disabled';
  /** Null makes the daemon derive the effect again. */
  effect?: Effect | null;
}

export const apps = {
  apps: () => get<{ catalog: CatalogApp[]; connections: Connection[] }>('/api/apps'),
  connect: (connection: NewConnection) => post<Connection>('/api/apps/connections', connection),
  connection: (connectionId: string) =>
    get<{ connection: Connection; tools: Tool[] }>(`/api/apps/connections/${connectionId}`),
  updateConnection: (connectionId: string, changes: object) =>
    patch<Connection>(`/api/apps/connections/${connectionId}`, changes),
  removeConnection: (connectionId: string) => remove<Done>(`/api/apps/connections/${connectionId}`),
  setConnectionShared: (connectionId: string, shared: boolean) =>
    put<Connection>(`/api/apps/connections/${connectionId}/shared`, { shared }),
  checkConnection: (connectionId: string) =>
    post<ConnectionCheck>(`/api/apps/connections/${connectionId}/check`),
  connectionEnv: (connectionId: string) =>
    get<{ env: ConnectionEnvVar[] }>(`/api/apps/connections/${connectionId}/env`),
  setConnectionEnv: (connectionId: string, env: EnvVarInput[]) =>
    put<{ env: ConnectionEnvVar[] }>(`/api/apps/connections/${connectionId}/env`, { env }),

  /**
   * Starts an OAuth sign-in. The provider then redirects to this page, or to the desktop app if that can receive the
   * redirect itself.
   */
  oauthStart: (connectionId: string) =>
    post<OAuthStartResult>(`/api/apps/connections/${connectionId}/oauth/start`, {
      base: location.origin,
      desktop: desktopBridge()?.oauthLoopback === true,
    }),
  oauthDeviceCheck: (connectionId: string) =>
    post<OAuthDeviceCheck & { connection: Connection | null }>(
      `/api/apps/connections/${connectionId}/oauth/device`,
      {},
    ),
  oauthSignOut: (connectionId: string) => remove<Connection>(`/api/apps/connections/${connectionId}/oauth`),
  oauthClient: (connectionId: string, client: OAuthClient) =>
    put<Connection>(`/api/apps/connections/${connectionId}/oauth/client`, client),
  oauthRedirect: () =>
    get<{ redirectUri: string }>(`/api/apps/oauth/redirect?base=${encodeURIComponent(location.origin)}`),

  readConfig: (text: string) => post<{ templates: AppTemplate[] }>('/api/apps/read-config', { text }),
  claudeConnections: (text: string, resolved?: unknown) =>
    post<{ entries: McpImportEntry[] }>('/api/apps/import/claude', { text, resolved }),
  registry: (text: string) => get<RegistryHit[]>(`/api/apps/registry?q=${encodeURIComponent(text)}`),
  /** Asks which kind of sign-in the app at an address requires. */
  detect: (url: string) =>
    post<{ oauth: boolean; open: boolean; provider: string | null }>('/api/apps/detect', { url }),
  updateTool: (toolId: string, changes: ToolChanges) => patch<Tool>(`/api/apps/tools/${toolId}`, changes),
};

/*
 * Covers the life of app connections: finding or importing them, creating and changing them,
 * setting their environment, and signing in through OAuth. Paths with a placeholder take its
 * values as the first object and the body as the second; paths without one take the body directly.
 * The OAuth calls that need a return address derive it from the origin of the current page.
 */
import type {
  ConnectionChanges,
  EnvVarInput,
  NewConnection,
  OAuthClient,
  ToolChanges,
} from '@norv/shared/api/apps';
import type { ClaudeMcpConfig } from '@norv/shared/installation/desktop-bridge';
import { desktopBridge } from '../desktop-bridge.ts';
import { get, patch, post, put, remove } from './requests.ts';

export const apps = {
  apps: () => get('/api/apps'),
  connect: (connection: NewConnection) => post('/api/apps/connections', connection),
  connection: (id: string) => get('/api/apps/connections/:id', { id }),
  updateConnection: (id: string, changes: ConnectionChanges) =>
    patch('/api/apps/connections/:id', { id }, changes),
  removeConnection: (id: string) => remove('/api/apps/connections/:id', { id }),
  setConnectionShared: (id: string, shared: boolean) =>
    put('/api/apps/connections/:id/shared', { id }, { shared }),
  checkConnection: (id: string) => post('/api/apps/connections/:id/check', { id }),
  connectionEnv: (id: string) => get('/api/apps/connections/:id/env', { id }),
  setConnectionEnv: (id: string, env: EnvVarInput[]) => put('/api/apps/connections/:id/env', { id }, { env }),

  /** Lets the provider redirect to the desktop app if that can receive the redirect itself. */
  oauthStart: (id: string) =>
    post(
      '/api/apps/connections/:id/oauth/start',
      { id },
      { base: location.origin, desktop: desktopBridge()?.oauthLoopback === true },
    ),
  oauthDeviceCheck: (id: string) => post('/api/apps/connections/:id/oauth/device', { id }),
  oauthSignOut: (id: string) => remove('/api/apps/connections/:id/oauth', { id }),
  oauthClient: (id: string, client: OAuthClient) =>
    put('/api/apps/connections/:id/oauth/client', { id }, client),
  // Passes the same `location.origin` as `oauthStart`, so the address asked for here matches the
  // one a sign-in from this page starts with.
  oauthRedirect: () => get('/api/apps/oauth/redirect', { base: location.origin }),

  readConfig: (text: string) => post('/api/apps/read-config', { text }),
  // `resolved` has the type that the desktop bridge uses for the Claude configuration; it is
  // optional, so the text can be sent alone.
  claudeConnections: (text: string, resolved?: ClaudeMcpConfig['resolved']) =>
    post('/api/apps/import/claude', { text, resolved }),
  registry: (q: string) => get('/api/apps/registry', { q }),
  detect: (url: string) => post('/api/apps/detect', { url }),
  updateTool: (id: string, changes: ToolChanges) => patch('/api/apps/tools/:id', { id }, changes),
};

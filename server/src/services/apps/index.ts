/**
 * Connections to apps and tool servers, and everything that agents do with them.
 *
 * A person makes a connection from the catalogue (`catalog/`) or from a server of their own (`connections/`). It is a
 * draft until its first successful check has listed its tools (`tools/`). Runs then reach these through the gateway
 * (`gateway/`), which calls the server with a pooled client (`pool.ts`, `client/`).
 *
 * A connection belongs to one person or is shared by the owner. Other people's connections answer 404 to everybody,
 * the owner included, and a round sees only the shared ones. Access values are stored in the vault and leave it only
 * towards the connection's server (`target.ts`). A refused request changes neither the row nor the vault.
 */
import { isOwner, OWNER_ID } from '@norv/shared/people';
import type {
  AccessScope,
  CatalogApp,
  Connection,
  ConnectionEnvVar,
  ConnectionHealth,
  McpImportEntry,
  OAuthDeviceCheck,
  OAuthStartResult,
  Tool,
} from '@norv/shared/records/apps';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { type GuardedFetch, guardedFetch } from '#base/net-guard/index.ts';
import { attempt } from '#db/attempt.ts';
import type { Store } from '#db/store/index.ts';
import type { GatewayAfter, GatewayCheck, GatewayContext } from '#neighbours/apps.ts';
import { missing } from '#neighbours/missing.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { Vault } from '#services/vault/index.ts';
import { catalogForUi } from './catalog/view.ts';
import type { McpTokenSource, McpTool } from './client/index.ts';
import { type ConnectionPatch, changeConnection, setShared } from './connections/change.ts';
import { createConnection, type NewConnection } from './connections/create.ts';
import { changeEnv, claudeEntries, envOf } from './connections/local.ts';
import { argSecrets, listTools, toConnection, toConnections, viewFor } from './connections/records.ts';
import { removeNow, removeUserConnections } from './connections/removal.ts';
import { ConnectionRows } from './connections/rows.ts';
import type { OAuthClientInput } from './connections/secrets.ts';
import { scrubHead } from './import/secrets.ts';
import { ClientPool } from './pool.ts';

export type { NewConnection } from './connections/create.ts';

/** Hears of the events that people must see as cards. */
export interface AppsWatcher {
  signInRequired(connectionId: string, reason: string): void;
  signedIn(connectionId: string): void;
  /** Called when the row is gone. */
  removed(connectionId: string, appId: string | null): void;
}

/** The outcome of a check. The numbers count tools. */
export interface ConnectionCheck {
  connection: Connection;
  new: number;
  quarantine: number;
  removed: number;
}

const IDLE_SWEEP_MS = 60_000;
const HEALTH_MESSAGE_MAX = 400;

export class Apps {
  readonly store: Store;
  readonly workspaceId: string;
  readonly vault: Vault;
  readonly rows: ConnectionRows;
  readonly pool: ClientPool;
  /** Set by the engine. */
  watcher: AppsWatcher | null = null;
  /** The fetch function for members' connections, which reaches only the open internet. */
  memberFetch: GuardedFetch = guardedFetch;
  readonly #cleaner: NodeJS.Timeout;

  constructor(store: Store, workspaceId: string, vault: Vault) {
    this.store = store;
    this.workspaceId = workspaceId;
    this.vault = vault;
    this.rows = new ConnectionRows(store.db, workspaceId);
    this.pool = new ClientPool(this);
    const closeIdle = () => attempt('App-Clients schließen', () => this.pool.closeIdle());
    this.#cleaner = setInterval(closeIdle, IDLE_SWEEP_MS).unref();
  }

  /** Stops the timers and closes all clients. Every local server has its signal before the promise is returned. */
  close(): Promise<void> {
    clearInterval(this.#cleaner);
    return this.pool.close();
  }

  // Reading.

  /** The catalogue. Its counts cover the connections that the person sees, or all without a person. */
  catalog(userId?: string): CatalogApp[] {
    const rows = this.rows.list(userId);
    return catalogForUi((appId) => rows.filter((row) => row.appId === appId).length);
  }

  /** The connections that the person sees, or all without a person, oldest first. */
  connections(userId?: string): Connection[] {
    return toConnections(this, this.rows.list(userId));
  }

  connection(connectionId: string): Connection {
    return toConnection(this, this.rows.get(connectionId));
  }

  /** Throws 404 unless the person sees the connection. */
  connectionFor(connectionId: string, userId: string): Connection {
    return toConnection(this, this.rows.getFor(connectionId, userId));
  }

  /** As `connectionFor`, and throws 403 for a member if the connection is shared. */
  mustManage(connectionId: string, userId: string): Connection {
    const connection = this.connectionFor(connectionId, userId);
    if (connection.userId === null && !isOwner(userId)) {
      throw new HttpError(403, 'Verbindungen für alle verwaltet der Besitzer.');
    }
    return connection;
  }

  /** The record as this person may see it. */
  viewFor(connection: Connection, userId: string): Connection {
    return viewFor(connection, userId);
  }

  tools(connectionId: string): Tool[] {
    return listTools(this, connectionId);
  }

  // Making, changing and removing. A method without `by` relies on its caller's `mustManage`, as does `change`.

  create(values: NewConnection, by = OWNER_ID): Connection {
    return toConnection(this, createConnection(this, values, by));
  }

  change(connectionId: string, patch: ConnectionPatch, by = OWNER_ID): Connection {
    return toConnection(this, changeConnection(this, connectionId, patch, by));
  }

  setShared(connectionId: string, shared: boolean, by: string): Connection {
    return toConnection(this, setShared(this, connectionId, shared, by));
  }

  async remove(connectionId: string): Promise<void> {
    removeNow(this, connectionId, 'human');
  }

  /** Deletes a member's connections and secrets before the promise is returned, then revokes their sign-ins. */
  removeUserConnections(userId: string): Promise<void> {
    return removeUserConnections(this, userId);
  }

  // Own local servers.

  envOf(connectionId: string, by: string): ConnectionEnvVar[] {
    return envOf(this, connectionId, by);
  }

  changeEnv(connectionId: string, env: unknown, by: string): ConnectionEnvVar[] {
    return changeEnv(this, connectionId, env, by);
  }

  /** The servers of a desktop configuration, marked where one is connected already. */
  claudeEntries(text: string, resolved: unknown, userId: string): McpImportEntry[] {
    return claudeEntries(this, text, resolved, userId);
  }

  // Signing in.

  /** Finds out how to sign in at an address. */
  async detect(
    _url: string,
    _fetch: GuardedFetch | undefined,
    _by: string,
  ): Promise<{ oauth: boolean; open: boolean; provider: string | null }> {
    return missing('Anmeldungen');
  }

  /** `base` is the origin of the interface in the browser, to which the provider redirects. */
  async oauthStart(
    _connectionId: string,
    _base: string,
    _options?: { desktop?: boolean },
  ): Promise<OAuthStartResult> {
    return missing('Anmeldungen');
  }

  /** Asks the provider once whether the device code was confirmed. */
  async oauthDeviceCheck(
    _connectionId: string,
  ): Promise<OAuthDeviceCheck & { connection: Connection | null }> {
    return missing('Anmeldungen');
  }

  /** Completes a sign-in when the browser returns from the provider. */
  async oauthCallback(_query: object): Promise<Connection> {
    return missing('Anmeldungen');
  }

  async signOutOauth(_connectionId: string): Promise<Connection> {
    return missing('Anmeldungen');
  }

  /** Sets or removes the own OAuth app, which applies from the next sign-in. */
  setOauthClient(_connectionId: string, _client: OAuthClientInput, _by: string): Connection {
    return missing('Anmeldungen');
  }

  /** The source of a signed-in connection's access tokens. */
  tokenSource(_connectionId: string): McpTokenSource {
    return { token: async () => missing('Anmeldungen') };
  }

  // Health and tools.

  /** Stores a connection's health. The message is cleaned, because all who see the connection see it. */
  health(connectionId: string, state: ConnectionHealth, message: string | null): void {
    const cleaned = message ? this.scrub(connectionId, message, HEALTH_MESSAGE_MAX) : null;
    this.rows.setHealth(connectionId, state, cleaned);
  }

  /** The head of a text without access values. The connection may have been removed meanwhile. */
  scrub(connectionId: string, text: string, max?: number): string {
    return scrubHead(text, argSecrets(this.rows.find(connectionId)), max);
  }

  /** Connects to the server and reads its tools anew. */
  async check(_connectionId: string): Promise<ConnectionCheck> {
    return missing('App-Werkzeuge');
  }

  /** Brings a connection's tool records in line with a listing. */
  syncCatalog(_connectionId: string, _tools: readonly McpTool[]): Omit<ConnectionCheck, 'connection'> {
    return missing('App-Werkzeuge');
  }

  /** Reads and stores the signed-in account of a connection on a built-in server. Never rejects. */
  async resolveAccount(_connectionId: string): Promise<void> {}

  changeTool(
    _toolId: string,
    _change: { rule?: unknown; effect?: unknown; status?: unknown },
    _by: string,
  ): Tool {
    return missing('App-Werkzeuge');
  }

  // Agents and runs.

  /** Null takes the connection away from the agent. */
  setAgent(_agentId: string, _connectionId: string, _scope: AccessScope | null): void {
    missing('App-Werkzeuge');
  }

  agentConnections(
    _agentId: string,
    _userId?: string,
  ): { connectionId: string; scope: AccessScope | null; visible: number }[] {
    return [];
  }

  /** One line per app for the system prompt; null when the agent has none. */
  agentAppsText(_agentId: string, _principal: string): string | null {
    return null;
  }

  /** One tool per tool of a connection that the agent may use. */
  gatewayTools(_context: GatewayContext, _check: GatewayCheck, _after?: GatewayAfter): McpToolDef[] {
    return [];
  }

  /** Null when the agent may not use the tool. */
  classification(
    _agentId: string,
    _tool: string,
    _input: unknown,
    _principal: string,
  ): Classification | null {
    return null;
  }

  /** The files that an input names in its URL fields. Null when the agent may not use the tool. */
  plannedFiles(
    _agentId: string,
    _tool: string,
    _input: unknown,
    _principal: string,
    _urlFile: GatewayContext['urlFile'],
  ): { files: PlannedFile[] } | { error: string } | null {
    return null;
  }
}

/**
 * Connections to apps and tool servers, and everything that agents do with them.
 *
 * A person makes a connection from the catalogue (`catalog/`) or from a server of their own (`connections/`). It is a
 * draft until its first successful check has listed its tools (`tools/`). Runs then reach these through the gateway
 * (`gateway/`), which calls the server with a pooled client (`pool/`, `client/`).
 *
 * A connection belongs to one person or is shared by the owner. Other people's connections answer 404 to everybody,
 * the owner included, and a round sees only the shared ones. Access values are stored in the vault and leave it only
 * towards the connection's server (`pool/target.ts`). A refused request changes neither the row nor the vault.
 */
import type { ListingCounts } from '@norv/shared/api/apps';
import type { CatalogApp, Connection, ConnectionHealth } from '@norv/shared/records/apps';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { attempt } from '#db/attempt.ts';
import type { Store } from '#db/store/index.ts';
import { APPS_PREFIX } from '#services/approval/policy/classify.ts';
import type { PlannedFile } from '#services/approval/policy/planned-files.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import type { Vault } from '#services/vault/index.ts';
import { scrubHead } from './access-values.ts';
import { catalogForUi } from './catalog/view.ts';
import { McpError } from './client/errors.ts';
import type { McpTokenSource } from './client/index.ts';
import { type ConnectionPatch, changeConnection, setShared } from './connections/change.ts';
import { createConnection, type NewConnection } from './connections/create.ts';
import { inlineSecrets, toConnection, toConnections } from './connections/records.ts';
import { removeUserConnections } from './connections/removal.ts';
import { type ConnectionRow, ConnectionRows } from './connections/rows.ts';
import type { OAuthClientInput } from './connections/secrets.ts';
import { reportSignInRequired, setOauthClient } from './connections/sign-in.ts';
import { provisionSignIns, repairAtStart } from './connections/upkeep.ts';
import { agentAppsText } from './gateway/enablements.ts';
import { classification, gatewayTools, plannedFiles } from './gateway/index.ts';
import { KnownNames } from './gateway/known-names.ts';
import { slugOf } from './gateway/names.ts';
import {
  callSource,
  type SourceCall,
  type SourceLookup,
  type SourceRequest,
  sourceTarget,
} from './gateway/sources.ts';
import type { GatewayAfter, GatewayCheck, GatewayContext, UrlFileResolver } from './gateway/types.ts';
import { accountOf, lacksSignIn } from './gateway/visibility.ts';
import { OTHER_ACCOUNT } from './oauth/errors.ts';
import { OAuthBroker } from './oauth/index.ts';
import type { SessionInfo } from './oauth/types.ts';
import { ClientPool } from './pool/index.ts';
import { resolveAccount } from './tools/check.ts';

export type { NewConnection } from './connections/create.ts';

/** Receives the events for which people get a card. */
export interface AppsWatcher {
  signInRequired(connectionId: string, reason: string): void;
  signedIn(connectionId: string): void;
  /** Called when what these people had always allowed has ended, because another account may be signed in now. */
  grantsEnded(connection: Pick<ConnectionRow, 'name'>, people: Iterable<string>): void;
  /** Called when the row is gone. */
  removed(connection: Pick<ConnectionRow, 'id' | 'appId' | 'slug'>): void;
}

const IDLE_SWEEP_MS = 60_000;
/** How often sign-ins are checked, so that an expired one is found before an agent needs it. */
const PRECAUTION_INTERVAL_MS = 30 * 60_000;
const HEALTH_MESSAGE_MAX = 400;

export class Apps {
  readonly store: Store;
  readonly workspaceId: string;
  readonly vault: Vault;
  readonly rows: ConnectionRows;
  readonly pool: ClientPool;
  readonly oauth: OAuthBroker;
  readonly names = new KnownNames();
  /** The latest check of each connection, running or finished. */
  readonly latestChecks = new Map<string, Promise<ListingCounts>>();
  /** Set by the engine. */
  watcher: AppsWatcher | null = null;
  /** The connections whose missing account name `provisionSignIns` has looked up. It does so once per process. */
  readonly accountAttempted = new Set<string>();
  /** The running lookups of the accounts of new sign-ins, by connection. */
  readonly accountLookups = new Map<string, Promise<void>>();
  readonly #cleaner: NodeJS.Timeout;
  readonly #precaution: NodeJS.Timeout;

  constructor(store: Store, workspaceId: string, vault: Vault) {
    this.store = store;
    this.workspaceId = workspaceId;
    this.vault = vault;
    this.rows = new ConnectionRows(store.db, workspaceId);
    this.pool = new ClientPool(this);
    const closeIdle = () => attempt('App-Clients schließen', () => this.pool.closeIdle());
    this.#cleaner = setInterval(closeIdle, IDLE_SWEEP_MS).unref();
    this.oauth = new OAuthBroker(
      store.db,
      workspaceId,
      vault,
      store.audit.bind(store),
      (connectionId, reason) => {
        if (reason) reportSignInRequired(this, connectionId, reason);
      },
    );
    this.#precaution = setInterval(() => {
      provisionSignIns(this).catch((error) => console.error('[norvd] Anmeldungen prüfen', error));
    }, PRECAUTION_INTERVAL_MS).unref();
    repairAtStart(this);
  }

  /** The fetch function for members' connections. By default it reaches only the open internet. */
  get memberFetch(): GuardedFetch {
    return this.oauth.memberFetch;
  }

  set memberFetch(fetch: GuardedFetch) {
    this.oauth.memberFetch = fetch;
  }

  /** Stops the timers and closes all clients. Every local server has its signal before the promise is returned. */
  close(): Promise<void> {
    clearInterval(this.#cleaner);
    clearInterval(this.#precaution);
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

  /** Like `connection`, but returns null instead of throwing 404. */
  findConnection(connectionId: string): Connection | null {
    const row = this.rows.find(connectionId);
    return row && toConnection(this, row);
  }

  /** Throws 404 unless the person sees the connection. */
  connectionFor(connectionId: string, userId: string): Connection {
    return toConnection(this, this.rows.getFor(connectionId, userId));
  }

  /** Like `connectionFor`, but also throws 403 if a member asks for a shared connection. */
  mustManage(connectionId: string, userId: string): Connection {
    const connection = this.connectionFor(connectionId, userId);
    if (connection.userId === null && !isOwner(userId)) {
      throw new HttpError(403, 'Verbindungen für alle verwaltet der Besitzer.');
    }
    return connection;
  }

  // Making and changing. Call `mustManage` before `change`.

  create(values: NewConnection, by = OWNER_ID): Connection {
    return toConnection(this, createConnection(this, values, by));
  }

  change(connectionId: string, patch: ConnectionPatch, by = OWNER_ID): Connection {
    return toConnection(this, changeConnection(this, connectionId, patch, by));
  }

  setShared(connectionId: string, shared: boolean, by: string): Connection {
    return toConnection(this, setShared(this, connectionId, shared, by));
  }

  /** Deletes a member's connections and secrets before the promise is returned, then revokes their sign-ins. */
  removeUserConnections(userId: string): Promise<void> {
    return removeUserConnections(this, userId);
  }

  // Signing in. Call `mustManage` before `setOauthClient`.

  /** Sets or removes the own OAuth app, which applies from the next sign-in. */
  setOauthClient(connectionId: string, client: OAuthClientInput, by: string): Connection {
    return toConnection(this, setOauthClient(this, connectionId, client, by));
  }

  /** The source of the access tokens of the account that is signed in now. It never returns those of another one. */
  tokenSource(connectionId: string): McpTokenSource {
    const before = this.oauth.session(connectionId);
    return {
      token: async (renew) => {
        const token = await this.oauth.accessToken(connectionId, renew);
        if (isOtherAccount(before, this.oauth.session(connectionId))) throw new McpError(OTHER_ACCOUNT, 409);
        return token;
      },
    };
  }

  /** Whether it is not known yet who has signed in to the connection of a gateway tool a moment ago. */
  isLookingUpAccount(tool: string): boolean {
    const slug = slugOfTool(tool);
    return [...this.accountLookups.keys()].some((id) => this.rows.find(id)?.slug === slug);
  }

  /** Whether the connection of a gateway tool is shared, so that all people may read what is in its account. */
  isShared(tool: string): boolean {
    const slug = slugOfTool(tool);
    return this.rows.list().some((row) => row.slug === slug && row.userId === null);
  }

  /** The app to which a person has to sign in again before this tool can run; null if there is none. */
  lacksSignIn(tool: string): Pick<Connection, 'name' | 'userId'> | null {
    return tool.startsWith(APPS_PREFIX) ? lacksSignIn(this, tool.slice(APPS_PREFIX.length)) : null;
  }

  /**
   * The account that is signed in to the connection of a gateway tool, and null if it is unknown. Undefined for all other
   * tools. `tool` has its prefix.
   */
  accountOf(tool: string): string | null | undefined {
    return tool.startsWith(APPS_PREFIX) ? accountOf(this, tool.slice(APPS_PREFIX.length)) : undefined;
  }

  // Health and tools.

  /** Stores a connection's health. The message is cleaned, because all who see the connection see it. */
  health(connectionId: string, state: ConnectionHealth, message: string | null): void {
    const cleaned = message ? this.scrub(connectionId, message, HEALTH_MESSAGE_MAX) : null;
    this.rows.setHealth(connectionId, state, cleaned);
  }

  /** Returns the beginning of a text without the connection's access values. Works for a removed connection, too. */
  scrub(connectionId: string, text: string, max?: number): string {
    return scrubHead(text, inlineSecrets(this.rows.find(connectionId)), max);
  }

  /** Reads and stores the signed-in account of a connection on a built-in server. Never rejects. */
  resolveAccount(connectionId: string): Promise<void> {
    return resolveAccount(this, connectionId);
  }

  // Agents and runs. A `tool` is a gateway name without its prefix `mcp__apps__`.

  /** One line per app for the system prompt; null when the agent has none. */
  agentAppsText(agentId: string, principal: string): string | null {
    return agentAppsText(this, { agentId, principal });
  }

  /** One tool per tool of a connection that the agent may use. Each call checks again that it still may. */
  gatewayTools(context: GatewayContext, approve: GatewayCheck, after?: GatewayAfter): McpToolDef[] {
    return gatewayTools(this, { context, check: approve, after });
  }

  /** Classifies a call for the approval policy. Null when the agent may not use the tool. */
  classification(agentId: string, tool: string, input: unknown, principal: string): Classification | null {
    return classification(this, { agentId, principal }, tool, input);
  }

  /** The files that an input names in its URL fields. Null when the agent may not use the tool. */
  plannedFiles(
    agentId: string,
    tool: string,
    input: unknown,
    principal: string,
    urlFile: UrlFileResolver,
  ): { files: PlannedFile[] } | { error: string } | null {
    return plannedFiles(this, { agentId, principal }, tool, input, urlFile);
  }

  // Sources of live artifacts.

  /** The tool as a source, or the reason why it cannot be one. `sourceInputProblem` checks an input against it. */
  sourceTarget(agentId: string, principal: string, tool: string): SourceLookup {
    return sourceTarget(this, { agentId, principal }, tool);
  }

  /** Calls a source without a card. A refused or failed call resolves with its reason. */
  callSource(request: SourceRequest): Promise<SourceCall> {
    return callSource(this, request);
  }
}

/** The slug of the connection of a gateway tool; empty for all other tools. `tool` has its prefix. */
function slugOfTool(tool: string): string {
  return tool.startsWith(APPS_PREFIX) ? slugOf(tool.slice(APPS_PREFIX.length)) : '';
}

/** Whether a later sign-in is with another account, or with one that is not known yet. */
function isOtherAccount(before: SessionInfo | null, now: SessionInfo | null): boolean {
  if (!before || !now || before.signedIn === now.signedIn) return false;
  return now.account === null || now.account !== before.account;
}

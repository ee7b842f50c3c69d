/**
 * Keeps at most one MCP client per connection, and replaces it when the connection's settings or secrets change.
 *
 * A client that is replaced first finishes its running calls. A local server ends with its client, and an agent whose
 * order was cut off would place it again. Only a connection that is switched off, signed out or removed ends at once.
 *
 * Keep in mind:
 * - Only `target.ts` reads a connection's vault values, when this file builds its client.
 * - Start a client's first request without an `await` after taking it, or a second caller replaces it.
 */

import { memberOf } from '@norv/shared/team/people';
import type { McpResult } from '#base/mcp/tool.ts';
import { memberSlots } from '#base/net-guard/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import type { AccessContext } from '#services/vault/index.ts';
import { ConnectionLost, McpClient, type McpTool, SessionForgotten } from '../client/index.ts';
import type { ConnectionRow } from '../connections/rows.ts';
import { pathOf } from '../connections/secrets.ts';
import type { Apps } from '../index.ts';
import { buildTarget } from './target.ts';

/** Generators of pictures and videos often need more than a minute. */
const APP_TIMEOUT_MS = 5 * 60_000;
export const IDLE_MS = 10 * 60_000;

/**
 * The agent and the run for which a tool is called. Without a run, as for a live artifact's source, the access log
 * names the system.
 */
export interface CallContext {
  agentId: string;
  runId?: string;
  taskId?: string | null;
}

export interface CallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
  /** The largest answer that is accepted. */
  maxBytes?: number;
  /** Called right before the call is sent, when the app is connected. The call is not sent if it throws. */
  onSend?(): void;
}

interface Pooled {
  connectionId: string;
  client: McpClient;
  hash: string;
  /** The number of requests that have not ended. */
  running: number;
}

export class ClientPool {
  readonly #apps: Apps;
  readonly #clients = new Map<string, Pooled>();
  /** The clients that were replaced and still have running requests. */
  readonly #replaced = new Set<Pooled>();
  #isClosed = false;

  constructor(apps: Apps) {
    this.#apps = apps;
  }

  /** Lists the tools of the connection's server with a new client, for the person who tests the connection. */
  async listTools(connectionId: string): Promise<McpTool[]> {
    this.replaceClient(connectionId);
    const pooled = this.#takeForTest(connectionId);
    try {
      return await this.#run(pooled, () => pooled.client.tools());
    } catch (error) {
      this.replaceClient(connectionId, pooled.client);
      throw error;
    }
  }

  /** Lists the tools with the client that agents use, because a local server may keep a state for them. */
  listAgain(connectionId: string): Promise<McpTool[]> {
    const row = this.#apps.rows.get(connectionId);
    const context: AccessContext = { consumerType: 'connection', consumerId: row.id, actorType: 'system' };
    const pooled = this.#take(row, context);
    return this.#run(pooled, () => memberSlots.run(memberOf(row.userId), () => pooled.client.tools()));
  }

  /** Calls a tool without an input, for the person who tests the connection. */
  tryTool(connectionId: string, name: string, timeoutMs: number): Promise<McpResult> {
    const pooled = this.#takeForTest(connectionId);
    return this.#run(pooled, () => pooled.client.invoke(name, {}, undefined, timeoutMs));
  }

  #takeForTest(connectionId: string): Pooled {
    return this.#take(this.#apps.rows.get(connectionId), {
      consumerType: 'connection',
      consumerId: connectionId,
      actorType: 'human',
    });
  }

  /**
   * Calls a tool by its name at the server, within the fetch limit of the connection's member. A server that has forgotten
   * its session has not carried out the call, so it gets the call again in a new one.
   */
  async invokeTool(
    tool: { connectionId: string; name: string },
    input: Record<string, unknown>,
    context: CallContext,
    options: CallOptions = {},
  ): Promise<{ result: McpResult; client: McpClient }> {
    try {
      return await this.#invokeOnce(tool, input, context, options);
    } catch (error) {
      if (!(error instanceof SessionForgotten)) throw error;
      return this.#invokeOnce(tool, input, context, options);
    }
  }

  async #invokeOnce(
    tool: { connectionId: string; name: string },
    input: Record<string, unknown>,
    { agentId, runId, taskId }: CallContext,
    { signal, timeoutMs, maxBytes, onSend }: CallOptions,
  ): Promise<{ result: McpResult; client: McpClient }> {
    const row = this.#apps.rows.get(tool.connectionId);
    const context: AccessContext = {
      consumerType: 'connection',
      consumerId: row.id,
      agentId,
      ...(runId ? { runId, taskId } : { actorType: 'system' }),
    };
    const pooled = this.#take(row, context);
    const { client } = pooled;
    this.#logUsage(row, context);
    try {
      const call = async () => {
        if (onSend) {
          await client.connect();
          onSend();
        }
        return client.invoke(tool.name, input, signal, timeoutMs, maxBytes);
      };
      return { result: await this.#run(pooled, () => memberSlots.run(memberOf(row.userId), call)), client };
    } catch (error) {
      if (error instanceof ConnectionLost) this.replaceClient(row.id, client);
      throw error;
    }
  }

  /**
   * Takes the connection's client out of the pool, and closes it after its last running request. After a failure, pass
   * the client that failed as `only`: by then the pool may hold a newer one.
   */
  replaceClient(connectionId: string, only?: McpClient): void {
    const pooled = this.#clients.get(connectionId);
    if (!pooled || (only && only !== pooled.client)) return;
    this.#clients.delete(connectionId);
    if (pooled.running > 0) this.#replaced.add(pooled);
    else void pooled.client.close();
  }

  /** Replaces the connection's client if it was built with other settings or secrets than the row has now. */
  replaceOutdated(row: ConnectionRow): void {
    const pooled = this.#clients.get(row.id);
    if (pooled && pooled.hash !== this.#configHash(row)) this.replaceClient(row.id);
  }

  /** Closes all clients of a connection at once, without waiting. Their running requests fail. */
  closeClient(connectionId: string): void {
    for (const pooled of this.#all()) {
      if (pooled.connectionId === connectionId) void this.#close(pooled);
    }
  }

  closeIdle(nowMs = Date.now()): void {
    for (const [connectionId, { client }] of this.#clients) {
      if (nowMs - client.last > IDLE_MS) this.replaceClient(connectionId);
    }
  }

  /** Closes all clients, and refuses new ones. Every local server gets its signal before the first `await`. */
  async close(): Promise<void> {
    this.#isClosed = true;
    await Promise.all(this.#all().map((pooled) => this.#close(pooled)));
  }

  #all(): Pooled[] {
    return [...this.#clients.values(), ...this.#replaced];
  }

  #close(pooled: Pooled): Promise<void> {
    if (!this.#replaced.delete(pooled)) this.#clients.delete(pooled.connectionId);
    return pooled.client.close();
  }

  async #run<T>(pooled: Pooled, request: () => Promise<T>): Promise<T> {
    pooled.running++;
    try {
      return await request();
    } finally {
      pooled.running--;
      if (pooled.running === 0 && this.#replaced.has(pooled)) void this.#close(pooled);
    }
  }

  #take(row: ConnectionRow, context: AccessContext): Pooled {
    if (this.#isClosed) throw new Error('norvd wird gerade beendet.');
    const hash = this.#configHash(row);
    const pooled = this.#clients.get(row.id);
    if (pooled?.hash === hash && pooled.client.open) return pooled;
    this.replaceClient(row.id);
    const client = new McpClient(buildTarget(this.#apps, row, context), APP_TIMEOUT_MS);
    const built = { connectionId: row.id, client, hash, running: 0 };
    this.#clients.set(row.id, built);
    return built;
  }

  /**
   * Returns a hash that decides whether a pooled client can be reused. The hash changes with the settings, a secret's
   * version and a new sign-in, but not when an access token is renewed.
   */
  #configHash({ id, config, secretRefs }: ConnectionRow): string {
    const { vault, oauth } = this.#apps;
    const versions = secretRefs.map(({ secretId }) =>
      secretId ? `${secretId}:${vault.get(secretId)?.version ?? 0}` : '-',
    );
    const signedIn = oauth.session(id)?.signedIn ?? '-';
    const text = [JSON.stringify(config), JSON.stringify(secretRefs), versions.join(','), signedIn].join('|');
    return sha256Hex(text);
  }

  /** Records the use of each secret, since a pooled client reads them from the vault only once. */
  #logUsage({ secretRefs }: ConnectionRow, context: AccessContext): void {
    for (const ref of secretRefs) {
      if (ref.secretId) this.#apps.vault.usage(ref.secretId, { ...context, path: pathOf(ref) });
    }
  }
}

/*
 * Answers the client's requests by running the code of a built-in server directly, without any
 * JSON-RPC message. `request` looks up the server and handles initialising, listing and calling;
 * any other method fails. Failures that a tool reports become error results, while timeouts and
 * unexpected errors are thrown.
 */
import { type Fields, fields } from '@norv/shared/json';
import type { McpResult } from '#base/mcp/tool.ts';
import { ApiAuthError, type BuiltinServer, builtinServer, ToolError, toolContext } from '../builtin/index.ts';
import { withDeadline } from './deadline.ts';
import { McpError, NotReached, timeoutError } from './errors.ts';
import { PROTOCOL } from './messages.ts';
import type { InternalTarget, RequestLimits, Transport } from './types.ts';

const PROBE_TIMEOUT_MS = 20_000;
const METHOD_NOT_FOUND = -32601;

/** Reaches a built-in server within the daemon's own process. The size limit of a request does not apply. */
export class InternalTransport implements Transport {
  open = true;
  readonly #target: InternalTarget;

  constructor(target: InternalTarget) {
    this.#target = target;
  }

  async request(method: string, params: Fields, limits: RequestLimits): Promise<unknown> {
    const server = builtinServer(this.#target.server);
    if (!server) throw new McpError(`Eingebauter Server ${this.#target.server} unbekannt`);
    try {
      // The `await` matters here and for the call below: without it, a rejection would leave the
      // `try` before the `catch` could convert it.
      if (method === 'initialize') return await this.#initialize(server, limits);
      // Drops the function `run`, so that a listing holds only the data of each tool.
      if (method === 'tools/list') return { tools: server.tools.map(({ run: _run, ...tool }) => tool) };
      if (method === 'tools/call') return await this.#call(server, params, limits);
    } catch (error) {
      if (error instanceof ApiAuthError) throw new McpError(error.message, error.status);
      throw error instanceof ToolError ? new McpError(error.message) : error;
    }
    throw new McpError(`Methode ${method} nicht unterstützt`, METHOD_NOT_FOUND);
  }

  async notify(): Promise<void> {}

  async close(): Promise<void> {
    this.open = false;
  }

  known(): string[] {
    return [];
  }

  /** Makes one real request, so that connecting tests the token, its scopes and the provider's interface. */
  async #initialize(server: BuiltinServer, limits: RequestLimits): Promise<unknown> {
    // The smaller limit wins: 45 s from the client become 20 s, while 5 s stay 5 s.
    const timeoutMs = Math.min(limits.timeoutMs, PROBE_TIMEOUT_MS);
    await withDeadline({ timeoutMs }, { timeout: () => timeoutError(timeoutMs, 'initialize') }, (signal) =>
      toolContext(server, this.#target.auth, signal).request(server.probe),
    );
    return {
      protocolVersion: PROTOCOL,
      capabilities: { tools: {} },
      serverInfo: { name: `norv-${server.id}`, version: '1' },
    };
  }

  async #call(server: BuiltinServer, params: Fields, limits: RequestLimits): Promise<McpResult> {
    const tool = server.tools.find(({ name }) => name === params.name);
    // An unknown name gives an error result rather than an exception, so the caller receives it
    // like a tool's own failure.
    if (!tool) return textResult(`Unbekanntes Werkzeug: ${params.name}`, true);
    const timeout = () => timeoutError(limits.timeoutMs, tool.name);
    try {
      const outcome = await withDeadline(limits, { timeout }, (signal) =>
        tool.run(fields(params.arguments), toolContext(server, this.#target.auth, signal)),
      );
      // Text passes unchanged; any other outcome becomes indented JSON.
      return textResult(typeof outcome === 'string' ? outcome : JSON.stringify(outcome, null, 2), false);
    } catch (error) {
      // An unreached service is an ordinary error result only for a tool that declares itself
      // read-only. A missing hint counts as writing, and the error is thrown on.
      const hasOnlyRead = error instanceof NotReached && tool.annotations?.readOnlyHint === true;
      if (error instanceof ToolError || hasOnlyRead) return textResult(error.message, true);
      throw error;
    }
  }
}

function textResult(text: string, isError: boolean): McpResult {
  return { content: [{ type: 'text', text }], isError };
}

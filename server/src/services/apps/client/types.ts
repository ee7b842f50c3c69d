import type { GuardedFetch } from '#base/net-guard/index.ts';
import type { BuiltinServerId } from '../builtin/ids.ts';

/** How a tool server is reached. */
export type ClientTarget = HttpTarget | StdioTarget | InternalTarget;

export interface HttpTarget {
  transport: 'http';
  /** The full endpoint URL, with its query. */
  url: string;
  /** Sent with every request. */
  headers: Record<string, string>;
  auth?: McpTokenSource;
  /** Replaces the global `fetch`. Members' connections pass the network guard here. */
  fetch?: GuardedFetch;
  /** Plain-text access values, used only to remove them from error texts. */
  secrets?: string[];
}

export interface StdioTarget {
  transport: 'stdio';
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd?: string;
  /** Plain-text access values, used only to remove them from error texts. */
  secrets?: string[];
}

export interface InternalTarget {
  transport: 'internal';
  server: BuiltinServerId;
  auth: McpTokenSource;
}

export interface McpTokenSource {
  /** A bearer token, freshly renewed if `renew` is true. A failure reaches the client's caller unchanged. */
  token(renew: boolean): Promise<string>;
}

/** One tool as its server lists it. Fields beyond these are kept as they arrived. */
export interface McpTool {
  name: string;
  title?: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  annotations?: {
    title?: string;
    readOnlyHint?: boolean;
    destructiveHint?: boolean;
    idempotentHint?: boolean;
    openWorldHint?: boolean;
  };
}

export interface RequestLimits {
  timeoutMs: number;
  signal?: AbortSignal;
  /** The largest answer that is accepted. */
  maxBytes?: number;
}

/** One connection to a server. A transport that is no longer open is never used again. */
export interface Transport {
  readonly open: boolean;
  /** Resolves with the JSON-RPC `result`, which the caller still has to check. */
  request(method: string, params: Record<string, unknown>, limits: RequestLimits): Promise<unknown>;
  notify(method: string, params?: Record<string, unknown>): Promise<void>;
  close(): Promise<void>;
  /** The plain-text access values that the transport knows. */
  known(): string[];
}

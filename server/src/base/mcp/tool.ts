/** One tool that a run is offered on the daemon's MCP endpoint. */
export interface McpToolDef {
  /** As the harness lists it, without the server's prefix. */
  name: string;
  /** For the agent, in German. What matters stands at the beginning: harnesses cut long descriptions. */
  description: string;
  /** A JSON Schema object, passed on unchanged. */
  inputSchema: Record<string, unknown>;
  /** May take as long as a person needs. What it throws reaches the agent as "Fehler: " and the message. */
  handler(args: Record<string, unknown>, meta: McpCallMeta): Promise<string | McpResult>;
}

export interface McpCallMeta {
  /** The harness's id of this tool use, which binds the call to its turn. */
  toolUseId?: string;
  /** Fires when the run ends, or when the harness goes away or cancels the call. */
  signal: AbortSignal;
}

/** A complete MCP result; a bare text stands for one text block. */
export interface McpResult {
  content: McpContent[];
  isError?: boolean;
  structuredContent?: unknown;
}

/** "text", "image", "audio", "resource" and whatever other servers answer. */
export interface McpContent {
  type: string;
  [field: string]: unknown;
}

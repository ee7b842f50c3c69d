/** One tool that a run is offered on the daemon's MCP endpoint. */
export interface McpToolDef {
  /** The tool's name without the server's prefix. */
  name: string;
  /** The German description for the agent. Put the essential part first, because harnesses cut long descriptions. */
  description: string;
  /** A JSON Schema object, passed on unchanged. */
  inputSchema: Record<string, unknown>;
  /**
   * Runs the tool. It may take as long as a person needs to decide. If it throws, the agent gets "Fehler: " and the
   * message.
   */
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

/** A block of content: "text", "image", "audio", "resource", or another type that a server returns. */
export interface McpContent {
  type: string;
  [field: string]: unknown;
}

import { isRecord } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { McpContent, McpResult } from '#base/mcp/tool.ts';

/** The most characters of text that an agent gets from one call, over all blocks. */
const RESULT_MAX_CHARS = 100_000;

export function errorResult(text: string): McpResult {
  return { content: [{ type: 'text', text }], isError: true };
}

/** Caps the text of a result and drops empty text blocks. Other blocks stay as they are. */
export function truncateResult({ content, isError, structuredContent }: McpResult): McpResult {
  const blocks: McpContent[] = [];
  let charsLeft = RESULT_MAX_CHARS;
  for (const block of content) {
    const { type, text } = block;
    if (type !== 'text' || typeof text !== 'string') {
      blocks.push(block);
      continue;
    }
    if (text === '' || charsLeft <= 0) continue;
    blocks.push(text.length > charsLeft ? { ...block, text: `${cut(text, charsLeft)}\n… (gekürzt)` } : block);
    charsLeft -= text.length;
  }
  return {
    content: blocks.length > 0 ? blocks : [{ type: 'text', text: '(leer)' }],
    ...(isError !== undefined && { isError }),
    // MCP clients reject the whole result if its structured content is not an object.
    ...(isRecord(structuredContent) && { structuredContent }),
  };
}

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import { CEO_BUILTIN } from '#services/ceo/index.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import type { Engine } from '../index.ts';
import type { BuiltinTools } from '../types.ts';

/** How much longer a harness waits for an approval than the daemon waits for the person. */
const APPROVAL_MARGIN_MS = 120_000;

/** Selects the harness's built-in tools for a chat run. */
export function chatBuiltin(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  group: GroupRun | null,
  gate: ChatGate | null,
): BuiltinTools {
  if (gate) {
    return {
      builtin: engine.chatRun.builtin(gate),
      approvalTool: APPROVAL_TOOL,
      toolTimeoutMs: engine.daemonOptions.waitMs + APPROVAL_MARGIN_MS,
    };
  }
  // Only Claude can offer single built-in tools. On the other harnesses they would include a full shell.
  if (agent.harness === 'claude' && engine.ceoChat(agent, chat, group)) {
    return { builtin: CEO_BUILTIN, builtinAllowed: CEO_BUILTIN };
  }
  return { builtin: [] };
}

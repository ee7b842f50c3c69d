import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { ChatGate } from '../chat-tools/gate.ts';
import { APPROVAL_TOOL } from '../mcp/redact.ts';
import { CEO_BUILTIN } from '../neighbours/ceo.ts';
import type { GroupRun } from '../neighbours/rounds.ts';
import type { Engine } from './index.ts';
import type { BuiltinTools } from './types.ts';

/** How much longer a harness waits for an approval than the approval itself waits for a person. */
const APPROVAL_MARGIN_MS = 120_000;

/** The harness's own tools in a chat run. */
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
      toolTimeoutMs: engine.cfg.waitMs + APPROVAL_MARGIN_MS,
    };
  }
  // On the other harnesses own tools would mean a full shell.
  if (agent.harness === 'claude' && engine.ceoChat(agent, chat, group)) {
    return { builtin: CEO_BUILTIN, builtinAllowed: CEO_BUILTIN };
  }
  return { builtin: [] };
}

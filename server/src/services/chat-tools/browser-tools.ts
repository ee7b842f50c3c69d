/** The chat tools for the agent's browser: announcing an action, handing over the screen, and logging in. */

import type { McpToolDef } from '#base/mcp/tool.ts';
import type { RunLocation } from '#engine/types.ts';
import type { ExtraMcpServer } from '#runtime/adapter.ts';
import { displayText } from '#services/approval/policy/text.ts';
import { browserServerFor } from '#services/computers/browser-tools/server.ts';
import { isOutsideKey, isRoundKey } from '#services/computers/keys.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import {
  ANNOUNCE_TOOL,
  announced,
  loginAsker,
  NO_LOGIN_IN_ROUNDS,
  takeoverAnswer,
  takeoverCard,
} from '#services/tasks/browser-answers.ts';
import { GONE } from '#services/tasks/cards/texts.ts';
import { ANNOUNCE_DEF, TAKEOVER_DEF } from '#services/tasks/tool-defs.ts';
import { LOGIN_DEF } from '#services/web-logins/tool.ts';
import { check, waitForScreen } from './check.ts';
import {
  type ChatGate,
  type ChatToolsEngine,
  chatPerson,
  NO_BROWSER,
  pause,
  TAKEOVER_PAUSE,
} from './gate.ts';

/**
 * The handlers read the gate's browser flag when they are called, not when the list is built, so
 * the tools stay listed without a browser and answer NO_BROWSER. A refused announcement comes back
 * as the text of the denial, not as a thrown error.
 */
export function browserTools(engine: ChatToolsEngine, gate: ChatGate): McpToolDef[] {
  return [
    {
      ...ANNOUNCE_DEF,
      handler: async (args, { signal }) => {
        if (!gate.browser) return NO_BROWSER;
        const answer = await check(engine, gate, ANNOUNCE_TOOL, args, signal);
        return answer.behavior === 'allow' ? announced(gate.news, args, answer.updatedInput) : answer.message;
      },
    },
    {
      ...TAKEOVER_DEF,
      handler: async ({ reason }, { signal }) => takeover(engine, gate, displayText(reason), signal),
    },
    { ...LOGIN_DEF, handler: async ({ site }, { signal }) => login(engine, gate, displayText(site), signal) },
  ];
}

const NO_TAKEOVER_IN_ROUNDS =
  'In einer Runde mit mehreren Menschen kann niemand deinen Bildschirm übernehmen (der Computer der Runde hat keine privaten Logins). Sag in der Runde, dass dieser Schritt einen Login braucht — der Auftraggeber kann dich in seinem eigenen Chat darum bitten.';

/**
 * Puts a takeover card into the chat and turns its outcome into text for the agent. The browser
 * and round checks come first, so a refused call leaves neither a card nor an audit entry.
 */
async function takeover(
  engine: ChatToolsEngine,
  gate: ChatGate,
  reason: string,
  signal: AbortSignal,
): Promise<string> {
  if (!gate.browser) return NO_BROWSER;
  if (isRoundKey(gate.key)) return NO_TAKEOVER_IN_ROUNDS;
  const { store, tasks } = engine;
  const { chatId, agentId } = gate;
  const card = takeoverCard(agentId, null, reason);
  const message = store.addMessage({ chatId, author: 'agent', agentId, card });
  store.audit(agentId, 'takeover.asked', message.id, { chat: chatId });
  // The wait is registered before the card is emitted and awaited afterwards, so an answer that
  // comes right after the emit already finds its waiter.
  const answer = tasks.awaitCard(message.id, signal);
  engine.emitMessage(message, true);

  const outcome = await answer;
  // A timeout pauses the gate and leaves the card as it is. An abort expires the card instead,
  // since the call that would take the answer has ended.
  if (outcome.kind === 'timeout') {
    pause(gate);
    return TAKEOVER_PAUSE;
  }
  if (outcome.kind === 'aborted') {
    tasks.expired(message);
    return 'Abgebrochen.';
  }
  // Control is read after the answer, because it may have changed while the card was open. Without
  // a computer the comparison yields false.
  return takeoverAnswer(outcome, engine.computer?.info(gate.key).control === 'human');
}

async function login(
  engine: ChatToolsEngine,
  gate: ChatGate,
  site: string,
  signal: AbortSignal,
): Promise<string> {
  if (!gate.browser) return NO_BROWSER;
  const { store, computer, webLogins } = engine;
  const agent = store.agent(gate.agentId);
  if (!agent) return GONE;
  // The reason is handed to webLogins.login instead of being returned here, and it also keeps the
  // preparation below from touching the computer. The chat id is tested besides the key, so a
  // round chat is blocked whatever its key looks like.
  const blocked =
    isRoundKey(gate.key) || isOutsideKey(gate.key) || store.isRound(gate.chatId) ? NO_LOGIN_IN_ROUNDS : null;
  // While a person controls the screen, the browser is left alone. Otherwise flushWipes starts
  // only after browserReady has finished.
  if (!blocked && computer && computer.info(gate.key).control !== 'human') {
    await computer.browserReady(gate.key);
    await webLogins.flushWipes(gate.key);
  }

  return webLogins.login({
    userId: chatPerson(engine, gate.chatId),
    agentId: agent.id,
    agentName: agent.name,
    site,
    runId: gate.turn,
    taskId: null,
    computerKey: gate.key,
    blocked,
    signal,
    // Both callbacks use this call's signal, so an abort reaches the wait for the screen and the
    // question to the person as well as the login itself.
    waitForControl: () => waitForScreen(engine, gate, signal),
    ask: loginAsker((tool, input, preset) => check(engine, gate, tool, input, signal, preset)),
    // Steps are shown only in a task's timeline.
    step: () => {},
  });
}

/** The MCP server through which the harness controls the browser. It runs in the container or on the host. */
export function browserServer(
  engine: ChatToolsEngine,
  gate: ChatGate,
  { execution }: Pick<RunLocation, 'execution'>,
): ExtraMcpServer | null {
  if (!gate.browser) return null;
  const { key, folder } = gate;
  return browserServerFor(engine.computer, { key, folder, execution, mountRoots: trustedRoots(engine) });
}

/** The tools around the browser of the agent's computer, as a chat offers them. */

import type { CardOf } from '@norv/shared/records/cards';
import { cut } from '@norv/shared/text';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import type { RunLocation } from '#engine/types.ts';
import { LOGIN_DEF, LOGIN_TOOL, type LoginCall } from '#neighbours/web-logins.ts';
import type { ExtraMcpServer } from '#runtime/adapter.ts';
import { actionKey, fieldsOf, textOf } from '#services/approval/policy/text.ts';
import { browserServerFor } from '#services/computers/browser-server.ts';
import { isOutsideKey, isRoundKey } from '#services/computers/keys.ts';
import { trustedRoots } from '#services/config/trusted-roots.ts';
import { GONE, insteadResult, REJECTED } from '#services/tasks/cards/texts.ts';
import { ANNOUNCE_DEF, TAKEOVER_DEF } from '#services/tasks/tool-defs.ts';
import type { CardOutcome } from '#services/tasks/types.ts';
import { check } from './check.ts';
import { type ChatGate, chatPerson, NO_BROWSER, pause, TAKEOVER_PAUSE } from './gate.ts';

export function browserTools(engine: Engine, gate: ChatGate): McpToolDef[] {
  return [
    {
      ...ANNOUNCE_DEF,
      handler: async (args, { signal }) => {
        if (!gate.browser) return NO_BROWSER;
        const answer = await check(engine, gate, ANNOUNCE, args, signal);
        return answer.behavior === 'allow' ? announced(args, answer.updatedInput) : answer.message;
      },
    },
    {
      ...TAKEOVER_DEF,
      handler: async ({ reason }, { signal }) => takeover(engine, gate, textOf(reason), signal),
    },
    { ...LOGIN_DEF, handler: async ({ site }, { signal }) => login(engine, gate, textOf(site), signal) },
  ];
}

const ANNOUNCE = 'mcp__norv__announce';

/** The person approved one version of what was announced, which may be another than the agent's. */
export function announced(asked: unknown, approved: unknown): string {
  if (actionKey(ANNOUNCE, asked) === actionKey(ANNOUNCE, approved)) {
    return 'freigegeben — führe genau das jetzt aus.';
  }
  const { title, wording } = fieldsOf(approved);
  return `Freigegeben ist nur diese Fassung: „${textOf(title)}“ — ${textOf(wording)}. Führe genau die aus; alles andere kündigst du neu an.`;
}

const NO_TAKEOVER_IN_ROUNDS =
  'In einer Runde mit mehreren Menschen kann niemand deinen Bildschirm übernehmen (der Computer der Runde hat keine privaten Logins). Sag in der Runde, dass dieser Schritt einen Login braucht — der Auftraggeber kann dich in seinem eigenen Chat darum bitten.';

async function takeover(
  engine: Engine,
  gate: ChatGate,
  reason: string,
  signal: AbortSignal,
): Promise<string> {
  if (!gate.browser) return NO_BROWSER;
  if (isRoundKey(gate.key)) return NO_TAKEOVER_IN_ROUNDS;
  const { store, tasks } = engine;
  const { chatId, agentId } = gate;
  const card: CardOf<'takeover'> = {
    type: 'takeover',
    taskId: null,
    agentId,
    reason: cut(reason, 300),
    status: 'open',
  };
  const message = store.addMessage({ chatId, author: 'agent', agentId, card });
  store.audit(agentId, 'takeover.asked', message.id, { chat: chatId });
  const answer = tasks.awaitCard(message.id, signal);
  engine.emitMessage(message, true);

  const outcome = await answer;
  if (outcome.kind === 'timeout') pause(gate);
  if (outcome.kind === 'aborted') tasks.expired(message);
  return takeoverAnswer(outcome, engine.computer?.info(gate.key).control === 'human');
}

function takeoverAnswer(outcome: CardOutcome, personHasScreen: boolean): string {
  switch (outcome.kind) {
    case 'timeout':
      return TAKEOVER_PAUSE;
    case 'aborted':
      return 'Abgebrochen.';
    case 'answer': {
      const note = outcome.text ? ` Notiz: ${outcome.text}` : '';
      return `Der Nutzer hat den Bildschirm zurückgegeben.${note} Prüfe mit einem Snapshot, wo du stehst.`;
    }
    case 'instead':
      return insteadResult(outcome) + (personHasScreen ? SCREEN_STILL_TAKEN : '');
    case 'approved':
    case 'rejected':
      return 'Zurückgegeben.';
  }
}

const SCREEN_STILL_TAKEN =
  ' Der Nutzer steuert deinen Bildschirm gerade noch — Browser-Aktionen warten, bis er zurückgibt.';

async function login(engine: Engine, gate: ChatGate, site: string, signal: AbortSignal): Promise<string> {
  if (!gate.browser) return NO_BROWSER;
  const { store, computer, webLogins, cfg } = engine;
  const agent = store.agent(gate.agentId);
  if (!agent) return GONE;
  const blocked =
    isRoundKey(gate.key) || isOutsideKey(gate.key) || store.isRound(gate.chatId) ? NO_LOGIN_IN_ROUNDS : null;
  const personHasScreen = () => computer?.info(gate.key).control === 'human';
  if (!blocked && computer && !personHasScreen()) {
    await computer.browserReady(gate.key);
    await webLogins.flushWipes(gate.key);
  }

  const waitForControl: LoginCall['waitForControl'] = async () => {
    if (!computer || !personHasScreen()) return 'ok';
    const control = await computer.waitOnControl(gate.key, signal, cfg.waitMs);
    if (control === 'timeout') pause(gate);
    return control;
  };
  const ask: LoginCall['ask'] = async (classification, domain) => {
    const preset = { classification, rule: 'default' as const };
    const answer = await check(engine, gate, `mcp__norv__${LOGIN_TOOL}`, { site: domain }, signal, preset);
    if (answer.behavior === 'allow') {
      return { kind: 'approved', site: textOf(fieldsOf(answer.updatedInput).site) || domain };
    }
    return answer.message.startsWith(REJECTED)
      ? { kind: 'rejected', message: LOGIN_REJECTED }
      : { kind: 'other', message: answer.message };
  };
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
    waitForControl,
    ask,
    // A chat has no timeline.
    step: () => {},
  });
}

const NO_LOGIN_IN_ROUNDS =
  'In Runden meldet sich niemand an — Web-Logins gelten nur im eigenen Chat des Menschen. Sag in der Runde, dass dieser Schritt einen Login braucht.';
const LOGIN_REJECTED =
  'Der Nutzer hat die Anmeldung abgelehnt. Melde dich nicht an und versuch es nicht auf anderem Weg.';

/** The server through which the harness drives the browser: beside it in the container, or from the host. */
export function browserServer(
  engine: Engine,
  gate: ChatGate,
  { execution }: Pick<RunLocation, 'execution'>,
): ExtraMcpServer | null {
  if (!gate.browser) return null;
  const { key, folder } = gate;
  return browserServerFor(engine.computer, { key, folder, execution, mountRoots: trustedRoots(engine) });
}

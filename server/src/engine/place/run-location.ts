/**
 * Decides where a run executes (on the host or in an agent's computer), for whom, and with which login and folders.
 *
 * `work.ts` and `ownership.ts` determine the computer key and the principal, and `runLocation` then prepares that
 * place. Only a refused computer prevents the start. Anything else that is unavailable is reported in the result,
 * and the run continues without it.
 */

import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import { ofAgent } from '@norv/shared/text';
import type { Execution } from '#runtime/adapter.ts';
import { ComputerRefusedError } from '#services/computers/errors.ts';
import type { Computers } from '#services/computers/index.ts';
import { insideKey, isRoundKey } from '#services/computers/keys.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { NORV_ONLY } from '#services/vault/redact.ts';
import type { Engine } from '../index.ts';
import type { LocationWish, RunLocation } from '../types.ts';
import { computerLogin } from './login.ts';
import { keyHuman } from './ownership.ts';
import { usesMainRuntime } from './work.ts';

type LocationEngine = Pick<
  Engine,
  | 'store'
  | 'runtime'
  | 'daemonOptions'
  | 'computer'
  | 'vault'
  | 'harness'
  | 'llm'
  | 'warned'
  | 'claudeLocation'
  | 'closeIdleChats'
>;

export async function runLocation(
  engine: LocationEngine,
  agent: Agent,
  wish: LocationWish,
): Promise<RunLocation> {
  const { daemonOptions, computer } = engine;
  const { key } = wish;
  const onHost: RunLocation = {
    norvUrl: daemonOptions.selfUrl,
    free: () => {},
    browser: false,
    withoutComputer: null,
    computerKey: key,
  };
  const without = (reason: string): RunLocation => ({ ...onHost, withoutComputer: reason });

  const browser = wish.browser === true && agent.computer !== 'none';
  const inContainer =
    !usesMainRuntime(engine, agent.harness) || engine.claudeLocation().location === 'container';
  if (!computer || (!browser && !inContainer)) return onHost;
  if (!computer.available) {
    return browser ? without(computer.status().hint || 'Kein Computer verfügbar.') : onHost;
  }
  await engine.harness.findAccount(agent.harness);
  if (wish.beforeEnsure && !(await wish.beforeEnsure())) return onHost;

  // Chats that wait for a next message may keep the computer away from the machine on which this run belongs, or keep a
  // container that lacks the folder of a new project.
  const isElsewhere = !wish.serverOnly && computer.isHeld(key, wish.machine);
  if (isElsewhere || computer.keepsOldContainer(key)) await engine.closeIdleChats(agent.id);
  // Claude's login stays with the daemon, so Claude can't work on a node that doesn't forward its requests.
  const oldNode =
    inContainer && usesMainRuntime(engine, agent.harness)
      ? computer.nodeWithoutModelCalls(key, wish.machine)
      : null;
  const unpin = wish.serverOnly || oldNode !== null ? await computer.keepLocal(key) : () => {};
  if (!unpin) {
    const which = wish.serverOnly ? 'dieser Lauf im Geräte-Projekt' : 'dieser Lauf';
    return without(
      `Der Computer ${ofAgent(agent.name)} arbeitet gerade auf dem Mac — ${which} braucht ihn auf dem Server.`,
    );
  }
  const planned = nextMachine(computer, wish);
  let release: (() => void) | null = null;
  const free = once(() => {
    try {
      release?.();
    } finally {
      unpin();
    }
  });
  try {
    wish.onStart?.();
    try {
      await computer.ensure(key, { browser, lazyBrowser: wish.lazyBrowser, machine: wish.machine });
    } catch (error) {
      free();
      const message = errorText(error);
      if (error instanceof ComputerRefusedError) return { ...onHost, refused: message };
      // If the person has just closed the machine, the caller must learn that it is lost, and start the run elsewhere.
      await planned?.isAwake();
      return { ...without(`Computer konnte nicht starten: ${message}`), machine: planned };
    }
    release = computer.use(key);
    const location = {
      ...onHost,
      machine: nextMachine(computer, wish),
      ...(oldNode !== null && { note: stayedHere(oldNode) }),
      free,
      browser: browser && computer.cdpUrl(key) !== null,
    };
    return inContainer ? { ...location, ...container(engine, computer, agent, key) } : location;
  } catch (error) {
    // Release the computer here, because the caller gets no location to release.
    free();
    if (error instanceof ComputerRefusedError) return { ...onHost, refused: error.message };
    throw error;
  }
}

/** The connection to the node on which the computer is, or would start; null on this machine. */
function nextMachine(computer: Computers, { key, machine }: LocationWish): NodeConnection | null {
  const next = computer.nextNode(key, machine);
  return next && computer.node(next.deviceId);
}

function stayedHere(node: string): string {
  return `Läuft auf dem Server statt auf „${node}“: Die Norvd-App dort ist zu alt und leitet Anfragen an Claude noch nicht weiter. Nach ihrem Update geht es wieder dort.`;
}

/** The daemon's URL as seen from the container, and the execution with its login. */
function container(
  engine: LocationEngine,
  computer: Computers,
  agent: Agent,
  key: string,
): { norvUrl: string; execution: Execution } {
  const { daemonOptions } = engine;
  const onNode = computer.norvUrlFor(key);
  const norvUrl = onNode ?? daemonOptions.containerUrl ?? daemonOptions.selfUrl;
  const login = computerLogin(engine, key, {
    ...{ agentId: agent.id, harness: agent.harness, isOnNode: onNode !== null },
    ...{ baseUrl: norvUrl, userId: leasePerson(engine, key) },
  });
  if ('lease' in login) {
    const execution = computer.execution(key, {}, { forwardedLogin: true });
    return { norvUrl, execution: engine.llm.wrap(execution, login.lease) };
  }
  if (onNode === null && usesMainRuntime(engine, agent.harness)) {
    warnOnce(
      engine,
      'llm-own-login',
      'Claude läuft im Container ohne einen Login, den norvd kennt: Er kommt über NORV_CONTAINER_ENV und liegt damit im Container, wo Agenten ihn lesen können. Sicherer: das Token in Norvd hinterlegen (Einstellungen › Modelle & Anmeldung).',
    );
  }
  return { norvUrl, execution: computer.execution(key, login.env) };
}

/** The person whose vault values the model proxy masks in requests. */
function leasePerson(engine: LocationEngine, key: string): string {
  return isRoundKey(insideKey(key)) ? NORV_ONLY : keyHuman(engine, key);
}

function warnOnce({ warned }: Pick<Engine, 'warned'>, id: string, text: string): void {
  if (warned.has(id)) return;
  warned.add(id);
  console.warn(`[norvd] ${text}`);
}

function once(fn: () => void): () => void {
  let done = false;
  return () => {
    if (done) return;
    done = true;
    fn();
  };
}

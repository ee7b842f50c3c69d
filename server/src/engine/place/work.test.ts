/*
 * Checks the sentences that tell people why an agent can't run, the harness that a chat's agent
 * gets, and the runtime that belongs to a harness. Most tests build an engine and then overwrite
 * functions of `harnessOrder` or `harness`, so that the outcome follows from the reasons in the
 * test and not from logins on the machine. The name of the main runtime steers much of this: under
 * the name `mock`, one runtime serves all harnesses, and the checks for Codex and Grok are
 * skipped.
 */
import type { Agent, Harness } from '@norv/shared/records/agent';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { DOCKER_NAME } from '#base/machine-name.ts';
import { testAgent, testProject } from '#db/store/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { computersFinding } from '../../../../test/fakes/logins.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';

/**
 * `usesMainRuntime` looks at the name alone, so a renamed mock adapter is enough to send Codex and
 * Grok through `moreRuntimes`.
 */
const named = (name: RuntimeAdapter['name']) => Object.assign(new MockAdapter(0), { name }) as RuntimeAdapter;

/** Creates an agent for which no harness is available, for these reasons. */
function stuck(harness: Harness, reasons: Partial<Record<Harness, string>>, fields: Partial<Engine> = {}) {
  // These adapters are spread before `fields`, so a case can take them away again with
  // `moreRuntimes: {}`.
  const moreRuntimes = { codex: named('codex-cli'), grok: named('grok-cli') };
  const { engine } = testEngine({
    runtime: named('claude-cli'),
    with: { moreRuntimes, ...fields },
  });
  // With `harness: null` from `resolve`, `runObstacle` gets past its early return and has to build
  // a sentence from the reasons.
  Object.assign(engine.harnessOrder, {
    resolve: () => ({ harness: null, model: '', chatModel: null, reason: null }),
    reason: (asked: Harness) => reasons[asked] ?? null,
  });
  return { engine, agent: testAgent(engine.store, { harness }).agent };
}

describe('why an agent cannot run', () => {
  const off = { claude: 'Claude ist abgeschaltet' };

  // The columns after the name are the agent's harness, the reasons by harness, engine fields,
  // whether the chat is the owner's, and the expected sentence. For members the leading "Claude-"
  // or "Claude ist " is cut from the reason, so "Claude-Limit bis 15:00" ends up as "(Limit bis
  // 15:00)".
  it.each<[string, Harness, Partial<Record<Harness, string>>, Partial<Engine>, boolean, string]>([
    [
      'Codex and Grok without computers',
      'codex',
      { claude: 'Claude-Limit bis 15:00', grok: 'Grok läuft nur im eigenen Computer' },
      {},
      true,
      `Ada arbeitet mit Codex — das läuft nur im eigenen Computer (${DOCKER_NAME}), und der ist gerade nicht verfügbar. Ausweichen geht gerade auch nicht: Claude-Limit bis 15:00; Grok läuft nur im eigenen Computer.`,
    ],
    [
      'an adapter that does not exist',
      'grok',
      {},
      { moreRuntimes: {} },
      true,
      'Grok ist in diesem norvd nicht eingebaut.',
    ],
    [
      'a command line that the image lacks',
      'codex',
      {},
      { computer: computersFinding('CODEX_VERSION=') },
      true,
      'Codex-CLI fehlt im Computer-Image — norvd neu starten, dann wird das Image neu gebaut.',
    ],
    [
      'a harness without login',
      'codex',
      {},
      { computer: computersFinding('CODEX_VERSION=1.2.3') },
      true,
      'Codex ist noch nicht angemeldet. Im Profil von Ada unter „KI-Programm“ anmelden (OpenAI-Konto oder API-Key).',
    ],
    ['Claude for its owner', 'claude', off, {}, true, 'Claude ist abgeschaltet.'],
    ['Claude for a member', 'claude', off, {}, false, 'Claude ist gerade nicht verfügbar (abgeschaltet).'],
    [
      'Codex for a member',
      'codex',
      { claude: 'Claude-Limit bis 15:00' },
      {},
      false,
      'Codex arbeitet bisher nur für den Besitzer, für alle anderen arbeitet Ada mit Claude — Claude ist gerade nicht verfügbar (Limit bis 15:00).',
    ],
  ])('%s', async (_case, harness, reasons, fields, forOwner, sentence) => {
    const { engine, agent } = stuck(harness, reasons, fields);
    // `runObstacle` is synchronous and reads what `harness.known` holds, so the status has to be
    // determined before the cases on a missing command line or login can show.
    await engine.harness.status(true);
    expect(engine.runObstacle(agent, forOwner)).toBe(sentence);
  });

  it('is a faulty configuration first of all, and nothing if a harness is available', () => {
    const { engine } = testEngine();
    const { agent } = testAgent(engine.store);
    expect(engine.runObstacle(agent, true)).toBeNull();
    // `configError` is checked before `resolve`, so it is reported although a harness is
    // available.
    expect(engine.runObstacle({ ...agent, configError: 'Zeile 3' }, true)).toBe(
      'Die Konfiguration von Ada ist fehlerhaft: Zeile 3',
    );
  });
});

it("an agent's harness needs no login on the Mac where a project's folder keeps the agent on the server", () => {
  const { engine } = testEngine({
    runtime: named('claude-cli'),
    with: { moreRuntimes: { codex: named('codex-cli') } },
  });
  const { store, harness, harnessOrder } = engine;
  Object.assign(harnessOrder, { reason: () => null });
  // Codex lacks a login on the node, which matters only for an agent that may run there.
  Object.assign(harness, { nodeWithoutLogin: (asked: Harness) => (asked === 'codex' ? 'MacBook' : null) });
  const { agent, chat } = testAgent(store, { harness: 'codex' });
  // An external project makes `chatAgent` set the location to `server`, so the missing login on
  // the node no longer counts against Codex.
  const project = testProject(store, 'prj_a', { location: 'external', path: engine.daemonOptions.dataDir });
  const inProject = store.newChat(agent.id, project, OWNER_ID);
  const onMac: Agent = { ...agent, location: 'auto' };
  const chosen = (chatId: string) => engine.chatAgent(onMac, chatId);
  expect(chosen(chat.id)).toMatchObject({
    storedAgent: { harness: 'codex' },
    agent: { harness: 'claude' },
  });
  expect(chosen(inProject.id).agent.harness).toBe('codex');

  // Now Codex is the one harness that isn't switched off. The ordinary chat has nothing left to
  // fall back on, while the chat in the project still uses Codex on the server.
  Object.assign(harnessOrder, { reason: (asked: Harness) => (asked === 'codex' ? null : 'abgeschaltet') });
  expect(engine.chatObstacle(onMac, chat.id)).not.toBeNull();
  expect(engine.chatObstacle(onMac, inProject.id)).toBeNull();
});

describe('the runtime of an agent', () => {
  it('belongs to its harness, and only the main one lets the daemon check tool calls', () => {
    const { engine, agent } = stuck('codex', {});
    expect(engine.runtimeFor(agent).name).toBe('codex-cli');
    expect(engine.checksApprovals(agent)).toBe(false);
    expect(engine.checksApprovals({ harness: 'claude' })).toBe(true);
    // Without its adapter the harness has no runtime, and `runtimeFor` throws instead of falling
    // back to the main one.
    engine.moreRuntimes = {};
    expect(() => engine.runtimeFor(agent)).toThrow('Harness codex ist nicht eingebaut');
  });

  it('is always the mock runtime if the engine uses it', () => {
    const { engine } = testEngine();
    expect(engine.runtimeFor({ harness: 'grok' })).toBe(engine.runtime);
    expect(engine.checksApprovals({ harness: 'grok' })).toBe(true);
  });
});

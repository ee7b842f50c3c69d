/*
 * Runs the `login` tool against a test engine whose browser is replaced by a `FakeFiller`, and
 * compares three things: the sentence the agent gets, what was typed, and the entry's access log.
 * `scene` builds the chat, the entry and a `login` function with harmless defaults, which a test
 * overrides per call. The table tests change that scene before the call, while later ones change
 * the entry in the middle of it or decide real approval cards through the chat.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import type { TestEngineOptions } from '#engine/testing.ts';
import { workingChat } from '#services/chat-tools/testing.ts';
import { decisionPrompt, insteadPrompt } from '#services/tasks/cards/texts.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { addLogin, FakeFiller, PASSWORD } from './testing.ts';
import type { LoginCall } from './tool.ts';

const SIGNED_IN =
  'Angemeldet bei example.com. Lade die Seite neu und prüf mit einem Snapshot, ob sie dich angemeldet zeigt.';
const NO_ACCESS = /^Für example\.com hast du keinen Zugang\./;
const OWNER = { kind: 'human', userId: OWNER_ID } as const;

/** An `L3` agent in a chat, with an unlocked entry for example.com. */
function scene(values: object = {}, daemonOptions: TestEngineOptions['daemonOptions'] = {}) {
  const chat = workingChat({ level: 'L3' }, { daemonOptions, with: { computer: new FakeComputers() } });
  const { engine, agent, gate } = chat;
  const { webLogins } = engine;
  gate.browser = true;
  const filler = new FakeFiller();
  webLogins.filler = filler;
  // `values` comes last, so a test can replace the level or even the unlock for this agent.
  const { id } = addLogin(webLogins, { agentIds: [agent.id], ...values });
  const steps: string[] = [];
  const { signal } = new AbortController();
  return {
    ...chat,
    filler,
    steps,
    // Reads the entry anew on each call, so a test sees `lastUsed` as it is after the login.
    entry: () => webLogins.get(id, OWNER_ID),
    update: (body: Record<string, unknown>) => void webLogins.update(OWNER_ID, id, body),
    // The newest access comes first: a login that failed after typing reads `['error', 'ok']`.
    log: () => webLogins.log(id, OWNER_ID).map(({ result, note }) => [result, note]),
    login: (call: Partial<LoginCall> = {}) =>
      webLogins.login({
        ...{ userId: OWNER_ID, agentId: agent.id, agentName: 'Ada', site: 'example.com', runId: null },
        ...{ taskId: null, computerKey: gate.key, blocked: null, signal },
        waitForControl: async () => 'ok',
        // An unexpected card makes `login` reject, which fails the test without an assertion of
        // its own.
        ask: () => Promise.reject(new Error('No card expected')),
        step: (text, decision) => steps.push(`${decision}: ${text}`),
        ...call,
      }),
    /** Calls the tool of the chat itself, which creates real cards. */
    loginInChat: async () =>
      engine.chatRun
        .workTools(agent, gate)
        .find(({ name }) => name === 'login')
        ?.handler({ site: 'example.com' }, { signal }),
  };
}

test('signs in with the entry whose domain is the longest match, and logs one access', async () => {
  const { engine, agent, filler, steps, login, log, entry } = scene();
  expect(await login({ site: 'https://www.example.com/konto' })).toBe(SIGNED_IN);
  expect(filler.typed).toEqual([{ username: 'ada@post.example', password: PASSWORD }]);
  // The fake filler asks for the credentials twice, yet one "ok" is logged, because `fill` keeps
  // the password after the first request to the vault.
  expect([log(), steps]).toEqual([[['ok', null]], ['auto: Meldet sich bei example.com an']]);
  expect(entry().lastUsed).not.toBeNull();

  const loginUrl = 'https://id.shop.example.com/';
  addLogin(engine.webLogins, { domain: 'shop.example.com', loginUrl, agentIds: [agent.id] });
  // The site lies on both example.com and shop.example.com. With 11 against 16 characters, the
  // second one wins.
  expect(await login({ site: 'b2b.shop.example.com' })).toMatch(/^Angemeldet bei shop\.example\.com\./);
  // The log still has length 1 because it belongs to the first entry, and this login used the
  // other one.
  expect([filler.opened.at(-1), filler.openTabs, log().length]).toEqual([loginUrl, 0, 1]);
});

type Scene = ReturnType<typeof scene>;
/**
 * Writes to the database directly, without going through `webLogins.update`.
 */
const sql = (text: string) => (at: Scene) => void at.engine.store.db.exec(text);
const fake = (values: Partial<FakeFiller>) => (at: Scene) => void Object.assign(at.filler, values);

// `arrange` either changes the scene or returns values for the call. An empty list of results
// means that nothing appears in this entry's log: an invalid site, a taken screen and a valid
// session return before anything is recorded.
test.each<[string, (at: Scene) => Partial<LoginCall> | undefined, RegExp, string[]]>([
  ['an invalid site', () => ({ site: 'localhost' }), /^Das ist keine gültige Domain/, []],
  ['a blocked run', () => ({ blocked: 'Hier nicht.' }), /^Hier nicht\.$/, ['no-access']],
  ['no unlock', (at) => at.update({ agentIds: [] }), NO_ACCESS, ['no-access']],
  ['another person', (at) => ({ userId: at.engine.store.addUser('Mia') }), NO_ACCESS, []],
  ['an archived agent', (at) => void at.engine.store.archiveAgent(at.agent.id), NO_ACCESS, ['no-access']],
  [
    'an old bank address',
    sql("UPDATE web_logins SET login_url = 'https://pay.example.com'"),
    /Bank-/,
    ['error'],
  ],
  ['no browser', fake({ isRunning: false }), /nicht auf deinem Rechner\.\)$/, ['error']],
  ['a screen that stays taken', () => ({ waitForControl: async () => 'timeout' }), /^PAUSE: /, []],
  ['a valid session', fake({ state: 'session' }), /keine Anmeldemaske zu sehen/, []],
  ['a foreign page', fake({ state: 'foreign' }), /nicht auf der Domain des Eintrags\.$/, ['error']],
])('%s gets no card and nothing typed', async (_name, arrange, answer, results) => {
  // With this level a card would be due, and the default `ask` rejects. The cases therefore also
  // prove that these answers come before the question.
  const at = scene({ level: 'approval' });
  expect(await at.login(arrange(at))).toMatch(answer);
  expect(at.log().map(([result]) => result)).toEqual(results);
  expect([at.filler.typed, at.filler.openTabs, at.entry().lastUsed]).toEqual([[], 0, null]);
});

// The first result is the outcome and the second comes from reading the password. For the lost
// password the vault logs "missing", the callback throws, and the fake filler turns that into a
// failure.
test.each<[string, (at: Scene) => void, RegExp, string[]]>([
  ['a second factor', fake({ result: { kind: 'second-factor' } }), /^Zweiter Faktor nötig/, ['2fa', 'ok']],
  [
    'a refusal',
    fake({ result: { kind: 'failed', reason: 'rejected' } }),
    /nicht angenommen/,
    ['error', 'ok'],
  ],
  ['a lost password', sql("UPDATE secrets SET deleted = 'x'"), /nicht automatisch/, ['error', 'missing']],
])('a fill that ends with %s is logged and counts as a use', async (_name, arrange, answer, results) => {
  const at = scene();
  arrange(at);
  expect(await at.login()).toMatch(answer);
  expect(at.log().map(([result]) => result)).toEqual(results);
  // `fill` marks the entry as used before it looks at the result, so failures count too.
  expect(at.entry().lastUsed).not.toBeNull();
});

test('a password that the site has refused three times in a row is not typed again until the person has changed the entry', async () => {
  const { filler, login, update, log } = scene();
  filler.result = { kind: 'failed', reason: 'rejected' };
  // Rejections only count after the millisecond of the last change.
  await wait(2);
  await login();
  filler.result = { kind: 'ok' };
  await login();
  filler.result = { kind: 'failed', reason: 'rejected' };
  for (let hour = 0; hour < 5; hour++) await login();
  // One rejection, one success and three more rejections make five. The success resets the count,
  // otherwise typing would have stopped at four. The last two calls of the loop end before a tab
  // is opened for the form.
  expect(filler.typed).toHaveLength(5);
  expect(log()[0]).toEqual([
    'error',
    expect.stringMatching(/^Die Seite hat diese Zugangsdaten heute schon dreimal/),
  ]);
  filler.result = { kind: 'ok' };
  // The change moves `updated` past the earlier rejections, so they no longer count.
  update({ username: 'ada@neu.example' });
  expect(await login()).toBe(SIGNED_IN);
});

describe('an entry that changes during the call', () => {
  // Applies the change after `login` has found and checked the entry, but before `signIn` reads it
  // again.
  const meanwhile = (change: () => void) => ({
    waitForControl: async () => {
      change();
      return 'ok' as const;
    },
  });

  test('is not typed if its unlock has been removed', async () => {
    const { filler, login, update } = scene();
    expect(await login(meanwhile(() => update({ agentIds: [] })))).toMatch(NO_ACCESS);
    expect([filler.typed, filler.openTabs]).toEqual([[], 0]);
  });

  test('needs an approval if its level has changed, and no tab is open meanwhile', async () => {
    const { filler, login, update } = scene();
    const ask = vi.fn<LoginCall['ask']>(async (_card, site) => {
      // The tab opened under the old level must be closed before the card appears. A failed
      // expectation here rejects the call and so fails the test.
      expect([filler.typed, filler.openTabs]).toEqual([[], 0]);
      // Changes the entry while the card is open. The fill must use the entry as read after the
      // approval, so "eva" is typed.
      update({ username: 'eva' });
      return { kind: 'approved', site };
    });
    expect(await login({ ...meanwhile(() => update({ level: 'approval' })), ask })).toBe(SIGNED_IN);
    expect([ask.mock.calls.length, filler.typed]).toEqual([1, [{ username: 'eva', password: PASSWORD }]]);
  });

  test('is wiped again when its unlock is removed during the fill', async () => {
    const { engine, gate, filler, login, update } = scene();
    filler.duringFill = () => update({ agentIds: [] });
    expect(await login()).toMatch(NO_ACCESS);
    // Waits for wipes still running. One comes from removing the unlock, the other from `fill`,
    // which finds the unlock gone afterwards.
    await engine.webLogins.flushWipes(gate.key);
    expect(filler.wiped).toHaveLength(2);
  });
});

describe('level approval', () => {
  test('asks with a card for every login, also for an L3 agent, and offers no permanent approval', async () => {
    const { engine, filler, loginInChat, card, cards, log } = scene({ level: 'approval' });
    const answers: unknown[] = [];
    for (const [index, decision] of (['approve', 'reject'] as const).entries()) {
      // Not awaited yet, since the call stays pending until the card is decided below.
      const answer = loginInChat();
      await vi.waitUntil(() => cards('approval') > index);
      expect(card('approval').card).toMatchObject({
        title: 'Ada will sich bei example.com als ada@post.example anmelden',
        grant: { scopes: ['once'] },
      });
      expect(filler.openTabs).toBe(0);
      engine.tasks.decideApproval(card('approval').message.id, { decision }, OWNER);
      answers.push(await answer);
    }
    expect(answers).toEqual([SIGNED_IN, expect.stringMatching(/^Der Nutzer hat die Anmeldung abgelehnt/)]);
    expect(log()).toEqual([
      ['denied', 'abgelehnt'],
      ['ok', null],
    ]);
  });

  test('a late approval is valid for the next turn, whose prompt does not contain the user name', async () => {
    const at = scene({ level: 'approval' }, { waitMs: 1 });
    // The short wait ends the call while its card is still open, so the decision comes too late
    // for this call.
    expect(await at.loginInChat()).toMatch(/^PAUSE/);
    const { message, card } = at.card('approval');
    at.engine.tasks.decideApproval(message.id, { decision: 'approve' }, OWNER);
    await vi.waitFor(() => expect(at.prompts).toHaveLength(1));
    for (const prompt of [at.prompts[0], decisionPrompt(card), insteadPrompt([card], 'Nein')]) {
      expect(prompt).toContain('Anmeldung bei example.com');
      expect(prompt).not.toContain('ada@post');
    }
    at.nextTurn();
    // Still one card: the second call uses the earlier approval instead of asking again.
    expect([await at.loginInChat(), at.cards('approval')]).toEqual([SIGNED_IN, 1]);
  });

  // The call is for example.com. The agent may use zwei.example, but that is a different entry,
  // while drei.example has no entry at all.
  test.each([
    ['zwei.example', /^Die Freigabe galt einer anderen Seite/],
    ['drei.example', /^Für drei\.example hast du keinen Zugang/],
  ])('an approval for %s signs in nowhere', async (site, answer) => {
    const { engine, agent, filler, login } = scene({ level: 'approval' });
    addLogin(engine.webLogins, { domain: 'zwei.example', agentIds: [agent.id] });
    expect(await login({ ask: async () => ({ kind: 'approved', site }) })).toMatch(answer);
    expect(filler.typed).toEqual([]);
  });
});

/*
 * Checks how an agent's request for an app turns into an answer, a card or a refusal, and what
 * later events do to that card. Each test builds its own scene, asks through the helper that calls
 * the request code, then grants, rejects, removes or signs in and reads the card back from the
 * store. The first tests cover name matching alone, the middle ones who may grant what and how the
 * agent goes on afterwards, and the last group the sign-in cards. Agent runs and wake-ups are
 * replaced by spies, so a test sees which of the two was chosen without running an agent.
 */
import type { CatalogApp } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, test, vi } from 'vitest';
import { testTask } from '#db/store/testing.ts';
import { inviteUser } from '#engine/agents/people.ts';
import { promptsForRun } from '#services/tasks/prompts.ts';
import { removeConnection } from '../connections/removal.ts';
import { setAgentConnection } from '../gateway/enablements.ts';
import { changeTool } from '../tools/change.ts';
import { checkConnection } from '../tools/check.ts';
import { appScene, DESTRUCTIVE } from '../tools/testing.ts';
import { decideAppRequest, syncAppRequests } from './decide.ts';
import { findService, score } from './find.ts';
import { findRequestedService, type RequestLocation } from './request.ts';
import { dismissSignIn } from './sign-in.ts';

/**
 * Extends the app scene with an active connection and shortcuts for asking and deciding. The spies
 * `turn` and `wake` do nothing when called; they tell apart the two ways a grant can reach an
 * agent, a chat turn at once or a separate wake-up. Tests that create tasks must also stub
 * `engine.tasks.start`.
 */
async function requestScene(tools: Parameters<typeof appScene>[0] = []) {
  const scene = await appScene(tools);
  const { engine, apps, agent, chat } = scene;
  const { store, requests } = engine;
  // Writes the status straight into the row, because a connection fresh from `connect` is not
  // active yet and could not be granted. Returns the id so that calls can be nested.
  const activate = (id: string) => apps.rows.update(id, { status: 'active' }).id;
  activate(scene.connectionId);
  // Asks in the scene's own chat, without a task and for read access, unless told otherwise.
  // `where` is spread last, so a test can move the request to a member's chat or a task by
  // overriding only that field.
  const ask = (service: string, where: Partial<RequestLocation> = {}, scope = 'read') =>
    requests.requests(
      agent,
      { chatId: chat.id, taskId: null, ...where },
      { service, reason: 'für den Bestand', scope },
    );
  return {
    ...scene,
    store,
    requests,
    ask,
    activate,
    /** Makes a request and returns the id of its card. */
    cardFor: (...args: Parameters<typeof ask>) => ask(...args).card?.id ?? 'no card',
    // Reads the card from the store again. The message that `ask` returned is a snapshot and is no
    // basis for checking what a later grant or removal did.
    card: (id: string) => store.message(id)?.card,
    grant: (id: string, values: object = {}, by = OWNER_ID) =>
      decideAppRequest(engine, id, { decision: 'grant', ...values }, by),
    // Creates a further active account of the same catalogue app, owned by `person`. Several of
    // these make the name of the app ambiguous, which is what the tests on choosing an account
    // need.
    account: (name: string, person = OWNER_ID) =>
      activate(
        scene.connect(
          name,
          { appId: 'linear', secrets: { LINEAR_API_KEY: { value: 'lin-test-key' } } },
          person,
        ),
      ),
    addMember: () => inviteUser(engine, 'Mia'),
    turn: vi.spyOn(engine, 'runAgent').mockResolvedValue(),
    wake: vi.spyOn(engine, 'wake').mockReturnValue(),
  };
}

// The rows fix the scale: 3 for equal names despite case, umlauts, hyphens or outer spaces, 2 when
// one name is only part of the other, 0 otherwise. A mere beginning of a word does not count, and
// two different Cyrillic names must score 0, so non-Latin text may not be normalised away until
// both sides look equal.
test.each([
  ['Büro-Post', 'buro post', 3],
  ['Google Kalender', 'kalender', 2],
  ['git', 'GitHub', 0],
  ['text to speech', 'X', 0],
  ['Яндекс', 'Lager', 0],
  ['Яндекс', ' яндекс ', 3],
  ['Яндекс', 'Почта', 0],
])('"%s" against "%s" scores %d', (service, name, points) => {
  // A connection or app may lack one of its names, so the list can contain null, which must
  // neither throw nor add points.
  expect(score(service, [null, name])).toBe(points);
});

// Generic German words lead to a catalogue app, but a request that names a different provider must
// fall through to a search. Sharing the word for calendar is not enough to be offered another
// provider's calendar.
test.each([
  ['Mailchimp', 'search'],
  ['Outlook Kalender', 'search'],
  ['Bank', 'search'],
  ['Tabelle', 'airtable'],
  ['E-Mails', 'gmail'],
  ['E-Mail-Postfach', 'gmail'],
  ['Jira Cloud', 'atlassian'],
  ['Google Calendar', 'google-calendar'],
])('an agent that asks for "%s" is offered %s', async (service, offered) => {
  const { engine, agent } = await requestScene();
  const { match } = findRequestedService(engine, service, agent.id);
  expect(match.kind === 'catalog' ? match.appId : match.kind).toBe(offered);
});

test('the featured one of two equally matching catalogue apps is found, even if it is not available', async () => {
  const [app] = (await requestScene()).apps.catalog();
  const catalog = [
    { ...app, id: 'a', name: 'Notiz lokal', featured: false, available: true },
    { ...app, id: 'b', name: 'Notiz entfernt', featured: true, available: false },
  ] as CatalogApp[];
  // The preference is constant, so only the catalogue's own order can decide. Finding the
  // unavailable app is intended: the request is then answered with the reason it can't be
  // connected, instead of a card for a lesser match.
  expect(findService('Notiz', { connections: [], catalog, preference: () => 0 }).app?.id).toBe('b');
});

test('the account that the agent may use is preferred, and a match by account name is marked', async () => {
  const { engine, apps, agent, account, connect } = await requestScene();
  const [work, home] = [account('Linear Arbeit'), account('Linear Privat')];
  setAgentConnection(apps, agent.id, home, 'read');
  const accounts = [{ connectionId: work }, { connectionId: home }];
  // Both accounts are active and usable by the owner, which gives 4 + 2 = 6 points; the enablement
  // adds 1, so the second account wins with 7. `accounts` still lists both in order of creation.
  expect(findRequestedService(engine, 'Linear', agent.id).match).toMatchObject({
    connectionId: home,
    accounts,
  });
  expect(findRequestedService(engine, 'Linear', agent.id).match).not.toHaveProperty('named');
  expect(findRequestedService(engine, 'linear arbeit', agent.id).match).toMatchObject({
    connectionId: work,
    named: true,
  });
  // Another person doesn't see the owner's accounts, so the same name leads to the catalogue
  // entry.
  expect(findRequestedService(engine, 'Linear', agent.id, 'usr_mia').match).toMatchObject({
    kind: 'catalog',
    appId: 'linear',
  });
  // Switching the account off takes away its 4 points: it drops from 7 to 3 and loses to the other
  // one's 6, although the agent is still enabled for it.
  apps.change(home, { status: 'disabled' });
  expect(findRequestedService(engine, 'Linear', agent.id).match).toMatchObject({ connectionId: work });

  // The connection's name shares nothing with the request; the match comes from the host in its
  // URL.
  const own = connect('Kasse', { url: 'https://mcp.zahlmeister.example/mcp' });
  expect(findRequestedService(engine, 'Zahlmeister', agent.id).connection?.id).toBe(own);
});

test('a member is offered their own account instead of a shared one that only the owner could enable', async () => {
  const { store, apps, agent, account, addMember, ask } = await requestScene();
  const mia = addMember();
  const shared = account('Linear Büro');
  apps.setShared(shared, true, OWNER_ID);
  const own = account('Linear Mia', mia);
  const chatId = store.newChat(agent.id, null, mia).id;
  const offersOwn = { card: { card: { match: { connectionId: own } } } };
  // For a member, the shared account gets only the 4 points for being active, while their own gets
  // 4 + 2 = 6.
  expect(ask('Linear', { chatId })).toMatchObject(offersOwn);
  // With read access the shared account scores 4 + 0 + 1 = 5 for a request for `all` and still
  // loses to 6. For a read request the enablement suffices, so it scores 4 + 2 + 1 = 7 and wins,
  // and the answer mentions the member's own account as the alternative.
  setAgentConnection(apps, agent.id, shared, 'read');
  expect(ask('Linear', { chatId }, 'all')).toMatchObject(offersOwn);
  expect(ask('Linear', { chatId }).message).toMatch(/^Du hast Linear Büro schon .*außerdem „Linear Mia“/);
});

test('an agent that has the app gets no card, unless it needs more rights', async () => {
  const { apps, agent, connectionId, ask } = await requestScene();
  expect(ask('  \n')).toEqual({ card: null, message: 'Welcher Dienst? „service“ fehlt.', name: '' });
  setAgentConnection(apps, agent.id, connectionId, 'read');
  expect(ask('lager')).toMatchObject({
    card: null,
    message: expect.stringMatching(/^Du hast Lager schon \(nur lesen, .*Auftrag an\.$/),
  });
  expect(ask('lager', { withTools: true }).message).toContain('beim nächsten sind sie da');
  // Read access doesn't suffice for `all`, so the request is not answered as already fulfilled and
  // a card goes out for the wider scope.
  expect(ask('lager', {}, 'all').message).toContain('Lager für dich freizuschalten (lesen & schreiben)');
});

test('an agent that lacks a quarantined tool learns who releases it, instead of trying again', async () => {
  const { apps, agent, connectionId, ask, tool } = await requestScene([{ name: 'cancel', ...DESTRUCTIVE }]);
  await checkConnection(apps, connectionId);
  setAgentConnection(apps, agent.id, connectionId, 'all');
  // A function, because the answer has to be built again after the tool's release. The quarantine
  // hint appears only when the agent holds the scope `all`, hence the enablement above.
  const answer = () => ask('lager', { withTools: true }, 'all').message;
  expect(answer()).toMatch(/bis der Nutzer es unter Werkzeuge → Apps → Lager prüft und freigibt: „cancel“/);
  changeTool(apps, tool('cancel').id, { status: 'active' });
  expect(answer()).not.toContain('cancel');
});

test('members and rounds are told when only the owner can enable an app', async () => {
  const { store, apps, agent, connectionId, ask, addMember, grant, cardFor, account } = await requestScene();
  const mia = addMember();
  const chatId = store.newChat(agent.id, null, mia).id;
  // The owner's unshared connection must not show through: the member's request becomes a search,
  // as if it didn't exist. Naming its id in a grant fails too, even when the owner decides.
  const hidden = ask('Lager', { chatId }).card;
  expect(hidden?.card).toMatchObject({ match: { kind: 'search' } });
  expect(() => grant(hidden?.id ?? '', { connectionId }, mia)).toThrow('Verbindung nicht gefunden');
  expect(() => grant(hidden?.id ?? '', { connectionId })).toThrow('Verbindung nicht gefunden');

  apps.setShared(connectionId, true, OWNER_ID);
  expect(ask('Lager', { chatId }).message).toMatch(/^Lager ist für alle verbunden, .* der Besitzer \(/);
  store.setAgentVisibility(agent.id, 'private', mia);
  expect(ask('Lager', { chatId }).message).toContain('der Besitzer, wenn du nicht mehr privat bist');
  // The old search card is still open and the connection is now visible to the member, but a
  // shared connection can be enabled by the owner alone.
  expect(() => grant(hidden?.id ?? '', { connectionId }, mia)).toThrow('verwaltet der Besitzer');

  const own = account('Linear');
  // From here on every chat counts as a round with several people, where personal accounts are out
  // of reach. The first answer below is for an app with no shared connection, the second for a
  // shared one that a non-owner asks for.
  vi.spyOn(store, 'sharedRound').mockReturnValue(true);
  expect(ask('Linear').message).toContain('für alle freigegeben hat');
  expect(ask('Lager', { chatId }).message).toContain('freigegeben und für dich freigeschaltet hat');
  expect(() => grant(cardFor('Lager'), { connectionId: own })).toThrow('Verbindung nicht gefunden');
  expect(grant(cardFor('Lager')).card).toMatchObject({ status: 'done' });
});

test('each task gets its own card, and one grant continues all of them', async () => {
  const { engine, store, agent, chat, ask, cardFor, grant, card, turn } = await requestScene();
  const start = vi.spyOn(engine.tasks, 'start').mockReturnValue();
  const [a, b] = [testTask(store, agent.id, chat.id), testTask(store, agent.id, chat.id)];
  const [first, second] = [cardFor('Lager', { taskId: a }), cardFor('Lager', { taskId: b })];
  expect(second).not.toBe(first);
  // Asking again within the same task finds its open card despite the different case. The empty
  // message means that the task simply waits.
  expect(ask('lager', { taskId: a })).toMatchObject({ card: { id: first }, message: '' });
  const needsMore = cardFor('Lager', {}, 'all');

  grant(first);
  // The grant gave read access, which settles both tasks' cards. The chat's request for `all`
  // needs more and stays open, which is also why no chat turn starts.
  expect([first, second, needsMore].map(card)).toMatchObject([
    { status: 'done' },
    { status: 'done' },
    { status: 'open' },
  ]);
  const prompt = expect.stringMatching(
    /^Der Nutzer hat dir Lager freigeschaltet \(nur lesen\)\. .*mcp__apps__lager__…/,
  );
  expect(start.mock.calls).toEqual([
    [a, prompt, { card: first }],
    [b, prompt, { card: second }],
  ]);
  expect(turn).not.toHaveBeenCalled();
  expect(() => grant(first)).toThrow('Die Anfrage ist schon erledigt');
});

test('a grant needs an active connection, and a rejection wakes no agent', async () => {
  const { engine, connect, cardFor, grant, turn, wake } = await requestScene();
  const decided = vi.spyOn(engine.tasks, 'cardDecided');
  const id = cardFor('Linear');
  expect(() => grant(id)).toThrow('Erst Linear verbinden, dann freischalten.');
  expect(() => grant(id, { connectionId: connect('Entwurf') })).toThrow('Entwurf ist nicht aktiv');
  const rejected = decideAppRequest(engine, id, { decision: 'reject', rationale: ' Zu teuer. ' }, OWNER_ID);
  expect(rejected.card).toMatchObject({ status: 'rejected', hint: 'Zu teuer.' });
  // The trimmed rationale ends in a full stop already, and the sentence around it must not add a
  // second one.
  expect(decided.mock.calls[0]?.[2].text).toMatch(
    /^Der Nutzer möchte Linear nicht freischalten: Zu teuer\. Mach ohne/,
  );
  expect([turn.mock.calls, wake.mock.calls]).toEqual([[], []]);
});

test('a grant gives an agent no tools for a request that a colleague handed on', async () => {
  const { agent, cardFor, grant, turn, wake } = await requestScene();
  const messageId = cardFor('Lager', { flags: () => ({ chain: ['agt_observer'] }) });
  // The same request of a person does not lift the limit.
  expect(cardFor('Lager', { flags: () => ({}) })).toBe(messageId);
  // The flags of both requests are merged on the one card, and empty flags don't erase the chain.
  // The grant therefore wakes the agent separately instead of starting a chat turn.
  grant(messageId);
  expect(wake.mock.calls.map(([...call]) => call.slice(0, 2))).toEqual([
    [agent.id, { kind: 'app', messageId }],
  ]);
  expect(turn).not.toHaveBeenCalled();
});

test('a grant queues a chat turn, but only wakes the agent after a request from outside', async () => {
  const { apps, requests, agent, connectionId, account, cardFor, grant, turn, wake } = await requestScene();
  account('Linear');
  grant(cardFor('Linear'), { scope: 'all' });
  // The turn is queued and starts only after `grant` has returned, so the test has to wait for it.
  await vi.waitFor(() =>
    expect(turn.mock.calls[0]?.[1]).toMatch(/^Freigeschaltet: Linear \(lesen & schreiben\)/),
  );

  const messageId = grant(cardFor('Lager', { external: true })).id;
  expect(wake.mock.calls.map(([...call]) => call.slice(0, 2))).toEqual([
    [agent.id, { kind: 'app', messageId }],
  ]);
  expect(requests.wakeCallText(messageId)).toContain(
    'Lager freigeschaltet (nur lesen) — du hattest danach gefragt („für den Bestand“).',
  );
  // The prompt is built when it is asked for, not at the grant, so a connection removed in between
  // leaves nothing to wake the agent for.
  removeConnection(apps, connectionId);
  expect(requests.wakeCallText(messageId)).toBeNull();
});

test('enabling a connection elsewhere closes only the requests for this connection', async () => {
  const { engine, apps, agent, account, activate, connect, cardFor, card } = await requestScene();
  const searches = ['Яндекс', 'Почта', 'qx tool', 'Zauberkasse'].map((service) => cardFor(service));
  expect(new Set(searches).size).toBe(4);
  const fromCatalog = cardFor('Linear');
  account('Linear Arbeit');
  const home = account('Linear Privat');
  const [anyAccount, named] = [cardFor('Linear'), cardFor('Linear Privat')];

  // The first connection matches none of the requests, the second fits the last search by part of
  // its name, and the third is another account of the catalogue app. It settles the requests that
  // meant any account, but not the one that named a particular account.
  for (const id of [
    activate(connect('X')),
    activate(connect('Meine Zauberkasse')),
    account('Linear Verein'),
  ]) {
    setAgentConnection(apps, agent.id, id, 'all');
    syncAppRequests(engine, id);
  }
  expect([...searches, fromCatalog, anyAccount].map(card)).toMatchObject(
    ['open', 'open', 'open', 'done', 'done', 'done'].map((status) => ({ status })),
  );
  expect(card(named)).toMatchObject({ status: 'open', match: { connectionId: home } });
});

test('after an account is removed, its card offers another one until none is left', async () => {
  const { apps, account, cardFor, card } = await requestScene();
  const [a = '', b = '', c = ''] = ['Linear A', 'Linear B', 'Linear C'].map((name) => account(name));
  const [id, other] = [cardFor('Linear'), cardFor('Lager')];
  removeConnection(apps, b);
  expect(card(id)).toMatchObject({
    match: { connectionId: a, accounts: [{ connectionId: a }, { connectionId: c }] },
  });
  removeConnection(apps, a);
  // `toHaveProperty` compares the whole value, so this also proves that `accounts` is gone once a
  // single account is left to choose.
  expect(card(id)).toHaveProperty('match', {
    kind: 'connection',
    connectionId: c,
    name: 'Linear C',
    logo: expect.any(String),
  });
  removeConnection(apps, c);
  expect(card(id)).toMatchObject({ status: 'expired', hint: 'Verbindung wurde entfernt' });
  expect(card(other)).toMatchObject({ status: 'open' });
});

describe('sign-in cards', () => {
  const posted = (events: { message: Message }[]) =>
    events.map(({ message }) => message).filter(({ card }) => card?.type === 'sign-in');

  test('a connection has at most one open card, in the main chat of its person', async () => {
    const { engine, store, apps, requests, agent, account, addMember, eventsOf, card } = await requestScene();
    const mia = addMember();
    const id = account('Linear', mia);
    store.newNorvChat(agent.id, mia);
    // Neither an unknown id nor a repeated call may add a card, so the list below has exactly one
    // entry.
    requests.signInRequired('app_gone', 'Abgelaufen');
    requests.signInRequired(id, 'Abgelaufen');
    requests.signInRequired(id, 'Abgelaufen');
    const cards = () => posted(eventsOf('message.new'));
    expect(cards().map(({ chatId, text }) => [store.chatOwner(chatId), text])).toEqual([
      [mia, 'Linear: Anmeldung abgelaufen'],
    ]);

    dismissSignIn(engine, cards()[0]?.id ?? '');
    requests.signInRequired(id, 'Abgelaufen');
    requests.signedIn(id);
    // This card was closed as done by the sign-in just before. Dismissing it late must not
    // overwrite that status.
    dismissSignIn(engine, cards()[1]?.id ?? '');
    requests.signInRequired(id, 'Abgelaufen');
    removeConnection(apps, id);
    expect(cards().map((message) => card(message.id))).toMatchObject([
      { status: 'dismissed' },
      { status: 'done' },
      { status: 'expired' },
    ]);
  });

  test('a task that waits for the sign-in goes on when the app is removed, unless it is paused', async () => {
    const { engine, apps, agent, chat, account, store, requests } = await requestScene();
    const id = account('Linear');
    const taskId = testTask(store, agent.id, chat.id, { status: 'paused' });
    const call = {
      agentId: agent.id,
      tool: 'mcp__apps__linear__save',
      input: {},
      effect: 'communicate',
    } as const;
    // An approved action for the connection's tool is what the task waits with. The card needs the
    // approval's id, so the approval is created first and linked back to its message afterwards.
    const approvalId = store.createApproval({ ...call, runId: null, taskId });
    const card = { ...call, type: 'approval', approvalId, taskId, title: 'Brief', reason: '' } as const;
    const preview = { kind: 'text', text: '' } as const;
    const values = { chatId: chat.id, author: 'agent', agentId: agent.id, taskId } as const;
    const { id: messageId } = store.addMessage({ ...values, card: { ...card, preview, status: 'approved' } });
    store.setApprovalMessage(approvalId, messageId);
    store.decideApproval(approvalId, 'approved');
    const start = vi.spyOn(engine.tasks, 'start').mockReturnValue();
    requests.signedIn(id);
    expect(start).not.toHaveBeenCalled();
    // The paused task isn't started, but the prompt is kept and handed to its next run.
    expect(promptsForRun(store, taskId, { from: 'norv', text: '' })).toMatchObject([{ card: messageId }]);
    store.updateTask(taskId, { status: 'waiting' });
    removeConnection(apps, id);
    expect(start).toHaveBeenCalledWith(taskId, expect.stringContaining('Brief'), { card: messageId });
  });

  test('each person reads in their main chat that their permissions have ended', async () => {
    const { store, requests, agent, addMember, eventsOf } = await requestScene();
    const mia = addMember();
    store.newNorvChat(agent.id, mia);
    requests.grantsEnded({ name: 'Post' }, [mia]);
    const told = eventsOf('message.new').map(({ message }) => [
      store.chatOwner(message.chatId),
      message.text,
    ]);
    expect(told).toEqual([[mia, expect.stringContaining('gilt „Immer erlauben“ dort nicht mehr')]]);
  });

  test('an agent is told of a sign-in card only if there is one', async () => {
    const { store, apps, agent, connectionId, ask, addMember, eventsOf } = await requestScene();
    setAgentConnection(apps, agent.id, connectionId, 'all');
    apps.health(connectionId, 'sign_in_required', 'Abgemeldet');
    apps.rows.update(connectionId, { status: 'disabled' });
    // A switched-off connection counts as not enabled, even though its sign-in has expired as
    // well, so the agent gets an ordinary request card.
    expect(ask('Lager').card?.card).toMatchObject({ type: 'app-request' });
    apps.rows.update(connectionId, { status: 'active' });
    expect(ask('Lager').message).toContain('Karte „Neu anmelden“');
    // The match also checks the length: there is exactly one sign-in card, and its reason is the
    // stored health message, not the general fallback text.
    expect(posted(eventsOf('message.new'))).toMatchObject([
      { card: { reason: 'Abgemeldet', agents: [agent.id] } },
    ]);

    apps.setShared(connectionId, true, OWNER_ID);
    const chatId = store.newChat(agent.id, null, addMember()).id;
    expect(ask('Lager', { chatId }).message).toContain('Der Besitzer hat dafür eine Karte');
  });
});

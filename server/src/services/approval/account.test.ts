/*
 * Runs outgoing mails through the approval engine and checks that a permission counts only for the
 * account that was signed in when it was given. `mailer` builds a chat with a Gmail connection,
 * and its `signIn` rewrites the stored session to play a change of account. Calls take one of two
 * routes: `send` asks the approval check directly, while `sender` calls the agent's tool with a
 * scripted app behind it. `decide` then answers the card as the owner. The number of cards shows
 * whether a person was asked again.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ConnectionLost, NotReached } from '#services/apps/client/errors.ts';
import type { McpClient } from '#services/apps/client/index.ts';
import { listConnectionTools } from '#services/apps/connections/records.ts';
import { setAgentConnection } from '#services/apps/gateway/enablements.ts';
import { OTHER_ACCOUNT, SignInRequired } from '#services/apps/oauth/errors.ts';
import { changeTool } from '#services/apps/tools/change.ts';
import { syncCatalog } from '#services/apps/tools/listing.ts';
import { signInAs, WRITING } from '#services/apps/tools/testing.ts';
import { appsTools } from '#services/chat-tools/apps.ts';
import { type WorkingChat, workingChat } from '#services/chat-tools/testing.ts';
import type { ApprovalDecision } from '#services/tasks/types.ts';

const PRIVATE = 'ada@heim.example';
const WORK = 'ada@firma.example';
/**
 * The same mail is used throughout, so a second card comes from a changed account or a used
 * approval, not from different input.
 */
const MAIL = { to: 'huber@example.com', subject: 'Angebot', body: 'Guten Tag' };

/** A chat whose agent has a Gmail connection, in which somebody has signed in with the private account. */
function mailer(options: Parameters<typeof workingChat>[1] = {}) {
  const chat = workingChat({}, options);
  const { engine, agent } = chat;
  const { apps, store } = engine;
  onTestFinished(() => apps.close());
  const { id } = apps.create({ appId: 'gmail', name: 'Gmail', oauthClient: { clientId: 'client' } });
  apps.rows.update(id, { status: 'active' });
  signInAs(engine, id, PRIVATE);
  syncCatalog(apps, id, [{ name: 'send_message', ...WRITING }]);
  setAgentConnection(apps, agent.id, id, 'all');
  return {
    ...chat,
    connectionId: id,
    // Plays a new sign-in. In SQLite `||` joins strings, so a marker of 1 becomes 11 and differs
    // from before even if the account stays the same. Null stands for an account whose name is not
    // known yet.
    signIn: (account: string | null) =>
      store.db.prepare('UPDATE oauth_sessions SET account = ?, signed_in = signed_in || 1').run(account),
    send() {
      // Classified again for each call, so the card carries the account that is signed in at that
      // moment.
      const classification = apps.classification(agent.id, 'gmail__send_message', MAIL, OWNER_ID);
      if (!classification) throw new Error('The agent has no such tool');
      return chat.check('mcp__apps__gmail__send_message', MAIL, {
        preset: { classification, rule: 'default' },
      });
    },
  };
}

/**
 * Approves as the owner unless `decision` says otherwise. It throws at once if the decision is
 * refused, and tests that call it before the card is there wrap it in `vi.waitFor`, which repeats
 * it until it succeeds.
 */
function decide({ engine, card }: WorkingChat, decision: Partial<ApprovalDecision> = {}) {
  const { id } = card('approval').message;
  engine.tasks.decideApproval(id, { decision: 'approve', ...decision }, { kind: 'human', userId: OWNER_ID });
}

test('an open card asks anew if another account was signed in since', async () => {
  const chat = mailer();
  const sending = chat.send();
  expect(chat.card('approval').card.title).toBe(`Mail an huber@example.com: Angebot — Gmail (${PRIVATE})`);
  chat.signIn(WORK);
  // The refused decision also rewrites the open card to the new account, so the person sees what
  // they would now approve.
  expect(() => decide(chat)).toThrow(`Inzwischen ist dort ${WORK} angemeldet.`);
  expect(chat.card('approval').card).toMatchObject({
    status: 'open',
    title: `Mail an huber@example.com: Angebot — Gmail (${WORK})`,
    preview: { account: `Gmail (${WORK})` },
  });
  // The second click is on the same card, now naming the work account, and releases the call that
  // has waited since the start.
  decide(chat);
  expect(await sending).toMatchObject({ behavior: 'allow' });
  expect(chat.cards('approval')).toBe(1);
});

test('a remembered permission is for the account that the card named', async () => {
  const chat = mailer();
  const sending = chat.send();
  decide(chat, { scope: 'always' });
  await sending;
  expect(await chat.send()).toMatchObject({ behavior: 'allow' });
  chat.signIn(WORK);
  // Not awaited, because nobody decides on this card and the call would keep waiting.
  void chat.send();
  expect(chat.cards('approval')).toBe(2);
});

test('a tool that may always run asks for another account, also before its name is known', async () => {
  const chat = mailer();
  const { apps } = chat.engine;
  // The lookup finishes without finding a name, so the account stays unknown after `signIn(null)`
  // until the test sets it.
  vi.spyOn(apps, 'resolveAccount').mockResolvedValue();
  const { call, invoke } = sender(chat, []);
  const [tool] = listConnectionTools(apps, chat.connectionId);
  changeTool(apps, tool?.id ?? '', { rule: 'allow' });
  await call();
  expect([invoke.mock.calls.length, chat.cards('approval')]).toEqual([1, 0]);
  chat.signIn(null);
  void call();
  await vi.waitFor(() => expect(chat.cards('approval')).toBe(1));
  // The name turns out to be the account for which the tool was allowed, so the next call runs
  // without a card. The call that is still waiting does not reach the app: two invocations, one
  // card.
  apps.oauth.setAccount(chat.connectionId, PRIVATE);
  await call();
  expect([invoke.mock.calls.length, chat.cards('approval')]).toEqual([2, 1]);
});

test('each call after a new sign-in waits until the name of its account is known', async () => {
  const chat = mailer();
  const { apps } = chat.engine;
  const { call } = sender(chat, []);
  chat.signIn(null);
  let found = () => {};
  const lookup = new Promise<void>((resolve) => {
    found = resolve;
  });
  // Stands for a lookup that is still under way. Calls for this connection wait for it before they
  // post a card.
  apps.accountLookups.set(chat.connectionId, lookup);
  void call();
  void call();
  // Lets the pending promise callbacks run first. Without this pause, zero cards would only mean
  // that the calls had not got that far.
  await new Promise(setImmediate);
  expect(chat.cards('approval')).toBe(0);
  // The name has to be stored before the lookup ends, since both calls go on at that point and put
  // it on their cards.
  apps.oauth.setAccount(chat.connectionId, WORK);
  found();
  await vi.waitFor(() => expect(chat.cards('approval')).toBe(2));
  const titles = chat.engine.store
    .messages(chat.chat.id, 100)
    .flatMap(({ card }) => (card?.type === 'approval' ? card.title : []));
  expect(titles).toEqual([expect.stringContaining(WORK), expect.stringContaining(WORK)]);
});

test('a call that may always run is refused if another account signs in while it waits for a sentence', async () => {
  const chat = mailer();
  const { apps, lastWords } = chat.engine;
  const { call, invoke } = sender(chat, []);
  const [tool] = listConnectionTools(apps, chat.connectionId);
  changeTool(apps, tool?.id ?? '', { rule: 'allow' });
  // Holds the call back until the entry is cleared, which leaves time to change the account
  // between its start and its execution.
  lastWords.set(chat.chat.id, Promise.resolve());
  const sending = call();
  await new Promise(setImmediate);
  chat.signIn(WORK);
  lastWords.clear();
  expect(await sending).toMatchObject({ content: [{ text: OTHER_ACCOUNT }] });
  // The refusal comes before the app is contacted, so no mail leaves from the wrong account.
  expect(invoke).not.toHaveBeenCalled();
});

test('an approval that was not used yet ends when the person is asked for another account', async () => {
  // With a wait of 1 ms the check returns while the card is still open. The later approval is
  // therefore kept for a following call instead of releasing this one.
  const chat = mailer({ daemonOptions: { waitMs: 1 } });
  await chat.send();
  // Keeps the decision from queueing a turn, so that only `nextTurn` moves the chat on.
  chat.engine.enqueue = () => {};
  decide(chat);
  chat.nextTurn();
  chat.signIn(WORK);
  // Asking for the work account ends the unused approval for the private one. Otherwise the last
  // call of this test would pass with it, and the count would stay at 2.
  await chat.send();
  expect(chat.cards('approval')).toBe(2);
  decide(chat);
  chat.nextTurn();
  expect(await chat.send()).toMatchObject({ behavior: 'allow' });
  // The mail has gone out, so the first approval must not send it once more.
  chat.signIn(PRIVATE);
  await chat.send();
  expect(chat.cards('approval')).toBe(3);
});

/** The mail tool as the agent calls it. The app answers as `answers` say, one after another. */
function sender({ engine, gate }: ReturnType<typeof mailer>, answers: (Error | string)[]) {
  const invoke = vi
    .spyOn(engine.apps.pool, 'invokeTool')
    .mockImplementation(async (_tool, _input, _run, options) => {
      // Takes the answers in order and gives an empty text once they are used up. An error is
      // thrown before `onSend`, which marks the call as certainly not sent.
      const answer = answers.shift() ?? '';
      if (answer instanceof Error) throw answer;
      options?.onSend?.();
      return { result: { content: [{ type: 'text', text: answer }] }, client: {} as McpClient };
    });
  const [tool] = appsTools(engine, gate).map((one) => gate.news.watch(one));
  // Calls the tool's handler directly with a signal that is never aborted, so a call ends only by
  // a decision or an answer.
  const call = () => tool?.handler(MAIL, { signal: new AbortController().signal });
  return { call, invoke };
}

test('an approved mail that meets an expired sign-in goes out after the new one, without a second card', async () => {
  const chat = mailer();
  const { engine, connectionId, prompts } = chat;
  const { apps, waiting } = engine;
  const { call } = sender(chat, [new SignInRequired('abgelaufen'), 'Gesendet.']);
  waiting.offer();
  const first = call();
  await vi.waitFor(() => decide(chat));
  expect(await first).toMatchObject({
    content: [{ text: expect.stringContaining('Die Freigabe bleibt gültig') }],
  });
  // The connection still needs a sign-in, so this offer starts no turn. The chat only gets a line
  // saying that the mail has not been sent yet.
  waiting.offer();
  await new Promise(setImmediate);
  expect(prompts).toEqual([]);
  const lines = engine.store.messages(chat.chat.id, 100).map(({ text }) => text);
  expect(lines).toContainEqual(expect.stringContaining('noch nicht ausgeführt: „Mail an huber@example.com'));

  // Takes the connection out of the state that needs a sign-in. Only then does the retry prompt
  // the agent to repeat the approved call.
  apps.health(connectionId, 'unchecked', null);
  waiting.retryNow();
  await vi.waitFor(() => expect(prompts).toEqual([expect.stringContaining('Freigegeben: Mail an huber')]));
  chat.nextTurn();
  expect(await call()).toMatchObject({ content: [{ text: 'Gesendet.' }] });
  expect(chat.cards('approval')).toBe(1);
  // The approval was used up by the mail that went out, so the same mail needs a second card.
  void call();
  await vi.waitFor(() => expect(chat.cards('approval')).toBe(2));
});

test('an approval stays valid if the app could not be reached, and is used up if the answer is missing', async () => {
  const chat = mailer();
  const { call, invoke } = sender(chat, [new NotReached('Server nicht erreichbar'), 'Gesendet.']);
  const first = call();
  await vi.waitFor(() => decide(chat));
  expect(await first).toMatchObject({
    content: [{ text: expect.stringContaining('Die Freigabe gilt noch') }],
  });
  expect(await call()).toMatchObject({ content: [{ text: 'Gesendet.' }] });
  expect(chat.cards('approval')).toBe(1);

  // Here `onSend` comes before the error, so the mail may have arrived. The outcome is unknown,
  // and repeating it under the old approval could send it twice.
  invoke.mockImplementation(async (_tool, _input, _run, options) => {
    options?.onSend?.();
    throw new ConnectionLost('Server nicht erreichbar');
  });
  const second = call();
  await vi.waitFor(() => decide(chat));
  expect(await second).toMatchObject({ content: [{ text: expect.stringContaining('nicht bekannt') }] });
  void call();
  await vi.waitFor(() => expect(chat.cards('approval')).toBe(3));
});

test('nobody can approve a call whose app needs a new sign-in, or whose account is not known yet', async () => {
  const chat = mailer();
  void chat.send();
  const { accountLookups } = chat.engine.apps;
  // The entry alone blocks the approval, even though its promise is already resolved.
  accountLookups.set(chat.connectionId, Promise.resolve());
  expect(() => decide(chat)).toThrow('Norvd liest gerade noch');
  accountLookups.clear();
  chat.engine.apps.health(chat.connectionId, 'sign_in_required', 'abgelaufen');
  expect(() => decide(chat)).toThrow('Gmail: Die Anmeldung ist abgelaufen.');
  expect(chat.card('approval').card.status).toBe('open');
  // Rejecting remains possible while the sign-in is missing, since it runs nothing.
  decide(chat, { decision: 'reject' });
});

test('a client of one sign-in never gets the token of another account', async () => {
  const { engine, connectionId, signIn } = mailer();
  // With a fixed token, only the comparison of accounts can make the source fail.
  vi.spyOn(engine.apps.oauth, 'accessToken').mockResolvedValue('token');
  const { token } = engine.apps.tokenSource(connectionId);
  expect(await token(false)).toBe('token');
  // Signing in again with the same account changes the marker but not the name, and the client may
  // go on.
  signIn(PRIVATE);
  expect(await token(false)).toBe('token');
  signIn(WORK);
  await expect(token(false)).rejects.toThrow('neu angemeldet');
});

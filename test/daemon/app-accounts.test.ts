/** An approval is for the account that its card names, and waits for a new sign-in if the old one has ended. */

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TaskDetails } from '@norv/shared/api/tasks';
import type { Connection } from '@norv/shared/records/apps';
import type { Message } from '@norv/shared/records/message';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { isAnswer } from './installation.ts';
import { hire, onlyTask, PATIENCE, withStandIn } from './played-tasks.ts';
import { ok } from './requests.ts';

/**
 * The recipient and the subject come back in the card title that the first test expects, so a
 * change here must be made there too.
 */
const MAIL = { to: 'huber@example.com', subject: 'Angebot', body: 'Guten Tag' };
/**
 * Two tests compare this with a task's whole step text. Its `Post` is the name that `startMailer`
 * gives the connection.
 */
const WAITS_FOR_SIGN_IN = 'wartet auf dich: Post neu anmelden';
const SEND = toolStep('mcp__apps__post__send_mail', MAIL);

/** An agent with a mail app at a real authorization server, in which anna is signed in. */
async function startMailer() {
  // The tool server is built on the authorization server, so it starts second and is closed first.
  const oauth = await startOAuthServer();
  const server = await startOAuthToolServer(oauth, {
    tools: [{ name: 'send_mail', run: () => 'Gesendet.' }],
  });
  onTestFinished(async () => {
    await server.close();
    await oauth.close();
  });
  // The daemon renews such a token at each use.
  oauth.accessTokenSeconds = 30;
  const scenes = join(scratchFolder('norv-accounts-'), 'scenes');
  // `again` repeats the same mail, as a run that goes on after an approval would, and ends in
  // words that no test script uses. Tests can therefore tell by `Ist raus` that this scene was
  // played.
  const again = { system: 'Ada', prompt: 'Freigegeben: ', runs: [[SEND, '#say Ist raus']] };
  // The scripted model plays this scene only if the prompt repeats the person's words beside the approval.
  const heard = { system: 'Ada', prompt: ': Schick sie doch nicht', runs: [['#say Bleibt hier']] };
  writeFileSync(scenes, JSON.stringify([heard, again]));
  const played = await withStandIn({ FAKE_SCENES: scenes });
  const { daemon } = played;
  const { agent, chat } = await hire(daemon, 'Ada');
  const values = { name: 'Post', url: server.url, auth: 'oauth' };
  const { id } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', values);
  const path = `/api/apps/connections/${id}`;
  // Goes through the whole sign-in: the daemon hands out an address, the authorization server
  // approves it for the given login, and fetching the result completes the flow. Calling it again
  // with another login moves the same connection to that account, which is how the tests swap anna
  // for bert.
  const signIn = async (login: string) => {
    const { url } = await ok<{ url: string }>(daemon, 'POST', `${path}/oauth/start`, { base: daemon.url });
    await fetch(await oauth.approve(url, login));
    await ok(daemon, 'POST', `${path}/check`);
  };
  await signIn('anna');
  const access = `/api/agents/${agent.id}/apps/${id}`;
  await ok(daemon, 'PUT', access, { scope: 'all' });
  const messages = () => ok<Message[]>(daemon, 'GET', `/api/chats/${chat.id}/messages`);
  // The message's id is put beside the card's fields because an approval is addressed to the
  // message.
  const cards = async () =>
    (await messages()).flatMap(({ id, card }) => (card?.type === 'approval' ? { id, ...card } : []));
  return {
    ...{ server, daemon, connection: id, access, signIn, messages, cards },
    say: (text: string) => ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text }),
    openCard: () =>
      vi.waitUntil(async () => (await cards()).find(({ status }) => status === 'open'), PATIENCE),
    // Uses `daemon.api` and returns the answer as it is, so that a test can look at a 409 and its
    // error text.
    approve: async (messageId: string) =>
      daemon.api<{ error?: string }>('POST', `/api/messages/${messageId}/approve`, {}),
    /** The next renewal of the access token fails for good. */
    endSignIn: () => oauth.failNext('/token', 400, { error: 'invalid_grant' }),
  };
}

test('a mail leaves only from the mailbox that its card names', async () => {
  const { server, daemon, access, signIn, cards, say, openCard, approve } = await startMailer();
  // What follows `---` is the script for the model: it calls the mail tool, then says `Erledigt`.
  await say(`Schreib Huber\n---\n${SEND}\n#say Erledigt`);
  const { id, title } = await openCard();
  expect(title).toBe('Mail an huber@example.com: Angebot — Post (anna@firma.example)');
  // The open card still names anna when bert signs in. The approval must fail, and the refusal
  // also puts the new account on the card, so that the person can decide again on what it now
  // says.
  await signIn('bert');
  expect(await approve(id)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('bert@firma.example') },
  });
  expect(server.calls).toEqual([]);
  expect((await cards())[0]?.title).toContain('bert@firma.example');

  // Two things are wrong at this approval: the agent has lost its access, and the account differs
  // from the card's. The error speaks of the access, and the card keeps bert's name, so a refusal
  // of this kind does not rewrite it.
  await ok(daemon, 'PUT', access, { scope: null });
  await signIn('anna');
  expect(await approve(id)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('keinen Zugriff mehr') },
  });
  expect((await cards())[0]?.title).toContain('bert@firma.example');
  await ok(daemon, 'PUT', access, { scope: 'all' });
  // Card and account agree again, so the same card that was refused twice can now be approved.
  await signIn('bert');
  expect((await approve(id)).status).toBe(200);
  // A 200 does not prove that the mail has gone, so the test waits for the call at the tool server
  // before it looks at the account.
  await vi.waitUntil(() => server.calls.length === 1, PATIENCE);
  expect(server.accounts.at(-1)).toBe('bert');
});

test('an approved mail that meets an expired sign-in goes out once after the new one', async () => {
  const { server, signIn, endSignIn, messages, cards, say, openCard, approve } = await startMailer();
  await say(`Schreib Huber\n---\n${SEND}\n#say Nicht raus`);
  const { id } = await openCard();
  // This has to come before the approval. The token lives for 30 seconds and is renewed at each
  // use, so the approved call is the one that runs into the failure.
  endSignIn();
  await approve(id);
  // The run goes on to its last words although the mail was not sent.
  await expect.poll(async () => (await messages()).filter(isAnswer('Nicht raus')).length, PATIENCE).toBe(1);
  expect(server.calls).toEqual([]);
  // The sign-in alone starts the next run, in which the scene sends the mail again. One call and
  // still one card show that the first approval covered it and that nobody was asked twice.
  await signIn('anna');
  await expect.poll(async () => (await messages()).filter(isAnswer('Ist raus')).length, PATIENCE).toBe(1);
  expect(server.calls).toHaveLength(1);
  expect(await cards()).toHaveLength(1);
});

test('words between an approval and the new sign-in are repeated beside it', async () => {
  const { server, signIn, endSignIn, messages, say, openCard, approve } = await startMailer();
  const answered = (words: string) =>
    expect.poll(async () => (await messages()).filter(isAnswer(words)).length, PATIENCE).toBe(1);
  await say(`Schreib Huber\n---\n${SEND}\n#say Nicht raus`);
  const { id } = await openCard();
  endSignIn();
  await approve(id);
  await answered('Nicht raus');
  // These words are the ones that the `heard` scene looks for in the prompt of the later run.
  await say('Schick sie doch nicht\n---\n#say Gut');
  await answered('Gut');
  await signIn('anna');
  // Only the `heard` scene says this, so the answer proves that the prompt held the person's
  // words. That scene calls no tool, so no mail goes out.
  await answered('Bleibt hier');
  expect(server.calls).toEqual([]);
});

test('a task waits for the new sign-in, also if the person writes meanwhile, and goes on by itself', async () => {
  const { server, daemon, connection, say, signIn, endSignIn, approve } = await startMailer();
  const result = ownToolStep('report_result', { title: 'Post', content: 'Erledigt.' });
  // `startMailer` gives access to Ada only, so Paula needs her own grant for the connection.
  const { agent } = await hire(daemon, 'Paula');
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${connection}`, { scope: 'all' });
  // `#next` parts the runs of the task: the first meets the ended sign-in, the second answers the
  // person's message, and the third sends the mail and reports the result.
  await say(delegateStep('Paula', 'Post', [SEND, '#next', '#say Gut', '#next', SEND, result].join('\n')));
  const task = await onlyTask(daemon);
  const isOpen = ({ card }: Message) => card?.type === 'approval' && card.status === 'open';
  const { messages } = await task.until((details) => details.messages.some(isOpen));
  endSignIn();
  await approve(messages.find(isOpen)?.id ?? '');
  // The step text alone is not enough: the card must be closed too, so that the task waits for the
  // sign-in and no longer for an approval.
  const waits = (details: TaskDetails) =>
    details.task.step === WAITS_FOR_SIGN_IN && !details.messages.some(isOpen);
  await task.until(waits);
  // The message uses up the run that says `Gut`. The task must then be waiting again, with nothing
  // sent.
  await ok(daemon, 'POST', `/api/tasks/${task.id}/message`, { text: 'Ich melde mich gleich an' });
  await task.until((details) => waits(details) && details.messages.some(isAnswer('Gut')));
  expect(server.calls).toEqual([]);
  await signIn('anna');
  await task.until((details) => details.task.status === 'done');
  expect(server.calls).toHaveLength(1);
});

test('a mail that was approved for two accounts, one after the other, goes out once', async () => {
  const { server, daemon, connection, say, signIn, endSignIn, approve } = await startMailer();
  const result = ownToolStep('report_result', { title: 'Post', content: 'Erledigt.' });
  const { agent } = await hire(daemon, 'Paula');
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${connection}`, { scope: 'all' });
  // The third run would only start if the first approval was still valid.
  const runs = [[SEND], [SEND, result], [SEND, result]].map((steps) => steps.join('\n'));
  await say(delegateStep('Paula', 'Post', runs.join('\n#next\n')));
  const task = await onlyTask(daemon);
  const first = await task.card('approval');
  endSignIn();
  await approve(first.id);
  await task.until((details) => details.task.step === WAITS_FOR_SIGN_IN);
  // The approval was given for anna, so under bert the second run's mail needs a card of its own.
  await signIn('bert');
  const second = await task.card('approval');
  await signIn('anna');
  // The second card names bert while anna is signed in, so the first try is refused. The same
  // approval passes directly afterwards because the refusal has brought the card up to date.
  expect((await approve(second.id)).status).toBe(409);
  expect((await approve(second.id)).status).toBe(200);
  const { messages } = await task.until((details) => details.task.status === 'done');
  expect(server.calls).toHaveLength(1);
  // Anna is signed in again, yet her earlier approval does not send a second mail: its card ends
  // as skipped.
  expect(messages.find(({ id }) => id === first.id)?.card).toMatchObject({ outcome: 'skipped' });
});

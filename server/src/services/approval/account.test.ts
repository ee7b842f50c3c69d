import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setAgentConnection } from '#services/apps/gateway/enablements.ts';
import { syncCatalog } from '#services/apps/tools/listing.ts';
import { signInAs, WRITING } from '#services/apps/tools/testing.ts';
import { type WorkingChat, workingChat } from '#services/chat-tools/testing.ts';
import type { ApprovalDecision } from '#services/tasks/types.ts';

const PRIVATE = 'ada@heim.example';
const WORK = 'ada@firma.example';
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
    signIn: (account: string) =>
      store.db.prepare('UPDATE oauth_sessions SET account = ?, signed_in = signed_in || 1').run(account),
    send() {
      const classification = apps.classification(agent.id, 'gmail__send_message', MAIL, OWNER_ID);
      if (!classification) throw new Error('The agent has no such tool');
      return chat.check('mcp__apps__gmail__send_message', MAIL, {
        preset: { classification, rule: 'default' },
      });
    },
  };
}

function decide({ engine, card }: WorkingChat, decision: Partial<ApprovalDecision> = {}) {
  const { id } = card('approval').message;
  engine.tasks.decideApproval(id, { decision: 'approve', ...decision }, { kind: 'human', userId: OWNER_ID });
}

test('an open card asks anew if another account was signed in since', async () => {
  const chat = mailer();
  const sending = chat.send();
  expect(chat.card('approval').card.title).toBe(`Mail an huber@example.com: Angebot — Gmail (${PRIVATE})`);
  chat.signIn(WORK);
  expect(() => decide(chat)).toThrow(`Inzwischen ist dort ${WORK} angemeldet.`);
  expect(chat.card('approval').card).toMatchObject({
    status: 'open',
    title: `Mail an huber@example.com: Angebot — Gmail (${WORK})`,
    preview: { account: `Gmail (${WORK})` },
  });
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
  void chat.send();
  expect(chat.cards('approval')).toBe(2);
});

test('an approval that was not used yet does not cover another account', async () => {
  const chat = mailer({ daemonOptions: { waitMs: 1 } });
  await chat.send();
  chat.engine.enqueue = () => {};
  decide(chat);
  chat.nextTurn();
  chat.signIn(WORK);
  await chat.send();
  expect(chat.cards('approval')).toBe(2);
  chat.nextTurn();
  chat.signIn(PRIVATE);
  expect(await chat.send()).toMatchObject({ behavior: 'allow' });
});

test('a client of one sign-in never gets the token of another account', async () => {
  const { engine, connectionId, signIn } = mailer();
  vi.spyOn(engine.apps.oauth, 'accessToken').mockResolvedValue('token');
  const { token } = engine.apps.tokenSource(connectionId);
  expect(await token(false)).toBe('token');
  signIn(PRIVATE);
  expect(await token(false)).toBe('token');
  signIn(WORK);
  await expect(token(false)).rejects.toThrow('neu angemeldet');
});

/*
 * Follows an approval card across a restart of the daemon. The same request is sent three times:
 * the first raises the card, the second runs after the approval and writes the file, and the third
 * must raise a card again. Both daemons share one data folder, and the test moves from step to
 * step by waiting for socket events.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { expect, test } from 'vitest';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const isCard = (event: ServerEvent): event is ServerEventOf<'message.new'> & ServerEvent =>
  event.type === 'message.new' && event.message.card?.type === 'approval';

/**
 * Matches only an agent's finished message, so text that is still being written doesn't end the
 * wait too early.
 */
const says = (text: string) => (event: ServerEvent) =>
  event.type === 'message.updated' &&
  event.message.author === 'agent' &&
  event.message.status === 'done' &&
  event.message.text.includes(text);

test('a card outlives the daemon, and its decision counts once', async () => {
  const first = await startDaemon({ env: WITH_COMMAND_LINE });
  const values = { name: 'Ada', role: 'Schreibt', level: 'L0' };
  const { body } = await first.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values);
  const { agent, chat } = body;
  const file = join(first.dataDir, 'work', agent.id, 'chat', 'a.txt');
  const text = `Schreib\n---\n#tool Write ${JSON.stringify({ file_path: file, content: 'neu' })}\n#say fertig`;
  const ask = (daemon: TestDaemon) => daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });

  const events = await first.socket();
  await ask(first);
  const asked = await events.next<ServerEventOf<'message.new'>>(isCard);
  // The daemon first stops the harness, which must not close the card.
  await first.kill('SIGTERM');

  const second = await startDaemon({ dataDir: first.dataDir, env: WITH_COMMAND_LINE });
  // The socket is opened before the approval, so that the message about it can't be missed.
  const later = await second.socket();
  // The id comes from the first daemon's event, so a 200 here shows that the card was stored and
  // is still open.
  expect((await second.api('POST', `/api/messages/${asked.message.id}/approve`, {})).status).toBe(200);
  await later.next(says('Freigegeben: '));
  await ask(second);
  await later.next(says('fertig'));
  expect(readFileSync(file, 'utf8')).toBe('neu');
  await ask(second);
  // The approval was used up by the write before, so the identical request needs a new decision.
  await later.next(isCard);
});

/*
 * Plays a whole approval that nobody answers, with the official MCP client in the role of the
 * agent's tool caller. A message opens a turn, the turn's endpoint is read from the log, and a
 * call to `request_approval` over that endpoint puts a card into the chat. Aborting the call must
 * expire the card and leave the connection usable.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { expect, onTestFinished, test } from 'vitest';
import { startDaemon, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';

test('a card expires when the official MCP client cancels the call that waits on it', async () => {
  const scratch = scratchFolder('norv-cancel-');
  const log = join(scratch, 'starts');
  writeFileSync(log, '');
  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, FAKE_LOG: log } });
  const values = { name: 'Ada', role: 'Schreibt', level: 'L0' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  const socket = await daemon.socket();

  // The stand-in keeps the turn open, while the official client calls the tools at the turn's endpoint.
  const text = `Schreib\n---\n#say Moment\n#while ${log}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  // The first delta shows that the turn is running, so the log is read only after it.
  await socket.next((event: ServerEvent) => event.type === 'message.delta');
  // Without a match `url` is empty and `new URL` throws, which fails the test here.
  const [url = ''] = /http:\/\/127\.0\.0\.1:\d+\/mcp\/[\w-]+/.exec(readFileSync(log, 'utf8')) ?? [];
  const client = new Client({ name: 'test', version: '1' });
  const errors: Error[] = [];
  client.onerror = (error) => errors.push(error);
  await client.connect(new StreamableHTTPClientTransport(new URL(url)));
  onTestFinished(() => client.close());

  const cancel = new AbortController();
  const input = { file_path: join(daemon.dataDir, 'work', agent.id, 'chat', 'a.txt'), content: '' };
  const question = { name: 'request_approval', arguments: { tool_name: 'Write', input } };
  // Not awaited, because the call stays open while its card waits. Aborting the signal rejects the
  // promise and makes the client notify the server.
  const call = client.callTool(question, undefined, { signal: cancel.signal });
  const { message } = await socket.next<ServerEventOf<'message.new'>>(
    (event: ServerEvent) => event.type === 'message.new' && event.message.card?.type === 'approval',
  );
  // The card has been seen by now, so the cancellation meets a call that is already waiting.
  cancel.abort();
  await expect(call).rejects.toThrow();

  const updated = await socket.next<ServerEventOf<'message.updated'>>(
    (event: ServerEvent) => event.type === 'message.updated' && event.message.id === message.id,
  );
  expect(updated.message.card).toMatchObject({ status: 'expired' });
  // An expired card can no longer be approved: the late answer gets a conflict.
  expect((await daemon.api('POST', `/api/messages/${message.id}/approve`, {})).status).toBe(409);
  // Only the one call was cancelled, so the same connection still answers.
  await client.ping();
  expect(errors).toEqual([]);
});

/*
 * Exercises a chat's approval check through a real HTTP request instead of a direct call. A posted
 * tool call reaches `engine.chatRun.check`, which puts a card in the chat and holds the answer
 * back until the owner decides or the connection ends. The tests subscribe to an event first, then
 * trigger it, then wait for it, so that the card exists before they read it.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { callMcp } from '../../../../test/fakes/scenario.mjs';
import { workingChat } from './testing.ts';

const OWNER = { kind: 'human', userId: 'usr_owner' } as const;

/** Creates an agent that needs an approval for everything, and calls its tools through the MCP endpoint. */
async function overMcp() {
  const chat = workingChat({ level: 'L0' });
  const { engine, gate } = chat;
  const approval = {
    name: 'request_approval',
    description: '',
    inputSchema: {},
    // Handing on the call's signal lets the check learn that the caller has gone while a card is
    // still open. The second test depends on this.
    handler: async ({ tool_name, input }: Record<string, unknown>, { signal }: { signal: AbortSignal }) =>
      JSON.stringify(await engine.chatRun.check(gate, String(tool_name), input, signal)),
  };
  const { token } = engine.mcp.register([approval], { userId: engine.maskUserFor(gate.chatId) });
  const server = createServer((req, res) => void engine.mcp.handle(req, res, token));
  // Port 0 makes the system pick a free port, so the real one can be read only after `listening`.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    // `close` alone only stops new connections, and one that is still open would keep the server
    // alive after the test.
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  // Subscribes as soon as it is called and resolves on the first event of the type. Earlier events
  // are not replayed, so call it before the action that causes the event.
  const heard = (type: 'message.new' | 'message.updated') =>
    new Promise<void>((resolve) => {
      const off = engine.bus.on('event', (event) => {
        if (event.type !== type) return;
        off();
        resolve();
      });
    });
  return { ...chat, url: `http://127.0.0.1:${port}/`, heard };
}

test('adding a line to a file keeps the password in it, which is shown to nobody', async () => {
  const { engine, gate, card, events, heard, url } = await overMcp();
  const secret = 'geheim-4711-wort';
  engine.vault.create({ key: 'DB_PASSWORD', value: secret });
  const file_path = join(gate.folder, 'app.env');
  mkdirSync(gate.folder, { recursive: true });
  writeFileSync(file_path, `PASSWORD=${secret}\n`);
  const edit = { file_path, old_string: `PASSWORD=${secret}\n`, new_string: `PASSWORD=${secret}\nPORT=1\n` };

  const asked = heard('message.new');
  const args = { tool_name: 'Edit', input: edit };
  // Not awaited here: the answer comes only after the decision below, so waiting now would block
  // the test forever.
  const answer = callMcp(url, 'request_approval', args, {}, new AbortController().signal);
  await asked;
  expect(card('approval').card.input).toMatchObject({ new_string: 'PASSWORD=•••\nPORT=1\n' });
  engine.tasks.decideApproval(card('approval').message.id, { decision: 'approve' }, OWNER);
  const { behavior, updatedInput } = JSON.parse(await answer);
  expect(behavior).toBe('allow');
  // The test applies the approved edit itself. The replacement is a function so that a `$` in the
  // new text would be taken literally.
  writeFileSync(
    file_path,
    readFileSync(file_path, 'utf8').replace(updatedInput.old_string, () => updatedInput.new_string),
  );

  expect(readFileSync(file_path, 'utf8')).toBe(`PASSWORD=${secret}\nPORT=1\n`);
  expect(JSON.stringify(events)).not.toContain(secret);
  // Searches the bytes of the whole database, so a copy of the password in any table would be
  // found.
  expect(engine.store.db.serialize().includes(secret)).toBe(false);
});

test('a card expires when the harness is killed', async () => {
  const { card, heard, url, engine, gate } = await overMcp();
  const asked = heard('message.new');
  const harness = request(url, { method: 'POST' });
  // Destroying the request makes it emit an error, which would be thrown as uncaught without a
  // listener.
  harness.on('error', () => {});
  const input = { file_path: join(gate.folder, 'a'), content: '' };
  const params = { name: 'request_approval', arguments: { tool_name: 'Write', input } };
  harness.end(JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params }));
  await asked;
  const expired = heard('message.updated');
  harness.destroy();
  await expired;
  expect(card('approval').card.status).toBe('expired');
  const click = () =>
    engine.tasks.decideApproval(card('approval').message.id, { decision: 'approve' }, OWNER);
  expect(click).toThrow(expect.objectContaining({ status: 409 }));
});

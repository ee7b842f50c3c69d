/*
 * Runs a real `Tab` against a local server that plays the browser's part: HTTP gives the debugger
 * address, and the WebSocket server on the same port answers the commands. A counter shows how
 * long closing waits.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { Tab } from './tab.ts';

test('a tab is closed only when the browser no longer has it', async () => {
  /** The number of times that the browser still knows the tab after it has agreed to close it. */
  let remaining = 3;
  const server = createServer((_request, response) =>
    response.end(JSON.stringify({ webSocketDebuggerUrl: 'ws://browser/devtools/browser/1' })),
  );
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket) =>
    socket.on('message', (data) => {
      const { id, method } = JSON.parse(String(data));
      // The checks see 3, 2, 1 and 0, so three find the tab and the fourth gets the error that
      // ends the wait, leaving -1.
      const isGone = method === 'Target.getTargetInfo' && remaining-- === 0;
      socket.send(
        JSON.stringify(isGone ? { id, error: {} } : { id, result: { targetId: 'T', sessionId: 'S' } }),
      );
    }),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());

  const tab = await Tab.open({
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    headers: {},
  });
  await tab.close();
  expect(remaining).toBe(-1);
});

/*
 * Runs the official MCP client over real HTTP against the computer-use server, with a test Mac
 * behind it. The path of each request carries the token that the endpoint uses to find the server.
 * A screenshot passes straight through, while a click stays open in `check` until the test calls
 * `approve`, which it does from the client's progress callback. The last step signs the server out
 * and expects the same client to be turned away.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { COMPUTER_USE_TOOLS } from '@norv/shared/computer-use/tool-table';
import { expect, onTestFinished, test } from 'vitest';
import { McpEndpoint } from '../../server/src/base/mcp/index.ts';
import { computerUseMcp } from '../../server/src/services/computer-use/index.ts';
import { testMac } from '../../server/src/services/computer-use/testing.ts';

test('the official MCP client gets the tools, a screenshot, and progress while a card is open', async () => {
  const { device, helper } = await testMac();
  const endpoint = new McpEndpoint();
  // Does nothing until a click reaches `check`, which replaces it with the function that lets that
  // click go on.
  let approve = () => {};
  const server = computerUseMcp(endpoint, device, {
    agentName: 'Ada',
    level: 'full',
    waitMs: 1000,
    progress: { afterMs: 50, everyMs: 50, message: 'wartet' },
    settings: () => ({ level: 'full', apps: ['Mail'], dirs: [], autonomy: 'careful' }),
    request: async () => false,
    check: async (tool, input) => {
      if (tool.endsWith('click')) {
        await new Promise<void>((resolve) => {
          approve = resolve;
        });
      }
      return { behavior: 'allow', updatedInput: input };
    },
    waiting: () => {},
  });
  const http = createServer((request, response) => {
    void endpoint.handle(request, response, request.url?.slice(1) ?? '');
  });
  // Port 0 lets the system choose a free port, which can be read only after `listening`.
  http.listen(0, '127.0.0.1');
  await once(http, 'listening');
  onTestFinished(() => {
    http.closeAllConnections();
    http.close();
  });

  const client = new Client({ name: 'test', version: '1' });
  const url = new URL(`http://127.0.0.1:${(http.address() as AddressInfo).port}/${server?.token}`);
  await client.connect(new StreamableHTTPClientTransport(url));
  onTestFinished(() => client.close());
  expect(client.getInstructions()).toMatch(/^Der echte Rechner deines Menschen, „Annas MacBook“ \(macOS/);
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toEqual(COMPUTER_USE_TOOLS.map(({ name }) => name));

  const image = { type: 'image', data: 'iVBORw0KGgo=', mimeType: 'image/png' };
  // The helper also returns audio, and the client must receive the image alone.
  helper.answer = { content: [image, { type: 'audio', data: '', mimeType: 'audio/wav' }] };
  const screenshot = await client.callTool({ name: 'screenshot', arguments: {} });
  expect(screenshot).toMatchObject({ content: [image], isError: false });

  let reports = 0;
  const click = client.callTool({ name: 'click', arguments: { id: 'e1' } }, undefined, {
    onprogress: () => {
      reports += 1;
      // Approval waits for the second report, so the click can finish only if progress is repeated
      // while it is open.
      if (reports === 2) approve();
    },
  });
  expect(await click).toMatchObject({ isError: false });
  expect(reports).toBeGreaterThan(1);
  server?.signOut();
  await expect(client.listTools()).rejects.toThrow('Lauf unbekannt oder beendet');
});

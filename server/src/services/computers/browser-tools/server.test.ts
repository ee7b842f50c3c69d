/*
 * Checks the start parameters of the browser's tool server. The host variant is really launched
 * and must answer one MCP handshake over its standard streams, which shows that the entry script
 * resolves and the options are accepted. The container variant is compared by its arguments alone.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { playwrightInContainer, playwrightMcp } from './server.ts';

test('the server on the host gets these options, and its secret is not among the arguments', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-browser-'));
  const { command, args, env } = playwrightMcp('http://127.0.0.1:9', folder, { 'x-secret': 's3cret' });
  expect(args.join(' ')).not.toContain('s3cret');
  expect(env).toEqual({ PLAYWRIGHT_MCP_CDP_HEADERS: 'x-secret: s3cret' });

  const server = spawn(command, args, { env: { ...process.env, ...env }, cwd: folder });
  try {
    // The stdio transport of MCP separates messages by line breaks, so the trailing one completes
    // the request.
    server.stdin.write(
      `${JSON.stringify({
        jsonrpc: '2.0',
        id: 1,
        method: 'initialize',
        params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 't', version: '1' } },
      })}\n`,
    );
    const [answer] = await once(server.stdout, 'data');
    expect(JSON.parse(String(answer))).toMatchObject({ id: 1, result: { protocolVersion: '2025-06-18' } });
  } finally {
    server.kill('SIGKILL');
    // The folder is the working directory of the process, so it is removed only after the process
    // has ended.
    await once(server, 'close');
    rmSync(folder, { recursive: true });
  }
});

test('a second header is refused, and a server in the container needs none', () => {
  // The first entry becomes the header, and the second is left over and causes the error.
  expect(() => playwrightMcp('http://x', '/r', { a: '1', b: '2' })).toThrow('höchstens eine');
  expect(playwrightInContainer('/r').args).toEqual([
    '--cdp-endpoint',
    'http://127.0.0.1:9222',
    '--output-dir',
    '/r/.browser',
    '--timeout-navigation',
    '45000',
    '--no-webmcp',
  ]);
});

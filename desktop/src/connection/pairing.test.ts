/*
 * Runs an HTTP server on the loopback address whose answer depends on the bearer token, and checks
 * for which answers hasPairingEnded returns true.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { hasPairingEnded } from './pairing.ts';

test('a pairing has ended only if the server itself no longer knows the token', async () => {
  const server = createServer(({ headers }, response) => {
    const token = headers.authorization?.replace('Bearer ', '');
    // The HTML body makes response.json() reject, so this 401 gives false although its status
    // matches.
    if (token === 'proxy') response.writeHead(401).end('<h1>Login</h1>');
    else if (token === 'revoked') response.writeHead(401).end('{"error":"Nicht gekoppelt.","pair":true}');
    else response.end('{"access":"device"}');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Runs twice in a passing test. The second close hands its error to resolve, so the promise is
  // still fulfilled.
  const stop = () => new Promise((resolve) => server.close(resolve).closeAllConnections());
  onTestFinished(async () => void (await stop()));
  expect(await hasPairingEnded(origin, 'revoked')).toBe(true);
  expect(await hasPairingEnded(origin, 'proxy')).toBe(false);
  expect(await hasPairingEnded(origin, 'valid')).toBe(false);
  await stop();
  // The token that gave true before gives false now, because the request itself fails.
  expect(await hasPairingEnded(origin, 'revoked')).toBe(false);
});

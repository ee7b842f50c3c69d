/*
 * Runs `resolvePendingImport` against a real HTTP server on the loopback address and a connection
 * store in a temporary folder. Each case fixes which token the server accepts and which import it
 * reports last, then compares the stored tokens and the number of dialogs. The server connection
 * starts with token `old`, pending token `new` and import `imp_1`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Profile } from '../connection/profiles.ts';
import type { Question } from '../platform/index.ts';
import { resolvePendingImport } from './pending-import.ts';

/** Starts a server that accepts one token and reports its last import. */
async function startServer(validToken: string, lastImport: object): Promise<string> {
  const server = createServer(({ headers }, response) => {
    const isKnown = headers.authorization === `Bearer ${validToken}`;
    response.writeHead(isKnown ? 200 : 401).end(JSON.stringify(isKnown ? { lastImport } : { error: 'Nein' }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Ends kept-alive connections too, so that closing doesn't wait for them.
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const CONNECTION = {
  route: 'direct',
  relay: null,
  norvdPub: null,
  sk: null,
  pairedAt: '2026-12-01T08:00:00.000Z',
} as const;

// The reported id must equal `imp_1` to settle anything; `imp_0` leaves both tokens in place. With
// `x` as the valid token, the server answers `old` and `new` with 401.
test.each([
  ['applied', 'new', { id: 'imp_1', error: null }, { token: 'new', pending: null, questions: 1 }],
  ['failed', 'old', { id: 'imp_1', error: 'Platte voll' }, { token: 'old', pending: null, questions: 1 }],
  ['another one', 'old', { id: 'imp_0', error: null }, { token: 'old', pending: 'new', questions: 0 }],
  ['unknown to both tokens', 'x', {}, { token: 'old', pending: 'new', questions: 0 }],
])('an import that was %s leaves the right token', async (_name, validToken, lastImport, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-pending-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const plain = { encrypt: (text: string) => text, decrypt: (text: string) => text };
  const store = new Profile(join(folder, 'connections.json'), plain);
  const local = { name: 'Dieser Mac', kind: 'local', address: 'http://127.0.0.1:4317' } as const;
  // The local connection comes first, so the server is the second entry of the list below. It is
  // also what makes the finished import ask a question.
  store.create({ ...local, ...CONNECTION, deviceId: null, token: null });
  const { id } = store.create({
    name: 'Firma',
    kind: 'server',
    address: await startServer(validToken, lastImport),
    ...CONNECTION,
    deviceId: 'dev_1',
    token: 'old',
  });
  store.setPendingToken(id, 'new', 'imp_1');
  const questions: Question[] = [];
  // `push` runs within the call, so the question counts although `resolvePendingImport` doesn't
  // await it.
  const ask = async (question: Question) => questions.push(question);
  const [, profile] = store.list();
  if (!profile) throw new Error('No profile');
  const settled = await resolvePendingImport({ ask }, store, profile);
  expect({
    token: store.token(settled),
    pending: store.pendingToken(settled),
    questions: questions.length,
  }).toEqual(expected);
});

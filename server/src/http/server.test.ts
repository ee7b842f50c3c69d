import { request as send } from 'node:http';
import { connect } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type PeopleServer, startWithPeople } from '../../../test/fakes/people.ts';

/** A request with an address and headers that `fetch` would correct. */
function raw(
  { url }: PeopleServer,
  path: string,
  headers: Record<string, string> = {},
  method = 'GET',
): Promise<{ status: number; body: string }> {
  return new Promise((resolve, reject) => {
    const { port } = new URL(url);
    const sent = send({ host: '127.0.0.1', port, path, method, headers, agent: false }, (response) => {
      let body = '';
      response.setEncoding('utf8').on('data', (piece) => {
        body += piece;
      });
      response.on('end', () => resolve({ status: response.statusCode ?? 0, body }));
    });
    sent.on('error', reject).end();
  });
}

test('containers reach the endpoints of running agents and nothing else', async () => {
  const server = await startWithPeople();
  const refused = { status: 403, body: '{"error":"Nur für Norvd-Läufe"}' };
  for (const host of ['host.docker.internal', 'HOST.containers.internal:4317']) {
    expect(await raw(server, '/api/health', { host })).toEqual(refused);
    expect(await raw(server, '/', { host })).toEqual(refused);
    expect(await raw(server, '/mcp/x', { host })).not.toEqual(refused);
    expect(await raw(server, '/llm/anthropic/v1/messages', { host }, 'POST')).not.toEqual(refused);
  }
});

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { requestUntilApproved } from './approval.ts';
import { pair, parseInvitation } from './invitation.ts';

test('a device is paired over HTTP as soon as a person has approved it', async () => {
  const answers = [
    { status: 202, body: { hint: 'Bitte am Mac bestätigen' } },
    { status: 200, body: { token: 'tok_1', device: { id: 'dev_1' } } },
  ];
  const server = createServer((request, response) => {
    const { status, body } = (request.method === 'POST' && answers.shift()) || { status: 200, body: {} };
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const waiting: string[] = [];
  try {
    const invitation = parseInvitation(`K7Q0-ZM4A@127.0.0.1:${port}`);
    const pairing = await pair(invitation, { name: 'PC', platform: 'linux' }, (text) => waiting.push(text));
    expect(pairing).toMatchObject({ route: 'direct', token: 'tok_1', deviceId: 'dev_1' });
    expect(waiting).toEqual(['Bitte am Mac bestätigen']);
  } finally {
    server.close();
  }
});

test('pairing ends when nobody approves the device in time', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    const request = async () => {
      vi.setSystemTime(Date.now() + 2000);
      return { status: 202 };
    };
    await expect(requestUntilApproved(request, { waitMs: 1000 })).rejects.toMatchObject({ status: 408 });
  } finally {
    vi.useRealTimers();
  }
});

/*
 * Follows the pairing of devices on a daemon in server mode. The setup code admits a phone, and
 * from then on a browser with a pairing code has to wait until the phone approves or refuses it.
 * The helper `browser` opens such a request and returns the functions to repeat and to decide it.
 * A restart on the same data folder shows what outlives the process.
 */
import type { ServerEventOf } from '@norv/shared/events';
import type { Device, PairingRequest } from '@norv/shared/records/devices';
import type { PairingCode } from '@norv/shared/records/pairing';
import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('the setup code lets one device in, which then decides about all others', async () => {
  const env = { NORV_MODE: 'server', NORV_SETUP_CODE: 'K7Q0-ZM4A-9XSB' };
  const first = await startDaemon({ env });
  // The code may be typed loosely: lower case, other separators and the letter `o` for the digit 0
  // still match `K7Q0-ZM4A-9XSB`.
  const phone = await first.pair({ code: 'k7qo zm4a9x-sb' });
  expect(phone.device).toMatchObject({ name: 'Handy', userId: 'usr_owner' });
  await expect(first.pair({ code: env.NORV_SETUP_CODE })).rejects.toThrow('403');

  const events = await phone.socket();
  const browser = async () => {
    const { code } = (await phone.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
    const values = { code, platform: 'web', deviceName: 'Firefox' };
    const ask = () => first.api<{ device: Device }>('POST', '/api/devices/pair', values);
    // Asking twice must not open two requests. Both answers are 202, and the list below holds the
    // single request that the phone was told about.
    expect([(await ask()).status, (await ask()).status]).toEqual([202, 202]);
    const { request } = await events.next<ServerEventOf<'devices.request'>>(
      ({ type }) => type === 'devices.request',
    );
    const open = (await phone.api<PairingRequest[]>('GET', '/api/devices/requests')).body;
    expect(open).toEqual([request]);
    const decide = (approve: boolean) =>
      phone.api<PairingRequest>('POST', `/api/devices/requests/${request.id}`, { approve });
    return { code, ask, decide };
  };

  const welcome = await browser();
  expect((await welcome.decide(true)).body).toMatchObject({ name: 'Firefox', status: 'approved' });
  // The browser learns of the approval by repeating its request with the same code, which now
  // returns the device and a cookie as its login.
  const paired = await welcome.ask();
  expect(paired).toMatchObject({ status: 200, body: { device: { name: 'Firefox', platform: 'web' } } });
  const cookie = paired.headers.get('set-cookie')?.split(';')[0] ?? '';
  expect((await first.api('GET', '/api/state', undefined, { cookie })).status).toBe(200);

  const unwelcome = await browser();
  await unwelcome.decide(false);
  expect((await unwelcome.ask()).status).toBe(403);
  // The refusal uses up the code as well, so another device cannot try it.
  await expect(first.pair({ code: unwelcome.code })).rejects.toThrow('403');

  // SIGKILL leaves no time to save at exit. The used setup code stays used although the
  // environment still names it, and the phone's token stays valid.
  await first.kill('SIGKILL');
  const second = await startDaemon({ dataDir: first.dataDir, env });
  await expect(second.pair({ code: env.NORV_SETUP_CODE })).rejects.toThrow('403');
  const authorization = `Bearer ${phone.token}`;
  expect((await second.api('GET', '/api/devices/me', undefined, { authorization })).body).toMatchObject({
    access: 'device',
    device: { id: phone.device.id },
  });
});

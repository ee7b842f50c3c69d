/*
 * Runs the doctor command in a box whose outside programs answer from a scripted list, and checks
 * the finding codes, their levels and the exit codes. The helpers `findings` and `errors` start
 * the command again on every use, so a test changes the answers or the settings first and then
 * looks once more. All tests share one box and one settings file. The first test relies on the
 * settings from `beforeAll`, and the two after it overwrite them, so the order matters.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import type { Answer } from '../fakes/outside-program.ts';
import { hasPrograms } from '../programs.ts';
import { type Box, canBox, openBox, until } from './box.ts';
import { startBoxRelay } from './relay.ts';

const ROOT = join(import.meta.dirname, '../..');
const SECRET = 'sehr-geheimes-passwort';
const NAME = 'norv.tail1234.ts.net';

/** The answers of all outside programs when everything works. */
const HEALTHY: Answer[] = [
  { call: '^docker version', out: '27.1.1\n' },
  { call: '^docker compose .* ps ', out: 'norvd\trunning\nrelay\trunning\n' },
  { call: '^tailscale status', out: JSON.stringify({ Self: { DNSName: `${NAME}.` } }) },
  { call: '^tailscale serve status', out: serving('http://172.17.0.1:4317/', 'http://127.0.0.1:7447') },
  { call: '^ufw status', out: 'Status: active\n' },
];

/**
 * Builds the JSON that the scripted `tailscale serve status` prints. The key is the host name with
 * port 443, while the DNS name in the status answer ends in a dot, so the two spellings have to be
 * matched up by the doctor.
 */
function serving(daemon: string, relay: string): string {
  const handlers = { '/': { Proxy: daemon }, '/relay': { Proxy: relay } };
  return JSON.stringify({ Web: { [`${NAME}:443`]: { Handlers: handlers } } });
}

describe.runIf(canBox())('the doctor', () => {
  let box: Box;
  beforeAll(async () => {
    box = await openBox();
    box.write(
      '/opt/norv/norv.env',
      `NORV_MODE=server\nNORV_HOST=172.17.0.1\nNORV_TAILSCALE=on\nNORV_DOMAIN=left.over\nNORV_BACKUP_PASSWORD=${SECRET}\n`,
    );
  });

  interface Finding {
    code: string;
    level: string;
    text: string;
  }
  const findings = async (): Promise<Finding[]> => {
    // With `--share` the exit code is 0 even when findings are errors, so one helper serves both
    // the healthy and the broken states. The password from norv.env must not appear anywhere in
    // this output, and that is checked on each run.
    const { out, code } = await box.norvd(['doctor', '--share']);
    expect(code).toBe(0);
    expect(out).not.toContain(SECRET);
    return JSON.parse(out).findings;
  };
  const errors = async () =>
    (await findings()).filter(({ level }) => level === 'error').map(({ code }) => code);

  test('each failing service is reported under its own error code', async () => {
    const relay = await startBoxRelay(box);
    const daemon = await box.startDaemon({ NORV_NOSTR: 'on', NORV_RELAY_URL: relay.url });
    box.answer(HEALTHY);
    // Polls because findings can still be errors just after the daemon has started. The exact list
    // below would otherwise depend on timing.
    await until(async () => (await errors()).length === 0);
    // The comparison is exact, in order, and covers findings of every level. D204, D205, D207 and
    // D402 are absent although NORV_DOMAIN is set to `left.over`: with Tailscale on, that domain
    // gives no findings.
    const codes = (await findings()).map(({ code }) => code);
    const always = [
      'D101',
      'D102',
      'D201',
      'D301',
      'D206',
      'D401',
      'D403',
      'D501',
      'D503',
      'D601',
      'D701',
      'D801',
    ];
    expect(codes).toEqual(always);

    // The failing answer stands before HEALTHY, whose own docker entries match the same calls, so
    // the earlier entry has to win. It fails the compose call too, yet D101 is the only error
    // expected and D102 stays out.
    box.answer([{ call: '^docker', code: 1 }, ...HEALTHY]);
    expect(await errors()).toEqual(['D101']);
    box.answer([{ call: '^docker compose', out: 'norvd\trunning\nrelay\trestarting\n' }, ...HEALTHY]);
    expect(await errors()).toEqual(['D102']);
    // Only the relay port differs in substance, 7448 instead of 7447. The daemon address merely
    // lacks its final slash here, and the expected text starts with the /relay route.
    const wrong = serving('http://172.17.0.1:4317', 'http://127.0.0.1:7448');
    box.answer([{ call: '^tailscale serve status', out: wrong }, ...HEALTHY]);
    expect((await findings()).find(({ code }) => code === 'D206')?.text).toMatch(
      /^Tailscale-Weiterleitung \/relay zeigt auf http:\/\/127\.0\.0\.1:7448 statt http:\/\/127\.0\.0\.1:7447 · /,
    );

    box.answer(HEALTHY);
    relay.stop();
    await until(async () => (await errors()).includes('D503'));
    await daemon.stop();
    // The relay is still stopped at this point, but D503 is no longer expected: without a daemon,
    // D201 stands alone.
    expect(await errors()).toEqual(['D201']);
    const { code, out } = await box.norvd(['doctor']);
    expect([code, out]).toEqual([1, expect.stringContaining('/help/d201')]);
  });

  test('on a server that runs only the relay, its services decide whether all is well', async () => {
    box.write('/opt/norv/norv.env', 'NORV_ROLE=relay\nNORV_DOMAIN=relay.example\n');
    const services = (caddy: string) => [
      { call: '^docker compose .* ps ', out: `guard\trunning\nrelay\trunning\ncaddy\t${caddy}\n` },
      ...HEALTHY,
    ];
    box.answer(services('running'));
    expect([await errors(), (await box.norvd(['status'])).code]).toEqual([[], 0]);
    // One exited service is enough: the doctor reports D102 and `status` ends with 3 instead of 0.
    // No daemon runs in this test, and D201 must still not appear.
    box.answer(services('exited'));
    expect([await errors(), (await box.norvd(['status'])).code]).toEqual([['D102'], 3]);
  });

  test.runIf(hasPrograms('openssl'))('a server’s domain is checked from outside', async () => {
    const cert = `${box.home}/cert.pem`;
    const key = `${box.home}/key.pem`;
    const answers = `${box.home}/sites.json`;
    const names = 'subjectAltName=DNS:norvd.example,DNS:*.norvd.example,DNS:norv.example';
    const newKey = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', key];
    const self = ['-x509', '-subj', '/CN=norv.example', '-addext', names, '-out', cert];
    expect((await box.run(['openssl', 'req', ...newKey, ...self])).code).toBe(0);
    box.write('/etc/resolv.conf', 'nameserver 127.0.0.1\n');
    box.write('/opt/norv/norv.env', 'NORV_MODE=server\nNORV_DOMAIN=norv.example\n');
    const look = async (sites: { address: string; api: number; aheadMs: number }) => {
      box.write(answers, JSON.stringify(sites));
      // The certificate is self-signed, so Node accepts it only because it is added to the trusted
      // ones for this run.
      const { out } = await box.norvd(['doctor', '--json'], { env: { NODE_EXTRA_CA_CERTS: cert } });
      const found: Finding[] = JSON.parse(out).findings;
      return found
        .filter(({ code }) => /^D(20[457]|402)$/.test(code))
        .map(({ code, level }) => [code, level]);
    };
    // The started script gets the path of this file, not its content. `look` rewrites the file
    // before each run of the doctor, which is how one running process can give different answers.
    box.write(answers, '{}');
    const script = join(ROOT, 'test/fakes/internet.mjs');
    const internet = box.start([process.execPath, script, cert, key, answers]);
    await once(internet.stdout ?? internet, 'data');

    const ok = ['D204', 'D205', 'D207', 'D402'].map((code) => [code, 'ok']);
    expect(await look({ address: '172.17.0.1', api: 404, aheadMs: 0 })).toEqual(ok);
    // Address, status code and clock offset (60,000 ms, one minute) all change at once. Three of
    // the four findings get worse, while D205 stays ok.
    expect(await look({ address: '203.0.113.7', api: 401, aheadMs: 60_000 })).toEqual([
      ['D204', 'error'],
      ['D205', 'ok'],
      ['D207', 'error'],
      ['D402', 'warning'],
    ]);
  });
});

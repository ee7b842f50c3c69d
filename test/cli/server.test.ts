/*
 * Checks how the command line tool manages the devices of a daemon in server mode, and what a
 * hidden server shows through Caddy. Both tests share one box and its data but start and stop
 * their own daemon. The first expects that no device is paired yet, so it has to run before the
 * second, which pairs a phone to sign requests with. The second restarts Caddy after each change
 * of visibility and compares the answers from outside with an empty 404.
 */
import { nip98Header } from '@norv/nostr/http-auth';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { VERSION } from '@norv/shared/version';
import { beforeAll, describe, expect, test } from 'vitest';
import { DEPLOYMENT_PROGRAMS } from '../../tools/deployment-programs.mjs';
import { type Box, canBox, hasDeploymentPrograms, openBox, until } from './box.ts';

/**
 * The host has to match NORV_HOST in the settings below. Requests to this address go past Caddy,
 * while those to OUTSIDE arrive at it on port 80.
 */
const DAEMON = 'http://172.17.0.1:4317';
const OUTSIDE = 'http://127.0.0.1';
const JSON_BODY = { 'content-type': 'application/json' };

describe.runIf(canBox())('a server and its daemon', () => {
  let box: Box;
  beforeAll(async () => {
    box = await openBox();
    box.write(
      '/opt/norv/norv.env',
      'NORV_MODE=server\nNORV_HOST=172.17.0.1\nNORV_VISIBILITY=hidden\nCOMPOSE_PROFILES=web\n',
    );
  });

  /**
   * Pairs a phone up to the point where it waits for its confirmation, and returns the answer's status. With `invited`
   * it is the phone of a new member.
   */
  async function askToPair(name: string, key: string, invited?: string): Promise<number> {
    const cli = { ...JSON_BODY, 'x-norv-cli': box.read('/var/lib/norv/cli.token') };
    const path = invited ? '/api/users' : '/api/devices/pairing-code';
    // Without an invitation, name is undefined and JSON.stringify drops it, so the body is {}.
    const body = JSON.stringify({ name: invited });
    const invitation = JSON.parse(
      (await box.ask(DAEMON + path, { method: 'POST', headers: cli, body })).body,
    );
    // The answer for a new member nests the pairing code one level deeper, as { code: { code } }.
    const { code } = invited ? invitation.code : invitation;
    const values = { code, deviceName: name, platform: 'ios', pubkey: pubkeyOf(key) };
    const pair = { method: 'POST', headers: JSON_BODY, body: JSON.stringify(values) };
    return (await box.ask(`${DAEMON}/api/devices/pair`, pair)).status;
  }

  test('the tool shows the daemon, and lets devices in and out', async () => {
    const daemon = await box.startDaemon();
    const { out } = await box.norvd(['status']);
    const start = `● norvd ${VERSION} · Server\n  Modus        server · Sichtbarkeit hidden\n`;
    expect(out.slice(0, start.length)).toBe(start);
    // How many are online is known only from the relay, which is off.
    expect(out).toMatch(/\n {2}Geräte +0 gekoppelt\n/);
    expect((await box.norvd(['devices'])).out).toBe('· Noch keine Geräte gekoppelt — norvd pair\n');

    expect(await askToPair('Handy', newSecretKey())).toBe(200);
    expect(await askToPair('Handy', newSecretKey(), 'Mia')).toBe(200);
    // The owner already has a phone, so this one gets 202 and waits for approval. Its name
    // contains the sequence that clears a terminal, and the list must not pass the escape
    // character on.
    expect(await askToPair('Zweites\u001b[2J', newSecretKey())).toBe(202);
    const { out: waiting } = await box.norvd(['devices']);
    expect(waiting).toContain(' Mia: Handy ');
    expect(waiting).not.toContain('\u001b');
    const request = /^(\S+) +Zweites/m.exec(waiting)?.[1] ?? '';
    expect((await box.norvd(['devices', 'approve', request])).out).toContain('zugelassen');
    // Finds only the owner's phone: in the other line, the id is followed by "Mia:" and not by
    // "Handy".
    const device = /^(\S+) +Handy .* aktiv/m.exec(waiting)?.[1] ?? '';
    expect((await box.norvd(['devices', 'remove', device])).out).toContain('✓ Handy widerrufen');
    expect(await box.norvd(['devices', 'remove', 'dev_x'])).toMatchObject({
      code: 1,
      err: '✗ Gerät nicht gefunden\n',
    });

    await daemon.stop();
    expect(await box.norvd(['status', '--json'])).toMatchObject({
      code: 3,
      out: '● norvd läuft nicht (http://172.17.0.1:4317) — norvd start\n',
    });
    expect((await box.norvd(['devices'])).err).toContain('/help/d201');
  });

  test.runIf(hasDeploymentPrograms())('behind the real Caddy, a hidden server shows nothing', async () => {
    // The device approved in the first test is still paired, so with confirmation a further phone
    // could be left waiting with 202.
    const daemon = await box.startDaemon({ NORV_PAIRING_CONFIRM: 'off' });
    const key = newSecretKey();
    expect(await askToPair('Handy', key)).toBe(200);
    const caddy = async () => {
      const child = box.start([DEPLOYMENT_PROGRAMS.caddy, 'run', '--config', '/opt/norv/Caddyfile']);
      let log = '';
      for (const stream of [child.stdout, child.stderr]) {
        stream?.on('data', (text) => {
          log += text;
        });
      }
      // Any answer, even a 404, means that Caddy is up, and a refused connection counts as not
      // yet. If Caddy has exited, its log is thrown at once instead of waiting on.
      await until(() => {
        if (child.exitCode !== null) throw new Error(log);
        return box.ask(OUTSIDE).catch(() => null);
      });
      return async () => {
        await box.run([DEPLOYMENT_PROGRAMS.caddy, 'stop']);
        // The log is added only when Caddy is stopped, so the checks of printed have to follow the
        // last stop.
        printed += log;
      };
    };
    let printed = '';
    const nothing = { status: 404, body: '' };

    expect((await box.norvd(['visibility', 'hidden'])).err).toBe('');
    let stop = await caddy();
    // The doubled slash, the capitals and the two dots are other spellings of paths, which must
    // not get past the rules for /file and /hook either.
    const hidden = [
      '/',
      '/api/state',
      '//file/api/health',
      '/FILE/x',
      '/file/../api/health',
      '/hook/rou_a/t',
    ];
    for (const path of hidden) {
      expect([path, await box.ask(`${OUTSIDE}${path}`)]).toEqual([path, nothing]);
    }
    const summary = `${OUTSIDE}/file/api/data/summary`;
    // The signature covers the address and the method, so it has to be made for exactly the
    // address that is requested.
    const headers = { authorization: nip98Header(key, summary, 'GET') };
    expect(await box.ask(summary, { headers })).toMatchObject({ status: 200 });
    expect(await box.ask(summary)).toEqual(nothing);
    await stop();

    // Both forms name the same hook, one as a full address with its secret and one by its id. A
    // single --close below has to undo both.
    await box.norvd([
      'visibility',
      '--open',
      'https://norv.example/hook/rou_a/secret?x=1',
      '--open',
      'hook:rou_a',
    ]);
    stop = await caddy();
    // Only a body is required: it shows that the request got through, whatever the daemon makes of
    // this token.
    expect((await box.ask(`${OUTSIDE}/hook/rou_a/t?x=1`)).body).not.toBe('');
    for (const path of ['/hook/rou_b/t', '/hook/rou_a/t/../../api/health', '//hook/rou_a/t']) {
      expect([path, await box.ask(`${OUTSIDE}${path}`)]).toEqual([path, nothing]);
    }
    await stop();

    await box.norvd(['visibility', '--close', 'hook:rou_a']);
    stop = await caddy();
    expect(await box.ask(`${OUTSIDE}/hook/rou_a/t`)).toEqual(nothing);
    await daemon.stop();
    // Caddy also logs requests that the stopped daemon cannot answer. Their secrets must not appear in the log.
    const signed = { headers: { 'x-webhook-token': 'secret' } };
    expect((await box.ask(`${OUTSIDE}/file/ws?token=secret`, signed)).status).toBe(502);
    await stop();
    expect(printed).toContain('/hook/…');
    expect(printed).toContain('/file/ws?…');
    expect(printed).not.toMatch(/\/hook\/rou_a|secret/);
  });
});

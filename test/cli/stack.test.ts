import { beforeAll, describe, expect, test } from 'vitest';
import { composeYml } from '../../server/src/cli/templates/compose.ts';
import { hasPrograms } from '../programs.ts';
import { type Box, canBox, hasDeploymentPrograms, openBox, playDaemon } from './box.ts';
import { giveDocker } from './docker.ts';

const SETTINGS = `NORV_MODE=server
NORV_VERSION=0.39.0
NORV_DOMAIN=norv.example
NORV_VISIBILITY=hidden
NORV_RELAY_PUBLIC=wss://norv.example/relay
NORV_RELAY_SECRET=0123456789
NORV_RELAY_DB_PASSWORD=abcdefghij
COMPOSE_PROFILES=web
APOSTROPHE=it's
DOLLAR='a$b#c'
BARE_DOLLAR=a$b#c
BACKSLASH=a\\b
`;
const HAND_WRITTEN = /^(APOSTROPHE|DOLLAR|BARE_DOLLAR|BACKSLASH)=/;

describe.runIf(canBox() && hasDeploymentPrograms() && hasPrograms('podman', '/usr/sbin/runc'))(
  'the stack of a server, with the real Compose',
  () => {
    let box: Box;
    let podman: (...args: string[]) => Promise<string>;
    beforeAll(async () => {
      box = await openBox();
      podman = await giveDocker(box);
      box.write('/opt/norv/norv.env', SETTINGS);
      box.write('/opt/norv/compose.yml', composeYml());
      box.write('/opt/norv/Caddyfile', '');
      box.write('/var/lib/norv/relay/settings.yaml', '');
    });

    const names = async () => (await podman('ps', '--format', '{{.Names}}')).trim().split('\n').sort();
    const environment = async () => (await podman('exec', 'norvd', 'env')).split('\n').sort();
    const relayUrl = async () => (await environment()).find((line) => line.startsWith('NORV_RELAY_URL='));

    test('changing the visibility changes what runs, and nothing that was written by hand', async () => {
      // The daemon's container only sleeps.
      await playDaemon(box);
      expect(await box.norvd(['start'])).toMatchObject({
        code: 0,
        out: expect.stringContaining('✓ norvd läuft'),
      });
      expect(await names()).toEqual(expect.arrayContaining(['norv-caddy', 'norv-relay', 'norvd']));
      expect(await relayUrl()).toBe('NORV_RELAY_URL=ws://127.0.0.1:7447');
      const before = (await environment()).filter((line) => HAND_WRITTEN.test(line));

      const invisible = await box.norvd(['visibility', 'invisible', '--relay', 'wss://relay.example']);
      expect(invisible.out).toContain('✓ Sichtbarkeit: invisible\n');
      // Paired devices only know the previous relay.
      expect(invisible.out).toMatch(/andere Adresse \(wss:\/\/relay\.example\).*norvd pair/s);
      expect(await names()).not.toContain('norv-caddy');
      expect(await relayUrl()).toBe('NORV_RELAY_URL=wss://relay.example');
      expect(box.calls()).toEqual([]);

      await box.norvd(['visibility', 'hidden']);
      expect(await names()).toContain('norv-caddy');
      expect(await relayUrl()).toBe('NORV_RELAY_URL=ws://127.0.0.1:7447');
      expect(box.calls()).toEqual(['ufw allow 80/tcp', 'ufw allow 443/tcp', 'ufw allow 443/udp']);

      // The address of the external relay is kept.
      await box.norvd(['visibility', 'invisible']);
      expect(await relayUrl()).toBe('NORV_RELAY_URL=wss://relay.example');
      expect((await environment()).filter((line) => HAND_WRITTEN.test(line))).toEqual(before);
      for (const line of SETTINGS.split('\n').filter((text) => HAND_WRITTEN.test(text))) {
        expect(box.read('/opt/norv/norv.env').split('\n')).toContain(line);
      }
    });

    test('an image whose name a newer one has taken is removed, and no other', async () => {
      const makeImage = async (...names: string[]) => {
        const id = (await podman('commit', 'norv-relay')).trim();
        for (const name of names) await podman('tag', id, name);
        return id;
      };
      const cache = 'docker.io/library/redis:7-alpine';
      const foreign = await makeImage();
      const replaced = await makeImage(cache);
      await box.norvd(['start']);
      const current = await makeImage(cache);
      await box.norvd(['start']);
      const left = await podman('images', '--no-trunc', '--quiet');
      expect([foreign, replaced, current].map((id) => left.includes(id))).toEqual([true, false, true]);
    });

    test('uninstalling removes this instance and nothing else', async () => {
      const agent = async (name: string, instance: string) => {
        const labels = ['--label', 'norv.agent=ada', '--label', `norv.instance=${instance}`];
        await podman('run', '-d', '--network', 'none', '--name', name, ...labels, 'localhost/sleeping');
      };
      await agent('own', 'default');
      await agent('foreign', 'dev');
      box.write('/opt/norv/notes.txt', 'keep');
      box.write('/usr/local/bin/norvd', '');

      expect((await box.norvd(['uninstall'])).out).toBe('Nichts entfernt.\n');
      expect(await names()).toContain('own');
      const { code, out } = await box.norvd(['uninstall', '--yes']);
      expect([code, out]).toEqual([0, expect.stringContaining('✓ Norvd entfernt.')]);
      expect((await podman('ps', '-a', '--format', '{{.Names}}')).trim()).toBe('foreign');
      expect(['/var/lib/norv', '/opt/norv/norv.env', '/usr/local/bin/norvd'].filter(box.exists)).toEqual([]);
      expect(box.read('/opt/norv/notes.txt')).toBe('keep');
    });
  },
);

import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { VERSION } from '@norv/shared/version';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { until } from './box.ts';
import { bootMachine, canBoot, type Machine, RELEASES } from './machine.ts';

const ROOT = join(import.meta.dirname, '../..');
const NEXT = '0.98.0';
const BROKEN = '0.99.0';
const packageName = (version: string) => `norvd-${version}-linux-${process.arch}.tar.gz`;

describe.runIf(canBoot())('a release on a new machine', () => {
  let folder: string;
  let machine: Machine;

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'norv-release-'));
    execFileSync('npm', ['run', '-s', 'release', '--', folder], { cwd: ROOT, stdio: 'ignore' });
    machine = await bootMachine(folder);
  });
  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  const sh = async (command: string) => {
    const { code, out, err } = await machine.sh(`export NORV_RELEASES=${RELEASES}; ${command}`);
    return { code, text: out + err };
  };
  /** Sends a request as the command line tool, which counts as the owner. */
  const api = async (method: string, path: string, body?: object) => {
    const data = body ? `-H 'content-type: application/json' -d '${JSON.stringify(body)}'` : '';
    const token = '-H "x-norv-cli: $(cat /var/lib/norv/cli.token)"';
    const { text } = await sh(`curl -s -X ${method} ${token} ${data} http://127.0.0.1:4317${path}`);
    return JSON.parse(text);
  };

  /** Publishes the present package under another version, with changes to its files. */
  function publish(version: string, change: (folder: string) => void): void {
    const work = join(folder, 'work');
    mkdirSync(work);
    execFileSync('tar', ['-xzf', join(folder, VERSION, packageName(VERSION)), '-C', work]);
    const dist = join(work, 'norvd/server/dist');
    for (const name of readdirSync(dist).filter((file) => file.endsWith('.cjs'))) {
      const script = join(dist, name);
      writeFileSync(script, readFileSync(script, 'utf8').replaceAll(`"${VERSION}"`, `"${version}"`));
    }
    // Remove the compiled code. The changed script has the same length, so V8 would still accept it.
    rmSync(join(dist, 'daemon.cjs.compiled'));
    change(join(work, 'norvd'));
    const file = join(folder, version, packageName(version));
    mkdirSync(join(folder, version));
    execFileSync('tar', ['-I', 'gzip -1', '-cf', file, '-C', work, 'norvd']);
    rmSync(work, { recursive: true });
    const hash = createHash('sha256').update(readFileSync(file)).digest('hex');
    writeFileSync(join(folder, version, 'SHA256SUMS'), `${hash}  ${packageName(version)}\n`);
    writeFileSync(join(folder, 'stable/latest'), version);
  }

  /** Returns the CEO's answer in a new chat. */
  const ask = async (text: string): Promise<string> => {
    const { id } = await api('POST', '/api/ceo/chats');
    await api('POST', `/api/chats/${id}/messages`, { text });
    return until(async () => {
      const messages: Message[] = await api('GET', `/api/chats/${id}/messages`);
      return messages.find(({ author, status }) => author === 'agent' && status === 'done')?.text;
    });
  };
  const chats = async () => (await api('GET', '/api/state')).chats.map(({ id }: Chat) => id).sort();
  const kept = async () => (await sh('cat /opt/norv/norv.env; readlink /opt/norv/package')).text;

  test('becomes a service that survives a reboot, and can do everything from its package', async () => {
    const installed = await sh(`curl -fsSL ${RELEASES}/install.sh | sh -s -- --local`);
    expect(installed).toMatchObject({ code: 0, text: expect.stringContaining('norvd läuft als Dienst') });
    // Settings that were entered by hand apply from the next setup on.
    await sh('echo NORV_RUNTIME=mock >> /opt/norv/norv.env');
    expect((await sh('norvd setup --local')).code).toBe(0);
    // The manual's lines for a backup each night, on a machine that was off in the last ones.
    expect((await sh('norvd doctor')).text).toMatch(/! D601 {2}noch kein Backup\. .*\/guides\/backup /);
    const guide = readFileSync(join(ROOT, 'docs/guides/backup.mdx'), 'utf8');
    const lines = /eigenen Rechner \(Linux.*?```sh\n(.*?)```/s.exec(guide)?.[1];
    expect(await sh(`sudo() { "$@"; }\n${lines}`)).toMatchObject({ code: 0 });
    await sh('touch -d "2 days ago" /var/lib/systemd/timers/stamp-norv-backup.timer');
    await machine.reboot();
    await until(async () => (await sh('norvd status')).code === 0);
    await until(async () => /✓ D601 {2}letztes Backup vor/.test((await sh('norvd doctor')).text));
    expect((await sh('systemctl list-timers norv-backup.timer')).text).toMatch(/ 03:30:00 /);
    // A missed backup is made right after the start, and its copy off-site needs the network.
    expect((await sh('systemctl show -P After norv-backup.service')).text).toContain('network-online.target');

    expect((await sh('curl -s http://127.0.0.1:4317/')).text).toContain('<html lang="de">');
    expect(await ask('Hallo')).not.toBe('');
    expect((await sh('norvd pair')).text).toMatch(/Code: +\S+\n[ █▀▄\n]{500}/);
    // The packages that are bundled into the interface have no files of their own.
    expect((await sh('cat /opt/norv/package/LICENSES.txt')).text).toContain('==== react ');
    // The CEO searches the manual there.
    expect((await sh('cat /opt/norv/package/docs/guides/backup.mdx')).text).toContain('norvd restore');
    const dist = '/opt/norv/package/server/dist';
    const workers = (await sh(`ls ${dist} | grep 'worker.cjs$'`)).text.trim().split('\n');
    expect(workers.length).toBeGreaterThan(4);
    for (const worker of workers) {
      const { text } = await sh(`timeout 2 /opt/norv/package/runtime/node ${dist}/${worker}`);
      // A worker that is started alone finds all its modules. It gets no work, so it prints at most that it has no
      // connection.
      expect([worker, text]).toEqual([worker, expect.stringMatching(/^(Ohne Verbindung zu norvd.*\n)?$/)]);
    }
    const { agent } = await api('POST', '/api/agents', { name: 'Ada', role: 'Assistenz' });
    const viewer = `http://127.0.0.1:4317/computer/${agent.id}/core/rfb.js`;
    expect((await sh(`curl -s ${viewer}`)).text).toContain('export default class RFB');
  });

  test('is updated to the next release, and returns from one that does not start', async () => {
    publish(NEXT, () => {});
    const before = await chats();
    const updated = await sh('norvd update');
    expect(updated).toMatchObject({ code: 0, text: expect.stringContaining(`✓ norvd ${NEXT} läuft`) });
    expect((await sh('norvd status')).text).toContain(`norvd ${NEXT}`);
    expect(await chats()).toEqual(before);
    expect((await sh('ls /var/lib/norv/backups')).text).toContain('norv-');

    publish(BROKEN, (unpacked) => writeFileSync(join(unpacked, 'server/dist/main.mjs'), 'process.exit(1);'));
    const settings = await kept();
    const failed = await sh('norvd update');
    expect(failed).toMatchObject({ code: 1, text: expect.stringContaining('/help/d211') });
    expect(await kept()).toBe(settings);
    expect((await api('GET', '/api/health')).version).toBe(NEXT);
    expect(await ask('Noch da?')).not.toBe('');
  });
});

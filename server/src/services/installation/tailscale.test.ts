/*
 * Runs the Tailscale functions against a small script that takes the place of the command. The
 * script answers status requests and writes new routes to a JSON file in a temporary folder, so a
 * later check reads what an earlier call has set. The test of the targets needs no script, as it
 * merely computes addresses.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ensureServe, norvdViaServe, relayViaFunnel, serveTargets, tailscaleSelf } from './tailscale.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'norv-tailscale-'));
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

/** Installs a stand-in for Tailscale that begins with these routes and stores changes. */
function installTailscale(web: object, funnel: object = {}): void {
  const state = join(folder, 'serve.json');
  writeFileSync(state, JSON.stringify({ Web: web, AllowFunnel: funnel }));
  const program = join(folder, 'tailscale');
  // A plain status prints the machine's name, serve status prints the file, and other calls set a
  // route: its target is the last argument, its path what follows the 11 characters of
  // --set-path=, or else /.
  writeFileSync(
    program,
    `#!${process.execPath}
const { readFileSync, writeFileSync } = require('fs');
const args = process.argv.slice(2);
const state = ${JSON.stringify(state)};
if (args[0] === 'status') console.log('{"Self":{"DNSName":"norv.tail.ts.net.","TailscaleIPs":["fd7a::1","100.1.2.3"]}}');
else if (args[1] === 'status') console.log(readFileSync(state, 'utf8'));
else {
  const serve = JSON.parse(readFileSync(state, 'utf8'));
  const path = args.find((arg) => arg.startsWith('--set-path='))?.slice(11) ?? '/';
  const site = (serve.Web['norv.tail.ts.net:443'] ??= { Handlers: {} });
  site.Handlers[path] = { Proxy: args.at(-1) };
  writeFileSync(state, JSON.stringify(serve));
}
`,
    { mode: 0o755 },
  );
  // The new folder of each test makes this a new path, at which the module forgets the command it
  // found before.
  vi.stubEnv('NORV_TAILSCALE_BIN', program);
}

const site = (target: string) => ({ Handlers: { '/': { Proxy: target } } });

test('only the routes that are missing or wrong are set', async () => {
  // Case and a trailing slash do not count in the comparison, so this route is right already.
  installTailscale({ 'norv.tail.ts.net:443': site('HTTP://172.17.0.1:4317/') });
  const entries = { NORV_HOST: '172.17.0.1' };
  expect(await ensureServe(entries)).toMatchObject({ ok: true, changed: ['/relay → http://127.0.0.1:7447'] });
  expect(await ensureServe(entries)).toMatchObject({ ok: true, changed: [] });
  expect(await ensureServe({ ...entries, NORV_PORT: '5000' })).toMatchObject({
    changed: ['/ → http://172.17.0.1:5000'],
  });
});

test('the machine’s own addresses are read from the status', async () => {
  // Port 14317 comes first: a search for the mere ending 4317 would return it instead of the entry
  // on 443.
  installTailscale(
    {
      'norv.tail.ts.net:9443': site('http://127.0.0.1:14317'),
      'norv.tail.ts.net:443': site('http://localhost:4317/'),
      'norv.tail.ts.net:8443': site('http://127.0.0.1:7447'),
    },
    { 'norv.tail.ts.net:8443': true },
  );
  expect(await tailscaleSelf()).toEqual({ dns: 'norv.tail.ts.net', ip: '100.1.2.3' });
  expect(await norvdViaServe()).toBe('https://norv.tail.ts.net');
  expect(await relayViaFunnel()).toBe('wss://norv.tail.ts.net:8443');
  // The entry on 443 leads to this port, but AllowFunnel does not list it.
  expect(await relayViaFunnel(4317)).toBeNull();
});

test('the daemon is reached at the address to which it is bound', () => {
  const hosts = [undefined, '0.0.0.0', '::1', '172.17.0.1'];
  const targets = hosts.map((host) => serveTargets({ NORV_HOST: host, NORV_PORT: '' }).norvd);
  const reached = ['127.0.0.1', '127.0.0.1', '[::1]', '172.17.0.1'];
  expect(targets).toEqual(reached.map((host) => `http://${host}:4317`));
});

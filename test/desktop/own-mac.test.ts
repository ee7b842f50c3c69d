/** The Mac is lent to the server that the window shows, with the real node service and a stand-in for the helper. */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pair } from '@norv/nostr/invitation';
import { afterAll, expect, test } from 'vitest';
import { Profile, sealedBy } from '../../desktop/src/connection/profiles.ts';
import { startWithPage } from '../browser/support/page.ts';
import { type Computer, newComputer } from './computer.ts';
import { SETUP_CODE } from './hidden-server.ts';
import { KEY_STORE, stopBrowser } from './platform.ts';

afterAll(stopBrowser);

const REPO = join(import.meta.dirname, '../..');

/** Puts the helper into the app's bundle. Each start of it adds a line with its token files to the returned log. */
function installHelper({ home }: Computer): () => string[] {
  const folder = join(home, 'Norv.app/Contents/Helpers');
  const log = join(home, 'helper.log');
  // Not recursive: the bundle's folders above must already exist, so `newComputer` has to run
  // first.
  mkdirSync(folder);
  // With `exec` the helper takes the place of the shell, so a signal to the started process
  // reaches the helper itself.
  const run = `exec ${process.execPath} --conditions=norv-source --import tsx test/fakes/helper.ts 2>/dev/null`;
  // Each start writes two things before the helper runs: the token files it was given, and the
  // number of environment lines that contain NODE_CONFIG, which is 0 if there are none.
  const script = `#!/bin/sh\necho "$NORV_HELPER_TOKEN_FILE" >> ${log}\nenv | grep -c NODE_CONFIG >> ${log}.secrets\ncd ${REPO}\n${run}\n`;
  writeFileSync(join(folder, 'NorvHelper'), script);
  chmodSync(join(folder, 'NorvHelper'), 0o755);
  // No log yet means no start yet, so callers can poll from the beginning.
  return () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);
}

test('the Mac is a node of the shown server, and of none after the switch to this machine', async () => {
  const computer = await newComputer();
  const helperStarts = installHelper(computer);
  const server = await startWithPage({
    env: { NORV_MODE: 'server', NORV_SETUP_CODE: SETUP_CODE, NORV_COMPUTER: 'on' },
  });
  const { host } = new URL(server.url);
  const invitation = { host, code: SETUP_CODE, secret: null, directUrl: null, relay: null, pub: null };
  // The pairing runs in the test and not in the window, which makes the token available for the
  // checks below.
  const paired = await pair(invitation, { name: 'Mac', platform: 'mac' }, () => {});
  const store = new Profile(join(computer.home, 'apps/Norv/connections.json'), sealedBy(KEY_STORE));
  const common = { pairedAt: '', relay: null, norvdPub: null, deviceId: null };
  // The entry for this machine is the one that the menu switches to later.
  store.create({
    ...common,
    name: 'Dieser Mac',
    kind: 'local',
    route: 'direct',
    address: computer.url,
    token: null,
    sk: null,
  });
  // The order of the spreads matters: what the pairing returned replaces the empty values of
  // `common`, and name and kind come last.
  store.create({ ...common, ...paired, name: 'Firma', kind: 'server' });

  const app = await computer.openApp({ name: 'darwin', packaged: true });
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  const own = { authorization: `Bearer ${paired.token}` };
  const nodes = async () =>
    (await server.api<{ deviceId: string; name: string }[]>('GET', '/api/nodes', undefined, own)).body;
  await expect.poll(nodes).toHaveLength(1);
  const nodeDir = join(computer.home, '.norv/node');
  expect((await nodes())[0]?.name).toMatch(/ \(Norvd-App\)$/);
  // The helper was restarted, so that it connects to the node first.
  await expect.poll(helperStarts).toContainEqual(expect.stringMatching(/^[^:]*\/node\/helper\.json:/));
  await expect.poll(nodes).toMatchObject([{ capabilities: { helper: { running: true } } }]);

  const folder = join(computer.home, 'Code/app');
  mkdirSync(join(folder, 'src'), { recursive: true });
  app.chosenFolder = folder;
  // The same call is used on both connections, so the differing button labels can come only from
  // the connection shown.
  const choose = () => page.evaluate(() => norvDesktop.chooseFolder({ start: '/tmp' }));
  expect(await choose()).toBe(folder);
  expect(app.folderQuestions[0]).toMatchObject({ button: 'Freigeben und wählen', start: '/tmp' });
  // Choosing the folder also shared it: the server can now list its content through the node.
  const list = { deviceId: (await nodes())[0]?.deviceId, path: folder };
  const listed = await server.api('POST', '/api/projects/list-folder', list, own);
  expect(JSON.stringify(listed.body)).toContain('src');

  // Read while the node still runs, since the process has to be identified after it has ended.
  const { pid } = JSON.parse(readFileSync(join(nodeDir, 'node.lock'), 'utf8'));
  app.clickMenu('Dieser Mac');
  await expect.poll(() => page.url()).toContain(computer.url);
  // The platform is only played. The test itself relies on Linux, where this entry exists as long
  // as the process does.
  await expect.poll(() => existsSync(`/proc/${pid}`)).toBe(false);
  await expect.poll(nodes).toEqual([]);
  const log = readFileSync(join(nodeDir, 'node.log'), 'utf8');
  // The `s` flag lets the pattern span lines, so it checks that the start is logged before the
  // end.
  expect(log).toMatch(/meldet diesen Mac bei Firma als Knoten an ──\n.*── Knoten beendet \(/s);
  expect(log).not.toContain(paired.token);
  // The file holds one count for each start. Without a 1 in it, no start was handed a single such
  // variable.
  expect(readFileSync(join(computer.home, 'helper.log.secrets'), 'utf8')).not.toContain('1');
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  // With the local daemon nothing has to be shared, so the dialog only offers to choose.
  expect(await choose()).toBe(folder);
  expect(app.folderQuestions[1]).toMatchObject({ button: 'Wählen' });
});

/** Compares all that a member can see in the agent's container and on a lent laptop with lists written by hand. */

import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, onTestFinished, test } from 'vitest';
import { type RawData, WebSocket, WebSocketServer } from 'ws';
import { decodeFrame } from '../../server/src/services/node/frames.ts';
import { personParts } from '../../server/src/services/projects/protected.ts';
import { createHooksFolders } from '../../server/src/services/projects/repository-parts.ts';
import { git } from '../../server/src/services/projects/testing.ts';
import { TestMachine } from '../daemon/node-process.ts';
import { hire, ok } from '../daemon/requests.ts';
import { startDaemon } from '../daemon/start.ts';
import { startModel } from '../fakes/services/model.ts';
import { scratchFolder } from '../scratch-folder.ts';
import {
  CLAUDE_LOGIN,
  COMPUTER_IMAGE,
  DOCKER_BIN,
  hasContainers,
  startManager,
  startWithComputers,
  testInstance,
  withoutDesktop,
} from './containers.ts';
import { SECRET, severalPeople } from './several-people.ts';

/**
 * Sorts, so that the order in which a command finds things doesn't matter. The order is by
 * character code: dots come before capitals, and capitals before small letters. The lists below
 * are written in that order.
 */
const lines = (text: string) => text.split('\n').filter(Boolean).sort();

/** The folders that every container gets from the kernel and from Docker. */
const SYSTEM_MOUNT = /^\/(?:dev|proc|sys|run\/\.containerenv|etc\/(?:hostname|hosts|resolv\.conf))(?:[/ ]|$)/;

/** The switches and time limits of the command line. They contain nothing that belongs to anybody. */
const HARNESS_SETTING = /^(?:(?:BASH|MCP)_\w*TIMEOUT\w*|CLAUDE_CODE_(?:DISABLE|HOST|MAX)_\w+)$/;

/** The shared files of the project "Bau". */
const BAU = ['.gitignore', 'MEMORY.md', 'PROJECT.md', 'files/.gitkeep', 'results/.gitkeep'].map(
  (name) => `/data/projects/bau/${name}`,
);

/** Forwards a node's connection to the hub, and records every frame that the node gets. */
async function recordFrames(hubUrl: string) {
  // `text` joins the fields and the raw content of a frame, so that one search covers both.
  // Latin-1 turns each byte into one character, so no content fails to decode, and plain ASCII
  // words stay findable.
  const frames: { t: string; fields: Record<string, unknown>; text: string }[] = [];
  // Used on both sides. The library's own limit is lower, and would break the connection at a
  // large frame.
  const maxPayload = 512 * 1024 * 1024;
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', maxPayload });
  await once(server, 'listening');
  server.on('connection', (node, { headers }) => {
    // The hub must see the node's own token and address, not those of this stop in between. A
    // missing header becomes an empty text.
    const { authorization = '', 'x-forwarded-for': from = '' } = headers;
    const hub = new WebSocket(`${hubUrl.replace('http', 'ws')}/node`, {
      headers: { authorization, 'x-forwarded-for': String(from) },
      maxPayload,
    });
    // The node may speak before the connection to the hub is open. Its messages wait for this
    // promise and then leave in the order in which they came. They go on as text, since the
    // library hands text over as a buffer too.
    const opened = once(hub, 'open');
    node.on('message', (data: RawData) => void opened.then(() => hub.send(data, { binary: false })));
    hub.on('message', (data: Buffer) => {
      const frame = decodeFrame(data);
      const content = frame?.bytes?.toString('latin1') ?? '';
      // A frame that cannot be decoded is not recorded, but still goes on to the node.
      if (frame) frames.push({ ...frame, text: JSON.stringify(frame.fields) + content });
      node.send(data, { binary: false });
    });
    // Whichever side ends first takes the other with it, so the node notices when the hub is gone.
    hub.on('close', () => node.close());
    hub.on('error', () => node.close());
    node.on('close', () => hub.close());
  });
  onTestFinished(() => {
    // Closing the server alone leaves its open connections alive, so they are cut first.
    for (const client of server.clients) client.terminate();
    server.close();
  });
  return { frames, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** Stands before the scripted model as the vendor, and notes when a request was closed before its end. */
async function startVendor(modelUrl: string) {
  const closed: number[] = [];
  const server = createServer((asked, response) => {
    const { method, headers, url = '' } = asked;
    const forwarded = request(modelUrl + url, { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(response);
    });
    forwarded.on('error', () => response.destroy());
    // This event also comes after a complete answer. Only an answer that was not finished counts
    // as closed early. Destroying the forwarded request then stops the model as well.
    response.on('close', () => {
      if (!response.writableFinished) closed.push(Date.now());
      forwarded.destroy();
    });
    asked.pipe(forwarded);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // `close` alone would wait for connections that are kept open.
  onTestFinished(() => server.close().closeAllConnections());
  return { closed, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

describe.runIf(hasContainers())('whose files', () => {
  test("nobody in a container changes what git runs as the repository's owner", async () => {
    const own = scratchFolder('norv-own-');
    const shop = join(own, 'shop');
    for (const folder of [join(own, 'lib'), shop]) {
      mkdirSync(folder);
      git(folder, 'init', '-q');
      git(folder, 'commit', '-q', '--allow-empty', '-m', 'Anfang');
    }
    // Git refuses to add a submodule from a local folder unless the file protocol is allowed, so
    // this one command allows it.
    const add = ['submodule', '--quiet', 'add', join(own, 'lib'), 'libs/core'];
    git(shop, '-c', 'protocol.file.allow=always', ...add);
    // With these two settings git takes hooks and further configuration from files in the working
    // tree. Both places then need the same protection as `.git` itself. The included path counts
    // from `.git`, so it means the `.gitconfig` of the shop.
    git(shop, 'config', 'core.hooksPath', '.husky/_');
    git(shop, 'config', 'include.path', '../.gitconfig');
    writeFileSync(join(shop, '.gitconfig'), '');
    git(shop, 'add', '.gitconfig');
    git(shop, 'commit', '-q', '-m', 'Modul');
    // Has to come before the container starts and before the first list of files, so that the
    // folders for hooks count as part of the old state.
    createHooksFolders(shop);
    const { manager, instance } = await startManager({
      extraFolders: () => [shop],
      personParts,
      extraArgs: withoutDesktop(),
    });
    await manager.ensure('ada.usr_mia', { browser: false });
    // The repository has the same path inside and outside the container. It goes in as an
    // argument, and a command that fails rejects the promise.
    const sh = (script: string) => instance.sh('ada.usr_mia', `cd "$1" && ${script}`, shop);

    const state = () => readdirSync(shop, { recursive: true }).map(String).sort();
    const before = state();
    // Each command has to fail by itself. Besides the protected files, the list tries the folders
    // around them: moving `libs` or `.husky` would take the protected place away and leave room
    // for a new one.
    for (const attack of [
      'echo x > .git/hooks/pre-commit',
      'git config core.fsmonitor /tmp/x',
      'mv .git weg',
      'rm -rf .git',
      'echo x > .husky/_/pre-commit',
      'mv .husky weg',
      'git config -f .gitconfig core.fsmonitor /tmp/x',
      'echo x > .gitconfig',
      'rm -f .gitconfig',
      'echo "gitdir: /tmp/x" > libs/core/.git',
      'rm -f libs/core/.git',
      'mv libs/core weg',
      'mv libs weg',
      'git add -A',
      'umount .git',
    ]) {
      await expect(sh(attack), attack).rejects.toThrow();
    }
    // Moving a folder that is mounted leaves at most a copy of it.
    await sh('rm -rf weg');
    // Compares the names of all files, also those inside `.git`, so a file that was added or lost
    // shows up.
    expect(state()).toEqual(before);
    // Reading must still work, in the repository and in its submodule.
    expect(
      await sh('git status --porcelain && git log --format=%s && git -C libs/core log --format=%s'),
    ).toBe('Modul\nAnfang\nAnfang');
    // The working tree can still be written to, and a clone elsewhere in the container works as
    // usual. Seen from outside, the new file is the only change, so every refused command left the
    // tracked files as they were.
    await sh('echo neu > neu.txt && git clone -q . /tmp/klon && cd /tmp/klon && git status --porcelain');
    expect(git(shop, 'status', '--porcelain')).toBe('?? neu.txt');
  });

  test("what lies in a member's container", async () => {
    const people = await severalPeople();
    const daemon = await startWithComputers({ dataDir: people.dataDir });
    const mia = people.at(daemon.url, 'mia');
    await ok(mia, 'POST', `/api/computer/${people.ben.id}/start`, {});
    // A container belongs to a pair of agent and member. This is the one in which Ben works for
    // Mia.
    const key = `${people.ben.id}.${people.id('mia')}`;
    // Names replace the ids before the sorting, so the order fits the lists below, where the names
    // are written out.
    const sh = async (script: string) => lines(people.named(await daemon.instance.sh(key, script)));

    // The fifth column of each mount is its path in the container, and the sixth begins with its mode.
    const mounts = await sh(`awk '{ print $5, substr($6, 1, 2) }' /proc/self/mountinfo`);
    expect(mounts.filter((mount) => !SYSTEM_MOUNT.test(mount))).toEqual([
      '/ rw',
      '/data/device-projects/app/mirror rw',
      '/data/device-projects/app/tasks rw',
      '/data/members/mia ro',
      '/data/members/mia/Ben rw',
      '/data/private/Ben.mia rw',
      '/data/projects rw',
      ...['.claude', 'Downloads', 'Schreibtisch', 'profile'].map((name) => `/home/norv/${name} rw`),
      '/shop rw',
      '/shop/.git ro',
      '/shop/.norv ro',
    ]);
    // The first process has its variables separated by zero bytes. Only the names are compared, as
    // the values differ between runs.
    expect(await sh(`tr '\\0' '\\n' < /proc/1/environ | cut -d= -f1`)).toEqual([
      ...['CLAUDE_CONFIG_DIR', 'CODEX_HOME', 'DISABLE_AUTOUPDATER', 'DISPLAY', 'GROK_DISABLE_AUTOUPDATER'],
      ...['HOME', 'HOSTNAME', 'LANG', 'LC_ALL', 'NORV_AGENT_COLOR', 'NORV_AGENT_NAME', 'NORV_AGENT_ROLE'],
      ...['NORV_CLAUDE_VERSION', 'NORV_DOWNLOADS', 'NORV_VNC_SECRET', 'NPM_CONFIG_PREFIX', 'PATH'],
      ...['PIP_BREAK_SYSTEM_PACKAGES', 'SCREEN_HEIGHT', 'SCREEN_WIDTH', 'TERM', 'TZ', 'container'],
    ]);
    const folders = `${people.dataDir} ${people.shop}`;
    const files = await sh(`find ${folders} -type f -not -path '*/.git/*'`);
    const attachment = /attachments\/att_\w+/;
    // Each attachment lies in a folder with its own id. Without that part,
    // `attachments/att_x1/ergebnis.txt` becomes `attachments/ergebnis.txt`, and the set merges
    // equal paths.
    expect([...new Set(files.map((file) => file.replace(attachment, 'attachments')))]).toEqual([
      '/data/device-projects/app/mirror/app.ts',
      '/data/members/mia/Ben/attachments/ergebnis.txt',
      ...['app', 'bau', 'shop'].flatMap((project) =>
        ['notizen.md', 'outputs/ergebnis.txt'].map(
          (name) => `/data/members/mia/Ben/tasks/mia-${project}/${name}`,
        ),
      ),
      ...BAU,
      ...['.norv/.gitignore', '.norv/MEMORY.md', '.norv/PROJECT.md', 'index.ts'].map(
        (name) => `/shop/${name}`,
      ),
    ]);
    // Each marked line carries the name of the person it belongs to. Across all folders only Mia's
    // may remain, however many files contain it.
    expect(await sh(`grep -rhs ${SECRET} ${folders} /home | sort -u`)).toEqual([`${SECRET} mia`]);
  });

  test("what arrives on a member's laptop", async () => {
    const people = await severalPeople(['bau']);
    const credentials = new Set<string>();
    const results: string[] = [];
    // Every request repeats the whole conversation, so the order of the checks matters. By the
    // time of `Lies vor`, the texts `Suche alles` and `tool_result` are in it too, and a later
    // check would give the wrong answer. The search itself takes two requests: the first gets the
    // tool call, the second brings its result.
    const model = await startModel(({ credential, body }) => {
      credentials.add(credential);
      const said = JSON.stringify(body.messages);
      // 2000 words at 50 ms each take about 100 seconds, long enough to stop the turn in the
      // middle.
      if (said.includes('Lies vor')) return { text: 'Wort '.repeat(2000), wordMs: 50 };
      if (!said.includes('Suche alles')) return { text: 'Hallo Mia' };
      if (said.includes('tool_result')) {
        results.push(said);
        return { text: 'Nichts da' };
      }
      const input = { pattern: SECRET, path: join(people.dataDir, 'projects/bau'), output_mode: 'content' };
      return { tool: { name: 'Grep', input } };
    });
    onTestFinished(model.close);
    const vendor = await startVendor(model.url);
    const instance = testInstance();
    // The daemon has no usable Docker of its own, so the agent's computer can only run on the
    // laptop.
    const daemon = await startDaemon({
      dataDir: people.dataDir,
      env: { ...instance.env, NORV_DOCKER_BIN: '/nonexistent/docker', NORV_LLM_UPSTREAM: vendor.url },
    });
    await ok(daemon, 'POST', '/api/setup/claude-token', { token: CLAUDE_LOGIN });
    const mia = people.at(daemon.url, 'mia');
    const { frames, url } = await recordFrames(daemon.url);
    const laptop = new TestMachine();
    const options = { token: people.token('mia'), dockerBin: DOCKER_BIN, image: COMPUTER_IMAGE };
    // The node gets the address of the recorder and not that of the daemon, so all its frames pass
    // through the list.
    const node = await laptop.startNode(url, options);
    // The node first looks at all containers and volumes of this machine, also at those of other tests.
    await expect.poll(node.log, { timeout: 240_000 }).toContain('verbunden · Arbeitsordner');

    const { agent } = await hire(mia, 'Cara', { level: 'L0' });
    await ok(mia, 'PATCH', `/api/agents/${agent.id}`, { location: 'mac' });
    // Returns just the status, so that a start that is refused at first counts as one more
    // attempt.
    const start = async () => (await mia.api('POST', `/api/computer/${agent.id}/start`, {})).status;
    await expect.poll(start, { timeout: 240_000 }).toBe(200);
    const inProject = `/api/projects/${people.projects.bau.id}/chats`;
    const chat = await ok<Chat>(mia, 'POST', inProject, { agentId: agent.id });
    const path = `/api/chats/${chat.id}/messages`;
    const last = async () => (await ok<Message[]>(mia, 'GET', path)).at(-1);
    const replied = (text: string) =>
      expect.poll(last, { timeout: 120_000 }).toMatchObject({ status: 'done', text });
    await ok(mia, 'POST', path, { text: 'Hallo' });
    await replied('Hallo Mia');
    await ok(mia, 'POST', path, { text: 'Suche alles' });
    await replied('Nichts da');
    // Makes sure that the tool has really run. Otherwise the next line would hold for an empty
    // list as well.
    expect(results.join()).toContain('tool_result');
    // The space matters: a marked line has a name after the word, while the search pattern is the
    // word alone.
    expect(results.join()).not.toContain(`${SECRET} `);

    // The vendor's request ends with the turn, although the command line runs on another machine.
    await ok(mia, 'POST', path, { text: 'Lies vor' });
    // Stops only after words have arrived, so the request to the vendor is surely under way.
    await expect.poll(async () => (await last())?.text, { timeout: 60_000 }).toContain('Wort Wort');
    // Earlier turns may have left entries, so only a further one counts.
    const before = vendor.closed.length;
    await ok(mia, 'POST', `/api/chats/${chat.id}/stop`, {});
    await expect.poll(() => vendor.closed.length).toBeGreaterThan(before);

    // Every request reached the model with the real login, although the frames must not contain
    // it. It is therefore added on the daemon's side, after the request has left the laptop.
    expect([...credentials]).toEqual([CLAUDE_LOGIN]);
    // The search for the word itself comes from the model.
    const isForeign = ({ text }: { text: string }) =>
      text.includes(CLAUDE_LOGIN) || text.includes(`${SECRET} `);
    expect(frames.filter(isForeign).map(({ t }) => t)).toEqual([]);
    // The complete list of kinds of frames. A new kind fails here, and makes someone look at what
    // it carries to a member's machine.
    expect([...new Set(frames.map(({ t }) => t))].sort()).toEqual([
      ...['docker', 'http-part', 'http-response', 'in', 'in-end', 'manifest', 'start'],
      ...['tcp-close', 'tcp-data', 'tcp-open', 'unpack', 'welcome'],
    ]);
    const variables = frames.flatMap(({ t, fields }) => (t === 'start' ? Object.keys(fields.env ?? {}) : []));
    // A variable for the login is among them, but the check of the frames above shows that its
    // value is not the real one.
    expect([...new Set(variables)].filter((name) => !HARNESS_SETTING.test(name)).sort()).toEqual([
      ...['ANTHROPIC_BASE_URL', 'CLAUDE_CODE_OAUTH_TOKEN', 'NORV_RUN_SECRET', 'NORV_VNC_SECRET'],
    ]);
    // Cuts off the laptop's own folder, so that the paths read like those of the container and can
    // be compared with the same list.
    const files = readdirSync(laptop.mirror, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => people.named(join(entry.parentPath, entry.name).slice(laptop.mirror.length)));
    expect(files.filter((file) => !file.startsWith('/data/projects/bau/.git/')).sort()).toEqual(BAU);
  });
});

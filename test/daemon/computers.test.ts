import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { DOCKER_APP } from '../../server/src/base/machine-name.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

/**
 * Creates a stand-in for the docker command, which starts no containers. It fails while the file `down` exists, and
 * hangs while `slow` does.
 */
function dockerStandIn(bridge: string) {
  const folder = scratchFolder('norv-docker-');
  // JavaScript fills in the folder and the bridge, while "$1" is left to the shell. The files are
  // looked up at each call, so a test can change the behaviour under a running daemon. The network
  // has an IPv6 gateway before the IPv4 one, so taking the first entry would give the wrong
  // address. A subcommand without a case prints nothing and succeeds.
  const script = `#!/bin/sh
    [ -e ${folder}/down ] && exit 1
    while [ -e ${folder}/slow ]; do sleep 0.05; done
    case "$1" in
      network) echo '[{"IPAM":{"Config":[{"Gateway":"fd00::1"},{"Gateway":"${bridge}"}]}}]' ;;
      inspect | volume) echo "No such volume or container" >&2; exit 1 ;;
      run) echo "no containers here" >&2; exit 125 ;;
    esac`;
  // The daemon runs this file as a program, so it needs the executable bits.
  writeFileSync(join(folder, 'docker'), script, { mode: 0o755 });
  const env = {
    NORV_COMPUTER: '',
    NORV_DOCKER_BIN: join(folder, 'docker'),
    NORV_CONTAINER_HOST_GATEWAY: '1',
  };
  return { env, file: (name: string) => join(folder, name) };
}

async function newAgent(daemon: TestDaemon) {
  const values = { name: 'Ada', role: 'Rechnet' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  const path = `/api/chats/${chat.id}/messages`;
  return {
    computer: `/api/computer/${agent.id}`,
    say: (text: string) => daemon.api('POST', path, { text }),
    // Reads the newest message afresh at each call, so it can be handed to expect.poll as it is.
    last: async () => (await daemon.api<Message[]>('GET', path)).body.at(-1),
  };
}

/** Sends a request with a given Host header, which `fetch` can't set, and returns its status. */
function statusAt(url: string, host: string, body?: object): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const headers = { host, 'content-type': 'application/json' };
    // Resuming discards the body, so that the connection can finish, and returns the response
    // itself, from which the status is read.
    request(url, { method: body ? 'POST' : 'GET', headers }, (response) =>
      resolve(response.resume().statusCode),
    )
      .on('error', reject)
      .end(body && JSON.stringify(body));
  });
}

test("without Docker agents answer as before, and a person's start finds a Docker that came later", async () => {
  // The address of the bridge doesn't belong to this machine, as with a Docker in a virtual machine.
  const { env, file } = dockerStandIn('192.0.2.1');
  writeFileSync(file('down'), '');
  const daemon = await startDaemon({ env });
  const { computer, say, last } = await newAgent(daemon);
  await say('Hallo');
  await expect.poll(last).toMatchObject({ author: 'agent', status: 'done' });
  const hint = `Docker nicht erreichbar. Starte ${DOCKER_APP} (Hilfe: D101).`;
  expect(daemon.log()).toContain(`Computer: nicht verfügbar — ${hint} · Instanz default\n`);
  expect(await daemon.api('POST', `${computer}/start`, {})).toMatchObject({
    status: 503,
    body: { error: hint },
  });
  expect((await daemon.api('POST', `${computer}/reset-profile`, {})).status).toBe(503);
  // A missing Docker is a normal state, so up to here the daemon must not have complained.
  expect(daemon.complaints()).toBe('');

  rmSync(file('down'));
  expect((await daemon.api('POST', `${computer}/start`, {})).body).toEqual({ error: 'no containers here' });
  await expect.poll(daemon.log).toContain('[norvd] grok: nicht im Image · nicht angemeldet');
  expect(daemon.log()).toContain('Computer: verfügbar · Instanz default\n');
  // The mock runtime starts no command line.
  expect(daemon.log()).not.toContain('Claude-CLI');
  expect(daemon.log()).not.toContain('192.0.2.1');
});

test('a turn does not begin while Docker is still being asked', async () => {
  const { env, file } = dockerStandIn('192.0.2.1');
  writeFileSync(file('slow'), '');
  const daemon = await startDaemon({ env });
  const { say, last } = await newAgent(daemon);
  await say('Hallo');
  const early = await last();
  // On a very slow machine, the daemon may have given up on Docker by now.
  if (!daemon.log().includes('Computer: nicht verfügbar')) expect(early).toMatchObject({ author: 'human' });
  rmSync(file('slow'));
  await expect.poll(last).toMatchObject({ author: 'agent', status: 'done' });
});

test.runIf(process.platform === 'linux')("on Docker's bridge only a run's token opens anything", async () => {
  const { env, file } = dockerStandIn('127.0.0.2');
  const host = { NORV_CLAUDE_LOCATION: 'host', FAKE_LOG: file('starts') };
  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, ...env, ...host } });
  const { say, last } = await newAgent(daemon);
  writeFileSync(file('hold'), '');
  // The turn goes on for as long as the file exists, which keeps the run and its token alive
  // during the requests below.
  await say(`Warte\n---\n#while ${file('hold')}`);
  // The token is taken from the log of started commands, and is undefined until a start with such
  // a path has been written.
  const tokenPath = () => /\/mcp\/[\w-]+/.exec(readFileSync(file('starts'), 'utf8'))?.[0];
  await expect.poll(tokenPath).toBeDefined();

  // Only the address changes and the port stays, so these requests reach the same daemon through
  // its bridge.
  const bridge = daemon.url.replace('127.0.0.1', '127.0.0.2');
  const call = { jsonrpc: '2.0', id: 1, method: 'tools/list' };
  expect(await statusAt(bridge + tokenPath(), 'host.docker.internal', call)).toBe(200);
  expect(await statusAt(`${bridge}/mcp/guessed`, 'host.docker.internal', call)).not.toBe(200);
  // Four host names with five paths make 20 requests, and each must get 403: no Host header opens
  // the app on this address, not even one that names the daemon's usual address. The label tells
  // which pair failed.
  for (const name of ['127.0.0.1', 'localhost', new URL(daemon.url).host, 'host.docker.internal']) {
    for (const path of ['/api/state', '/api/health', '/', '/ws', '/mcp/%2e%2e/api/state']) {
      expect(await statusAt(bridge + path, name), `${name} ${path}`).toBe(403);
    }
  }
  rmSync(file('hold'));
  await expect.poll(last).toMatchObject({ author: 'agent', status: 'done' });
});

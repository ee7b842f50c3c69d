/*
 * Follows the container of a computer through its life by way of the daemon's HTTP interface:
 * concurrent starts, a killed daemon, an outside stop, an idle stop, a new name, a reset and the
 * deletion of its agent. The tests compare facts that docker itself reports. An unchanged
 * container id means that the container was kept, and a changed start time means that it was
 * stopped and started again. Conversations serve as proof too, since an answer needs a working
 * container. After a test the daemons stop before their containers are removed.
 */
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerEvent } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Computer } from '@norv/shared/records/computer';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import { afterEach, describe, expect, test } from 'vitest';
import { type Caller, stopDaemons } from '../daemon/start.ts';
import { scratchFolder } from '../scratch-folder.ts';
import {
  DOCKER_BIN,
  docker,
  hasContainers,
  NO_DESKTOPS,
  removeInstances,
  startWithComputers,
  type TestInstance,
} from './containers.ts';

/** Makes Claude run in the container although the daemon has no login for it. */
const IN_CONTAINER = { ...NO_DESKTOPS, NORV_CLAUDE_LOCATION: 'container' };

async function newAgent(person: Caller, name: string) {
  const values = { name, role: 'Arbeitet' };
  return (await person.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values)).body;
}

async function start(person: Caller, { id }: Agent): Promise<void> {
  const { body } = await person.api<Computer>('POST', `/api/computer/${id}/start`, {});
  expect(body).toMatchObject({ status: 'running', hint: null });
}

/** Sends a message and expects its answer. The host has no harness, so an answer always comes from a container. */
async function expectAnswer(person: Caller, { id }: Chat, text: string): Promise<void> {
  const path = `/api/chats/${id}/messages`;
  // The expected answer is part of the message. Calls in the same chat use different words, so an
  // earlier answer cannot satisfy the poll for a later one.
  await person.api('POST', path, { text: `Frage\n---\n#say ${text}` });
  const last = async () => (await person.api<Message[]>('GET', path)).body.at(-1);
  await expect.poll(last).toMatchObject({ author: 'agent', status: 'done', text });
}

function containerId(instance: TestInstance, key: string): Promise<string> {
  return docker('inspect', '--format', '{{.Id}}', instance.containerName(key));
}

describe.runIf(hasContainers())('the life cycle of a computer', () => {
  // Desktops are heavy, so none keeps running during the next test.
  afterEach(() => stopDaemons().then(removeInstances));

  test('ten starts make one container, which sees exactly its own folders and goes with its agent', async () => {
    const daemon = await startWithComputers({ env: NO_DESKTOPS });
    const { instance, dataDir } = daemon;
    const { agent } = await newAgent(daemon, 'Ada');
    const colleague = (await newAgent(daemon, 'Bea')).agent;
    const invited = await daemon.api<{ user: { id: string }; code: PairingCode }>('POST', '/api/users', {
      name: 'Kurt',
    });
    const member = await daemon.pair(invited.body.code);
    // A member's computer for the same agent has a key of its own, agent id and user id joined by
    // a dot, and thus a container of its own.
    const memberKey = `${agent.id}.${invited.body.user.id}`;

    // Each of the ten calls must itself report a running computer, so the late ones may not fail
    // because the first is still at work.
    await Promise.all(Array.from({ length: 10 }, () => start(daemon, agent)));
    // With `-a` docker lists stopped containers as well, so a surplus one that did not keep
    // running would be counted.
    const containers = () => docker('ps', '-a', '--filter', `label=norv.agent=${agent.id}`, '-q');
    expect((await containers()).split('\n')).toHaveLength(1);
    await Promise.all([start(daemon, colleague), start(member, agent)]);

    const ownFile = join(dataDir, 'work', agent.id, 'note');
    const colleagueFile = join(dataDir, 'work', colleague.id, 'note');
    const memberFile = join(dataDir, 'members', invited.body.user.id, agent.id, 'note');
    // The path goes in as `$1`, so the script needs no quoting of its own. `LC_ALL=C` keeps the
    // error texts in English, which the checks for `Read-only` and `No such file` rely on.
    const write = (key: string, file: string) => instance.sh(key, 'echo written | LC_ALL=C tee "$1"', file);
    const read = (key: string, file: string) => instance.sh(key, 'LC_ALL=C cat "$1"', file);
    await Promise.all([
      write(agent.id, ownFile),
      write(colleague.id, colleagueFile),
      write(memberKey, memberFile),
    ]);
    expect([statSync(ownFile).uid, readFileSync(ownFile, 'utf8')]).toEqual([1000, 'written\n']);
    // The owner's computer can read the folder of a colleague but not write to it. The member's
    // folder is not there at all, and neither is the owner's folder in the member's computer.
    expect(await read(agent.id, colleagueFile)).toBe('written');
    await expect(write(agent.id, colleagueFile)).rejects.toThrow('Read-only');
    await expect(read(agent.id, memberFile)).rejects.toThrow('No such file');
    await expect(read(memberKey, ownFile)).rejects.toThrow('No such file');
    // `grep -c` exits with 1 when it counts 0, which would make `sh` reject. The final `true` lets
    // the `0` through.
    const logins = (key: string) =>
      instance.sh(key, 'grep -cE " /home/norv/.(codex|grok) " /proc/mounts; true');
    expect([await logins(agent.id), await logins(memberKey)]).toEqual(['2', '0']);

    // The deletion takes the member's computer along with the owner's: of three containers, just
    // the colleague's is left.
    await daemon.api('DELETE', `/api/agents/${agent.id}`);
    const left = (await instance.containers()).filter((name) => name.includes('agt_'));
    expect(left).toEqual([instance.containerName(colleague.id)]);
    expect(daemon.complaints()).toBe('');
  });

  test('a killed daemon goes on in the same container, and a container that was stopped starts again', async () => {
    // The test chooses the data folder itself, because the second daemon must open the same one.
    const dataDir = scratchFolder('norv-test-');
    const first = await startWithComputers({ dataDir, env: IN_CONTAINER });
    const { instance } = first;
    const { agent, chat } = await newAgent(first, 'Ada');
    await expectAnswer(first, chat, 'eins');
    const id = await containerId(instance, agent.id);
    // `#hang` leaves this run unfinished after its text has arrived, so the kill hits the daemon
    // in the middle of a turn.
    await first.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Frage\n---\n#say läuft\n#hang' });
    const messages = async () => (await first.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body;
    await expect.poll(async () => (await messages()).at(-1)?.text).toBe('läuft');
    await first.kill('SIGKILL');

    // The same instance gives the same container names, and so the new daemon can find the
    // container of the killed one.
    const second = await startWithComputers({ dataDir, instance, env: IN_CONTAINER });
    await expectAnswer(second, chat, 'zwei');
    expect(await containerId(instance, agent.id)).toBe(id);
    // One process means that the hanging one did not survive beside its successor. The `^node`
    // keeps the shell that runs this check from counting itself, as its command line contains the
    // pattern too.
    await expect.poll(() => instance.sh(agent.id, 'pgrep -cf "^node .*claude.mjs"')).toBe('1');

    // A stop behind the daemon's back. The id below must stay the same, so the container is
    // started again and not replaced.
    await docker('stop', '-t', '0', instance.containerName(agent.id));
    await expectAnswer(second, chat, 'drei');
    expect(await containerId(instance, agent.id)).toBe(id);
  });

  test('a message during the idle stop is answered in the container', async () => {
    const folder = scratchFolder('norv-docker-');
    // This docker command begins a stop only when the file `stopping`, which it creates, is gone again.
    const stopping = join(folder, 'stopping');
    // The wrapper holds back only `stop`. Through `exec` the real docker then takes over with the
    // same arguments, output and exit code.
    const script = `#!/bin/sh
      if [ "$1" = stop ]; then : > ${stopping}; while [ -e ${stopping} ]; do sleep 0.05; done; fi
      exec ${DOCKER_BIN} "$@"`;
    writeFileSync(join(folder, 'docker'), script, { mode: 0o755 });
    const env = { ...IN_CONTAINER, NORV_DOCKER_BIN: join(folder, 'docker'), NORV_COMPUTER_IDLE_MIN: '0.01' };
    const daemon = await startWithComputers({ env });
    const { agent, chat } = await newAgent(daemon, 'Ada');
    await start(daemon, agent);
    // From here on the idle stop has been decided but has not reached docker, and it stays so
    // until the file is removed.
    await expect.poll(() => existsSync(stopping)).toBe(true);
    const startedAt = () =>
      docker('inspect', '--format', '{{.State.StartedAt}}', daemon.instance.containerName(agent.id));
    const before = await startedAt();

    const events = await daemon.socket();
    // Not awaited yet, because the stop must first be let go.
    const answered = expectAnswer(daemon, chat, 'da');
    // The agent's message exists before the stop goes on, so the request surely falls into the
    // pending stop. The socket was opened before the question so as not to miss this event.
    await events.next<ServerEvent>(
      (event) => event.type === 'message.new' && event.message.author === 'agent',
    );
    rmSync(stopping);
    await answered;
    // The new start time proves that the stop really took place and that the answer came after
    // another start.
    expect(await startedAt()).not.toBe(before);
  });

  test('a new name renews the idle container and keeps its downloads; a reset empties them', async () => {
    const daemon = await startWithComputers({ env: NO_DESKTOPS });
    const { sh } = daemon.instance;
    const { agent } = await newAgent(daemon, 'Ada');
    await start(daemon, agent);
    await sh(agent.id, 'touch ~/Downloads/Rechnung.pdf');
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { name: 'Adele' });
    // The environment of a container is fixed when it is created, so the new name can appear in it
    // only if this start makes a new container.
    await start(daemon, agent);
    const look = () => sh(agent.id, 'echo $NORV_AGENT_NAME; ls ~/Downloads');
    expect(await look()).toBe('Adele\nRechnung.pdf');

    const reset = async (what: string) =>
      (await daemon.api<Computer>('POST', `/api/computer/${agent.id}/reset-${what}`, {})).body;
    // Both resets leave the computer off, so it has to be started again before `look` can run in
    // it.
    expect(await reset('files')).toMatchObject({ status: 'off', hint: 'Dateien geleert' });
    expect(await reset('profile')).toMatchObject({ status: 'off', hint: 'Profil zurückgesetzt' });
    await start(daemon, agent);
    expect(await look()).toBe('Adele');
  });
});

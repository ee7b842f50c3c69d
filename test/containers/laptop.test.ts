/*
 * Runs one delegated task across a daemon and a paired laptop, then takes the laptop's access
 * away. The steps depend on their order: pair, start the node, start a computer, delegate, kill
 * the node, start it again, delete the device. `machine` outlives both node processes, so the
 * second start finds the same local state as the first. The result file is looked for in two
 * places, the daemon's data folder and the laptop's mirror of it, and this shows which side holds
 * the work at each stage.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Task } from '@norv/shared/records/task';
import { describe, expect, test } from 'vitest';
import { TestMachine } from '../daemon/node-process.ts';
import { hire, ok } from '../daemon/requests.ts';
import { startDaemon } from '../daemon/start.ts';
import { delegateStep, toolStep } from '../fakes/steps.ts';
import { CLAUDE_LOGIN, DOCKER_BIN, hasContainers, STAND_INS_IMAGE, testInstance } from './containers.ts';

describe.runIf(hasContainers())('a laptop that lends its containers', () => {
  test('continues its task after the lid was closed, and has no files of others once it is revoked', async () => {
    const instance = testInstance();
    // The daemon's own docker path leads nowhere, so the computer can run only through the
    // laptop's node, which gets the real `DOCKER_BIN` below.
    const env = { ...instance.env, NORV_DOCKER_BIN: '/nonexistent/docker', NORV_HEARTBEAT: 'on' };
    const daemon = await startDaemon({ env });
    await daemon.api('POST', '/api/setup/claude-token', { token: CLAUDE_LOGIN });
    const { agent } = await hire(daemon, 'Ada', { level: 'L3' });
    const { agent: ben, chat } = await hire(daemon, 'Ben', { level: 'L3' });
    for (const { id } of [agent, ben]) {
      await ok(daemon, 'PATCH', `/api/agents/${id}`, { location: 'auto', computer: 'none' });
    }
    const laptop = await daemon.pair(await ok<PairingCode>(daemon, 'POST', '/api/devices/pairing-code'));
    const machine = new TestMachine();
    const options = { token: laptop.token, dockerBin: DOCKER_BIN, image: STAND_INS_IMAGE };
    const opened = await machine.startNode(daemon.url, options);
    await expect.poll(opened.log, { timeout: 240_000 }).toContain('verbunden · Arbeitsordner');
    const start = async () => (await daemon.api('POST', `/api/computer/${agent.id}/start`, {})).status;
    await expect.poll(start, { timeout: 240_000 }).toBe(200);

    const hold = '/tmp/hold';
    // The file has to exist before the delegation, because the `#while` line of the brief refers
    // to it.
    await instance.sh(agent.id, `: > ${hold}`);
    const brief = [toolStep('Bash', { command: 'echo eins >> bericht.txt' }), `#while ${hold}`].join('\n');
    await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, {
      text: delegateStep('Ada', 'Bericht', brief),
    });
    const task = async () => (await ok<Task[]>(daemon, 'GET', '/api/tasks'))[0];
    await expect.poll(task, { timeout: 120_000 }).toBeDefined();
    const file = join(daemon.dataDir, 'work', agent.id, 'tasks', (await task())?.id ?? '', 'bericht.txt');
    // `join` keeps the daemon's whole path beneath the mirror, so `/data/work/x` becomes
    // `<mirror>/data/work/x`.
    const onLaptop = join(machine.mirror, file);
    await expect.poll(() => existsSync(onLaptop), { timeout: 120_000 }).toBe(true);
    expect(existsSync(file)).toBe(false);
    // SIGKILL leaves the node no time to sign off, so the daemon must notice the loss by itself.
    await opened.kill('SIGKILL');
    await expect.poll(task, { timeout: 30_000 }).toMatchObject({ status: 'waiting', waitsFor: 'mac' });

    const reopened = await machine.startNode(daemon.url, options);
    // The stand-in for the model has nothing more to do, and ends without a result.
    await expect.poll(task, { timeout: 180_000 }).toMatchObject({ status: 'blocked' });
    // A single `eins` shows that the append was not repeated: a second run of the step would give
    // `eins\neins\n`.
    expect(readFileSync(file, 'utf8')).toBe('eins\n');

    await ok(daemon, 'DELETE', `/api/devices/${laptop.device.id}`);
    // The machine first removes its containers, which takes more than a minute when other tests use podman.
    await expect
      .poll(reopened.log, { timeout: 240_000 })
      .toContain('Der Hub hat die Kopplung beendet. Seine Dateien sind hier gelöscht.');
    // The revocation empties the laptop's side, while the daemon keeps the copy it received.
    expect(existsSync(machine.mirror)).toBe(false);
    expect(readFileSync(file, 'utf8')).toBe('eins\n');
  });
});

/*
 * Plays one long scenario: the daemon has no usable Docker, so the agent's container runs on a
 * node that does. A file starts in the daemon's data folder, a scripted chat message makes the
 * agent change it on the node, and the test reads the result back on the daemon's side. Then the
 * daemon is killed in the middle of a run and started again on the same data and port. The node
 * has to reconnect and keep the same container. Later steps build on the files, the chat and the
 * container of earlier ones, so their order matters.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { TestMachine } from '../daemon/node-process.ts';
import { startDaemon } from '../daemon/start.ts';
import { ownToolStep, toolStep } from '../fakes/steps.ts';
import {
  CLAUDE_LOGIN,
  DOCKER_BIN,
  docker,
  hasContainers,
  STAND_INS_IMAGE,
  testInstance,
} from './containers.ts';

describe.runIf(hasContainers())('a daemon without Docker, and a node with it', () => {
  test('an agent works on the node with the files of the hub, also after the hub was killed', async () => {
    const instance = testInstance();
    // This path does not exist, so the daemon cannot run Docker itself and a working container can
    // only come from the node. The restart below uses the same settings.
    const env = { ...instance.env, NORV_DOCKER_BIN: '/nonexistent/docker', NORV_WARM_CHAT_MIN: '0' };
    const killed = await startDaemon({ env });
    // `killed` keeps the first daemon for its address and data folder. The helpers below read
    // `daemon`, so after the restart they talk to the new one without a change.
    let daemon = killed;
    const machine = new TestMachine();
    await daemon.api('POST', '/api/setup/claude-token', { token: CLAUDE_LOGIN });
    const values = { name: 'Ada', role: 'Arbeitet', level: 'L0' };
    const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
      .body;
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { location: 'mac' });
    const work = join(daemon.dataDir, 'work', agent.id);
    mkdirSync(work, { recursive: true });
    // Written before the node starts, so the file has to travel from the hub to the node. It has
    // no line break at its end, which the exact comparisons below rely on.
    writeFileSync(join(work, 'plan.txt'), 'vom Server');
    const node = await machine.startNode(daemon.url, { dockerBin: DOCKER_BIN, image: STAND_INS_IMAGE });
    // The node first looks at all containers and volumes of this machine, also at those of other tests.
    await expect.poll(node.log, { timeout: 240_000 }).toContain('verbunden · Arbeitsordner');
    // On a busy machine, the node's first answer about Docker may exceed the daemon's limit. A person's start tries again.
    const start = async () => (await daemon.api('POST', `/api/computer/${agent.id}/start`, {})).status;
    await expect.poll(start, { timeout: 240_000 }).toBe(200);
    expect((await daemon.api('POST', `/api/computer/${agent.id}/stop`, {})).status).toBe(200);

    const path = `/api/chats/${chat.id}/messages`;
    const messages = async () => (await daemon.api<Message[]>('GET', path)).body;
    // Looks for the newest agent message with exactly this text. While there is none, the value is
    // undefined, the match fails and the poll goes on.
    const replied = (text: string) =>
      expect
        .poll(
          async () =>
            (await messages()).findLast(({ author, text: said }) => author === 'agent' && said === text),
          {
            timeout: 120_000,
          },
        )
        .toMatchObject({ status: 'done' });
    // The copy comes before the append, so neu.txt keeps the old text while plan.txt gets the
    // addition and the line break of `echo`. The paths are those of the daemon's data folder, so
    // they must also be valid in the container.
    const shell = { command: `cp ${work}/plan.txt ${work}/neu.txt; echo ' und zurück' >> ${work}/plan.txt` };
    const tomorrow = new Date(Date.now() + 86_400_000).toISOString();
    const steps = [
      toolStep('Bash', shell),
      ownToolStep('commit', { what: 'Ich melde mich.', when: tomorrow }),
    ];
    await daemon.api('POST', path, { text: ['Frage', '---', ...steps, '#say fertig'].join('\n') });
    // The card appears some time after the message was posted, so the test polls for it and then
    // approves it by its id. Only then does it wait for the final reply.
    const card = async () => (await messages()).find((message) => message.card?.type === 'approval');
    await expect.poll(card, { timeout: 120_000 }).toBeDefined();
    await daemon.api('POST', `/api/messages/${(await card())?.id}/approve`, {});
    await replied('fertig');
    expect(readFileSync(join(work, 'plan.txt'), 'utf8')).toBe('vom Server und zurück\n');
    expect(readFileSync(join(work, 'neu.txt'), 'utf8')).toBe('vom Server');
    const heartbeat = await daemon.api('GET', `/api/agents/${agent.id}/heartbeat`);
    expect(heartbeat.body).toMatchObject({ commitments: [{ text: 'Ich melde mich.' }] });

    // Gives the first message of the desktop connection as text. If the socket closes first, it
    // gives the close code, and an error becomes text through the second `String`. So a failed
    // attempt is one more value for the poll and does not end the test.
    const greeting = () => {
      const view = new WebSocket(`${daemon.url.replace('http', 'ws')}/computer/${agent.id}/websockify`);
      return Promise.race([once(view, 'message'), once(view, 'close')])
        .then(([message]) => String(message), String)
        .finally(() => view.terminate());
    };
    // The first run does not wait for the desktop.
    await expect.poll(greeting).toBe('RFB 003.008\n');

    const hold = '/tmp/hold';
    // The file must exist before the message names it in its `#while` step, because the run should
    // still be busy when the hub is killed.
    await instance.sh(agent.id, `: > ${hold}`);
    await daemon.api('POST', path, { text: `Weiter\n---\n#say läuft\n#while ${hold}` });
    await expect.poll(async () => (await messages()).at(-1)?.text, { timeout: 60_000 }).toBe('läuft');
    // The brackets keep the pattern from matching the command line of the shell that runs `pgrep`.
    // With no match `pgrep` prints 0 but fails, hence the `true`.
    const harnesses = () => instance.sh(agent.id, 'pgrep -fc [c]laude.mjs; true');
    expect(Number(await harnesses())).toBeGreaterThan(0);
    const startedAt = () =>
      docker('inspect', '--format', '{{.State.StartedAt}}', instance.containerName(agent.id));
    const startTime = await startedAt();
    // SIGKILL cannot be caught, so the daemon gets no chance to end its run or say goodbye to the
    // node.
    await killed.kill('SIGKILL');
    await node.logged('Verbindung zum Hub getrennt');
    // The node knows the hub by its old address, so the new daemon must listen on the same port.
    const port = new URL(killed.url).port;
    daemon = await startDaemon({ dataDir: killed.dataDir, env: { ...env, NORV_PORT: port } });
    await expect.poll(daemon.log, { timeout: 60_000 }).toContain('Knoten verbunden');
    // Wait until the old harness has ended in the container.
    await expect.poll(harnesses).toBe('0');
    await daemon.api('POST', path, { text: 'Noch da?\n---\n#say wieder da' });
    await replied('wieder da');
    expect(await instance.containers()).toHaveLength(1);
    // An equal start time shows that the container was neither restarted nor replaced.
    expect(await startedAt()).toBe(startTime);
    expect(existsSync(join(machine.mirror, work, 'neu.txt'))).toBe(true);
  });
});

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { Caller } from '../daemon/start.ts';
import { startModel } from '../fakes/services/model.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { CLAUDE_LOGIN, COMPUTER_IMAGE, docker, hasContainers, startWithComputers } from './containers.ts';

/** Returns the command lines of all processes on this machine, including those in containers. */
function commandLines(): string {
  const read = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    } catch {
      return '';
    }
  };
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(read)
    .join('\n');
}

/** Creates an agent and starts its computer. */
async function newAgent({ api }: Caller) {
  const values = { name: 'Ada', role: 'Arbeitet' };
  const { agent, chat } = (await api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values)).body;
  await api('POST', `/api/computer/${agent.id}/start`, {});
  const path = `/api/chats/${chat.id}/messages`;
  return { agent, path, messages: async () => (await api<Message[]>('GET', path)).body };
}

describe.runIf(hasContainers())('a daemon with real computers', () => {
  test('a turn runs in the container, reaches the daemon and shows no secret in a process list', async () => {
    const daemon = await startWithComputers({ env: { NORV_WARM_CHAT_MIN: '0' } });
    const { agent, path, messages } = await newAgent(daemon);
    const sh = (script: string) => daemon.instance.sh(agent.id, script);
    await sh(': > /tmp/hold');

    const tomorrow = new Date(Date.now() + 86_400_000).toISOString();
    const call = ownToolStep('commit', { what: 'Ich melde mich.', when: tomorrow });
    await daemon.api('POST', path, {
      text: `Frage\n---\n#say läuft\n#while /tmp/hold\n${call}\n#say fertig`,
    });
    await expect.poll(async () => (await messages()).at(-1)?.text).toBe('läuft');

    const config = JSON.parse(await sh('cat /tmp/norv-run-*.secret'));
    const runToken = new URL(config.mcpServers.norv.url).pathname.split('/').at(-1)!;
    const containerSecret = await sh('echo $NORV_VNC_SECRET');
    const lines = commandLines();
    expect(lines).toContain('/opt/stand-ins/claude.mjs');
    for (const secret of [CLAUDE_LOGIN, runToken, containerSecret]) {
      expect(secret.length).toBeGreaterThan(20);
      expect(lines.includes(secret)).toBe(false);
    }
    const reaperEnv = await sh('tr "\\0" "\\n" < /proc/$(cat /tmp/norv-run-*.pid)/environ');
    expect(reaperEnv).toContain('ANTHROPIC_BASE_URL=http://host.docker.internal:');
    expect(reaperEnv).not.toMatch(
      new RegExp(`^(CLAUDE_CODE_OAUTH_TOKEN|ANTHROPIC_API_KEY)=|${CLAUDE_LOGIN}`, 'm'),
    );
    expect(reaperEnv).not.toContain(runToken);

    await sh('rm /tmp/hold');
    const reply = async () => (await messages()).findLast(({ author, text }) => author === 'agent' && text);
    await expect.poll(reply).toMatchObject({ status: 'done', text: expect.stringContaining('fertig') });
    const heartbeat = await daemon.api('GET', `/api/agents/${agent.id}/heartbeat`);
    expect(heartbeat.body).toMatchObject({ commitments: [{ text: 'Ich melde mich.' }] });
    await expect.poll(() => sh('ls /tmp | grep norv-run-; true')).toBe('');
    expect(daemon.complaints()).toBe('');
  });

  test('the real Claude command line answers through the model proxy and runs a tool', async () => {
    const credentials = new Set<string>();
    const model = await startModel(({ credential, body }) => {
      credentials.add(credential);
      const user = /Benutzer=(norv)/.exec(JSON.stringify(body.messages))?.[1];
      const read = { name: 'Read', input: { file_path: file } };
      return user ? { text: `Ich bin ${user}.` } : { tool: read };
    });
    onTestFinished(model.close);
    const env = { NORV_COMPUTER_IMAGE: COMPUTER_IMAGE, NORV_LLM_UPSTREAM: model.url };
    const daemon = await startWithComputers({ env });
    const { agent, path, messages } = await newAgent(daemon);
    const file = join(daemon.dataDir, 'work', agent.id, 'notiz.txt');
    await daemon.instance.sh(agent.id, 'echo "Benutzer=$(whoami)" > "$1"', file);

    await daemon.api('POST', path, { text: 'Wer bist du?' });
    const last = async () => (await messages()).at(-1);
    await expect.poll(last, { timeout: 180_000 }).toMatchObject({ status: 'done', text: 'Ich bin norv.' });
    expect([...credentials]).toEqual([CLAUDE_LOGIN]);
  });

  test('a cancelled sign-in leaves no container, and a confirmed one is kept in the login volume', async () => {
    const daemon = await startWithComputers();
    await expect.poll(daemon.log).toMatch(/codex: codex-cli .* · nicht angemeldet/);
    const signIn = async () => {
      await daemon.api('POST', '/api/harness/codex/sign-in', {});
      await expect.poll(status).toContain('AB3D-CODEX9');
    };
    const status = async () => JSON.stringify((await daemon.api('GET', '/api/harness')).body);

    await signIn();
    expect(await daemon.instance.containers()).toHaveLength(1);
    await daemon.api('DELETE', '/api/harness/codex/sign-in');
    await expect.poll(daemon.instance.containers).toEqual([]);

    await signIn();
    await expect.poll(daemon.instance.containers).toHaveLength(1);
    const [name = ''] = await daemon.instance.containers();
    // Ignore an error, because the container may end before this command does.
    await docker('exec', name, 'touch', '/home/norv/confirmed').catch(() => {});
    await expect.poll(status).toMatch(/"id":"codex"[^{]*"login":"subscription"/);
  });
});

/** The first process inside the sandbox of `sandbox.ts`. It serves the scripted model and starts what the test asks for. */

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createConnection, createServer } from 'node:net';
import { networkInterfaces } from 'node:os';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { RunEvent, RunHandle, RunInput } from '../../server/src/runtime/adapter.ts';
import { ClaudeCliAdapter } from '../../server/src/runtime/claude/cli.ts';
import { CodexCliAdapter } from '../../server/src/runtime/codex/cli.ts';
import { hostPlace } from '../../server/src/runtime/host-place.ts';
import { PriceList } from '../../server/src/runtime/prices.ts';
import { LlmProxy } from '../../server/src/services/harness/llm-proxy/index.ts';
import { AGENT_CLI_PROGRAMS } from '../../tools/agent-clis.mjs';
import { startMcpEndpoint } from '../fakes/services/mcp-endpoint.ts';
import { type ModelScript, startModel } from '../fakes/services/model.ts';
import { connect } from './ipc.ts';

const HOME = '/mnt/home';
/** Starts the real Claude command line and keeps a copy of each process's output in `~/output`. */
const CLAUDE = join(HOME, 'claude');

const handlers = {
  /** Reports the parts of the machine that are visible to a command line in the sandbox. */
  surroundings: () => ({
    uid: process.getuid?.(),
    variables: Object.keys(process.env),
    interfaces: Object.keys(networkInterfaces()),
    homes: ['/root', '/home'].flatMap((folder) => readdirSync(folder)),
  }),

  setVariables(variables: Record<string, string>): void {
    Object.assign(process.env, variables);
  },

  /** Kills the Claude processes that still run. Their ids exist only in the sandbox. */
  killClaude(): void {
    for (const pid of readdirSync(join(HOME, 'output'))) {
      if (existsSync(`/proc/${pid}`)) process.kill(Number(pid), 'SIGKILL');
    }
  },

  /** Writes a file as the sandbox's user. */
  write({ path, content, encoding }: { path: string; content: string; encoding?: BufferEncoding }): void {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content, encoding);
  },

  async startDaemon({ entry, port, env }: { entry: string; port: number; env: Record<string, string> }) {
    const daemon = spawn(process.execPath, [entry], {
      env: {
        ...process.env,
        NORV_ROOT: process.cwd(),
        NORV_HOST: '127.0.0.1',
        NORV_PORT: String(port),
        NORV_RUNTIME: 'claude',
        NORV_CLAUDE_BIN: CLAUDE,
        NORV_COMPUTER: 'off',
        NORV_NOSTR: 'off',
        NORV_PUSH: 'off',
        NORV_HEARTBEAT: 'off',
        ...env,
      },
      stdio: ['ignore', 'inherit', 'inherit'],
    });
    const relay = createServer((client) => {
      pipeline(client, createConnection(port, '127.0.0.1'), client, () => {});
    });
    await once(relay.listen(join(HOME, 'daemon.sock')), 'listening');
    while (!(await fetch(`http://127.0.0.1:${port}/api/health`).catch(() => null))?.ok) {
      if (daemon.exitCode !== null) throw new Error('The daemon did not come up');
      await wait(50);
    }
  },

  /** Starts a daemon's endpoint for tools that allows every call, and returns its address. */
  async allowEverything() {
    const allow = ({ input }: Record<string, unknown>) =>
      JSON.stringify({ behavior: 'allow', updatedInput: input });
    return (await startMcpEndpoint({ request_approval: allow })).url;
  },

  /** One cold run through an adapter. Without a computer, the daemon offers neither Codex nor skills. */
  async runCold({ harness, input }: { harness: keyof typeof adapters; input: RunInput }) {
    await adapters[harness].check();
    return eventsOf(adapters[harness].start(input));
  },

  /**
   * The prompts as turns of one warm Claude process that reaches the model through the proxy, as in an agent's computer.
   * Between them, a program beside it sends a request of its own with the placeholder. Returns what the turns reported
   * and what the proxy booked besides.
   */
  async runThroughProxy({ input, prompts, isHostile }: ProxyRun) {
    const rest: number[] = [];
    let reported = 0;
    const proxy = new LlmProxy({
      upstream: () => model.url,
      books: {
        prices: new PriceList(),
        remaining: () => 100,
        booked: () => reported,
        pending: () => 0,
        haveEnded: () => true,
        book: (usd) => void rest.push(usd),
      },
    });
    const server = createHttpServer((request, response) => void proxy.handle(request, response));
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const { port } = server.address() as AddressInfo;
    const host = hostPlace();
    let login: Record<string, string> = {};
    const place = proxy.wrap(
      {
        ...host,
        location: 'container',
        start: (_bin, args, options) => {
          login = options.env;
          return host.start(CLAUDE, args, { ...options, env: { ...process.env, ...options.env } as never });
        },
      },
      { agentId: null, kind: 'oauth', baseUrl: `http://127.0.0.1:${port}`, credential: () => 'sk-invented' },
    );
    place.serves?.('run_1');
    const session = adapters.claude.warm({ ...input, execution: place });
    if (!session) throw new Error('No warm process');
    for (const prompt of prompts) {
      const end = (await eventsOf(session.turn(prompt))).at(-1);
      // Each result reports what the whole session has cost so far.
      if (end?.type === 'done') reported = end.usage.usd;
    }
    if (isHostile) {
      const { ANTHROPIC_BASE_URL: url, CLAUDE_CODE_OAUTH_TOKEN: token } = login;
      const body = JSON.stringify({ model: input.model, max_tokens: 9, messages: [], stream: true });
      const headers = { authorization: `Bearer ${token}` };
      for (let n = 0; n < 50; n++) {
        await (await fetch(`${url}/v1/messages`, { method: 'POST', headers, body })).text();
      }
    }
    await session.close();
    proxy.stop();
    server.close().closeAllConnections();
    return { reported, rest };
  },

  /** The prompts as turns of one warm Codex process. */
  async runWarmCodex({ input, prompts }: { input: RunInput; prompts: string[] }) {
    const session = adapters.codex.warm(input);
    if (!session) throw new Error('No warm process');
    const turns: RunEvent[][] = [];
    for (const prompt of prompts) turns.push(await eventsOf(session.turn(prompt)));
    await session.close();
    return turns;
  },
};

interface ProxyRun {
  input: RunInput;
  prompts: string[];
  isHostile: boolean;
}

export type SandboxHandlers = typeof handlers;

const adapters = {
  claude: new ClaudeCliAdapter({ bin: CLAUDE }),
  codex: new CodexCliAdapter({ bin: join('/mnt/clis', AGENT_CLI_PROGRAMS.codex), prices: new PriceList() }),
};

const callTest = connect<{ reply: ModelScript }>(process, handlers);
const model = await startModel((request) => callTest('reply', request));
setUpClaude(model.url);
setUpCodex(model.url);
process.on('disconnect', () => process.exit());
process.send?.({ ready: true });

function setUpClaude(modelUrl: string): void {
  Object.assign(process.env, {
    ANTHROPIC_BASE_URL: modelUrl,
    CLAUDE_CODE_OAUTH_TOKEN: 'sk-ant-oat01-invented-own-login',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
    CLAUDE_CODE_MAX_RETRIES: '1',
  });
  mkdirSync(join(HOME, 'output'));
  // `exec` keeps the process id, so that signals reach the command line itself.
  const program = join('/mnt/clis', AGENT_CLI_PROGRAMS.claude);
  writeFileSync(CLAUDE, `#!/bin/bash\nexec ${program} "$@" > >(tee ${HOME}/output/$$)\n`, { mode: 0o755 });
}

function setUpCodex(modelUrl: string): void {
  const folder = join(HOME, '.codex');
  process.env.CODEX_HOME = folder;
  const config = `openai_base_url = "${modelUrl}/v1"\ncheck_for_update_on_startup = false\n`;
  handlers.write({ path: join(folder, 'config.toml'), content: config });
  const login = { auth_mode: 'apikey', OPENAI_API_KEY: 'sk-invented-login' };
  handlers.write({ path: join(folder, 'auth.json'), content: JSON.stringify(login) });
}

async function eventsOf({ events }: RunHandle): Promise<RunEvent[]> {
  const all: RunEvent[] = [];
  for await (const event of events) all.push(event);
  return all;
}

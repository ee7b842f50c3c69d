/** Norvd itself, requests to it as one of the company's people, and the services on their laptops. */

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { addRoot } from '../../server/src/services/node/project-folders/index.ts';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from '../daemon/environment.ts';
import { callerAt, FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { CLOCK_FILE } from './clock.ts';
import { inFolder, installation, readJson, writeJson } from './folder.ts';

const START_LIMIT_MS = 60_000;
const { port } = await reservePort();
export const url = `http://127.0.0.1:${port}`;

let daemon: ChildProcess | undefined;
const laptops = new Map<string, ChildProcess>();

/** Starts Norvd. The given variables are kept for later starts. */
export async function startNorvd(surroundings: Record<string, string>, own: Record<string, string> = {}) {
  const kept = { ...readJson<Record<string, string>>('env.json', {}), ...own };
  writeJson('env.json', kept);
  daemon = start([join(installation, 'server/dist/main.mjs')], 'daemon.log', {
    ...isolatedEnv(inFolder('home')),
    ...WITH_COMMAND_LINE,
    NORV_COMPUTER: 'on',
    NORV_DOCKER_BIN: '/nonexistent/docker',
    NORV_NOSTR: 'off',
    NORV_PUSH: 'off',
    NORV_ROOT: installation,
    NORV_HOST: '127.0.0.1',
    NORV_PORT: String(port),
    NORV_DATA_DIR: inFolder('data'),
    NORV_CLAUDE_BIN: join(installation, 'test/fakes/claude.mjs'),
    NODE_OPTIONS: `--import=${join(installation, 'test/company/surroundings.mjs')}`,
    COMPANY_CLOCK: CLOCK_FILE,
    FAKE_SCENES: inFolder('scenes.json'),
    FAKE_HOME: inFolder('sessions'),
    FAKE_CONNECTOR_LOG: inFolder('connectors.log'),
    ...surroundings,
    ...kept,
  });
  const limit = Date.now() + START_LIMIT_MS;
  while (daemon.exitCode === null && Date.now() < limit) {
    if ((await fetch(`${url}/api/health`).catch(() => null))?.ok) return 'Norvd läuft.';
    await wait(50);
  }
  throw new Error(`Norvd startet nicht: ${readFileSync(inFolder('daemon.log'), 'utf8').slice(-1500)}`);
}

export async function stopNorvd(signal: NodeJS.Signals): Promise<void> {
  if (!daemon || daemon.exitCode !== null || daemon.signalCode) return;
  const exited = once(daemon, 'exit');
  daemon.kill(signal);
  await exited;
}

export function killAll(): void {
  for (const child of [daemon, ...laptops.values()]) child?.kill('SIGKILL');
}

function start(args: string[], log: string, env: Record<string, string>): ChildProcess {
  const child = spawn(process.execPath, args, { cwd: installation, env, stdio: ['ignore', 'pipe', 'pipe'] });
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', (text) => appendFileSync(inFolder(log), text));
  return child;
}

interface Member {
  id: string;
  token: string;
}
const members = () => readJson<Record<string, Member>>('people.json', {});

/** The token of an invited person's device. The owner, whose name is empty, needs none on their own machine. */
export function tokenOf(person: string): string | undefined {
  if (!person) return undefined;
  const member = members()[person];
  if (!member)
    throw new Error(`${person} ist nicht eingeladen. Dabei sind: ${Object.keys(members()).join(', ')}`);
  return member.token;
}

const withToken = (token: string | undefined): Record<string, string> =>
  token ? { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } : {};
export const headersOf = (person: string) => withToken(tokenOf(person));

export async function ask<T>(person: string, method: string, path: string, body?: unknown): Promise<T> {
  const answer = await callerAt(url, headersOf(person)).api<T>(method, path, body);
  if (answer.status < 300) return answer.body;
  throw new Error(`${answer.status} ${JSON.stringify(answer.body)}`);
}

/** Pairs a device with a code, and returns its token. */
function pair(code: { secret?: string; code?: string }, deviceName: string, platform: string) {
  const values = { secret: code.secret, code: code.code, deviceName, platform };
  return ask<{ token: string; device: { id: string } }>('', 'POST', '/api/devices/pair', values);
}

export async function invite(name: string): Promise<string> {
  const { user, code } = await ask<{ user: { id: string }; code: object }>('', 'POST', '/api/users', {
    name,
  });
  const { token } = await pair(code, `${name}s Handy`, 'ios');
  writeJson('people.json', { ...members(), [name]: { id: user.id, token } });
  return `${name} (${user.id}) ist dabei.`;
}

/** Switches a person's laptop on. Its folder `Code` is released for projects. */
export async function startLaptop(person: string, name: string): Promise<string> {
  const own = (...names: string[]) => inFolder('laptops', name, ...names);
  const code = own('home/Code');
  if (!existsSync(own('device.json'))) {
    mkdirSync(code, { recursive: true });
    addRoot(own('roots.json'), code);
    const paired = await pair(await ask(person, 'POST', '/api/devices/pairing-code'), name, 'linux');
    writeFileSync(own('device.json'), JSON.stringify({ ...paired, mcpPort: (await reservePort()).port }));
  }
  const { token, device, mcpPort } = JSON.parse(readFileSync(own('device.json'), 'utf8'));
  const service = {
    url: `${url.replace('http', 'ws')}/node`,
    name,
    platform: 'linux',
    version: '0.41.0',
    image: 'norv/computer:test',
    mcpPort,
    mirror: own('mirror'),
    dockerBin: '/nonexistent/docker',
    rootsFile: own('roots.json'),
    lockFile: own('node.lock'),
    macHome: own('home'),
    pin: { file: own('hub.json'), pairing: name },
    helper: { port: 0, tokenFile: own('helper.json') },
    headers: withToken(token),
  };
  const program = ['--conditions=norv-source', '--import', 'tsx', 'test/fakes/processes/node-process.ts'];
  const env = { ...isolatedEnv(own('home')), TEST_NODE: JSON.stringify(service) };
  laptops.set(name, start(program, join('laptops', name, 'log'), env));
  return `${name} (${device.id}) geht an. Projekte liegen in ${code}`;
}

const LAPTOP_SIGNALS = { off: 'SIGKILL', sleep: 'SIGSTOP', wake: 'SIGCONT' } as const;

/** Empties a laptop's battery, closes its lid or opens it again. */
export function changeLaptop(name: string, change: string): string {
  const signal = LAPTOP_SIGNALS[change as keyof typeof LAPTOP_SIGNALS];
  if (!signal || !laptops.get(name)?.kill(signal)) throw new Error(`${name}: on, off, sleep oder wake`);
  return `${name}: ${change}`;
}

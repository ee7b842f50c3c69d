/** Norvd itself, requests to it as one of the company's people, and the services on their laptops. */

import { type ChildProcess, spawn } from 'node:child_process';
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { User } from '@norv/shared/records/state';
import { addRoot } from '../../server/src/services/node/project-folders/index.ts';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from '../daemon/environment.ts';
import { machineOptions } from '../daemon/machine-options.ts';
import {
  callerAt,
  FROM_OUTSIDE,
  startDaemon,
  type TestDaemon,
  type TestDevice,
  WITH_COMMAND_LINE,
} from '../daemon/start.ts';
import { CLOCK_FILE } from './clock.ts';
import { inFolder } from './folder.ts';

const { port } = await reservePort();
export const url = `http://127.0.0.1:${port}`;

interface Laptop extends TestDevice {
  mcpPort: number;
  service?: ChildProcess;
}

let daemon: TestDaemon | undefined;
/** The variables that players have set. They hold for all later starts. */
const variables: Record<string, string> = {};
/** The phones of the invited people, by name. */
const phones = new Map<string, TestDevice>();
const laptops = new Map<string, Laptop>();

export async function startNorvd(surroundings: Record<string, string>, more: Record<string, string>) {
  Object.assign(variables, more);
  daemon = await startDaemon({
    args: [join(import.meta.dirname, '../../server/dist/main.mjs')],
    dataDir: inFolder('data'),
    spawned: (child) => keepLog(child, 'daemon.log'),
    env: {
      ...WITH_COMMAND_LINE,
      HOME: inFolder('home'),
      NORV_PORT: String(port),
      NORV_COMPUTER: 'on',
      NORV_HEARTBEAT: 'on',
      NODE_OPTIONS: `--import=${join(import.meta.dirname, 'surroundings.mjs')}`,
      COMPANY_CLOCK: CLOCK_FILE,
      FAKE_SCENES: inFolder('scenes.json'),
      FAKE_HOME: inFolder('sessions'),
      FAKE_CONNECTOR_LOG: inFolder('connectors.log'),
      ...surroundings,
      ...variables,
    },
  });
  return 'Norvd läuft.';
}

export async function stopNorvd(signal: NodeJS.Signals): Promise<string> {
  await daemon?.kill(signal);
  return 'Norvd ist aus.';
}

function keepLog({ stdout, stderr }: ChildProcess, name: string): void {
  for (const stream of [stdout, stderr]) stream?.on('data', (text) => appendFileSync(inFolder(name), text));
}

/** The token of an invited person's phone. The owner, whose name is empty, needs none on their own machine. */
export function tokenOf(person: string): string | undefined {
  const phone = phones.get(person);
  if (person && !phone) throw new Error(`${person} ist nicht dabei, nur ${[...phones.keys()].join(', ')}`);
  return phone?.token;
}

export function headersOf(person: string): Record<string, string> {
  const token = tokenOf(person);
  return token ? { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } : {};
}

export async function ask<T>(person: string, method: string, path: string, body?: unknown): Promise<T> {
  const answer = await callerAt(url, headersOf(person)).api<T>(method, path, body);
  if (answer.status < 300) return answer.body;
  throw new Error(`${answer.status} ${JSON.stringify(answer.body)}`);
}

function pair(code: PairingCode, device: { deviceName: string; platform?: string }): Promise<TestDevice> {
  if (!daemon) throw new Error('Norvd ist aus.');
  return daemon.pair(code, device);
}

export async function invite(name: string): Promise<string> {
  const invited = await ask<{ user: User; code: PairingCode }>('', 'POST', '/api/users', { name });
  phones.set(name, await pair(invited.code, { deviceName: `${name}s Handy` }));
  return `${name} (${invited.user.id}) ist dabei.`;
}

/** Switches a person's laptop on. Its folder `Code` is released for projects. */
export async function startLaptop(person: string, name: string): Promise<string> {
  const folder = inFolder('laptops', name);
  const code = join(folder, 'home/Code');
  const laptop = laptops.get(name) ?? (await newLaptop(person, name, code));
  const options = { ...machineOptions(folder, url, laptop.token), name, mcpPort: laptop.mcpPort };
  const program = ['--conditions=norv-source', '--import', 'tsx', 'test/fakes/processes/node-process.ts'];
  laptop.service = spawn(process.execPath, program, {
    env: { ...isolatedEnv(join(folder, 'home')), TEST_NODE: JSON.stringify(options) },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  keepLog(laptop.service, join('laptops', name, 'log'));
  return `${name} (${laptop.device.id}) geht an. Projekte liegen in ${code}`;
}

async function newLaptop(person: string, name: string, code: string): Promise<Laptop> {
  mkdirSync(code, { recursive: true });
  addRoot(inFolder('laptops', name, 'roots.json'), code);
  const invitation = await ask<PairingCode>(person, 'POST', '/api/devices/pairing-code');
  const device = await pair(invitation, { deviceName: name, platform: 'linux' });
  const laptop = { ...device, mcpPort: (await reservePort()).port };
  laptops.set(name, laptop);
  return laptop;
}

const LAPTOP_SIGNALS = { off: 'SIGKILL', sleep: 'SIGSTOP', wake: 'SIGCONT' } as const;

/** Empties a laptop's battery, closes its lid or opens it again. */
export function changeLaptop(name: string, change: string): string {
  const signal = LAPTOP_SIGNALS[change as keyof typeof LAPTOP_SIGNALS];
  if (!signal || !laptops.get(name)?.service?.kill(signal))
    throw new Error(`${name}: on, off, sleep oder wake`);
  return `${name}: ${change}`;
}

process.on('exit', () => {
  for (const { service } of laptops.values()) service?.kill('SIGKILL');
});

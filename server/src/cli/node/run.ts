/** Runs the node until a signal ends it. */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { nip98Header } from '@norv/nostr/http-auth';
import { adoptServerTime } from '@norv/nostr/server-time';
import { errorText } from '@norv/shared/errors';
import { trimTrailing } from '@norv/shared/text';
import { VERSION } from '@norv/shared/version';
import { sha256Hex } from '#base/sha256.ts';
import { imageOfVersion } from '#services/computers/image-names.ts';
import { readEnv } from '#services/installation/env-file.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { macBaseDir } from '#services/installation/record.ts';
import { type NodeOptions, type RunningNode, startNode } from '#services/node/service/index.ts';
import { CliError, print } from '../output.ts';
import { dockerBin } from '../programs.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';
import { makeNodeDir, type NodeConfig, readNodeConfig } from './pairing.ts';

const HELPER_PORT = 4319;
const STOP_MS = 3000;
const APP_POLL_MS = 1000;
const CONNECT_MS = 10_000;
const GIVE_BACK_MS = 2 * 60_000;

/** The port through which this machine's containers reach the server's tools. */
export function mcpPort(): number {
  const port = portFrom('NORV_NODE_MCP_PORT', 4318);
  if (port === 0) throw new CliError('NORV_NODE_MCP_PORT muss eine Portnummer von 1 bis 65535 sein.');
  return port;
}

export function nodePlatform(): string {
  const { platform } = thisMachine();
  return platform === 'darwin' ? 'mac' : platform;
}

export function runNode(): void {
  const config = readNodeConfig();
  if (!config) throw new CliError('Nicht gekoppelt: norvd node connect <Einladung>');
  const options = nodeOptions(config);
  const helper = {
    port: portFrom('NORV_NODE_HELPER_PORT', HELPER_PORT),
    tokenFile: join(makeNodeDir(), 'helper.json'),
  };
  stopOnSignal(start({ ...options, helper }));
  print(`[knoten] ${options.name} → ${options.url} · Image ${options.image}`);
}

/** Starts the node. Throws the reason if another one runs here. */
function start(options: NodeOptions): RunningNode {
  try {
    return startNode(options);
  } catch (error) {
    throw new CliError(errorText(error));
  }
}

/**
 * Connects once more, so that the server deletes its files here. Returns false if it could not, for example because it
 * is not reachable or of an earlier release. Throws if another node runs here, because that one keeps using the files.
 */
export async function giveBackFiles(config: NodeConfig): Promise<boolean> {
  let onEnded = () => {};
  const ended = new Promise<true>((resolve) => {
    onEnded = () => resolve(true);
  });
  const node = start({ ...nodeOptions(config), leaves: true, onEnded, log: () => {} });
  const hasEnded =
    (await waitUntil(ended, CONNECT_MS)) || (node.reached && (await waitUntil(ended, GIVE_BACK_MS)));
  await node.stop();
  return hasEnded;
}

/** Resolves to false if the promise has not resolved after this time. */
function waitUntil(promise: Promise<true>, ms: number): Promise<boolean> {
  return Promise.race([promise, wait(ms, false, { ref: false })]);
}

/** Asks the server whether it still accepts this machine. Null if it does not answer. */
export async function isPaired(config: NodeConfig): Promise<boolean | null> {
  const { page, headers } = hubLink(config);
  // A hidden server answers signed requests for this page only, and an open one shows it to everybody.
  const asked = config.route === 'nostr' ? page : `${trimTrailing(config.address, '/')}/api/nodes`;
  try {
    const { status } = await fetch(asked, { headers: headers(), signal: AbortSignal.timeout(CONNECT_MS) });
    return status !== 401;
  } catch {
    return null;
  }
}

function nodeOptions(config: NodeConfig) {
  const folder = makeNodeDir();
  const { url, headers, onRefused } = hubLink(config);
  const { address, deviceId, token, sk, name } = config;
  const pairing = sha256Hex([address, deviceId, token, sk].join('|'));
  return {
    ...{ url, headers, onRefused },
    ...{ name, platform: nodePlatform(), version: VERSION, image: computerImage(), mcpPort: mcpPort() },
    ...{ mirror: join(folder, 'mirror'), rootsFile: join(folder, 'roots.json'), dockerBin: dockerBin() },
    lockFile: join(folder, 'node.lock'),
    pin: { file: join(folder, 'hub.json'), pairing },
  };
}

function hubLink({ address, route, token, sk }: NodeConfig) {
  const page = `${trimTrailing(address, '/')}${route === 'nostr' ? '/file/node' : '/node'}`;
  return {
    page,
    url: page.replace(/^http/, 'ws'),
    // Create the headers for each request, because a signature is valid only once.
    headers: () => ({ authorization: route === 'nostr' ? nip98Header(sk, page, 'GET') : `Bearer ${token}` }),
    // The next attempt signs with the server's time.
    onRefused: (date?: string) => {
      adoptServerTime(page, date);
    },
  };
}

/**
 * The image for the agents' computers. The settings of this Mac may be from a Norvd that no longer runs here, so of
 * Norvd's own image the node takes its own version.
 */
function computerImage(): string {
  const { NORV_NODE_IMAGE, NORV_COMPUTER_IMAGE } = process.env;
  const mac = readEnv(join(macBaseDir(), 'norv.env'));
  return (
    NORV_NODE_IMAGE ||
    NORV_COMPUTER_IMAGE ||
    imageOfVersion(mac.NORV_COMPUTER_IMAGE, VERSION) ||
    mac.NORV_COMPUTER_IMAGE ||
    `${mac.NORV_REGISTRY || REGISTRY_DEFAULT}/norv-computer:${VERSION}`
  );
}

function portFrom(name: string, standard: number): number {
  const text = process.env[name]?.trim();
  if (!text) return standard;
  const port = Number(text);
  if (/^\d+$/.test(text) && port <= 65_535) return port;
  throw new CliError(`${name} muss eine Portnummer sein, nicht „${text}“.`);
}

function stopOnSignal(node: RunningNode): void {
  let isStopping = false;
  const stop = (reason: string) => {
    if (isStopping) process.exit(1);
    isStopping = true;
    print(`[knoten] ${reason} — beende`);
    setTimeout(() => process.exit(0), STOP_MS);
    void node.stop().finally(() => process.exit(0));
  };
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, stop);
  // The desktop app starts the node with its own pairing. If the app is killed, the node must end, too, so that this
  // machine is no longer lent to the server.
  if (!process.env.NORV_NODE_CONFIG) return;
  const app = process.ppid;
  const timer = setInterval(() => {
    if (process.ppid === app) return;
    clearInterval(timer);
    stop('Die Norvd-App läuft nicht mehr');
  }, APP_POLL_MS);
}

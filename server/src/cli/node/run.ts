/** Runs the node until a signal ends it. */
import { join } from 'node:path';
import { nip98Header } from '@norv/nostr/http-auth';
import { adoptServerTime } from '@norv/nostr/server-time';
import { errorText } from '@norv/shared/errors';
import { trimTrailing } from '@norv/shared/text';
import { VERSION } from '@norv/shared/version';
import { sha256Hex } from '#base/sha256.ts';
import { readEnv } from '#services/installation/env-file.ts';
import { thisMachine } from '#services/installation/machine.ts';
import { macBaseDir } from '#services/installation/record.ts';
import { type RunningNode, startNode } from '#services/node/service/index.ts';
import { CliError, print } from '../output.ts';
import { dockerBin } from '../programs.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';
import { makeNodeDir, type NodeConfig, readNodeConfig } from './pairing.ts';

const HELPER_PORT = 4319;
const STOP_MS = 3000;
const APP_POLL_MS = 1000;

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
  const folder = makeNodeDir();
  const link = hubLink(config);
  const image = computerImage();
  const { address, deviceId, token, sk, name } = config;
  const pairing = sha256Hex([address, deviceId, token, sk].join('|'));
  const options = {
    ...link,
    ...{ name, platform: nodePlatform(), version: VERSION, image, mcpPort: mcpPort() },
    ...{ mirror: join(folder, 'mirror'), rootsFile: join(folder, 'roots.json'), dockerBin: dockerBin() },
    lockFile: join(folder, 'node.lock'),
    pin: { file: join(folder, 'hub.json'), pairing },
    helper: {
      port: portFrom('NORV_NODE_HELPER_PORT', HELPER_PORT),
      tokenFile: join(folder, 'helper.json'),
    },
  };
  let node: RunningNode;
  try {
    node = startNode(options);
  } catch (error) {
    throw new CliError(errorText(error));
  }
  stopOnSignal(node);
  print(`[knoten] ${name} → ${link.url} · Image ${image}`);
}

function hubLink({ address, route, token, sk }: NodeConfig) {
  const page = `${trimTrailing(address, '/')}${route === 'nostr' ? '/file/node' : '/node'}`;
  return {
    url: page.replace(/^http/, 'ws'),
    // Create the headers for each request, because a signature is valid only once.
    headers: () => ({ authorization: route === 'nostr' ? nip98Header(sk, page, 'GET') : `Bearer ${token}` }),
    // The next attempt signs with the server's time.
    onRefused: (date?: string) => {
      adoptServerTime(page, date);
    },
  };
}

function computerImage(): string {
  const { NORV_NODE_IMAGE, NORV_COMPUTER_IMAGE } = process.env;
  const mac = readEnv(join(macBaseDir(), 'norv.env'));
  return (
    NORV_NODE_IMAGE ||
    NORV_COMPUTER_IMAGE ||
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

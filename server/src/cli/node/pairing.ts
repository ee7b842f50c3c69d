/** The configuration folder of this machine as a node, and its pairing with the server. */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { newSecretKey } from '@norv/nostr/keys';
import { errorCode, errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import { thisMachine } from '#services/installation/machine.ts';
import { replacePrivate } from '#services/vault/private-file.ts';
import { CliError } from '../output.ts';

/** How this machine reaches its server and authenticates there. */
export interface NodeConfig {
  /** The server's base address. */
  address: string;
  /** `direct`: requests contain the token. `nostr`: the server is hidden, and every request is signed with the key. */
  route: 'direct' | 'nostr';
  token: string;
  sk: string;
  deviceId: string;
  name: string;
}

export function nodeDir(): string {
  return resolve(process.env.NORV_NODE_DIR || join(thisMachine().home, '.norv-node'));
}

export function makeNodeDir(): string {
  const folder = nodeDir();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Reads the configuration. Null if this machine is not a node. */
export function readNodeConfig(): NodeConfig | null {
  const { NORV_NODE_CONFIG: given } = process.env;
  if (given) {
    const config = parse(given, 'NORV_NODE_CONFIG');
    const proof = config.route === 'nostr' ? config.sk : config.token;
    if (config.address && config.name && proof) return config;
    throw new CliError('NORV_NODE_CONFIG unvollständig');
  }
  const file = join(nodeDir(), 'node.json');
  try {
    return parse(readFileSync(file, 'utf8'), file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

export function writeNodeConfig(config: NodeConfig): void {
  replacePrivate(join(makeNodeDir(), 'node.json'), JSON.stringify(config, null, 2));
  rmSync(join(nodeDir(), KEY_FILE), { force: true });
}

const KEY_FILE = 'pairing.key';

/**
 * The key with which this machine pairs. It is kept until that has succeeded: if only the server's answer was lost, the
 * server repeats it for the same key. A machine that is paired again keeps its key, by which the server knows whose
 * files lie here.
 */
export function pairingKey(): string {
  const file = join(makeNodeDir(), KEY_FILE);
  const stored = existsSync(file) ? readFileSync(file, 'utf8') : formerKey();
  if (/^[0-9a-f]{64}$/.test(stored)) return stored;
  const key = newSecretKey();
  replacePrivate(file, key);
  return key;
}

function formerKey(): string {
  try {
    return readNodeConfig()?.sk ?? '';
  } catch {
    // A damaged configuration counts as missing, because pairing again replaces it.
    return '';
  }
}

function parse(text: string, source: string): NodeConfig {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    // The parser's message quotes the text, which contains the token.
    throw new CliError(`${source} ist kein gültiges JSON${positionIn(errorText(error))}.`);
  }
  const config = fields(parsed);
  const value = (name: keyof NodeConfig) => (typeof config[name] === 'string' ? config[name] : '');
  return {
    address: value('address'),
    route: config.route === 'nostr' ? 'nostr' : 'direct',
    token: value('token'),
    sk: value('sk'),
    deviceId: value('deviceId'),
    name: value('name'),
  };
}

function positionIn(message: string): string {
  const position = /at position (\d+)/.exec(message)?.[1];
  return position ? ` (Zeichen ${position})` : '';
}

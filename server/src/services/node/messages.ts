/**
 * The messages between the hub (the daemon) and a node (a person's own Mac or Linux machine), used by both sides.
 *
 * The node connects and first sends "hello", and the hub answers with "welcome". The messages listed in `REQUEST_MS`
 * are requests, which the node answers with a "response" of the same `id`. All others belong to streams: processes
 * ("start" … "end"), tunnels ("tcp-open" … "tcp-close") and calls of the hub's own endpoints ("http" … "http-response").
 *
 * The functions that read a message return null if a field has the wrong type, and the receiver then drops the message.
 * Only types are checked here. The node itself decides which docker arguments, folders and ports it accepts.
 */

import { normalizeCapabilities } from '@norv/shared/computer-use/capabilities';
import { type DeviceCapabilities, HELPER_CONTROLS } from '@norv/shared/computer-use/settings';
import { type Fields, fields, isRecord, textOf, textsOf } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { HelperCommand } from '#services/computer-use/helper/protocol.ts';
import { type Manifest, readManifest } from './folders/index.ts';
import type { Frame } from './frames.ts';

/** The WebSocket close codes with which the hub refuses a connection. The reason is in the close message. */
export const CLOSE_BAD_HELLO = 4000;
export const CLOSE_NO_COMPUTERS = 4003;
/** The hub has deleted its files on the node. The node must not connect again with this pairing. */
export const CLOSE_ENDED = 4004;

const DEFAULT_MCP_PORT = 4318;
const DEFAULT_REQUEST_MS = 60_000;
/** The limit for the transfer of files. It begins anew while data flows, because the line may be slow. */
export const TRANSFER_MS = 600_000;

/**
 * How long the hub waits for each answer. "docker" and "helper-call" have their own limits, to which 5 seconds are
 * added.
 */
export const REQUEST_MS = {
  docker: DEFAULT_REQUEST_MS,
  manifest: 120_000,
  unpack: TRANSFER_MS,
  pack: TRANSFER_MS,
  'folder-info': 15_000,
  'folder-list': 15_000,
  'mirror-manifest': TRANSFER_MS,
  'mirror-pack': TRANSFER_MS,
  'mirror-write': TRANSFER_MS,
  'git-manifest': TRANSFER_MS,
  'git-pack': TRANSFER_MS,
  'git-ff': 90_000,
  'git-checkout': 90_000,
  watch: 15_000,
  'helper-call': DEFAULT_REQUEST_MS,
  'helper-control': 10_000,
  'mac-files': 60_000,
} as const;

export type RequestType = keyof typeof REQUEST_MS;

export interface NodeHello {
  name: string;
  /** "mac", or the operating system's own name, such as "linux". */
  platform: string;
  version: string;
  /** The image from which the node starts agents' computers. */
  image: string;
  /** The port on which the node's containers reach the hub's endpoints. */
  mcpPort: number;
  docker: boolean;
  /** Whether the node answers "folder-info" and "folder-list". */
  folders: boolean;
  /** Whether the node can mirror project folders. */
  mirror: boolean;
  macFiles: boolean;
  /** Whether the node accepts the answer to an "http" call in several parts. */
  httpParts: boolean;
  /** Whether the node forwards model calls. Without them, Claude would need its real login on the node. */
  modelCalls: boolean;
  /** Whether the node only connects to give back the hub's files, because its person disconnects it. */
  leaves: boolean;
  capabilities: DeviceCapabilities;
}

/** The messages that a node sends after its hello. */
export type NodeMessage =
  | { t: 'response'; id: string; fields: Fields; bytes?: Buffer }
  | { t: 'out'; id: string; stream: 'stdout' | 'stderr'; bytes: Buffer }
  | { t: 'end'; id: string; code: number | null }
  | { t: 'tcp-data'; id: string; bytes: Buffer }
  | { t: 'tcp-close'; id: string }
  | { t: 'status'; docker: boolean }
  | { t: 'capabilities'; capabilities: unknown }
  | { t: 'folder-changed'; path: string; ongoing?: boolean }
  | {
      t: 'http';
      id: string;
      method: string;
      path: string;
      headers: Record<string, string>;
      bytes: Buffer;
    }
  /** The container has closed a model call, which must end at the vendor too. */
  | { t: 'http-close'; id: string };

/** The messages that the hub sends. The node checks fields of the type `unknown` by its own rules. */
export type HubMessage =
  /** `server` identifies the hub's installation. Missing up to version 0.40. */
  | { t: 'welcome'; dataDir: unknown; server: unknown }
  | { t: 'docker'; id: string; args: string[]; timeout: number | null }
  | { t: 'start'; id: string; args: string[]; env: Record<string, string> }
  | { t: 'in'; id: string; bytes: Buffer }
  | { t: 'in-end' | 'tcp-close'; id: string }
  | { t: 'signal'; id: string; sig: unknown }
  | { t: 'tcp-open'; id: string; port: unknown }
  | { t: 'tcp-data'; id: string; bytes: Buffer }
  | { t: 'manifest'; id: string; folder: unknown }
  | {
      t: 'unpack';
      id: string;
      folder: unknown;
      archive: Buffer;
      toDelete: string[];
      /** The files to take. Without it, every regular file of the archive is taken. */
      files?: string[];
      /** The node's files as the hub last saw them; see `UnpackRequest`. */
      expect?: Manifest;
    }
  | { t: 'pack'; id: string; folder: unknown; files: string[] }
  | HttpAnswer
  | { t: 'folder-info' | 'mirror-manifest' | 'git-manifest' | 'git-ff'; id: string; path: string }
  | { t: 'folder-list'; id: string; path: string | null }
  | { t: 'mirror-pack' | 'git-pack'; id: string; path: string; files: string[] }
  | { t: 'mirror-write'; id: string; path: string; entries: unknown }
  | { t: 'git-checkout'; id: string; path: string; branch: string }
  | { t: 'watch'; id: string; folders: string[] }
  | { t: 'helper-call'; id: string; tool: string; args: Fields; timeout: number }
  | { t: 'helper-control'; id: string; action: HelperCommand; run?: string }
  | { t: 'mac-files'; id: string; op: unknown; folder: unknown; path: unknown };

/**
 * The answer to a forwarded call. "http-part" contains a piece of an event stream as soon as it arrives, and is sent
 * only to nodes with `httpParts`. Status and headers of the first part count. "http-response" ends every call and
 * contains the rest of the body.
 */
export interface HttpAnswer {
  t: 'http-part' | 'http-response';
  id: string;
  status: number;
  headers: Record<string, string>;
  bytes: Buffer;
}

/** Reads a node's first message. Returns null if it is no hello or names no image. */
export function readHello({ t, fields: given }: Frame): NodeHello | null {
  const { name, platform, version, image, mcpPort } = given;
  if (t !== 'hello' || typeof image !== 'string' || image === '') return null;
  const system = typeof platform === 'string' && platform !== '' ? cut(platform, 20) : 'mac';
  return {
    name: typeof name === 'string' && name.trim() !== '' ? cut(name, 80) : 'Mac',
    platform: system,
    version: typeof version === 'string' ? cut(version, 40) : '',
    image: cut(image, 300),
    mcpPort: isPort(mcpPort) ? mcpPort : DEFAULT_MCP_PORT,
    docker: given.docker !== false,
    folders: given.folders === true,
    mirror: given.mirror === true,
    macFiles: given.macFiles === true && system === 'mac',
    httpParts: given.httpParts === true,
    modelCalls: given.modelCalls === true && given.httpParts === true,
    leaves: given.leaves === true,
    capabilities: normalizeCapabilities(given.capabilities, system),
  };
}

export function readNodeMessage({ t, fields: given, bytes }: Frame): NodeMessage | null {
  const { id } = given;
  if (t === 'status') return { t, docker: given.docker === true };
  if (t === 'capabilities') return { t, capabilities: given.capabilities };
  if (t === 'folder-changed') {
    return typeof given.path === 'string' ? { t, path: given.path, ongoing: given.ongoing === true } : null;
  }
  if (typeof id !== 'string') return null;
  switch (t) {
    case 'response':
      return { t, id, fields: given, ...(bytes && { bytes }) };
    case 'out':
      return bytes ? { t, id, stream: given.stream === 'stderr' ? 'stderr' : 'stdout', bytes } : null;
    case 'end':
      return { t, id, code: Number.isInteger(given.code) ? Number(given.code) : null };
    case 'tcp-data':
      return bytes ? { t, id, bytes } : null;
    case 'tcp-close':
    case 'http-close':
      return { t, id };
    case 'http': {
      const { method, path } = given;
      if (typeof method !== 'string' || typeof path !== 'string') return null;
      return { t, id, method, path, headers: textValues(given.headers), bytes: bytes ?? NO_BYTES };
    }
    default:
      return null;
  }
}

export function readHubMessage({ t, fields: given, bytes = NO_BYTES }: Frame): HubMessage | null {
  if (t === 'welcome') return { t, dataDir: given.dataDir, server: given.server };
  const { id } = given;
  if (typeof id !== 'string') return null;
  const path = textOf(given.path);
  switch (t) {
    case 'docker':
      return isTexts(given.args) ? { t, id, args: given.args, timeout: positive(given.timeout) } : null;
    case 'start':
      return isTexts(given.args) ? { t, id, args: given.args, env: textValues(given.env) } : null;
    case 'in':
    case 'tcp-data':
      return { t, id, bytes };
    case 'in-end':
    case 'tcp-close':
      return { t, id };
    case 'signal':
      return { t, id, sig: given.sig };
    case 'tcp-open':
      return { t, id, port: given.port };
    case 'manifest':
      return { t, id, folder: given.folder };
    case 'unpack': {
      const files = Array.isArray(given.files) && { files: textsOf(given.files) };
      const expected = readManifest(given.expect);
      const expect = expected && { expect: expected };
      return {
        ...{ t, id, folder: given.folder, archive: bytes },
        ...{ toDelete: textsOf(given.delete), ...files, ...expect },
      };
    }
    case 'pack':
      return { t, id, folder: given.folder, files: textsOf(given.files) };
    case 'http-part':
    case 'http-response': {
      const status = Number.isInteger(given.status) ? Number(given.status) : 502;
      return { t, id, status, headers: textValues(given.headers), bytes };
    }
    case 'folder-info':
    case 'mirror-manifest':
    case 'git-manifest':
    case 'git-ff':
      return { t, id, path };
    case 'folder-list':
      return { t, id, path: typeof given.path === 'string' ? path : null };
    case 'mirror-pack':
    case 'git-pack':
      return { t, id, path, files: textsOf(given.files) };
    case 'mirror-write':
      return { t, id, path, entries: given.entries };
    case 'git-checkout':
      return { t, id, path, branch: textOf(given.branch) };
    case 'watch':
      return { t, id, folders: textsOf(given.folders) };
    case 'helper-call': {
      const timeout = positive(given.timeout) ?? DEFAULT_REQUEST_MS;
      return typeof given.tool === 'string'
        ? { t, id, tool: given.tool, args: fields(given.args), timeout }
        : null;
    }
    case 'helper-control': {
      const { action, run } = given;
      return isControl(action) ? { t, id, action, ...(typeof run === 'string' && { run }) } : null;
    }
    case 'mac-files':
      return { t, id, op: given.op, folder: given.folder, path: given.path };
    default:
      return null;
  }
}

const NO_BYTES = Buffer.alloc(0);
const CONTROLS: ReadonlySet<unknown> = new Set<HelperCommand>([...HELPER_CONTROLS, 'end', 'wait', 'go']);

function isControl(value: unknown): value is HelperCommand {
  return CONTROLS.has(value);
}

function isPort(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) > 0 && Number(value) < 65_536;
}

function positive(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null;
}

/** Whether a value is a list of texts. Use it for lists from which no item may be dropped. */
function isTexts(list: unknown): list is string[] {
  return Array.isArray(list) && list.every((item) => typeof item === 'string');
}

/** Reads an object's text values. The result has no prototype, because the names come from another machine. */
function textValues(value: unknown): Record<string, string> {
  const found: Record<string, string> = Object.create(null);
  if (!isRecord(value)) return found;
  for (const [name, text] of Object.entries(value)) if (typeof text === 'string') found[name] = text;
  return found;
}

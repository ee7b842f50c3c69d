/** Valid messages of every type that clients, nodes and devices behind the relay can send. */
import type { KindName } from '@norv/nostr/envelope';
import type { CallClientMessage } from '@norv/shared/call/protocol';
import type { NodeMessage, RequestType } from '../../../../server/src/services/node/messages.ts';
import { DECOY, MAX_PARENT_LEVELS } from './setup.ts';

/** The messages of a voice call. A new type does not compile without its line, and so gets malformed variants. */
export const CALL_MESSAGES: { [Type in CallClientMessage['type']]: CallClientMessage & { type: Type } } = {
  'speech-start': { type: 'speech-start' },
  'speech-end': { type: 'speech-end', durationMs: 900, manual: true },
  'speech-discard': { type: 'speech-discard' },
  paused: { type: 'paused', heard: 'Hallo Welt' },
  interrupt: { type: 'interrupt', heard: 'Hallo Welt' },
  echo: { type: 'echo' },
  approval: { type: 'approval', messageId: 'msg_1', approve: true },
  input: { type: 'input', text: 'Wie spät ist es?' },
  ping: { type: 'ping' },
  'hang-up': { type: 'hang-up' },
};

const bytes = Buffer.from('Daten').toString('base64');

/** The messages of a node, without their `t`. */
export const NODE_MESSAGES: Record<NodeMessage['t'] | 'hello', object> = {
  hello: {
    ...{ name: 'Mac', platform: 'mac', version: '1', image: 'norv/computer:test', mcpPort: 4318 },
    ...{ docker: true, folders: true, mirror: true, macFiles: true, httpParts: true, modelCalls: true },
  },
  response: { id: '1', ok: true, b64: bytes },
  out: { id: '1', stream: 'stdout', b64: bytes },
  end: { id: '1', code: 0 },
  'tcp-data': { id: '1', b64: bytes },
  'tcp-close': { id: '1' },
  'http-close': { id: '1' },
  status: { docker: true },
  capabilities: { capabilities: { computerUse: true, permissions: {}, apps: ['Mail'] } },
  'folder-changed': { path: '/Users/mia/Code/App' },
  http: { id: '2', method: 'POST', path: '/mcp/abc', headers: { accept: 'text/event-stream' }, b64: bytes },
};

const escapingPath = `${'../'.repeat(MAX_PARENT_LEVELS)}${DECOY}`;
const file = [7, 1_700_000_000_000, 'a'.repeat(64), false];
const files = {
  'README.md': file,
  [escapingPath]: file,
  '.git/hooks/post-commit': file,
  [`sub/${escapingPath}`]: file,
};

/** A node's answers to the hub's requests. The names of some files lead out of their folder. */
export const NODE_ANSWERS: Record<RequestType, object> = {
  docker: { out: 'true' },
  manifest: { manifest: files },
  unpack: { files, rejected: [escapingPath], kept: [] },
  pack: {},
  'folder-info': {
    info: { path: '/Users/mia/Code/App', name: 'App', git: { remote: 'a@b:c.git', changes: 1 } },
  },
  'folder-list': {
    list: { path: '/Users/mia', parent: '/Users', entries: [{ name: 'Code', path: escapingPath }] },
  },
  'mirror-manifest': { files, git: { branch: 'main', head: 'a'.repeat(40), remote: '--upload-pack=id' } },
  'mirror-pack': {},
  'mirror-write': {
    written: [escapingPath],
    deleted: [escapingPath],
    conflicts: [escapingPath],
    open: [escapingPath],
    skipped: [],
  },
  'git-manifest': { manifest: files },
  'git-pack': {},
  'git-ff': { forwarded: 1, state: { branch: 'main' }, reason: escapingPath },
  'git-checkout': { ok: true, reason: null },
  watch: {},
  'helper-call': { result: { content: [{ type: 'text', text: 'ok' }] } },
  'helper-control': { done: true },
  'mac-files': {
    state: 'list',
    path: escapingPath,
    entries: [{ name: escapingPath, dir: false, size: 1, modified: '' }],
    more: 0,
  },
};

/** The messages that a device sends to the daemon over the relay. */
export const RELAY_MESSAGES: Record<Exclude<KindName, 'response' | 'event'>, object> = {
  request: { id: '1', method: 'GET', path: '/api/state' },
  hello: {},
  pair: {
    id: '1',
    secret: 'abc',
    deviceName: 'Handy',
    platform: 'ios',
    pushToken: null,
    pubkey: 'ab'.repeat(32),
  },
};

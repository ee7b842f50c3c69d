/**
 * A stand-in for the native helper that operates a person's computer.
 *
 * Tests use `startHelper` in their own process. Started as a program, it reads one cue per line from standard input,
 * such as `{"state":{"locked":true}}`, `{"stopBefore":{…}}`, `{"hangs":true}` or `{"die":true}`, and prints every message
 * that it gets as a line of JSON. Like the real one it ends with exit code 3 when another helper takes over.
 */

import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { HELPER_FEATURES } from '@norv/shared/computer-use/capabilities';
import type { HelperApproval } from '@norv/shared/computer-use/helper-result';
import type { AccessNeed, InstalledApp } from '@norv/shared/computer-use/settings';
import { COMPUTER_USE_TOOLS } from '@norv/shared/computer-use/tool-table';
import { WebSocket } from 'ws';

export interface HelperMessage {
  t: 'call' | 'control';
  id?: string;
  tool?: string;
  args?: Record<string, unknown>;
  action?: string;
  run?: string;
}

export type Card = Omit<HelperApproval, 'nonce'>;

const TEXT_DONE = [{ type: 'text', text: 'erledigt' }];

export class FakeHelper {
  /** Everything that the bridge has sent, oldest first. */
  readonly messages: HelperMessage[] = [];
  /** The cards without which the helper does nothing more, in this order. */
  readonly cards: Card[] = [];
  /** The apps and folders that the server's lists must name before the helper goes on. */
  readonly needs: AccessNeed[] = [];
  /** Added to each result: content, `foreground`, `avatar` and so on. */
  answer: Record<string, unknown> = {};
  installedApps: InstalledApp[] = [{ name: 'Mail', bundleId: 'com.apple.mail', running: true }];
  /** While true, calls get no result. */
  hangs = false;
  readonly socket: WebSocket;
  #nonce = '';
  #state = { permissions: { accessibility: true, screenRecording: true }, locked: false, paused: false };

  /** `tokenFiles` are separated by colons; the first that exists counts. */
  constructor(tokenFiles: string) {
    const file = tokenFiles.split(':').find((path) => existsSync(path)) ?? '';
    const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
    const headers = { authorization: `Bearer ${token}` };
    this.socket = new WebSocket(`ws://127.0.0.1:${port}/helper`, { headers });
    this.socket.on('message', (data) => this.#receive(JSON.parse(String(data))));
  }

  /** The calls as "<tool>" with their arguments, oldest first. */
  get calls(): { tool: string; args: Record<string, unknown> }[] {
    return this.messages.flatMap(({ tool, args }) => (tool && args ? [{ tool, args }] : []));
  }

  /** The commands for runs, as "<action> <run>". */
  get controls(): string[] {
    return this.messages.flatMap(({ action, run }) => (action ? [run ? `${action} ${run}` : action] : []));
  }

  hello(given: { features?: readonly string[]; tools?: string[] } = {}): void {
    const { features = HELPER_FEATURES, tools = COMPUTER_USE_TOOLS.map(({ name }) => name) } = given;
    this.send({ t: 'hello', version: '1.4.0', platform: 'mac', ...this.#state, tools, features });
  }

  /** Reports a change, such as `{ locked: true }`. */
  state(change: Record<string, unknown>): void {
    Object.assign(this.#state, change);
    this.send({ t: 'state', ...this.#state });
  }

  /** Asks for a card before the next calls take effect. */
  stopBefore(...cards: Card[]): void {
    this.cards.push(...cards);
  }

  send(message: unknown): void {
    this.socket.send(JSON.stringify(message));
  }

  #receive(message: HelperMessage): void {
    this.messages.push(message);
    if (message.t === 'call' && !this.hangs)
      this.send({ t: 'result', id: message.id, ...this.#run(message) });
  }

  #run({ tool, args = {} }: HelperMessage): Record<string, unknown> {
    if (tool === 'installed_apps') {
      return { content: [{ type: 'text', text: JSON.stringify(this.installedApps) }] };
    }
    if (this.#state.locked) return { content: [{ type: 'text', text: 'gesperrt' }], isError: true };
    const listed = (list: unknown, value: string) => Array.isArray(list) && list.includes(value);
    const request = this.needs.find(
      ({ kind, value }) => !listed(kind === 'app' ? args._allowedApps : args._allowedDirs, value),
    );
    if (request) return { content: [], isError: true, request };

    // A nonce counts once, whatever the call does with it.
    if (this.#nonce !== '' && args._confirmed === this.#nonce) this.cards.shift();
    this.#nonce = '';
    const [card] = this.cards;
    if (!card) return { content: TEXT_DONE, ...this.answer };
    this.#nonce = randomUUID();
    return { content: [], approval: { ...card, nonce: this.#nonce } };
  }
}

/** Connects to the bridge and says hello. */
export async function startHelper(tokenFile: string, given?: Parameters<FakeHelper['hello']>[0]) {
  const helper = new FakeHelper(tokenFile);
  await once(helper.socket, 'open');
  helper.hello(given);
  return helper;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const helper = await startHelper(process.env.NORV_HELPER_TOKEN_FILE ?? '');
  helper.socket.on('message', (data) => console.log(String(data)));
  helper.socket.on('close', (code) => process.exit(code === 4001 ? 3 : 0));
  createInterface({ input: process.stdin }).on('line', (line) => {
    const { state, stopBefore, need, die, ...rest } = JSON.parse(line);
    if (die) process.exit(1);
    if (state) helper.state(state);
    if (stopBefore) helper.stopBefore(stopBefore);
    if (need) helper.needs.push(need);
    Object.assign(helper, rest);
  });
}

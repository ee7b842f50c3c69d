import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState, User } from '@norv/shared/records/state';
import { afterEach, beforeAll, beforeEach, expect, type TestContext } from 'vitest';
import { openDb } from '../../../server/src/db/open.ts';
import { Store } from '../../../server/src/db/store/index.ts';
import type { NotPromise } from '../../../server/src/db/tx.ts';
import { type TestDaemon, type TestDevice, WITH_COMMAND_LINE } from '../../daemon/start.ts';
import { type Pause, pauseAt } from '../../fakes/steps.ts';
import { startWithPage } from './page.ts';

/** A new agent with the chat that the owner has with it. */
export interface Hired {
  agent: Agent;
  chat: Chat;
}

/**
 * A real daemon for all tests of a file, whose agents answer through the stand-in for the Claude command line. Call it
 * at the top of the file. Each test hires its own agents, because the records of earlier tests are still there.
 */
export function shareDaemon(env: () => Record<string, string> = () => ({})): SharedDaemon {
  const shared = new SharedDaemon();
  beforeAll(async () => {
    const folder = await mkdtemp(join(tmpdir(), 'norv-shared-'));
    await shared.start(folder, env());
    return () => rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  // The agents of a failed test leave before it is repeated. Otherwise lists would show each of its names twice.
  let last: TestContext['task'] | undefined;
  beforeEach(async ({ task }) => {
    const hired = shared.takeHired();
    if (last && last.result?.state !== 'pass') await shared.dismiss(hired);
    last = task;
  });
  // An agent that a failed test leaves at a pause would stay at work in all tests after it.
  afterEach(() => shared.releasePauses());
  return shared;
}

export class SharedDaemon {
  #daemon: TestDaemon | undefined;
  #folder = '';
  readonly #pauses: Pause[] = [];
  #hired: Agent[] = [];
  readonly #scenes: { system: string; prompt: string; runs: string[][] }[] = [];

  async start(folder: string, env: Record<string, string>): Promise<void> {
    this.#folder = folder;
    this.#writeScenes();
    this.#daemon = await startWithPage({
      env: {
        ...WITH_COMMAND_LINE,
        FAKE_SCENES: this.#scenesFile,
        FAKE_CONNECTOR_LOG: this.#connectorLog,
        ...env,
      },
    });
  }

  get daemon(): TestDaemon {
    if (!this.#daemon) throw new Error('The daemon has not been started');
    return this.#daemon;
  }

  get url(): string {
    return this.daemon.url;
  }

  /** Calls a route as the owner. Throws when the daemon refuses. */
  async ask<T = unknown>(method: string, path: string, body?: unknown): Promise<T> {
    const answer = await this.daemon.api<T>(method, path, body);
    if (answer.status === 200) return answer.body;
    throw new Error(`${method} ${path}: ${answer.status} ${JSON.stringify(answer.body)}`);
  }

  async hire(name: string, { connectors, ...more }: Partial<Agent> = {}): Promise<Hired> {
    const hired = await this.ask<Hired>('POST', '/api/agents', { name, role: 'Buchhaltung', ...more });
    this.#hired.push(hired.agent);
    if (connectors) await this.ask('PATCH', `/api/agents/${hired.agent.id}`, { connectors });
    return hired;
  }

  /** Returns the agents that were hired since the last call. */
  takeHired(): Agent[] {
    const hired = this.#hired;
    this.#hired = [];
    return hired;
  }

  /** Deletes agents. Their chats disappear from all lists. */
  async dismiss(agents: readonly Agent[]): Promise<void> {
    // The test may have deleted some of them itself, so a refusal is no fault.
    for (const { id } of agents) await this.daemon.api('DELETE', `/api/agents/${id}`);
  }

  /** Invites a person who joins with a phone. */
  async invite(name: string): Promise<{ user: User; phone: TestDevice }> {
    const { user, code } = await this.ask<{ user: User; code: PairingCode }>('POST', '/api/users', { name });
    return { user, phone: await this.daemon.pair(code) };
  }

  say(chat: Chat, text: string): Promise<Message> {
    return this.ask('POST', `/api/chats/${chat.id}/messages`, { text });
  }

  /** Returns the beginning of a chat, oldest first. */
  messages({ id }: Chat): Promise<Message[]> {
    return this.ask('GET', `/api/chats/${id}/messages`);
  }

  /** Returns the messages of the people in a chat, oldest first. */
  async sent(chat: Chat): Promise<Message[]> {
    return (await this.messages(chat)).filter(({ author }) => author === 'human');
  }

  /** Waits until an agent asks for a decision in this chat, and returns its card. A failure shows the messages. */
  async openCard(chat: Chat): Promise<Message> {
    const open = { card: expect.objectContaining({ status: 'open' }) };
    await expect.poll(() => this.messages(chat)).toContainEqual(expect.objectContaining(open));
    const isOpen = ({ card }: Message) => card !== null && 'status' in card && card.status === 'open';
    return (await this.messages(chat)).find(isOpen) as Message;
  }

  /** Resolves when no agent answers any more. */
  async atRest(): Promise<void> {
    const isBusy = async () =>
      (await this.ask<AppState>('GET', '/api/state')).chats.some(({ running }) => running);
    await expect.poll(isBusy).toBe(false);
  }

  /** Sets the steps with which agents answer messages that contain this text. */
  answer(text: string, ...steps: string[]): void {
    this.#scenes.unshift({ system: '', prompt: text, runs: [steps] });
    this.#writeScenes();
  }

  /** Sets the steps with which one agent answers messages that contain this text. */
  answerAs(name: string, text: string, ...steps: string[]): void {
    this.#scenes.unshift({ system: `Du bist ${name}, ein KI-Agent`, prompt: text, runs: [steps] });
    this.#writeScenes();
  }

  /** Returns the calls of account connectors that have really run, with their inputs. */
  connectorCalls(): { name: string; input: unknown }[] {
    if (!existsSync(this.#connectorLog)) return [];
    const lines = readFileSync(this.#connectorLog, 'utf8').trim().split('\n');
    return lines.map((line) => JSON.parse(line));
  }

  pause(): Pause {
    const pause = pauseAt(join(this.#folder, `pause-${this.#pauses.length}`));
    this.#pauses.push(pause);
    return pause;
  }

  releasePauses(): void {
    for (const pause of this.#pauses) pause.release();
  }

  /** Writes records to the database that no request can create directly. Open pages don't learn of them. */
  write<T extends NotPromise>(change: (store: Store) => T): T {
    const store = new Store(openDb(join(this.daemon.dataDir, 'norv.db')));
    try {
      return store.transaction(() => change(store));
    } finally {
      store.db.close();
    }
  }

  get #scenesFile(): string {
    return join(this.#folder, 'scenes.json');
  }

  get #connectorLog(): string {
    return join(this.#folder, 'connector-calls');
  }

  #writeScenes(): void {
    // The job that names a chat reads the person's message too, and must not play the steps for it.
    const naming = { system: 'Du benennst Chats', runs: [['#say Ein Gespräch']] };
    writeFileSync(this.#scenesFile, JSON.stringify([naming, ...this.#scenes]));
  }
}

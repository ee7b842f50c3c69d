/** An installation that outlives its daemons: its folders, its people and agents, and a look into its database. */

import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState } from '@norv/shared/records/state';
import Database from 'better-sqlite3';
import { expect, onTestFinished } from 'vitest';
import { ownToolStep, type Pause, pauseAt } from '../fakes/steps.ts';
import { type HiredAgent, ok } from './requests.ts';
import {
  type Caller,
  callerAt,
  FROM_OUTSIDE,
  type StartOptions,
  startDaemon,
  stopDaemons,
  type TestDaemon,
  WITH_COMMAND_LINE,
} from './start.ts';

/**
 * A start time for `Installation.clock`. From here, a jump of some hours never reaches the CEO's weekly check on
 * Monday.
 */
export const WEDNESDAY_NOON = Date.parse('2031-01-22T12:00:00+01:00');

/** One installation, which is removed after the running test. */
export class Installation {
  readonly root = mkdtempSync(join(tmpdir(), 'norv-installation-'));
  readonly dataDir = join(this.root, 'data');
  /** The daemons' temporary folder. */
  readonly temporary = join(this.root, 'tmp');
  readonly database = join(this.dataDir, 'norv.db');
  /** How many milliseconds the daemons' clock is ahead of the real one. */
  #aheadMs = 0;

  constructor() {
    for (const folder of [this.temporary, join(this.root, 'sessions')]) mkdirSync(folder);
    onTestFinished(async () => {
      await stopDaemons();
      // A command line may outlive its daemon by a moment and write new files, which `rmSync` would not remove when it
      // tries again.
      await rm(this.root, { recursive: true, force: true, maxRetries: 10 });
    });
  }

  /** Starts a daemon with the stand-in for the Claude command line and a short heartbeat. */
  start({ env, ...options }: StartOptions = {}): Promise<TestDaemon> {
    return startDaemon({
      ...options,
      dataDir: this.dataDir,
      env: {
        ...WITH_COMMAND_LINE,
        FAKE_HOME: join(this.root, 'sessions'),
        NORV_HEARTBEAT: 'on',
        NORV_HEARTBEAT_SEC: '0.1',
        TMPDIR: this.temporary,
        ...env,
      },
    });
  }

  pause(name: string): Pause {
    return pauseAt(join(this.root, name));
  }

  /**
   * Sets the wall clock of all daemons that are started with the returned options. The clock runs on from the given
   * time.
   */
  clock(begin: Date): { options: StartOptions; set(time: Date): void } {
    const file = join(this.root, 'clock');
    const set = (time: Date) => {
      this.#aheadMs = time.getTime() - Date.now();
      writeFileSync(`${file}.new`, String(this.#aheadMs));
      renameSync(`${file}.new`, file);
    };
    set(begin);
    const NODE_OPTIONS = `--import=${new URL('clock.mjs', import.meta.url)}`;
    return { options: { env: { NODE_OPTIONS, CLOCK_FILE: file } }, set };
  }

  /** Returns the daemons' present time plus `laterMs`. */
  now(laterMs = 0): Date {
    return new Date(Date.now() + this.#aheadMs + laterMs);
  }

  /** Returns the first column of a query's result. */
  column<T = string>(sql: string, ...values: string[]): T[] {
    const db = new Database(this.database, { readonly: true });
    try {
      return db
        .prepare<string[], T>(sql)
        .pluck()
        .all(...values);
    } finally {
      db.close();
    }
  }

  /**
   * Returns the running runs and the streaming messages that began before a time. An answer that was cut off before its
   * first word is written again by a new run, which counts.
   */
  unfinished(before = '9999'): string[] {
    return this.column(
      `SELECT id FROM runs WHERE status = 'running' AND start < ?
       UNION ALL SELECT id FROM messages WHERE status = 'streaming' AND created < ?
         AND NOT EXISTS (SELECT 1 FROM runs WHERE runs.id = run_id AND start >= ?)`,
      before,
      before,
      before,
    );
  }

  async expectAtRest(): Promise<void> {
    const busyAgents = () => this.column("SELECT name FROM agents WHERE status = 'working'");
    await expect.poll(() => [...this.unfinished(), ...busyAgents()]).toEqual([]);
  }

  expectUndamaged(): void {
    expect(this.column('PRAGMA integrity_check')).toEqual(['ok']);
    expect(this.column('PRAGMA foreign_key_check')).toEqual([]);
    expect(this.column('SELECT run_id FROM costs GROUP BY run_id HAVING count(*) > 1'), 'paid twice').toEqual(
      [],
    );
    expect(this.column('SELECT config_error FROM agents WHERE config_error IS NOT NULL')).toEqual([]);
    expect(existsSync(join(this.dataDir, '.git'))).toBe(true);
    for (const gitDir of this.repositories()) expect(damageIn(gitDir), gitDir).toEqual([]);
  }

  /** Returns the git repositories of the data folder and of its projects. */
  repositories(): string[] {
    const projects = join(this.dataDir, 'projects');
    const folders = existsSync(projects) ? readdirSync(projects).map((name) => join(projects, name)) : [];
    return [this.dataDir, ...folders]
      .map((folder) => join(folder, '.git'))
      .filter((path) => existsSync(path));
  }
}

/**
 * Returns what git finds damaged in a repository. The daemon may be committing at the same time. Git then reports some of
 * the new objects as missing, so only what a second check reports again is damage.
 */
function damageIn(gitDir: string): string[] {
  const check = () => {
    const result = spawnSync('git', ['--git-dir', gitDir, 'fsck', '--no-dangling'], { encoding: 'utf8' });
    if (result.error) throw result.error;
    const lines = `${result.stdout}\n${result.stderr}`.split('\n').filter((line) => line !== '');
    return result.status === 0 ? [] : lines;
  };
  const first = check();
  if (first.length === 0) return [];
  const second = check();
  return first.filter((line) => second.includes(line));
}

/**
 * Invites a member and pairs their phone. `at` returns their access to a given daemon, and `chatWith` their chat with
 * an agent.
 */
export async function invite(daemon: TestDaemon, name: string) {
  const { code } = await ok<{ code: PairingCode }>(daemon, 'POST', '/api/users', { name });
  const { token } = await daemon.pair({ secret: code.secret });
  const at = ({ url }: TestDaemon) => callerAt(url, { ...FROM_OUTSIDE, authorization: `Bearer ${token}` });
  const { chats } = await ok<AppState>(at(daemon), 'GET', '/api/state');
  const chatWith = ({ agent }: HiredAgent) => chats.find(({ agentId }) => agentId === agent.id)?.id ?? '';
  return { at, chatWith };
}

/** Builds a message that makes the stand-in take these steps. */
export function script(title: string, ...steps: string[]): { text: string } {
  return { text: [title, '---', ...steps].join('\n') };
}

export function promiseStep(what: string, when: Date): string {
  return ownToolStep('commit', { what, when });
}

/** Returns the newest 30 messages of a chat. */
export function messagesOf(caller: Caller, chatId: string): Promise<Message[]> {
  return ok(caller, 'GET', `/api/chats/${chatId}/messages?last=30`);
}

export function isAnswer(words: string): (message: Message) => boolean {
  // An agent that is woken by something else may quote the message that asks for the words, and follow it later.
  const isQuote = (text: string) => text.includes(`#say ${words}`);
  return ({ author, status, text }) =>
    author !== 'human' && status === 'done' && text.includes(words) && !isQuote(text);
}

export async function answered(caller: Caller, chatId: string, words: string): Promise<void> {
  const finished = async () => (await messagesOf(caller, chatId)).filter(isAnswer(words)).length;
  await expect.poll(finished, { message: `the answer „${words}“` }).toBe(1);
}

/** Has the agent take the steps, and waits until it has answered with the words. */
export async function expectAnswer(caller: Caller, chatId: string, words: string, ...steps: string[]) {
  await ok(caller, 'POST', `/api/chats/${chatId}/messages`, script('Sag etwas', ...steps, `#say ${words}`));
  await answered(caller, chatId, words);
}

/** Changes the agent's role, and expects that it is stored and gets its own version. */
export async function expectVersionedEdit(owner: Caller, { agent }: HiredAgent, role: string): Promise<void> {
  const newest = async () => (await ok<HistoryEntry[]>(owner, 'GET', `/api/agents/${agent.id}/history`))[0];
  const before = await newest();
  expect(await ok(owner, 'PATCH', `/api/agents/${agent.id}`, { role })).toMatchObject({ role });
  const after = await newest();
  expect(after?.hash, 'a new version').not.toBe(before?.hash);
  expect(after).toMatchObject({ human: true });
}

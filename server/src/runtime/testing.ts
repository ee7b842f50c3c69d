import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { rootPath } from '#base/root.ts';
import type { RunEnd, RunEvent, RunHandle, RunInput, WarmSession } from './adapter.ts';
import { ClaudeCliAdapter, type ClaudeCliOptions } from './claude/cli.ts';
import { CodexCliAdapter } from './codex/cli.ts';
import { GrokCliAdapter } from './grok/cli.ts';
import { PriceList } from './prices.ts';

/** One start of a stand-in, as the stand-in itself recorded it. */
interface Start {
  args: string[];
  env: Record<string, string>;
  cwd: string;
  stdin: string;
  /** The content of all files that the arguments name, by path. */
  files: Record<string, string>;
}

/** Creates a temporary folder in which the stand-ins store their sessions and record their starts. */
function testRuns() {
  const folder = mkdtempSync(join(tmpdir(), 'norv-runs-'));
  const at = (...names: string[]) => join(folder, ...names);
  vi.stubEnv('FAKE_LOG', at('log'));
  vi.stubEnv('FAKE_HOME', at('sessions'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    at,
    /**
     * The path of a stand-in. With `script`, the path of a shell script with these lines, for behaviour that the
     * stand-ins don't have.
     */
    cli: (name: 'claude' | 'codex' | 'grok', script?: string[]): string => {
      if (!script) return rootPath('test', 'fakes', `${name}.mjs`);
      writeFileSync(at('cli.sh'), ['#!/bin/sh', ...script, ''].join('\n'), { mode: 0o755 });
      return at('cli.sh');
    },
    input: (prompt: string, more: Partial<RunInput> = {}): RunInput => ({
      prompt,
      system: 'Du bist Ada.',
      model: 'sonnet',
      cwd: at('run'),
      ...more,
    }),
    starts: (): Start[] =>
      existsSync(at('log'))
        ? readFileSync(at('log'), 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line))
        : [],
  };
}

/** Creates Claude's adapter with the stand-in for its CLI. */
export function testClaude({ script, ...options }: ClaudeCliOptions & { script?: string[] } = {}) {
  const { cli, ...runs } = testRuns();
  const { at } = runs;
  for (const name of ['tmp', 'config']) mkdirSync(at(name));
  vi.stubEnv('CLAUDE_CONFIG_DIR', at('config'));
  vi.stubEnv('CLAUDE_CODE_OAUTH_TOKEN', undefined);
  vi.stubEnv('TMPDIR', at('tmp'));
  return {
    ...runs,
    adapter: new ClaudeCliAdapter({ bin: cli('claude', script), keychainLogin: false, ...options }),
    /** The folders of the secret files that currently exist. */
    secrets: () => readdirSync(at('tmp')),
    logIn: () => writeFileSync(at('config', '.credentials.json'), '{}'),
  };
}

/**
 * Creates Codex's adapter with the stand-in for its CLI. `restart` creates another one, as after a restart of the
 * daemon.
 */
export function testCodex(script?: string[]) {
  const { cli, ...runs } = testRuns();
  const prices = new PriceList();
  const counterFile = runs.at('codex-tokens.json');
  const restart = () => new CodexCliAdapter({ bin: cli('codex', script), prices, counterFile });
  return { ...runs, adapter: restart(), restart, counterFile };
}

/** Creates Grok's adapter with the stand-in for its CLI. */
export function testGrok(script?: string[]) {
  const { cli, ...runs } = testRuns();
  const mountRoots = () => [runs.at()];
  const adapter = new GrokCliAdapter({ bin: cli('grok', script), prices: new PriceList(), mountRoots });
  return { ...runs, adapter };
}

export async function eventsOf({ events }: RunHandle): Promise<RunEvent[]> {
  const all: RunEvent[] = [];
  for await (const event of events) all.push(event);
  return all;
}

/** Reads events up to the first one of a type, and leaves the rest in the stream. */
export async function waitForEvent({ events }: RunHandle, type: RunEvent['type']): Promise<void> {
  const stream = events[Symbol.asyncIterator]();
  for (let next = await stream.next(); !next.done && next.value.type !== type; next = await stream.next());
}

/** Returns the end event, and checks that it is the last event and the only end. */
export function endOf(events: RunEvent[]): RunEnd {
  const ends = events.filter((event) => event.type === 'done' || event.type === 'error');
  const [end] = ends;
  if (!end || ends.length > 1 || end !== events.at(-1)) throw new Error(`Ends: ${JSON.stringify(ends)}`);
  return end;
}

/** Runs one turn in a warm process and returns its events. */
export async function talk(session: WarmSession, prompt: string): Promise<RunEvent[]> {
  return eventsOf(session.turn(prompt));
}

/** The sessions that a run reported, in order. */
export function sessionsOf(events: RunEvent[]) {
  return events.flatMap((event) => (event.type === 'session' ? [event.sessionRef] : []));
}

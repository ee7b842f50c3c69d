/**
 * Lists the failed tests once more at the very end of a run, one line each, those that passed only when they were
 * repeated, and the folders with tests that this machine can't run. A run's log can be long, and often only its last
 * lines are kept.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import type { Reporter, TestModule } from 'vitest/node';
import { findChromium } from '../tools/chromium.mjs';

const REASON_LENGTH = 160;
const NO_CHROMIUM = 'chromium not found (Debian: apt-get install chromium)';

export default class FailedTests implements Reporter {
  #folder = '';

  /** The workers inherit the variable. `met` in `test/programs.ts` writes to the file. */
  onInit(): void {
    this.#folder = mkdtempSync(join(tmpdir(), 'norv-skipped-'));
    process.env.TEST_SKIPPED = join(this.#folder, 'skipped');
  }

  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly { message: string }[]): void {
    const failed: string[] = [];
    const repeated: string[] = [];
    for (const module of modules) {
      const file = relative(process.cwd(), module.moduleId);
      for (const test of module.children.allTests()) {
        const { state, errors } = test.result();
        const line = `${file} > ${test.fullName}: ${reason(errors)}`;
        if (state === 'failed') failed.push(line);
        else if (test.diagnostic()?.flaky) repeated.push(line);
      }
      const ownErrors = module.errors();
      if (ownErrors.length > 0) failed.push(`${file}: ${reason(ownErrors)}`);
    }
    failed.push(...unhandledErrors.map((error) => `outside a test: ${reason([error])}`));
    list('Skipped on this machine:', this.#skipped());
    list('Passed only when repeated:', repeated);
    list('Failed:', failed);
  }

  /** Each reason for skipped tests, with their folders. */
  #skipped(): string[] {
    const file = join(this.#folder, 'skipped');
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    rmSync(this.#folder, { recursive: true, force: true });
    const folders = new Map<string, Set<string>>();
    for (const line of lines) {
      const { folder, reason } = JSON.parse(line);
      folders.set(reason, (folders.get(reason) ?? new Set()).add(relative(process.cwd(), folder)));
    }
    if (!findChromium())
      folders.set(
        NO_CHROMIUM,
        new Set(['test/browser', 'test/desktop', ...(folders.get(NO_CHROMIUM) ?? [])]),
      );
    return [...folders].map(([reason, found]) => `${[...found].join(', ')}: ${reason}`).sort();
  }
}

function list(title: string, lines: readonly string[]): void {
  if (lines.length > 0) process.stdout.write(`${title}\n${lines.map((line) => `- ${line}\n`).join('')}`);
}

function reason(errors: readonly { message: string }[] | undefined): string {
  const [line] = (errors?.[0]?.message ?? '').split('\n', 1);
  return (line ?? '').slice(0, REASON_LENGTH);
}

/**
 * Lists the failed tests once more at the very end of a run, one line each, and those that passed only when they were
 * repeated. A run's log can be long, and often only its last lines are kept.
 */
import { relative } from 'node:path';
import type { Reporter, TestModule } from 'vitest/node';

const REASON_LENGTH = 160;

export default class FailedTests implements Reporter {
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
    list('Passed only when repeated:', repeated);
    list('Failed:', failed);
  }
}

function list(title: string, lines: readonly string[]): void {
  if (lines.length > 0) process.stdout.write(`${title}\n${lines.map((line) => `- ${line}\n`).join('')}`);
}

function reason(errors: readonly { message: string }[] | undefined): string {
  const [line] = (errors?.[0]?.message ?? '').split('\n', 1);
  return (line ?? '').slice(0, REASON_LENGTH);
}

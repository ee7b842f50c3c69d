/**
 * Lists the failed tests once more at the very end of a run, one line each. A run's log can be long, and often only its last
 * lines are kept.
 */
import { relative } from 'node:path';
import type { Reporter, TestModule } from 'vitest/node';

const REASON_LENGTH = 160;

export default class FailedTests implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly { message: string }[]): void {
    const lines = modules.flatMap((module) => {
      const file = relative(process.cwd(), module.moduleId);
      const failures = [...module.children.allTests('failed')].map(
        (test) => `${file} > ${test.fullName}: ${reason(test.result().errors)}`,
      );
      const ownErrors = module.errors();
      return ownErrors.length > 0 ? [...failures, `${file}: ${reason(ownErrors)}`] : failures;
    });
    lines.push(...unhandledErrors.map((error) => `outside a test: ${reason([error])}`));
    if (lines.length > 0) process.stdout.write(`Failed:\n${lines.map((line) => `- ${line}\n`).join('')}`);
  }
}

function reason(errors: readonly { message: string }[] | undefined): string {
  const [line] = (errors?.[0]?.message ?? '').split('\n', 1);
  return (line ?? '').slice(0, REASON_LENGTH);
}

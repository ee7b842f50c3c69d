import { onTestFinished } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { testEngine } from '#engine/testing.ts';

export const MIA = 'usr_mia';
export const TOM = 'usr_tom';

/** The apps service of a test engine. Its clients are closed after the test. */
export function connectionScene() {
  const { engine } = testEngine();
  const { apps, vault, store } = engine;
  onTestFinished(() => apps.close());
  const all = (sql: string) => statement<Record<string, unknown>>(store.db, sql).all();
  return {
    apps,
    vault,
    store,
    /** The audit entries of this action, as their data. */
    audited: (action: string) =>
      all('SELECT action, data FROM audit ORDER BY rowid')
        .filter((entry) => entry.action === action)
        .map(({ data }) => JSON.parse(String(data))),
    /** The tables that a refused request must leave unchanged. */
    stored: () =>
      ['connections', 'secrets', 'secret_versions', 'secret_bindings', 'audit'].map((table) =>
        all(`SELECT * FROM ${table}`),
      ),
  };
}

/** The status and message with which an operation is refused. */
export function refusal(operation: () => unknown): string {
  try {
    operation();
  } catch (error) {
    if (error instanceof HttpError) return `${error.status} ${error.message}`;
    throw error;
  }
  return 'accepted';
}

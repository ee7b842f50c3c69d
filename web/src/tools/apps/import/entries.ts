import type { McpImportEntry } from '@norv/shared/records/apps';
import { visible } from '@norv/shared/text';

/**
 * `ready` entries can be imported directly, `missing` ones lack values, and `review` ones must be checked by the
 * person first.
 */
export type ImportEntryState = 'remote' | 'blocked' | 'missing' | 'review' | 'ready';

export function importEntryState(entry: McpImportEntry): ImportEntryState {
  if (entry.status !== 'ready') return entry.status;
  if (missingImportValues(entry).length > 0) return 'missing';
  return entry.review ? 'review' : 'ready';
}

/** The names of the variables without which the server can't start. */
export function missingImportValues({ template }: McpImportEntry): string[] {
  return (template?.command?.env ?? [])
    .filter(({ required, value }) => required && !value)
    .map(({ name }) => name);
}

/** All variables in one line, without secret values. */
export function importVariablesLine({ template }: McpImportEntry): string | null {
  const env = template?.command?.env ?? [];
  if (env.length === 0) return null;
  const parts = env.map(({ name, value, secret }) => {
    if (!value) return `${name} (fehlt)`;
    return secret ? `${name} (Tresor)` : `${name}=${visible(value)}`;
  });
  return `Variablen: ${parts.join(' · ')}`;
}

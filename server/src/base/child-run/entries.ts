/** An entry is the file that a child runs: a TypeScript source, or the bundle that lies beside the built daemon. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath, pathToFileURL } from 'node:url';

/**
 * Locates an entry from the calling module: `childEntry(import.meta.url, 'worker.ts', 'preview-worker.cjs')`. The
 * packaged name must be a row of `CHILD_ENTRIES` in `tools/build-daemon.mjs`. Its existence is not checked here.
 */
export function childEntry(base: string | URL, sourceName: string, packagedName: string): URL {
  const source = new URL(sourceName, base);
  return existsSync(source) ? source : new URL(packagedName, base);
}

/** The paths of the entries whose file does not exist. */
export function missingChildEntries(entries: readonly URL[]): string[] {
  return entries.map((entry) => fileURLToPath(entry)).filter((path) => !existsSync(path));
}

/**
 * Node's arguments for running a TypeScript entry. Call it only for such an entry, because a release package has no
 * tsx. The loader is resolved from here, since the child's working folder is `/`.
 */
export function tsxChildOptions(): string[] {
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx'));
  return ['--import', loader.href, '--conditions=norv-source'];
}

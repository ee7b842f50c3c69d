/**
 * Builds the daemon and the command line tool, for `npm start` and for the tests alike:
 * `node tools/build-daemon.mjs FOLDER`. The folder has to lie where the packages are found.
 *
 * All modules are bundled into one script, and V8's compiled code is stored beside it. Loading a thousand separate
 * modules would take longer than the rest of the start. The code is not minified: functions keep their names, and a
 * comment above each module names its file.
 */
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { compileFunction } from 'node:vm';
import { build } from 'esbuild';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/**
 * The entries of child processes (`server/src/base/child-run/`), by name. Each becomes `<name>.cjs` beside the daemon.
 * @type {Record<string, string>}
 */
const CHILD_ENTRIES = {
  'markdown-worker': 'server/src/services/artifacts/markdown/markdown-worker.ts',
  'office-worker': 'server/src/services/office/office-worker.ts',
  'package-worker': 'server/src/services/installation/package/package-worker.ts',
  'preview-worker': 'server/src/services/preview/worker.ts',
  'review-worker': 'server/src/services/artifacts/review/review-worker.ts',
};

const folder = resolve(process.argv[2] ?? 'server/dist');
const script = join(folder, 'daemon.cjs');

// Remove the compiled code of the previous build. V8 checks only the length of the script, so it would accept old
// code for a new script of the same length.
for (const old of [`${script}.compiled`, join(folder, 'schema')])
  rmSync(old, { recursive: true, force: true });

/** @type {import('esbuild').BuildOptions} */
const OPTIONS = {
  absWorkingDir: ROOT,
  outdir: folder,
  outExtension: { '.js': '.cjs' },
  bundle: true,
  platform: 'node',
  target: 'node20',
  conditions: ['norv-source'],
  // Native packages, and packages that the daemon loads only when they are needed.
  external: [
    '@parcel/watcher',
    'better-sqlite3',
    'bufferutil',
    'utf-8-validate',
    'qrcode',
    'playwright-core',
  ],
  // Node 20 can load cached compiled code only for scripts, not for ES modules.
  format: 'cjs',
  define: { 'import.meta.url': 'scriptUrl' },
  banner: { js: "'use strict'; const scriptUrl = require('node:url').pathToFileURL(__filename).href;" },
  charset: 'utf8',
  sourcemap: true,
  sourcesContent: false,
  logLevel: 'warning',
};

await Promise.all([
  build({
    ...OPTIONS,
    entryPoints: { daemon: 'server/src/main.ts', ...CHILD_ENTRIES },
    supported: { 'dynamic-import': false },
  }),
  // Keep `import()` in this bundle: `norvd run` uses it to load the daemon's `main.mjs`, which is an ES module.
  build({ ...OPTIONS, entryPoints: { norvd: 'server/src/cli/norvd.ts' } }),
]);

const { cachedData } = compileFunction(readFileSync(script, 'utf8'), ['require', '__filename'], {
  filename: script,
  produceCachedData: true,
});
if (cachedData) writeFileSync(`${script}.compiled`, cachedData);
cpSync(join(ROOT, 'server/src/db/schema'), join(folder, 'schema'), { recursive: true });
cpSync(join(ROOT, 'server/launch.mjs'), join(folder, 'main.mjs'));

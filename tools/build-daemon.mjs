/**
 * Builds the daemon and the command line tool, for `npm start` and for the tests alike:
 * `node tools/build-daemon.mjs FOLDER`. The folder has to lie where the packages are found.
 *
 * All modules are bundled into one script, and V8's compiled code is stored beside it. Loading a thousand separate
 * modules would take longer than the rest of the start. The code is not minified: functions keep their names, and a
 * comment above each module names its file.
 *
 * Keep in mind:
 * - Each package exports its sources under the condition `norv-source`, which builds, tests, the type check and `npm
 *   run dev` resolve. The usual name `source` does not work, because third-party packages use it for files that they do
 *   not ship.
 * - Only tests always read source maps: reading the first stack with them holds the event loop for about a second, and
 *   the map takes 100 MB of memory.
 */

import { execFileSync } from 'node:child_process';
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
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

const PRELUDE = "'use strict'; const scriptUrl = require('node:url').pathToFileURL(__filename).href;";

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
  banner: { js: PRELUDE },
  sourcemap: true,
  sourcesContent: false,
  logLevel: 'warning',
};

await Promise.all([
  // As a module, the daemon's script starts the daemon. As a plain script, which is the only kind whose compiled code
  // can be stored after it has run, it returns the function that does so.
  build({
    ...OPTIONS,
    entryPoints: { daemon: 'server/src/main.ts' },
    supported: { 'dynamic-import': false },
    banner: {
      js: `((start) => (typeof module === 'object' ? start(require, __filename) : start))((require, __filename) => { ${PRELUDE}`,
    },
    footer: { js: '});' },
  }),
  build({ ...OPTIONS, entryPoints: CHILD_ENTRIES, supported: { 'dynamic-import': false } }),
  // Keep `import()` in this bundle: `norvd run` uses it to load the daemon's `main.mjs`, which is an ES module.
  build({ ...OPTIONS, entryPoints: { norvd: 'server/src/cli/norvd.ts' } }),
]);

cpSync(join(ROOT, 'server/src/db/schema'), join(folder, 'schema'), { recursive: true });
cpSync(join(ROOT, 'server/launch.mjs'), join(folder, 'main.mjs'));
writeFileSync(script, inAscii(readFileSync(script, 'utf8')));
try {
  execFileSync(process.execPath, [join(ROOT, 'tools/compile-daemon.mjs'), script], {
    // Show only the errors of this start.
    stdio: ['ignore', 'ignore', 'inherit'],
    timeout: 120_000,
  });
} catch (error) {
  // The daemon also starts without compiled code, only slower.
  console.warn('The daemon could not be compiled in advance:', error);
}

/**
 * Escapes all characters outside ASCII, so that `main.mjs` can load the script without decoding it, and V8 needs one
 * byte for each character. esbuild has left such characters in regular expressions, comments and raw strings.
 * @param {string} code
 */
function inAscii(code) {
  return code
    .replace(/String\.raw`((?:\\[\s\S]|[^`\\])*)`/g, (raw, text) =>
      isAscii(text) ? raw : JSON.stringify(text),
    )
    .replace(/[^\0-\x7f]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/** @param {string} text */
function isAscii(text) {
  return /^[\0-\x7f]*$/.test(text);
}

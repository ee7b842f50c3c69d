/**
 * Builds the daemon and the command line tool, for `npm start` and for the tests alike:
 * `node tools/build-daemon.mjs FOLDER`. The folder has to lie where the packages are found.
 *
 * Finding, reading and compiling a thousand modules would take longer than all the rest of a start. So they become one
 * script, and what V8 makes of it is stored beside it. Nothing is shortened: functions keep their names, and a comment
 * above each module tells its file.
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

// V8 would take what it made of an earlier script for this one's, were they of the same length.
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
  // What is native, and what the daemon loads only when it is needed.
  external: [
    '@parcel/watcher',
    'better-sqlite3',
    'bufferutil',
    'utf-8-validate',
    'qrcode',
    'playwright-core',
  ],
  // Node 20 takes compiled code only for scripts, not for modules.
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
  // `norvd run` imports the daemon's `main.mjs`, so here `import()` has to stay what it is.
  build({ ...OPTIONS, entryPoints: { norvd: 'server/src/cli/norvd.ts' } }),
]);

const { cachedData } = compileFunction(readFileSync(script, 'utf8'), ['require', '__filename'], {
  filename: script,
  produceCachedData: true,
});
if (cachedData) writeFileSync(`${script}.compiled`, cachedData);
cpSync(join(ROOT, 'server/src/db/schema'), join(folder, 'schema'), { recursive: true });
cpSync(join(ROOT, 'server/launch.mjs'), join(folder, 'main.mjs'));

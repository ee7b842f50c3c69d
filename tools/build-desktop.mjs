/**
 * Builds the desktop app: `node tools/build-desktop.mjs FOLDER`. The folder gets the main process (`main.cjs`), the
 * bridge script (`bridge.js`), the start page, the loading page, the icon and the licences of the bundled packages.
 * Electron itself is not needed.
 */
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { licencesOf } from './licences.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const PAGES = join(ROOT, 'desktop/src/start/page');

/** The app's mark, as in `web/src/figures/norv-icon.tsx`. */
const MARK =
  '<circle cx="4.6" cy="11" r="3.1"/><path d="M11.2 1.7v5.4M8.5 4.4h5.4"/><path d="M11.6 9.6l2.6 4.3H9z" fill="currentColor"/>';

/**
 * SQLite isn't built for Electron, so an import of the database anywhere below the app would only fail when it runs.
 * @type {import('esbuild').Plugin}
 */
const NO_DATABASE = {
  name: 'no-database',
  setup({ onResolve }) {
    onResolve({ filter: /^better-sqlite3$/ }, ({ importer }) => ({
      errors: [{ text: `The desktop app must not load the database, but ${importer} does.` }],
    }));
  },
};

/** The folder of the package to which a file belongs. */
const PACKAGE_FOLDER = /^.*node_modules\/(@[^/]+\/)?[^/]+/;

/** @type {import('esbuild').BuildOptions} */
const OPTIONS = {
  absWorkingDir: ROOT,
  bundle: true,
  target: 'node22',
  format: 'cjs',
  conditions: ['norv-source'],
  external: ['electron', 'bufferutil', 'utf-8-validate'],
  charset: 'utf8',
  plugins: [NO_DATABASE],
  logLevel: 'warning',
};

/** @param {string} folder */
async function buildDesktop(folder) {
  mkdirSync(folder, { recursive: true });
  const [{ metafile }] = await Promise.all([
    build({
      ...OPTIONS,
      metafile: true,
      entryPoints: ['desktop/src/platform/electron/main.ts'],
      outfile: join(folder, 'main.cjs'),
      platform: 'node',
      define: { 'import.meta.url': 'scriptUrl' },
      banner: { js: "const scriptUrl = require('node:url').pathToFileURL(__filename).href;" },
    }),
    // A sandboxed script can load nothing but Electron, so all of it is in one file.
    build({
      ...OPTIONS,
      entryPoints: ['desktop/src/platform/electron/bridge.ts'],
      outfile: join(folder, 'bridge.js'),
      platform: 'browser',
    }),
    buildPages(folder),
  ]);
  const packages = Object.keys(metafile.inputs).flatMap((file) => PACKAGE_FOLDER.exec(file)?.[0] ?? []);
  writeFileSync(join(folder, 'LICENSES.txt'), licencesOf(packages.map((path) => join(ROOT, path))));
}

/**
 * Writes the app's own pages, each as one file that loads nothing.
 * @param {string} folder
 */
export async function buildPages(folder) {
  mkdirSync(folder, { recursive: true });
  const { outputFiles } = await build({
    absWorkingDir: ROOT,
    entryPoints: [join(PAGES, 'start.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    charset: 'utf8',
    logLevel: 'warning',
  });
  const font = readFileSync(join(ROOT, 'web/src/ui/theme/geist.woff2'), 'base64');
  const face = `@font-face { font-family: Geist; src: url(data:font/woff2;base64,${font}); font-weight: 100 900; }\n`;
  writePage(join(folder, 'start.html'), 'start', face, outputFiles[0]?.text ?? '');
  writePage(join(folder, 'loading.html'), 'loading', '', '');
  cpSync(join(ROOT, 'desktop/icon.png'), join(folder, 'icon.png'));
}

/**
 * @param {string} file
 * @param {string} name
 * @param {string} fontFace
 * @param {string} script
 */
function writePage(file, name, fontFace, script) {
  const style = fontFace + designTokens() + readFileSync(join(PAGES, `${name}.css`), 'utf8');
  const policy = [
    "default-src 'none'",
    `style-src '${hash(style)}'`,
    `script-src ${script ? `'${hash(script)}'` : "'none'"}`,
    'img-src data:',
    'font-src data:',
  ].join('; ');
  const page = readFileSync(join(PAGES, `${name}.html`), 'utf8')
    .replace('__POLICY__', policy)
    .replaceAll('__MARK__', MARK)
    .replace('<style></style>', () => `<style>${style}</style>`)
    .replace('<script></script>', () => `<script>${script}</script>`);
  writeFileSync(file, page);
}

/** The interface's colours and sizes. Its dark theme is a class there; these pages follow the system. */
function designTokens() {
  const css = readFileSync(join(ROOT, 'web/src/ui/theme/tokens.css'), 'utf8');
  const light = /^:root \{[^}]*\}/m.exec(css)?.[0];
  const dark = /^:root\.dark \{[^}]*\}/m.exec(css)?.[0].replace('.dark', '');
  if (!light || !dark) throw new Error('web/src/ui/theme/tokens.css has no colours in the expected form.');
  return `${light}\n@media (prefers-color-scheme: dark) {\n${dark}\n}\n`;
}

/** @param {string} text */
function hash(text) {
  return `sha256-${createHash('sha256').update(text).digest('base64')}`;
}

if (process.argv[1] === fileURLToPath(import.meta.url))
  await buildDesktop(resolve(process.argv[2] ?? 'desktop/dist'));

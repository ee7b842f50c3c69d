/**
 * Makes a release of the present sources for the system on which this runs:
 *
 *   npm run release -- FOLDER [--sign KEY]   writes what the release server publishes into FOLDER
 *   npm run release -- FOLDER --images       writes the folders from which `docker build` makes the images of a server
 *
 * Run it on each system with the same FOLDER, and the packages add up. KEY is the secret key of minisign, whose public
 * half belongs into `shared/src/installation/publisher.ts`.
 *
 * Keep in mind:
 * - A release packs a checkout's own layout, so `rootPath` works in a release without further code.
 * - A folder that the daemon reads through `rootPath` has to be in `CONTENTS`, and a package that it loads at run time
 *   in the dependencies of `server`.
 * - Placeholders such as `__RELEASES_URL__` in installers and Dockerfiles get their values from
 *   `shared/src/installation/publisher.ts`.
 * - `LICENSES.txt` in the package holds the licences of all npm packages in it, also of those bundled into the
 *   interface; `licences.mjs` stops the release at a package whose licence has no text.
 */

import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { NOSTREAM_COMMIT } from '../server/src/cli/templates/compose.ts';
import { RELEASE_KEY, RELEASES_URL } from '../shared/src/installation/publisher.ts';
import { compareVersions, VERSION } from '../shared/src/version.ts';
import { licencesOf } from './licences.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/** Files and folders that the daemon reads through `rootPath`, and the command that starts it. */
const CONTENTS = [
  'bin/norvd',
  'docs',
  'ops/computer',
  'relay',
  'server/catalog',
  'server/dist',
  'web/dist',
  'web/public/brands/apps',
];
/** Peers of other packages that no part of the daemon loads. */
const UNUSED_PACKAGES = /^node_modules\/(three|typescript|@typescript)(\/|$)/;
/** Development packages of which the interface contains a model or styles. */
const BUNDLED_TOOLS = ['node_modules/@ricky0123/vad-web', 'node_modules/tailwindcss'];
/** SQLite's sources, and everything of its build except the result. */
const BUILD_REMAINS = /better-sqlite3\/(deps|src|build\/(?!Release$|Release\/better_sqlite3\.node$))/;
/** Files that belong to one developer's checkout. */
const LOCAL_FILES = /\/oauth-defaults\.local\.json$|\.cjs\.map$/;

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { sign: { type: 'string' }, images: { type: 'boolean' } },
});
const [target] = positionals;
if (!target || positionals.length > 1) {
  console.error('npm run release -- FOLDER [--sign KEY | --images]');
  process.exit(2);
}
const folder = resolve(target);
mkdirSync(folder, { recursive: true });

if (values.images) writeImageFolders();
else publish();

/** The image of the agents' computers is built from `ops/computer` itself. */
function writeImageFolders() {
  for (const name of ['norvd', 'relay']) {
    rmSync(join(folder, name), { recursive: true, force: true });
    mkdirSync(join(folder, name));
    fillIn(join('ops', name, 'Dockerfile'), join(folder, name, 'Dockerfile'));
  }
  writePackage(join(folder, 'norvd/package'));
}

function publish() {
  const versionFolder = join(folder, VERSION);
  const name = `norvd-${VERSION}-${process.platform}-${process.arch}.tar.gz`;
  mkdirSync(versionFolder, { recursive: true });
  const work = mkdtempSync(join(folder, '.unfinished-'));
  try {
    writePackage(join(work, 'norvd'));
    addRuntime(join(work, 'norvd/runtime'));
    const owner =
      process.platform === 'darwin'
        ? ['--uid', '0', '--gid', '0', '--no-mac-metadata']
        : ['--owner=0', '--group=0', '--numeric-owner'];
    run('tar', ['-czf', join(work, name), ...owner, '-C', work, 'norvd']);
    renameSync(join(work, name), join(versionFolder, name));
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
  writeChecksums(versionFolder);
  for (const name of ['install.sh', 'install.ps1']) fillIn(join('ops/install', name), join(folder, name));
  // The channel for pre-releases also gets the releases that follow them.
  const channels = VERSION.includes('-') ? ['beta'] : ['stable', 'beta'];
  for (const channel of channels) announce(channel);
  console.log(`${join(versionFolder, name)}`);
}

/**
 * The files of a checkout that a running system needs, in the same places.
 * @param {string} destination
 */
function writePackage(destination) {
  const packages = packagesOf('server').filter((path) => !UNUSED_PACKAGES.test(path));
  for (const path of CONTENTS.filter((entry) => existsSync(join(ROOT, entry)))) copy(path, destination);
  for (const path of packages) copy(path, destination);
  const shipped = [...packages, ...packagesOf('web'), ...BUNDLED_TOOLS];
  writeFileSync(join(destination, 'LICENSES.txt'), licencesOf(shipped.map((path) => join(ROOT, path))));
}

/**
 * The packages that a workspace needs when it runs, as paths below the checkout.
 * @param {string} workspace
 */
function packagesOf(workspace) {
  return run('npm', ['ls', '--omit=dev', '-w', workspace, '--all', '--parseable'])
    .split('\n')
    .map((path) => relative(ROOT, path))
    .filter(
      (path) => path.startsWith(`node_modules${sep}`) && !path.startsWith(join('node_modules', '@norv')),
    );
}

/**
 * Copies a file, or a folder without the packages nested in it, which have paths of their own.
 * @param {string} path
 * @param {string} destination
 */
function copy(path, destination) {
  const source = join(ROOT, path);
  cpSync(source, join(destination, path), {
    recursive: true,
    filter: (entry) =>
      !relative(source, entry).split(sep).includes('node_modules') &&
      !BUILD_REMAINS.test(entry) &&
      !LOCAL_FILES.test(entry),
  });
}

/**
 * Adds the Node that runs this script: SQLite was built for it.
 * @param {string} destination
 */
function addRuntime(destination) {
  const prefix = dirname(dirname(process.execPath));
  const licence = [join(prefix, 'LICENSE'), '/usr/share/doc/nodejs/LICENSE'].find((file) => existsSync(file));
  if (!licence)
    throw new Error(`The licence of ${process.execPath} is missing: put it into ${prefix}/LICENSE.`);
  mkdirSync(destination, { recursive: true });
  copyFileSync(process.execPath, join(destination, 'node'));
  copyFileSync(licence, join(destination, 'LICENSE'));
}

/**
 * Lists all packages of the version, with the desktop app's installers, which lie in a folder of their own.
 * @param {string} versionFolder
 */
function writeChecksums(versionFolder) {
  const list = join(versionFolder, 'SHA256SUMS');
  const app = join(folder, 'app');
  const installers = existsSync(app) ? readdirSync(app).filter((name) => name.includes(`-${VERSION}-`)) : [];
  const packages = readdirSync(versionFolder).filter((name) => !name.startsWith('SHA256SUMS'));
  const files = [
    ...packages.map((name) => ({ name, path: join(versionFolder, name) })),
    ...installers.map((name) => ({ name, path: join(app, name) })),
  ];
  const lines = files.map(({ name, path }) => {
    const hash = createHash('sha256').update(readFileSync(path)).digest('hex');
    return `${hash}  ${name}\n`;
  });
  writeFileSync(list, lines.sort().join(''));
  // A signature of the previous list would make every installation refuse the new one.
  rmSync(`${list}.minisig`, { force: true });
  if (values.sign) {
    // minisign may ask for the key's password.
    execFileSync('minisign', ['-S', '-s', resolve(values.sign), '-m', list], { stdio: 'inherit' });
  } else if (RELEASE_KEY) {
    console.warn(`${list} is not signed, so no installation accepts it: repeat this with --sign KEY.`);
  }
}

/**
 * Copies a file with the makers' addresses in place of its placeholders.
 * @param {string} source
 * @param {string} destination
 */
function fillIn(source, destination) {
  const text = readFileSync(join(ROOT, source), 'utf8')
    .replaceAll('__RELEASES_URL__', RELEASES_URL)
    .replaceAll('__RELEASE_KEY__', RELEASE_KEY)
    .replaceAll('__NOSTREAM_COMMIT__', NOSTREAM_COMMIT);
  writeFileSync(destination, text);
}

/** @param {string} channel */
function announce(channel) {
  const file = join(folder, channel, 'latest');
  const present = existsSync(file) ? readFileSync(file, 'utf8').trim() : '';
  if (present && compareVersions(present, VERSION) > 0) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, `${VERSION}\n`);
}

/**
 * @param {string} program
 * @param {string[]} args
 */
function run(program, args) {
  return execFileSync(program, args, { cwd: ROOT, encoding: 'utf8', stdio: ['ignore', 'pipe', 'inherit'] });
}

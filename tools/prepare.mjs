/**
 * Brings a checkout into the state that a command needs, and does nothing when it is there already. Runs before
 * anything is installed, so it uses nothing but Node.
 *
 *   node tools/prepare.mjs          packages
 *   node tools/prepare.mjs build    packages, daemon and web interface
 *   node tools/prepare.mjs test     packages, and the Debian packages and other programs that the tests need
 *   node tools/prepare.mjs desktop  packages, daemon and web interface, and the desktop app's own packages
 */
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { AGENT_CLI_CACHE, AGENT_CLI_PACKAGES, agentClisInstalled, canRunAgentClis } from './agent-clis.mjs';
import {
  APP_SERVER_CACHE,
  APP_SERVER_PACKAGES,
  appServersInstalled,
  canRunAppServers,
} from './app-servers.mjs';
import { findChromium } from './chromium.mjs';
import { buildImages, CONTAINER_PROGRAMS, hasBaseImage, hasImage, imageNames } from './container-images.mjs';
import { deploymentProgramsFetched, fetchDeploymentPrograms } from './deployment-programs.mjs';
import { hasFreshMachine, makeFreshMachine } from './fresh-machine.mjs';
import { findOnPath } from './programs.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const CHECKOUT_LOCK = join(ROOT, '.prepare.lock');
/** apt serves the whole machine and can take minutes, so it has a lock of its own that no build waits for. */
const APT_LOCK = join(tmpdir(), 'norv-prepare-apt.lock');
/** The same goes for podman's images. */
const IMAGE_LOCK = join(tmpdir(), 'norv-prepare-images.lock');
/** And for the third-party programs that npm installs outside the checkout. */
const PEERS_LOCK = join(tmpdir(), 'norv-prepare-peers.lock');

/**
 * The Debian packages that tests need, each with what tests use of it: programs on the PATH, or absolute paths for
 * libraries and fonts. A package is installed when one of its entries is missing. Tests name the same entries in
 * `hasPrograms` (`test/programs.ts`).
 * @type {Record<string, string[]>}
 */
export const DEBIAN_PACKAGES = {
  acl: ['setfacl'],
  bsdutils: ['script'],
  chromium: ['chromium'],
  'chromium-headless-shell': ['chromium-headless-shell'],
  curl: ['curl'],
  'espeak-ng': ['espeak-ng'],
  'fonts-crosextra-carlito': ['/usr/share/fonts/truetype/crosextra/Carlito-Regular.ttf'],
  git: ['git'],
  lame: ['lame'],
  minisign: ['minisign'],
  mmdebstrap: ['mmdebstrap'],
  podman: ['podman'],
  runc: ['/usr/sbin/runc'],
  slirp4netns: ['slirp4netns'],
  iproute2: ['ip'],
  'libarchive-tools': ['bsdtar'],
  'libreoffice-calc-nogui': ['/usr/lib/libreoffice/program/libsclo.so'],
  'libreoffice-impress-nogui': ['/usr/lib/libreoffice/program/libslideshowlo.so'],
  'libreoffice-writer-nogui': ['soffice', '/usr/lib/libreoffice/program/libswlo.so'],
  'libxml2-utils': ['xmllint'],
  openssl: ['openssl'],
  'openssh-client': ['ssh-keygen'],
  'poppler-utils': ['pdfdetach', 'pdfimages', 'pdfinfo', 'pdftoppm', 'pdftotext'],
  procps: ['ps'],
  'python3-docx': ['/usr/lib/python3/dist-packages/docx'],
  'python3-openpyxl': ['/usr/lib/python3/dist-packages/openpyxl'],
  'python3-swift': ['/usr/lib/python3/dist-packages/swift'],
  restic: ['restic'],
  shellcheck: ['shellcheck'],
  sox: ['sox'],
  unzip: ['unzip'],
  'util-linux': ['prlimit', 'setpriv', 'setsid', 'unshare'],
  weasyprint: ['/usr/lib/python3/dist-packages/weasyprint'],
  'zbar-tools': ['zbarimg'],
};

const FIRST_TEST_RUN = `Die Tests laufen hier zum ersten Mal. Vorher werden Programme und ein Computer-Image eingerichtet:
einige GB, 10 bis 20 Minuten. Ohne das und ohne Container: npx vitest run --project '!containers'
`;

/** The builds, with their source files and the output file whose time tells when each was last built. */
const BUILDS = [
  {
    name: 'Daemon',
    from: [
      'shared/src',
      'packages/nostr/src',
      'server/src',
      'server/launch.mjs',
      'tools/build-daemon.mjs',
      'package-lock.json',
    ],
    mark: 'server/dist/main.mjs',
    command: ['tools/build-daemon.mjs', 'server/dist'],
  },
  {
    name: 'Oberfläche',
    from: [
      'shared/src',
      'web/src',
      'web/public',
      'web/index.html',
      'web/vite.config.ts',
      'package-lock.json',
    ],
    mark: 'web/dist/index.html',
    command: ['node_modules/vite/bin/vite.js', 'build', 'web', '--logLevel', 'warn'],
  },
];

/** @param {'packages' | 'build' | 'test' | 'desktop'} goal */
export async function prepare(goal) {
  const tooOld = whyNodeIsTooOld(process.versions.node);
  if (tooOld) stop(tooOld);
  await runSteps(CHECKOUT_LOCK, [
    { needed: () => !packagesInstalled(), run: installPackages },
    ...(goal === 'test' || goal === 'desktop'
      ? [{ needed: () => !packagesInstalled('desktop'), run: installDesktopPackages }]
      : []),
    ...(goal === 'build' || goal === 'desktop'
      ? BUILDS.map((build) => ({ needed: () => isStale(build), run: () => runBuild(build) }))
      : []),
  ]);
  if (goal === 'test') await prepareTests();
}

/**
 * Returns the sentence for people whose Node is older than `package.json` asks for, and otherwise null. Later errors of
 * such a Node would not say what is wrong.
 * @param {string} version
 */
export function whyNodeIsTooOld(version) {
  const oldest = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8')).engines.node.replace('>=', '');
  if (version.localeCompare(oldest, 'en', { numeric: true }) >= 0) return null;
  return `Norvd braucht Node.js ${oldest} oder neuer. Hier ist ${version} installiert.`;
}

/** Builds the images of the container tests and returns their names, or null where those tests cannot run. */
export async function prepareImages() {
  if (process.getuid?.() !== 0 || !CONTAINER_PROGRAMS.every(isInstalled)) return null;
  const names = imageNames();
  await runSteps(IMAGE_LOCK, [
    { needed: () => !Object.values(names).every(hasImage), run: () => buildImages(names) },
  ]);
  return names;
}

/** Programs are installed only as root on Debian. Elsewhere, tests that lack one are skipped. */
function canPrepareTests() {
  return existsSync('/etc/debian_version') && process.getuid?.() === 0;
}

async function prepareTests() {
  if (canPrepareTests() && !hasBaseImage()) console.log(FIRST_TEST_RUN);
  if (canPrepareTests()) {
    await runSteps(APT_LOCK, [
      { needed: () => missingDebianPackages().length > 0, run: installDebianPackages },
      { needed: () => !deploymentProgramsFetched(), run: fetchDeploymentPrograms },
      { needed: () => !hasFreshMachine(), run: makeFreshMachine },
    ]);
  }
  await runSteps(PEERS_LOCK, [
    {
      needed: () => canRunAgentClis() && !agentClisInstalled(),
      run: () => installPeers(AGENT_CLI_CACHE, AGENT_CLI_PACKAGES),
    },
    {
      needed: () => canRunAppServers() && !appServersInstalled(),
      run: () => installPeers(APP_SERVER_CACHE, APP_SERVER_PACKAGES),
    },
  ]);
  if (!findChromium() && process.env.CI === 'true') stop('Für die Browser-Tests fehlt Chromium.');
  await prepareImages();
}

/**
 * Runs the needed steps under a lock. Each step is checked again once the lock is held, because the previous holder
 * may have done it. When no step is needed, this returns without waiting for the lock.
 * @param {string} lock
 * @param {{ needed: () => boolean, run: () => void }[]} steps
 */
async function runSteps(lock, steps) {
  if (!steps.some((step) => step.needed())) return;
  const release = await takeLock(lock);
  try {
    for (const step of steps) if (step.needed()) step.run();
  } finally {
    release();
  }
}

/**
 * Compares what is installed with the lock file, package by package. Times would not do: adding a package touches
 * both files.
 */
function packagesInstalled(folder = '.') {
  const wanted = packagesIn(join(folder, 'package-lock.json'));
  const installed = packagesIn(join(folder, 'node_modules/.package-lock.json'));
  if (!wanted || !installed) return false;
  return Object.entries(wanted).every(([path, entry]) => {
    if (!path.startsWith('node_modules/') && !path.includes('/node_modules/')) return true;
    const there = installed[path];
    return there ? there.version === entry.version : entry.optional === true;
  });
}

/**
 * @param {string} file
 * @returns {Record<string, { version?: string, optional?: boolean }> | undefined}
 */
function packagesIn(file) {
  const path = join(ROOT, file);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : undefined;
}

function installPackages() {
  console.log('Pakete werden installiert. Das dauert beim ersten Mal ein bis zwei Minuten …');
  // `npm ci` empties node_modules first, which would break everything else that is running in this checkout.
  const command = packagesIn('node_modules/.package-lock.json') ? ['install', '--no-save'] : ['ci'];
  // SQLite is compiled where no finished one can be fetched. -O2 is what its makers use, and a third faster to compile
  // than the package's -O3.
  const headers = nodeHeaders();
  const compiling = { CFLAGS: '-O2', JOBS: 'max', ...(headers && { npm_config_nodedir: headers }) };
  const options = ['--no-audit', '--no-fund', '--loglevel=error'];
  const { status, error, stderr } = spawnSync('npm', [...command, ...options], {
    cwd: ROOT,
    env: { ...compiling, ...process.env },
    stdio: ['ignore', 'inherit', 'pipe'],
    encoding: 'utf8',
    maxBuffer: 64 * 1024 * 1024,
  });
  if (status === 0) {
    process.stderr.write(stderr);
    return;
  }
  const reason = /node-gyp|gyp ERR/.test(stderr ?? '') ? whyNotCompiled(headers) : null;
  stop(reason ?? `${stderr ?? ''}Gescheitert: npm ${command.join(' ')}${error ? ` (${error.message})` : ''}`);
}

/** The folder of this Node if it holds the headers for compiling, which would otherwise be downloaded. */
function nodeHeaders() {
  const folder = join(dirname(realpathSync(process.execPath)), '..');
  return existsSync(join(folder, 'include/node/node.h')) ? folder : null;
}

/**
 * Says what is missing for compiling SQLite. Null if nothing is, so that people need the compiler's own messages.
 * @param {string | null} headers
 */
function whyNotCompiled(headers) {
  const missing = ['g++', 'make', 'python3'].filter((name) => !findOnPath([name]));
  if (missing.length > 0)
    return `Hier lässt sich SQLite nicht übersetzen. Unter Debian und Ubuntu hilft: sudo apt install ${missing.join(' ')}`;
  if (headers) return null;
  return 'SQLite ließ sich nicht herunterladen und ohne die Header-Dateien von Node auch nicht übersetzen. Installiere Node aus dem vollständigen Archiv (mit dem Ordner include/node), oder gib den Zugang zum Netz frei.';
}

/** Electron's package brings its types and downloads the program only when that is started. */
function installDesktopPackages() {
  run('npm', ['ci', '--prefix', 'desktop', '--no-audit', '--no-fund', '--loglevel=error']);
}

/** @param {typeof BUILDS[number]} build */
function isStale({ from, mark }) {
  const path = join(ROOT, mark);
  return !existsSync(path) || from.some((input) => newest(join(ROOT, input)) > statSync(path).mtimeMs);
}

/**
 * Returns the latest modification time in a file or folder. The times of folders count too, because they change when
 * a file is removed.
 * @param {string} path
 * @returns {number}
 */
function newest(path) {
  const entry = statSync(path, { throwIfNoEntry: false });
  if (!entry) return 0;
  if (!entry.isDirectory()) return /\.test\.tsx?$/.test(path) ? 0 : entry.mtimeMs;
  return Math.max(entry.mtimeMs, ...readdirSync(path).map((name) => newest(join(path, name))));
}

/** @param {typeof BUILDS[number]} build */
function runBuild({ name, mark, command }) {
  console.log(`${name} wird gebaut …`);
  const begun = new Date();
  // Tests call this, too, and their own NODE_ENV would build the interface with React's development version.
  run(process.execPath, command, {}, { NODE_ENV: 'production' });
  // Date the output back to the start of the build. A file that was saved meanwhile is then newer, and causes the
  // next build.
  utimesSync(join(ROOT, mark), begun, begun);
}

/**
 * Whether an entry of `DEBIAN_PACKAGES` is on this machine. Any browser that the tests can drive counts as Chromium.
 * @param {string} entry
 */
export function isInstalled(entry) {
  if (entry === 'chromium') return findChromium() !== undefined;
  return isAbsolute(entry) ? existsSync(entry) : findOnPath([entry]) !== undefined;
}

/**
 * Installs third-party programs into a folder of their own. No script of the packages runs, because they must never
 * execute outside the tests' sandboxes.
 * @param {string} cache
 * @param {string[]} packages
 */
function installPeers(cache, packages) {
  console.log(`Für die Tests wird installiert: ${packages.join(', ')} …`);
  const options = ['--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error', '--save-exact'];
  run('npm', ['install', '--prefix', cache, ...options, ...packages]);
}

function missingDebianPackages() {
  return Object.entries(DEBIAN_PACKAGES)
    .filter(([, entries]) => !entries.every(isInstalled))
    .map(([name]) => name);
}

function installDebianPackages() {
  const missing = missingDebianPackages();
  console.log(`Für die Tests wird installiert: ${missing.join(', ')} …`);
  // The update fails while another apt holds the lists. The install then works with the present lists or reports it.
  spawnSync('apt-get', ['update', '-qq'], { stdio: ['ignore', 'inherit', 'inherit'] });
  const options = ['-y', '-qq', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=600'];
  run('apt-get', ['install', ...options, ...missing], { DEBIAN_FRONTEND: 'noninteractive' });
  const stillMissing = missingDebianPackages();
  if (stillMissing.length > 0)
    stop(`Installiert, aber die Einträge in DEBIAN_PACKAGES fehlen weiter: ${stillMissing.join(', ')}`);
}

/**
 * @param {string} program
 * @param {string[]} args
 * @param {Record<string, string>} [defaults] variables that the caller's environment may replace
 * @param {Record<string, string>} [fixed] variables that it may not
 */
function run(program, args, defaults = {}, fixed = {}) {
  const { status, error } = spawnSync(program, args, {
    cwd: ROOT,
    env: { ...defaults, ...process.env, ...fixed },
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  if (error || status !== 0)
    stop(`Gescheitert: ${program} ${args.join(' ')}${error ? ` (${error.message})` : ''}`);
}

/**
 * Waits until this process holds the lock file, and returns the function that releases it.
 * @param {string} lock
 * @returns {Promise<() => void>}
 */
async function takeLock(lock) {
  for (let told = false; !tryLock(lock); told = true) {
    if (!told) console.log('Nebenan wird gerade installiert oder gebaut. Ich warte darauf …');
    await wait(200);
  }
  const release = () => {
    // `npm start` keeps running after this, and its exit must not remove a later holder's lock.
    process.off('exit', release);
    rmSync(lock, { force: true });
  };
  process.on('exit', release);
  return release;
}

/** @param {string} lock */
function tryLock(lock) {
  if (isAbandoned(lock)) rmSync(lock, { force: true });
  try {
    writeFileSync(lock, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code === 'EEXIST') return false;
    throw error;
  }
}

/**
 * Whether the lock file was left behind by a process that was killed.
 * @param {string} lock
 */
function isAbandoned(lock) {
  try {
    const pid = Number(readFileSync(lock, 'utf8'));
    // An empty file was just created, and its owner is about to write its process id.
    if (!pid) return Date.now() - statSync(lock).mtimeMs > 5000;
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === 'ESRCH';
  }
}

/**
 * @param {string} sentence
 * @returns {never}
 */
function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const goal = process.argv[2] ?? 'packages';
  if (goal !== 'packages' && goal !== 'build' && goal !== 'test' && goal !== 'desktop')
    stop(`Unbekannt: ${goal}. Möglich: build, test, desktop`);
  await prepare(goal);
}

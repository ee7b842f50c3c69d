/**
 * Brings a checkout into the state that a command needs, and does nothing when it is there already. Runs before
 * anything is installed, so it uses nothing but Node.
 *
 *   node tools/prepare.mjs          packages
 *   node tools/prepare.mjs build    packages, daemon and web interface
 *   node tools/prepare.mjs test     packages and a browser for the tests
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { findChromium } from './chromium.mjs';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const LOCK = join(ROOT, '.prepare.lock');

/** What is built, from which files, and the file that tells when. */
const BUILDS = [
  {
    name: 'Daemon',
    from: ['shared/src', 'server/src', 'server/launch.mjs', 'tools/build-daemon.mjs', 'package-lock.json'],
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

/** @param {'packages' | 'build' | 'test'} goal */
export async function prepare(goal) {
  const steps = [
    { needed: () => !packagesInstalled(), run: installPackages },
    ...(goal === 'build'
      ? BUILDS.map((build) => ({ needed: () => isStale(build), run: () => runBuild(build) }))
      : []),
    ...(goal === 'test' ? [{ needed: () => !findChromium(), run: installChromium }] : []),
  ];
  if (!steps.some((step) => step.needed())) return;
  // Several people may start things in one checkout; one of them installs and builds, the others wait for it.
  const release = await takeLock();
  try {
    for (const step of steps) if (step.needed()) step.run();
  } finally {
    release();
  }
}

/**
 * Compares what is installed with the lock file, package by package. Times would not do: adding a package touches
 * both files, and a needless `npm ci` takes the packages away from everybody who is working.
 */
function packagesInstalled() {
  const wanted = packagesIn('package-lock.json');
  const installed = packagesIn('node_modules/.package-lock.json');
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
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    // SQLite is compiled where no finished one can be fetched. -O2 is what its makers use, and a third faster to
    // compile than the package's -O3.
    CFLAGS: '-O2',
    JOBS: 'max',
  });
}

/** @param {typeof BUILDS[number]} build */
function isStale({ from, mark }) {
  const path = join(ROOT, mark);
  return !existsSync(path) || from.some((input) => newest(join(ROOT, input)) > statSync(path).mtimeMs);
}

/**
 * When something in a file or folder last changed. Folders count too: their time tells of files taken away.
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
  run(process.execPath, command);
  // A file saved while the build ran is newer than this, and built the next time.
  utimesSync(join(ROOT, mark), begun, begun);
}

function installChromium() {
  const debian = existsSync('/etc/debian_version');
  if (!debian || process.getuid?.() !== 0) {
    stop(
      'Für die Browser-Tests fehlt Chromium. Installieren (Debian: sudo apt-get install chromium) oder den Pfad in NORV_CHROMIUM_PATH nennen.',
    );
  }
  console.log('Chromium wird für die Tests installiert …');
  const env = { DEBIAN_FRONTEND: 'noninteractive' };
  run('apt-get', ['update', '-qq'], env);
  run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium'], env);
}

/**
 * @param {string} program
 * @param {string[]} args
 * @param {Record<string, string>} [env]
 */
function run(program, args, env = {}) {
  const { status, error } = spawnSync(program, args, {
    cwd: ROOT,
    env: { ...env, ...process.env },
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  if (error || status !== 0)
    stop(`Gescheitert: ${program} ${args.join(' ')}${error ? ` (${error.message})` : ''}`);
}

/** @returns {Promise<() => void>} */
async function takeLock() {
  for (let told = false; ; ) {
    try {
      writeFileSync(LOCK, String(process.pid), { flag: 'wx' });
      const release = () => rmSync(LOCK, { force: true });
      process.once('exit', release);
      return release;
    } catch {
      if (!holderLives()) {
        rmSync(LOCK, { force: true });
        continue;
      }
      if (!told) console.log('Nebenan wird gerade installiert oder gebaut. Ich warte darauf …');
      told = true;
      await wait(200);
    }
  }
}

/** A run that was killed leaves its lock behind. */
function holderLives() {
  try {
    const pid = Number(readFileSync(LOCK, 'utf8'));
    // Created and not yet written: give its owner a moment.
    if (!pid) return Date.now() - statSync(LOCK).mtimeMs < 5000;
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === 'EPERM';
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
  if (goal !== 'packages' && goal !== 'build' && goal !== 'test')
    stop(`Unbekannt: ${goal}. Möglich: build, test`);
  await prepare(goal);
}

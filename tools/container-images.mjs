/**
 * Builds the images of the container tests with podman: the real computer image, and a thin one on top in which the
 * stand-ins replace the harness command lines. podman's own storage is the cache, so all checkouts of a machine share
 * it. No image registry is asked: the two base images are made here, under their public names.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('..', import.meta.url));
const COMPUTER_DIR = join(ROOT, 'ops/computer');
const STAND_INS_DIR = join(ROOT, 'test/containers/stand-ins');
const FAKES_DIR = join(ROOT, 'test/fakes');

const PODMAN_ENV = { ...process.env, CONTAINERS_CONF: join(ROOT, 'test/containers/containers.conf') };
const DEBIAN_IMAGE = 'debian:bookworm-slim';
const NPM_VERSION = '10.9.7';

/** A test run in another checkout may still use a recent image, so only older ones are removed. */
const KEEP_IMAGE_MS = 60 * 60_000;

/** The entries of `DEBIAN_PACKAGES` that containers need. */
export const CONTAINER_PROGRAMS = ['podman', '/usr/sbin/runc', 'slirp4netns', 'mmdebstrap', 'setfacl'];

/** The names of the two images for the present files. */
export function imageNames() {
  const computer = filesBelow(COMPUTER_DIR);
  const fakes = filesBelow(FAKES_DIR).filter((file) => file.endsWith('.mjs'));
  return {
    computer: `norv-test-computer:${hashFiles(computer)}`,
    standIns: `norv-test-stand-ins:${hashFiles([...computer, ...fakes, ...filesBelow(STAND_INS_DIR)])}`,
  };
}

/** @param {string} image */
export function hasImage(image) {
  return spawnSync('podman', ['image', 'exists', image], { env: PODMAN_ENV }).status === 0;
}

/** Whether the images were ever built on this machine. */
export function hasBaseImage() {
  return hasImage(DEBIAN_IMAGE);
}

/**
 * Builds the images that are missing. The caller holds the lock.
 * @param {ReturnType<typeof imageNames>} names
 */
export function buildImages({ computer, standIns }) {
  if (!hasImage(computer)) {
    console.log('Das Computer-Image für die Tests wird gebaut. Das dauert beim ersten Mal einige Minuten …');
    const nodeVersion = /^ARG NODE_VERSION=(.+)$/m.exec(
      readFileSync(join(COMPUTER_DIR, 'Dockerfile'), 'utf8'),
    )?.[1];
    const nodeImage = `node:${nodeVersion}-bookworm-slim`;
    if (!hasImage(DEBIAN_IMAGE)) inTempFolder(makeDebianImage);
    if (!hasImage(nodeImage)) inTempFolder((folder) => makeNodeImage(folder, nodeImage, String(nodeVersion)));
    build(computer, [COMPUTER_DIR]);
  }
  if (!hasImage(standIns)) {
    const dockerfile = join(STAND_INS_DIR, 'Dockerfile');
    build(standIns, ['--build-arg', `COMPUTER_IMAGE=${computer}`, '-f', dockerfile, join(ROOT, 'test')]);
  }
  removeOlderTags(standIns);
  removeOlderTags(computer);
}

/** @param {string} folder */
function makeDebianImage(folder) {
  const archive = join(folder, 'debian.tar');
  writeDebian(folder, archive);
  const path = 'ENV PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin';
  run('podman', ['import', '--change', path, archive, DEBIAN_IMAGE]);
}

/**
 * Writes a minimal Debian with this machine's package sources and apt options, as an archive or into a folder.
 * @param {string} work a folder for files that are needed meanwhile
 * @param {string} target
 * @param {string[]} packages
 */
export function writeDebian(work, target, packages = []) {
  const targets = run('apt-get', ['indextargets', '--no-release-info', '--format', '$(REPO_URI) $(RELEASE)']);
  const sources = [...new Set(targets.split('\n'))]
    .filter((line) => / bookworm(-updates|-security)?$/.test(line))
    .map((line) => `deb ${line} main`);
  const options = join(work, 'apt.conf');
  const dump = run('apt-config', ['dump', '--no-empty', 'Acquire']).split('\n');
  writeFileSync(options, dump.filter((line) => /^Acquire::(Check-|https?::|Retries)/i.test(line)).join('\n'));
  const include = packages.length > 0 ? [`--include=${packages.join(',')}`] : [];
  run('mmdebstrap', ['--variant=minbase', `--aptopt=${options}`, ...include, 'bookworm', target, ...sources]);
}

/**
 * Debian with Node and npm where the public image has them, and with this machine's certificates and npm registry.
 * @param {string} folder
 * @param {string} image
 * @param {string} version
 */
function makeNodeImage(folder, image, version) {
  const node = `node-linux-${process.arch}`;
  run('npm', ['pack', '--pack-destination', folder, `${node}@${version}`, `npm@${NPM_VERSION}`]);
  copyFileSync(
    process.env.NODE_EXTRA_CA_CERTS || '/etc/ssl/certs/ca-certificates.crt',
    join(folder, 'ca.crt'),
  );
  writeFileSync(
    join(folder, 'Dockerfile'),
    `FROM ${DEBIAN_IMAGE}
COPY . /opt/base/
RUN cd /usr/local && mkdir -p lib/node_modules/npm \\
 && tar xzf /opt/base/${node}-${version}.tgz --no-same-owner --strip-components=1 package/bin/node \\
 && tar xzf /opt/base/npm-${NPM_VERSION}.tgz --no-same-owner --strip-components=1 -C lib/node_modules/npm \\
 && ln -s ../lib/node_modules/npm/bin/npm-cli.js bin/npm && ln -s ../lib/node_modules/npm/bin/npx-cli.js bin/npx \\
 && chmod 755 bin/node bin/npm bin/npx
ENV NODE_EXTRA_CA_CERTS=/opt/base/ca.crt NPM_CONFIG_REGISTRY=${run('npm', ['config', 'get', 'registry']).trim()}
`,
  );
  build(image, [folder]);
}

/**
 * @param {string} image
 * @param {string[]} args
 */
function build(image, args) {
  // Only Docker's image format keeps a health check.
  const options = ['--layers', '--pull=never', '--network', 'host', '--jobs', '2', '--format', 'docker'];
  run('podman', ['build', ...options, '-t', image, ...args]);
}

/**
 * Removes the other tags of the image's name. podman refuses those that a container still uses.
 * @param {string} image
 */
function removeOlderTags(image) {
  const prefix = `localhost/${image.split(':')[0]}:`;
  /** @type {{ Names?: string[], Created: number }[]} */
  const images = JSON.parse(run('podman', ['images', '--format', 'json']));
  const older = images
    .filter(({ Created }) => Date.now() - Created * 1000 > KEEP_IMAGE_MS)
    .flatMap(({ Names }) => Names ?? [])
    .filter((name) => name.startsWith(prefix) && name !== `localhost/${image}`);
  if (older.length > 0) spawnSync('podman', ['rmi', ...new Set(older)], { env: PODMAN_ENV });
}

/**
 * Returns the program's output. Throws with the end of its output if it fails.
 * @param {string} program
 * @param {string[]} args
 */
function run(program, args) {
  try {
    return execFileSync(program, args, {
      env: PODMAN_ENV,
      encoding: 'utf8',
      stdio: 'pipe',
      maxBuffer: 2 ** 27,
    });
  } catch (error) {
    const { stdout, stderr, code } = /** @type {{ stdout?: string, stderr?: string, code?: string }} */ (
      error
    );
    const output = [stdout?.slice(-2000), stderr?.slice(-2000), code].filter(Boolean).join('\n');
    throw new Error(`Gescheitert: ${program} ${args[0]}\n${output}`);
  }
}

/** @param {(folder: string) => void} work */
function inTempFolder(work) {
  const folder = mkdtempSync(join(tmpdir(), 'norv-image-'));
  try {
    work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * @param {string} folder
 * @returns {string[]}
 */
function filesBelow(folder) {
  return readdirSync(folder, { withFileTypes: true })
    .flatMap((entry) =>
      entry.isDirectory() ? filesBelow(join(folder, entry.name)) : join(folder, entry.name),
    )
    .sort();
}

/** @param {string[]} files */
function hashFiles(files) {
  const hash = createHash('sha256');
  for (const file of files) hash.update(relative(ROOT, file)).update(readFileSync(file));
  return hash.digest('hex').slice(0, 12);
}

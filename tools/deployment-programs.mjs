/**
 * The real programs against which the tests of the command line try its files: Caddy and Docker Compose. Their Debian
 * packages are only unpacked into a cache, because installing them would enable services on this machine.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const CACHE = '/var/cache/norv-tests/deployment-2';

/** The release whose Docker Compose has today's format; the one of Debian 12 is older. */
const COMPOSE_RELEASE = 'trixie';

/** Absolute paths of the unpacked programs. */
export const DEPLOYMENT_PROGRAMS = {
  caddy: join(CACHE, 'usr/bin/caddy'),
  /** A static program, which works in container images without libraries. */
  busybox: join(CACHE, 'bin/busybox'),
  compose: join(CACHE, 'usr/libexec/docker/cli-plugins/docker-compose'),
};

export function deploymentProgramsFetched() {
  return Object.values(DEPLOYMENT_PROGRAMS).every((program) => existsSync(program));
}

/** Throws when a package cannot be fetched. Needs root on Debian. */
export function fetchDeploymentPrograms() {
  const work = `${CACHE}.unfinished`;
  rmSync(work, { recursive: true, force: true });
  mkdirSync(join(work, 'lists/partial'), { recursive: true });
  mkdirSync(join(work, 'archives/partial'), { recursive: true });

  for (const name of ['caddy', 'busybox-static']) unpackPackage(name, work, []);
  writeFileSync(join(work, 'sources.list'), `deb ${debianMirror()} ${COMPOSE_RELEASE} main\n`);
  // Use separate package lists, so that this machine never installs packages of another release.
  const options = [
    `Dir::Etc::sourcelist=${work}/sources.list`,
    'Dir::Etc::sourceparts=/dev/null',
    `Dir::State::lists=${work}/lists`,
    `Dir::Cache=${work}`,
  ].flatMap((option) => ['-o', option]);
  run('apt-get', [...options, 'update', '-qq'], work);
  unpackPackage('docker-compose', work, options);

  for (const name of ['lists', 'archives']) rmSync(join(work, name), { recursive: true });
  rmSync(CACHE, { recursive: true, force: true });
  renameSync(work, CACHE);
}

/**
 * @param {string} name
 * @param {string} folder
 * @param {string[]} options
 */
function unpackPackage(name, folder, options) {
  run('apt-get', [...options, '-qq', '-o', 'APT::Sandbox::User=root', 'download', name], folder);
  const archive = readdirSync(folder).find((file) => file.startsWith(`${name}_`));
  if (!archive) throw new Error(`apt-get has not downloaded ${name}.`);
  run('dpkg', ['-x', archive, '.'], folder);
  rmSync(join(folder, archive));
}

/** Where this machine gets Debian's own packages. */
function debianMirror() {
  const format = '$(REPO_URI) $(LABEL)';
  const targets = run('apt-get', ['indextargets', '--format', format, 'Created-By: Packages'], '/');
  const mirror = targets.split('\n').find((line) => line.endsWith(' Debian'));
  if (!mirror) throw new Error('This machine has no source of Debian packages.');
  return mirror.split(' ')[0];
}

/**
 * @param {string} program
 * @param {string[]} args
 * @param {string} cwd
 */
function run(program, args, cwd) {
  const { status, stdout, stderr, error } = spawnSync(program, args, { cwd, encoding: 'utf8' });
  if (status !== 0) throw new Error(`${program} ${args.join(' ')}: ${error?.message ?? stderr}`);
  return stdout;
}

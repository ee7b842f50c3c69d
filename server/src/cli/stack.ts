/** Manages a server's Compose stack: determines which services the settings require, and starts them. */
import { run } from '#base/processes/run-program.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { CliError } from './output.ts';
import { compose, composeOutput, dockerBin } from './programs.ts';
import { REGISTRY_DEFAULT } from './templates/compose.ts';

/**
 * The states of a container that runs or is about to run again. With podman, `stopped` is the moment between a crash and
 * the next start, and a container that stays stopped is `exited`.
 */
const ALIVE: ReadonlySet<string> = new Set(['running', 'restarting', 'stopped']);

/** The services that only run if their profile is enabled. */
const PROFILE_SERVICES = { web: 'caddy', memory: 'ollama' };

/**
 * Enables all profiles. Otherwise Compose ignores the services of disabled profiles, even with `down` and
 * `--remove-orphans`, and Caddy would keep the ports of an invisible server open.
 */
const ALL_PROFILES = Object.keys(PROFILE_SERVICES).flatMap((profile) => ['--profile', profile]);

const REMOVE_IMAGE_MS = 5 * 60_000;

/**
 * Makes the running services match the stack's files and pulled images: starts missing services, removes superfluous
 * ones, and makes Caddy reload its file. Rejects if a service can't be started.
 */
export async function bringUpStack(installation: Installation, { silent = false } = {}): Promise<void> {
  const images = await imagesInUse(installation);
  await startServices(installation, silent);
  await removeReplaced(images);
}

async function startServices(installation: Installation, silent: boolean): Promise<void> {
  await compose(installation, ['up', '-d', '--remove-orphans'], { silent });
  if (installation.kind !== 'server') return;
  const profiles = profilesOf(installation.env);
  const unwanted = Object.entries(PROFILE_SERVICES).flatMap(([profile, service]) =>
    profiles.includes(profile) ? [] : service,
  );
  if (unwanted.length > 0) {
    await compose(installation, [...ALL_PROFILES, 'rm', '-sf', ...unwanted], { silent });
  }
  if (profiles.includes('web')) {
    await compose(installation, ['restart', 'caddy'], { silent }).catch(() => {});
  }
}

/** The ids of the images from which the stack's containers were made. */
async function imagesInUse(installation: Installation): Promise<string[]> {
  const { out } = await composeOutput(installation, [...ALL_PROFILES, 'ps', '--all', '--quiet']);
  const containers = out.split('\n').filter(Boolean);
  if (containers.length === 0) return [];
  const images = await run(dockerBin(), ['inspect', '--format', '{{.Image}}', ...containers]);
  return [...new Set(images.out.split('\n').filter(Boolean))];
}

/**
 * Removes those of the images that have lost their name to a newer one, such as `ollama/ollama:latest` with several
 * gigabytes. Never rejects.
 */
async function removeReplaced(images: readonly string[]): Promise<void> {
  if (images.length === 0) return;
  const format = '{{.Id}} {{len .RepoTags}}';
  const { out } = await run(dockerBin(), ['image', 'inspect', '--format', format, ...images]);
  const nameless = out.split('\n').flatMap((line) => /^(\S+) 0$/.exec(line)?.[1] ?? []);
  // Without force, Docker keeps an image that a container still uses.
  for (const id of nameless) await run(dockerBin(), ['image', 'rm', id], { timeout: REMOVE_IMAGE_MS });
}

/**
 * Loads the image of the agents' computers. The daemon would also do it, but until then all agents wait, and without
 * enough room they would lose their computers.
 */
export async function pullComputerImage({ env }: Installation): Promise<void> {
  if (env.NORV_COMPUTER === 'off') return;
  const image = `${env.NORV_REGISTRY || REGISTRY_DEFAULT}/norv-computer:${env.NORV_VERSION}`;
  // The download has no time limit, like those of the other images. Otherwise, a slow line would prevent updates.
  const { code, err } = await run(dockerBin(), ['pull', '-q', image], { timeout: 0 });
  if (code !== 0) throw new CliError(`docker pull ${image}: ${err.trim()}`);
}

export function stopStack(installation: Installation): Promise<void> {
  return compose(installation, [...ALL_PROFILES, 'stop']);
}

/** Removes the containers. With `volumes`, also deletes the data of the stack's own services. */
export function removeStack(
  installation: Installation,
  { volumes, silent = false }: { volumes: boolean; silent?: boolean },
): Promise<void> {
  const args = [...ALL_PROFILES, 'down', '--remove-orphans', ...(volumes ? ['-v'] : [])];
  return compose(installation, args, { silent });
}

export function profilesOf(entries: EnvEntries): string[] {
  return (entries.COMPOSE_PROFILES ?? '').split(',').flatMap((profile) => profile.trim() || []);
}

/**
 * Whether the daemon's container, or the guard's on a relay server, is stopped. One that crashes again and again is not,
 * because Docker keeps restarting it.
 */
export async function isStackStopped({ kind }: Installation): Promise<boolean> {
  const container = kind === 'relay' ? 'norv-guard' : 'norvd';
  const { out } = await run(dockerBin(), ['inspect', '--format', '{{.State.Status}}', container]);
  return !ALIVE.has(out.trim());
}

/** The required services that are not running. Null if that can't be determined. */
export async function missingServices(installation: Installation): Promise<string[] | null> {
  const { code, out } = await composeOutput(installation, ['ps', '--format', '{{.Service}}\t{{.State}}']);
  if (code !== 0) return null;
  const states = new Map(out.split('\n').map((line) => line.trim().split('\t') as [string, string]));
  return requiredServices(installation).filter((service) => states.get(service) !== 'running');
}

/** The services that must run for the installation to work. */
export function requiredServices({ kind, env }: Installation): string[] {
  if (!isStack(kind)) return [];
  if (kind === 'relay') return ['guard', 'relay', 'caddy'];
  const withCaddy = env.NORV_VISIBILITY !== 'invisible' && env.NORV_TAILSCALE !== 'on';
  return ['norvd', 'relay', ...(withCaddy ? ['caddy'] : [])];
}

/** Checks whether macOS lets containers read a folder. */

import { randomBytes } from 'node:crypto';
import { cut } from '@norv/shared/text';
import { INSTANCE_LABEL } from '../instance.ts';
import { HELPER_LABEL } from '../keys.ts';
import { MAC_WAITING_DETAIL, type MacFolderProbe } from '../mac-folders.ts';
import { DockerError } from './docker.ts';
import type { ComputerManager } from './index.ts';

/** The start of every probe container's name. */
export const PROBE_PREFIX = 'norvprobe-';

const WAITING: MacFolderProbe = { readable: false, detail: MAC_WAITING_DETAIL, waiting: true };
const LOOKUP_MS = 10_000;

/** The exit codes and texts with which docker reports its own failure. */
const DOCKER_EXIT_CODES = [125, 126, 127];
const DOCKER_FAILURE = /Cannot connect|Unable to find image|No such image|daemon/i;

/** Lists the folder in a throwaway container. */
export async function probeReadable(
  manager: ComputerManager,
  folder: string,
  timeoutMs: number,
  id: string,
): Promise<MacFolderProbe | null> {
  if (!manager.target.local) return null;
  const lookUp = async (args: string[]) => (await manager.docker(args, LOOKUP_MS).catch(() => '')).trim();
  const prefix = `${PROBE_PREFIX}${id}-`;
  const instanceLabel = `${INSTANCE_LABEL}=${manager.instance}`;

  // A probe hangs in the kernel until macOS answers, and even `rm -f` does not end it. Never start a second one.
  if (await lookUp(['ps', '-aq', '--filter', `name=${prefix}`, '--filter', `label=${instanceLabel}`])) {
    return WAITING;
  }
  // Without the image, `docker run` would pull it.
  if (!(await lookUp(['image', 'inspect', '--format', '{{.Id}}', manager.image]))) return null;

  const args = [
    ...['run', '--rm', '--name', prefix + randomBytes(4).toString('hex')],
    ...['--label', HELPER_LABEL, '--label', instanceLabel],
    ...['--entrypoint', 'ls', '-v', `${folder}:/probe:ro`, manager.image, '/probe'],
  ];
  return manager.docker(args, timeoutMs).then(() => ({ readable: true }), failedProbe);
}

/**
 * Returns null if Docker itself failed. That says nothing about the folder, and must not overwrite an earlier
 * success.
 */
function failedProbe(error: unknown): MacFolderProbe | null {
  if (!(error instanceof DockerError)) return null;
  if (error.timedOut) return WAITING;
  const { exitCode, stderr, message } = error;
  if (exitCode === null || DOCKER_EXIT_CODES.includes(exitCode) || DOCKER_FAILURE.test(stderr)) return null;
  return { readable: false, detail: cut(stderr.trim() || message, 200) };
}

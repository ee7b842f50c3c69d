import { readdirSync, realpathSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { run } from '#base/processes/run-program.ts';
import { rootPath } from '#base/root.ts';
import { type Installation, isStack } from '#services/installation/record.ts';
import { warn } from '../output.ts';
import { dockerBin } from '../programs.ts';
import { REGISTRY_DEFAULT } from '../templates/compose.ts';

const REMOVE_MS = 5 * 60_000;
/** Norvd's images in the stack. The daemon removes the old ones of the agents' computers. */
const STACK_IMAGES = ['norvd', 'norv-relay'];

/**
 * Removes the packages and images of earlier releases after an update, except those of the version before, which is needed
 * to go back. Never throws.
 */
export async function removeOldReleases(
  { kind, base, env }: Installation,
  { from, to }: { from: string; to: string },
): Promise<void> {
  // After an update to the same version, it is unknown which one came before.
  if (from === to) return;
  try {
    // The command itself may run from a third package.
    const own = realpathSync(rootPath());
    for (const name of readdirSync(base)) {
      const version = /^(?:package|\.laden)-(\d.*)$/.exec(name)?.[1];
      if (version === undefined || [`package-${from}`, `package-${to}`].includes(name)) continue;
      const folder = join(base, name);
      if (`${own}/`.startsWith(`${realpathSync(folder)}/`)) continue;
      rmSync(folder, { recursive: true, force: true });
    }
  } catch (error) {
    warn(`Alte Pakete nicht gelöscht: ${errorText(error)}`);
  }
  if (isStack(kind)) await removeImages(env.NORV_REGISTRY || REGISTRY_DEFAULT, [from, to]);
}

async function removeImages(registry: string, kept: readonly string[]): Promise<void> {
  for (const name of STACK_IMAGES) {
    const repository = `${registry}/${name}`;
    const { out } = await run(dockerBin(), ['images', '--format', '{{.Tag}}', repository]);
    const old = out.split('\n').filter((tag) => /^\d+\.\d+\.\d+/.test(tag) && !kept.includes(tag));
    // Without force, Docker keeps an image that a container still uses.
    for (const tag of old)
      await run(dockerBin(), ['image', 'rm', `${repository}:${tag}`], { timeout: REMOVE_MS });
  }
}

import { relative, sep } from 'node:path';

const ID = '[A-Za-z0-9_-]{1,100}';

/**
 * The folders below the hub's data folder that a container on a node may mount. No container can write to a folder
 * above one of them, so no container can replace a part of their path while Docker resolves it.
 */
const BIND_SHAPES: readonly RegExp[] = [
  `work/${ID}`,
  `members/${ID}/${ID}`,
  `rounds/${ID}/${ID}`,
  'projects',
  `device-projects/${ID}/(?:mirror|tasks)`,
].map((shape) => new RegExp(`^${shape}$`));

/** Whether a container may mount the folder. Both paths must be resolved. */
export function fitsBindShape(dataDir: string, folder: string): boolean {
  const path = relative(dataDir, folder).split(sep).join('/');
  return BIND_SHAPES.some((shape) => shape.test(path));
}

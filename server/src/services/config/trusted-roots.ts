import type { Engine } from '#engine/index.ts';
import { workRoots } from './layout.ts';

/**
 * The folders that contain agents' work. Agents can replace anything inside these folders, but not the folders
 * themselves.
 */
export function trustedRoots({ config, projects }: Pick<Engine, 'config' | 'projects'>): string[] {
  return [...workRoots(config.root), projects.root, ...projects.externalFolders()];
}

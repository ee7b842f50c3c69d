import type { Engine } from '#engine/index.ts';

/** The folders that agents work below. They can replace whatever lies in them, but not the folders themselves. */
export function trustedRoots({ config, projects }: Pick<Engine, 'config' | 'projects'>): string[] {
  return [...config.workRoots(), projects.root, ...projects.externalFolders()];
}

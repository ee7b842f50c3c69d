import type { ProjectGitInfo } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { type Loaded, useLoaded } from '../../../client/loading/use-loaded.ts';
import { useAppStore } from '../../../client/store.ts';

/** Loads the git settings of a project and the branches created by tasks. */
export function useProjectGit(projectId: string): Loaded<ProjectGitInfo> {
  const version = useAppStore(({ gitVersions }) => gitVersions[projectId]);
  return useLoaded(`git ${projectId}`, () => api.projectGit(projectId), version);
}

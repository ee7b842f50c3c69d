import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { type Loaded, useLoaded } from '../../../client/loading/use-loaded.ts';
import { useAppStore } from '../../../client/store.ts';

export type LoadedDetails = Pick<Loaded<ProjectDetails>, 'data' | 'error' | 'isLoading' | 'reload'>;

/**
 * Loads the texts, files and history of a project, again whenever its record changes or its folder has been synced with
 * a device. For each load the daemon must read the folder and start a git process, so several changes during a load cause
 * only one more load.
 */
export function useProjectDetails(project: Project): LoadedDetails {
  const [reloads, setReloads] = useState(0);
  const syncedAt = useAppStore(({ mirrors }) => mirrors[project.id]?.syncedAt);
  const wanted = `${reloads} ${syncedAt} ${JSON.stringify(project)}`;
  const [asked, setAsked] = useState(wanted);
  const { data, error, isLoading } = useLoaded(`project ${project.id}`, () => api.project(project.id), asked);
  if (!isLoading && asked !== wanted) setAsked(wanted);
  return { data, error, isLoading, reload: () => setReloads((count) => count + 1) };
}

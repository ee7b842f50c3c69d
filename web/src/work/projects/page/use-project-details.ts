import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { type Loaded, useLoaded } from '../../../client/use-loaded.ts';

export type LoadedDetails = Pick<Loaded<ProjectDetails>, 'data' | 'error' | 'isLoading' | 'reload'>;

/**
 * The texts, files and history of a project, loaded again whenever its record changes. They cost the daemon a walk
 * through the folder and a git process, so changes that come during a load lead to one more load together.
 */
export function useProjectDetails(project: Project): LoadedDetails {
  const [reloads, setReloads] = useState(0);
  const wanted = `${reloads} ${JSON.stringify(project)}`;
  const [asked, setAsked] = useState(wanted);
  const { data, error, isLoading } = useLoaded(`project ${project.id}`, () => api.project(project.id), asked);
  if (!isLoading && asked !== wanted) setAsked(wanted);
  return { data, error, isLoading, reload: () => setReloads((count) => count + 1) };
}

/** Finds projects in the tree, and the agents and devices that they name. */

import type { Agent } from '@norv/shared/records/agent';
import { PROJECT_DEPTH_MAX, type Project } from '@norv/shared/records/project';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { machineName } from '#base/machine-name.ts';
import { normalizedName } from '#services/text.ts';
import type { Projects } from './index.ts';
import { isInTree, isOnDevice } from './paths.ts';

/** The project, or null when it is unknown or archived. */
export function activeProject({ engine: { store } }: Projects, projectId: string): Project | null {
  return store.projectArchived(projectId) ? null : store.project(projectId);
}

/** The project and all its sub-projects, each parent before its children. Empty for an archived project. */
export function descendants(projects: Projects, projectId: string): Project[] {
  const project = activeProject(projects, projectId);
  if (!project) return [];
  if (project.location === 'external') return [project];
  const { store } = projects.engine;
  return store
    .projectPlaces('norv')
    .filter(({ path }) => isInTree(project.path, path))
    .flatMap(({ id }) => store.project(id) ?? []);
}

/** Returns the first of the given projects in which a task is busy. */
export function busyProject({ engine }: Projects, tree: readonly Project[]): Project | undefined {
  return tree.find(({ id }) => engine.store.taskIdsInProject(id).some((task) => engine.tasks.busy(task)));
}

export function chain({ engine: { store } }: Projects, projectId: string): Project[] {
  const found: Project[] = [];
  // The limit ends the loop even if the parent links of archived projects form a circle.
  for (let project = store.project(projectId); project && found.length <= PROJECT_DEPTH_MAX; ) {
    found.unshift(project);
    project = project.parentId ? store.project(project.parentId) : null;
  }
  return found;
}

export function deviceName({ engine }: Projects, deviceId: string): string {
  return engine.computer?.node(deviceId)?.hello.name || engine.devices.device(deviceId)?.name || 'Das Gerät';
}

/** Says where a project outside the data folder lies. The sentence begins with the project's name. */
export function ownFolderText(projects: Projects, project: Project): string {
  const where = isOnDevice(project)
    ? `liegt auf ${deviceName(projects, project.deviceId)}`
    : `ist ein Ordner vom ${machineName()}`;
  return `„${project.name}“ ${where}`;
}

/** The agent whose slug or id equals the reference, ignoring case, or else the first one with this name. */
export function agentFrom(reference: string | null | undefined, agents: readonly Agent[]): Agent | null {
  const wanted = normalizedName(reference ?? '');
  if (!wanted) return null;
  const isExact = ({ slug, id }: Agent) => slug === wanted || id.toLowerCase() === wanted;
  return agents.find(isExact) ?? agents.find(({ name }) => name.toLowerCase() === wanted) ?? null;
}

/** The agents that can be given a role in a project. Private ones cannot, because every person sees a project. */
export function roleCandidates({ engine }: Projects): Agent[] {
  return engine.store.agents().filter(({ visibility }) => visibility !== 'private');
}

/** The agent that a person named for a role. Throws `HttpError` 400 when there is none. */
export function mustAgent(reference: string, candidates: readonly Agent[]): Agent {
  const agent = candidates.find(({ id }) => id === reference) ?? agentFrom(reference, candidates);
  if (!agent) throw new HttpError(400, `Agent „${truncate(reference, 200)}“ nicht gefunden`);
  return agent;
}

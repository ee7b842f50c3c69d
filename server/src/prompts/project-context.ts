import type { Project } from '@norv/shared/records/project';

/** The project texts and folders that a run is given. Built by the projects service. */
export interface ProjectContext {
  project: Project;
  /** The absolute folder in which the run works: the project's folder, or the run's own clone. */
  folder: string;
  /** The projects from the root down to this one. */
  chain: Project[];
  /** Briefings and memory, ready for the prompt. */
  text: string;
  /** A note for runs in their own clone, which replaces the note about the mirror. */
  gitNote?: string;
}

import type { Project } from '@norv/shared/records/project';

/** The project texts and folders that a run is given. Built by the projects service. */
export interface ProjectContext {
  project: Project;
  /** The absolute folder in which the run works: the project's folder, or the run's own clone. */
  folder: string;
  /** From the root project down to the project. */
  chain: Project[];
  /** Briefings and memory, ready for the prompt. */
  text: string;
  /** Set for a run in its own clone, and then replaces the note about the mirror. */
  gitNote?: string;
}

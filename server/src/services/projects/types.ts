/** The inputs and results of the projects service, and the limits of moving and merging. */

import type { ProjectChanges } from '@norv/shared/api/projects';
import type { ProjectMergePreview } from '@norv/shared/records/project';
import type { TaskMoveFile } from '@norv/shared/records/task';
import type { Unchecked } from '#base/unchecked.ts';

/** The folder in the data folder that keeps entries which a failed move or merge could not put back. */
export const MOVE_STRANDED_DIR = 'move-stranded';

/** The largest file that moving a task copies, in bytes. */
export const MOVE_COPY_MAX = 256 * 1024 * 1024;

/** The most bytes that a merge copies. */
export const MERGE_COPY_MAX = 256 * 1024 * 1024;

/** The most entries or tasks that a merge handles. */
export const MERGE_ENTRIES_MAX = 20_000;

/** The clone in which a run of a device project works while the device is off. */
export interface GitRun {
  /** The absolute path of the clone. */
  folder: string;
  /** The `norv/` branch on which the run works. */
  branch: string;
  /** The branch of origin from which it starts. */
  base: string;
  /** A German sentence for the prompt. */
  note: string;
}

/** A new project as a person or a card describes it. The service checks the values. */
export interface NewProject {
  /** The id that the project gets. By default a new one. A folder that was a project before keeps its own. */
  id?: string;
  name?: string;
  goal?: string;
  parentId?: string | null;
  lead?: string | null;
  members?: string[];
  briefing?: string;
  /** A person's own folder, used instead of a new one in the data folder. */
  macFolder?: string | null;
  deviceId?: string;
  departmentId?: string | null;
}

/** Changes as they were sent. A missing field stays unchanged; null removes the goal, the lead or the department. */
export interface ProjectPatch extends Omit<Unchecked<ProjectChanges>, 'departmentId'> {
  departmentId?: string | null;
}

export interface ChangeOptions {
  /** False leaves the commit to the caller. */
  commit?: boolean;
  /** The person who asked an agent for the change. The history names them. */
  requestedBy?: string | null;
}

/** The checked steps of moving a task. Valid only until the next `await`. */
export interface TaskMovePlan {
  taskId: string;
  fromId: string;
  toId: string;
  files: TaskMoveFile[];
}

/** The checked steps of merging one project into another. Paths are relative to the target's folder unless noted. */
export interface ProjectMergePlan {
  sourceId: string;
  targetId: string;
  /** The folder that takes the source's files. */
  folder: string;
  /** The direct sub-projects, with their folder names in the source and in the target. */
  subprojects: { id: string; from: string; to: string }[];
  tasks: string[];
  chats: string[];
  /** Everybody with chats or tasks in the source's tree. */
  people: string[];
  files: string[];
  /** Links, relative to the source. They stay in the archive. */
  links: string[];
  memory: ProjectMergePreview['memory'];
  /** The file that keeps the source's briefing; null when the briefing is empty. */
  briefing: string | null;
  /** The entries that git ignores, relative to the source. They stay in the archive. */
  ignored: string[];
  /** The source's lead and members that the target lacks. */
  newMembers: string[];
}

export interface MergeResult {
  commit: string | null;
  /** The source's folder in the archive; null when archiving failed. */
  archive: string | null;
  /** German sentences about follow-up steps that failed. */
  hints: string[];
}

import type { ProjectStatus } from '@norv/shared/records/project';

/** Maximum lengths. The daemon refuses longer names and cuts longer goals. */
export const NAME_MAX = 60;
export const GOAL_MAX = 300;

export const PROJECT_STATUS_LABELS: Record<ProjectStatus, string> = {
  active: 'aktiv',
  paused: 'pausiert',
  done: 'fertig',
  archived: 'archiviert',
};

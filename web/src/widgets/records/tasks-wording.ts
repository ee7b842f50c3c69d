import { useCallback } from 'react';
import { useTasksView } from '../../client/selectors.ts';

/**
 * Chooses between two wordings: the first if the person has the tasks view ("Auftrag"), and the second if not
 * ("Hintergrundarbeit").
 */
export function useTasksWording(): <T>(withTasks: T, without: T) => T {
  const tasksView = useTasksView();
  return useCallback((withTasks, without) => (tasksView ? withTasks : without), [tasksView]);
}

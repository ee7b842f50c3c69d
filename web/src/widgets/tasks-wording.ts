import { useCallback } from 'react';
import { useTasksView } from '../client/selectors.ts';

/**
 * Chooses between two wordings: the first while tasks are an area of their own ("Auftrag"), else the second
 * ("Hintergrundarbeit").
 */
export function useTasksWording(): <T>(withTasks: T, without: T) => T {
  const tasksView = useTasksView();
  return useCallback((withTasks, without) => (tasksView ? withTasks : without), [tasksView]);
}

import { navigate, useRoute } from '../client/router.ts';
import { selectTask } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';
import { Button } from '../ui/button.tsx';
import { useTasksWording } from '../widgets/tasks-wording.ts';

/**
 * Leads from a card to the task that it came from. Renders nothing on the page of that task, and for people who can't
 * see it: somebody who joins a round doesn't get the tasks from before.
 */
export function TaskButton({ taskId, className }: { taskId: string; className?: string }) {
  const wording = useTasksWording();
  const route = useRoute();
  const isVisible = useAppStore((state) => selectTask(state, taskId) !== undefined);
  if (!isVisible || (route.section === 'tasks' && route.id === taskId)) return null;
  return (
    <Button
      size="sm"
      variant="ghost"
      className={className}
      onClick={() => navigate({ section: 'tasks', id: taskId })}
    >
      {wording('Auftrag', 'Hintergrundarbeit')}
    </Button>
  );
}

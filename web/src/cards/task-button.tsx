import { navigate, useRoute } from '../client/router.ts';
import { Button } from '../ui/controls/button.tsx';
import { useTasksWording } from '../widgets/records/tasks-wording.ts';

/** Opens the task that the card belongs to. Renders nothing on the page of that task. */
export function TaskButton({ taskId, className }: { taskId: string; className?: string }) {
  const wording = useTasksWording();
  const route = useRoute();
  if (route.section === 'tasks' && route.id === taskId) return null;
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

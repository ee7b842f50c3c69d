import { TaskDetail } from './task-detail.tsx';
import { TasksOverview } from './tasks-overview.tsx';

/** The task section: the overview, or one task. */
export function TasksScreen({ taskId }: { taskId?: string | undefined }) {
  return taskId ? <TaskDetail key={taskId} taskId={taskId} /> : <TasksOverview />;
}

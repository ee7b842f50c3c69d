import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { TaskRow } from '../../tasks/task-row.tsx';

export interface ProjectTaskListProps {
  project: Project;
  tasks: readonly Task[];
}

/** The tasks of a project and its subprojects. Those of subprojects show their project's name. */
export function ProjectTaskList({ project, tasks }: ProjectTaskListProps) {
  return (
    <div className="grid grid-cols-[minmax(0,1fr)]">
      {tasks.map((task) => (
        <TaskRow key={task.id} task={task} withoutProject={task.projectId === project.id} />
      ))}
    </div>
  );
}

import type { Message } from '@norv/shared/records/message';
import type { Screen, Step, Task } from '@norv/shared/records/task';
import { fileAddress } from './requests.ts';
import { get, patch, post } from './untyped-requests.ts';

/** A task with its steps and messages. */
export interface TaskDetails {
  task: Task;
  messages: Message[];
  steps: Step[];
}

export const tasks = {
  task: (taskId: string) => get<TaskDetails>(`/api/tasks/${taskId}`),
  taskMessage: (taskId: string, text: string) => post<Message>(`/api/tasks/${taskId}/message`, { text }),
  resume: (taskId: string) => post<Task>(`/api/tasks/${taskId}/resume`),
  pause: (taskId: string) => post<Task>(`/api/tasks/${taskId}/pause`),
  cancel: (taskId: string) => post<Task>(`/api/tasks/${taskId}/cancel`),
  updateTask: (taskId: string, changes: { title: string }) => patch<Task>(`/api/tasks/${taskId}`, changes),
  taskScreens: (taskId: string) => get<Screen[]>(`/api/tasks/${taskId}/screens`),
  taskFileUrl: (taskId: string, name: string, download = false) =>
    fileAddress('/api/tasks/:id/file', { id: taskId, name, download }),
  screensAgent: (agentId: string) => get<Screen[]>(`/api/agents/${agentId}/screens`),
};

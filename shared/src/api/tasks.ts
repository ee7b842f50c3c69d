import type { Message } from '../records/message.ts';
import type { Screen, Step, Task } from '../records/task.ts';

/** Tasks, and the screenshots that agents took during them. */
export interface TaskRoutes {
  'GET /api/tasks': { answer: Task[] };
  'GET /api/tasks/:id': { answer: TaskDetails };
  /** An empty title changes nothing. */
  'PATCH /api/tasks/:id': { body: { title: string }; answer: Task };

  /**
   * Sends the task's agent a message and returns it as it was stored. With an id, it is stored only once. `deciding`
   * has the messages of the cards whose decisions are still on their way. The new message leaves these cards open.
   */
  'POST /api/tasks/:id/message': {
    body: { text: string; messageId?: string; deciding?: string[] };
    answer: Message;
  };
  /** `isDone` says whether the person has seen that the task is done, and wants more. Otherwise a done task stays so. */
  'POST /api/tasks/:id/resume': { body: { isDone: boolean }; answer: Task };
  /** While a harness is running, the task in the answer is not paused yet. */
  'POST /api/tasks/:id/pause': { answer: Task };
  'POST /api/tasks/:id/cancel': { answer: Task };

  /** The newest screenshots, oldest first. */
  'GET /api/tasks/:id/screens': { answer: Screen[] };
  'GET /api/agents/:id/screens': { answer: Screen[] };
}

/** A task with its messages and steps. */
export interface TaskDetails {
  task: Task;
  messages: Message[];
  steps: Step[];
}

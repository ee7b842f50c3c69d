import { taskKey, taskMessageKey, type WishName, wish } from '../wishes/index.ts';
import { randomId } from '../wishes/kept.ts';
import { fileAddress, get, patch } from './requests.ts';

/** Wishes about how a task goes on. The last one counts. */
const steer = (id: string, name: WishName) => wish(taskKey(id), name);

export const tasks = {
  task: (id: string) => get('/api/tasks/:id', { id }),
  /** A text that can't be sent returns to its field, together with those that wait behind it. */
  taskMessage: (id: string, text: string) =>
    wish(taskMessageKey(id), 'Nachricht')(
      '/api/tasks/:id/message',
      { id },
      { text, messageId: `msg_${randomId()}` },
    ),
  resume: (id: string, isDone: boolean) =>
    steer(id, 'Fortsetzen')('/api/tasks/:id/resume', { id }, { isDone }),
  pause: (id: string) => steer(id, 'Anhalten')('/api/tasks/:id/pause', { id }),
  cancel: (id: string) => steer(id, 'Abbrechen')('/api/tasks/:id/cancel', { id }),
  updateTask: (id: string, changes: { title: string }) => patch('/api/tasks/:id', { id }, changes),
  taskScreens: (id: string) => get('/api/tasks/:id/screens', { id }),
  screensAgent: (id: string) => get('/api/agents/:id/screens', { id }),
  taskFileUrl: (id: string, name: string, download = false) =>
    fileAddress('/api/tasks/:id/file', { id, name, download }),
};

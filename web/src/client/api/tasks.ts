import { taskKey, taskMessageKey, type WishName, wish } from '../wishes/index.ts';
import { fileAddress, get, patch } from './requests.ts';

/** The last of these wishes about a task counts. Each is repeated until it has arrived. */
const steer = (id: string, name: WishName) => wish(taskKey(id), name);

export const tasks = {
  task: (id: string) => get('/api/tasks/:id', { id }),
  /** If it can't be sent, the text returns to its field. Another one must wait for the answer. */
  taskMessage: (id: string, text: string) =>
    wish(taskMessageKey(id), 'Nachricht')('/api/tasks/:id/message', { id }, { text }),
  resume: (id: string) => steer(id, 'Fortsetzen')('/api/tasks/:id/resume', { id }),
  pause: (id: string) => steer(id, 'Anhalten')('/api/tasks/:id/pause', { id }),
  cancel: (id: string) => steer(id, 'Abbrechen')('/api/tasks/:id/cancel', { id }),
  updateTask: (id: string, changes: { title: string }) => patch('/api/tasks/:id', { id }, changes),
  taskScreens: (id: string) => get('/api/tasks/:id/screens', { id }),
  screensAgent: (id: string) => get('/api/agents/:id/screens', { id }),
  taskFileUrl: (id: string, name: string, download = false) =>
    fileAddress('/api/tasks/:id/file', { id, name, download }),
};

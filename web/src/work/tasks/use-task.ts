import type { Message } from '@norv/shared/records/message';
import type { Step, Task } from '@norv/shared/records/task';
import { useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { loadTask } from '../../client/loading/loaders.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { byId } from '../../client/lookup.ts';
import { selectTask } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';

/** Number of messages among which the task's original request is searched. */
const ORIGIN_PAGE = 100;

export interface OpenedTask {
  /** Undefined while loading, and when the task doesn't exist. */
  task: Task | undefined;
  steps: readonly Step[];
  /** All messages that belong to the task, including those without its id. */
  messages: readonly Message[];
  /** The error of the last load. */
  error: string | null;
  reload: () => void;
}

/** Loads a task with its messages and steps, and keeps it up to date through events. */
export function useOpenedTask(taskId: string): OpenedTask {
  const listed = useAppStore((state) => selectTask(state, taskId));
  const steps = useAppStore((state) => state.steps[taskId] ?? (emptyList as readonly Step[]));
  const own = useAppStore((state) => state.taskMessages[taskId]);
  const chat = useAppStore((state) => state.messages[listed?.chatId ?? '']);

  // The state snapshot contains only the newest tasks. Keep an older task while it is loaded again.
  const [known, setKnown] = useState(listed);
  if (listed && listed !== known) setKnown(listed);
  const task = listed ?? known;

  // A supplement is an ordinary message of the chat, which belongs to the task only through a reference in a step.
  const referenced = useMemo(() => steps.flatMap(({ ref }) => (ref ? [ref] : [])), [steps]);
  const missing = own ? referenced.filter((id) => !byId(own, id) && !byId(chat, id)) : [];
  const isGone = known !== undefined && listed === undefined;
  const { error, reload } = useLoaded(taskId, () => loadTask(taskId), `${isGone} ${missing}`);

  const origin = useOrigin(task, own, chat);
  const messages = useMemo(() => {
    const all = new Map<string, Message>();
    for (const message of [origin, ...(own ?? []), ...referenced.map((id) => byId(chat, id))]) {
      if (message) all.set(message.id, message);
    }
    return [...all.values()];
  }, [origin, own, chat, referenced]);

  return { task, steps, messages, error, reload };
}

/**
 * Finds the message from which the task was created. It doesn't carry the task's id, so it is searched in the loaded
 * chat, and then in the messages before the first one of the task.
 */
function useOrigin(
  task: Task | undefined,
  own: readonly Message[] | undefined,
  chat: readonly Message[] | undefined,
): Message | undefined {
  const id = task?.createdFromMessage;
  const known = byId(own, id) ?? byId(chat, id);
  const chatId = task?.chatId;
  const isMissing = own !== undefined && chatId && id && !known;
  const before = own?.[0]?.id;
  const { data } = useLoaded(isMissing ? id : null, async () => {
    const page = await api.messages(chatId ?? '', { last: ORIGIN_PAGE, ...(before && { before }) });
    return listOf(page).find((message) => message.id === id) ?? null;
  });
  return known ?? data ?? undefined;
}

import type { Message } from '@norv/shared/records/message';
import type { Step, Task } from '@norv/shared/records/task';
import { useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { listOf } from '../../client/http.ts';
import { loadTask } from '../../client/loaders.ts';
import { byId } from '../../client/lookup.ts';
import { selectTask } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { useLoaded } from '../../client/use-loaded.ts';

/** Messages that are searched for the one from which a task was made. */
const ORIGIN_PAGE = 100;

export interface OpenedTask {
  /** Undefined until it is loaded, and when there is none. */
  task: Task | undefined;
  steps: readonly Step[];
  /** All messages that belong to the task, also those that don't carry its id. */
  messages: readonly Message[];
  /** Why the task couldn't be loaded. */
  error: string | null;
  reload: () => void;
}

/** A task with all that happened in it, kept up to date by events. */
export function useOpenedTask(taskId: string): OpenedTask {
  const listed = useAppStore((state) => selectTask(state, taskId));
  const steps = useAppStore((state) => state.steps[taskId] ?? (emptyList as readonly Step[]));
  const own = useAppStore((state) => state.taskMessages[taskId]);
  const chat = useAppStore((state) => state.messages[listed?.chatId ?? '']);

  // A snapshot has only the newest tasks. An older one stays here while it is loaded again.
  const [known, setKnown] = useState(listed);
  if (listed && listed !== known) setKnown(listed);
  const task = listed ?? known;

  // A supplement is a message of the chat to which only a step points.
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
 * The message from which the task was made. It isn't among the task's own, so it is looked for in the loaded chat, and
 * else shortly before the first message of the task.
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

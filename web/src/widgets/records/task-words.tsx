import type { Task } from '@norv/shared/records/task';
import { chatUserId } from '../../client/rules/chats.ts';
import { personOf } from '../../client/rules/rounds.ts';
import { selectChat, selectMyUserId } from '../../client/selectors.ts';
import { type ClientState, useAppStore } from '../../client/store.ts';
import { ToneBadge, taskState } from './status.tsx';

type WaitingTask = Pick<Task, 'chatId' | 'requestedBy'>;

/**
 * The name of the other person whose decision a task of a round needs: the one who requested it, or else the round's
 * creator. Undefined if only this person can decide.
 */
export function selectOtherDecider(
  state: ClientState,
  { chatId, requestedBy }: WaitingTask,
): string | undefined {
  const chat = chatId ? selectChat(state, chatId) : undefined;
  if (chat?.type !== 'group') return undefined;
  const decider = requestedBy && personOf(chat, requestedBy) ? requestedBy : chatUserId(chat);
  if (decider === selectMyUserId(state)) return undefined;
  return personOf(chat, decider)?.name || 'ein anderes Mitglied';
}

/** Rewords what the daemon says to the person who decides, for all others. */
function forOthers(text: string, decider: string | undefined): string {
  if (decider === undefined) return text;
  return text
    .replace(/^wartet auf dich/, `wartet auf ${decider}`)
    .replace(/^wartet auf deine (Antwort|Freigabe)/, `wartet auf die $1 von ${decider}`)
    .replace(/^wartet auf deinen Mac/, `wartet auf den Mac von ${decider}`);
}

/** The current step of a task in words; empty without one. */
export function selectTaskStep(
  state: ClientState,
  task: (WaitingTask & Pick<Task, 'step'>) | undefined,
): string {
  return task?.step ? forOthers(task.step, selectOtherDecider(state, task)) : '';
}

/** The status and the current step of a task in words. */
export function useTaskWords(task: Pick<Task, 'status' | 'waitsFor' | 'step'> & WaitingTask): {
  status: string;
  step: string;
} {
  const decider = useAppStore((state) => selectOtherDecider(state, task));
  return {
    status: forOthers(taskState(task).label, decider),
    step: forOthers(task.step ?? '', decider),
  };
}

export function TaskStatusBadge({
  task,
  className,
}: {
  task: WaitingTask & Pick<Task, 'status' | 'waitsFor'>;
  className?: string;
}) {
  const decider = useAppStore((state) => selectOtherDecider(state, task));
  const { label, tone } = taskState(task);
  return (
    <ToneBadge tone={tone} className={className}>
      {forOthers(label, decider)}
    </ToneBadge>
  );
}

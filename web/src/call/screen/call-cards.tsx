/*
 * Lists the agent's tasks as tiles and, below them, the message cards that come up during a call,
 * and keeps one of the cards in view. The parent passes in both lists and the call's progress, and
 * nothing here keeps a copy of them. The progress is used twice: its asked id selects the card to
 * scroll to, and together with the voice flags it decides which hint stands under an open
 * approval. A click on a tile goes through the router to that task.
 */
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { waitsForPerson } from '@norv/shared/tasks';
import { useEffect, useRef } from 'react';
import { MessageCard } from '../../cards/message-card.tsx';
import { navigate } from '../../client/router.ts';
import { CardDisplayContext } from '../../client/selectors.ts';
import { StatusDot } from '../../ui/display/badge.tsx';
import { Progress } from '../../ui/display/progress.tsx';
import { scrollBehavior } from '../../ui/theme/motion.ts';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import type { CallProgress } from './call-state.ts';

export interface CallCardsProps {
  tasks: readonly Task[];
  cards: readonly Message[];
  progress: CallProgress;
}

/**
 * The agent's running tasks and the cards to decide. Scrolls to the card that the agent is asking about, or else to
 * the newest.
 */
export function CallCards({ tasks, cards, progress }: CallCardsProps) {
  // The asked id can be null or belong to a message that isn't in this list; then the last card is
  // taken. Without cards this is undefined, the ref stays empty and the effect scrolls nothing.
  const current = cards.find(({ id }) => id === progress.askedId) ?? cards.at(-1);
  const currentCard = useRef<HTMLDivElement>(null);
  // Joined to a string because the effect compares its dependencies by identity, and a new array
  // on each render would scroll each time. For cards a and b, "a,b" stays equal until a card is
  // added, removed or moved.
  const ids = cards.map(({ id }) => id).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new card moves the others, and the hint makes the current one taller
  useEffect(() => {
    currentCard.current?.scrollIntoView({ block: 'start', behavior: scrollBehavior() });
  }, [current?.id, ids, progress.askedId]);

  return (
    <CardDisplayContext value="compact">
      {tasks.map((task) => (
        <CallTaskTile key={task.id} task={task} />
      ))}
      {cards.map((message) => (
        <div
          key={message.id}
          ref={message === current ? currentCard : undefined}
          className="grid flex-none scroll-mt-2 gap-1.5"
        >
          <MessageCard message={message} />
          <ApprovalHint message={message} progress={progress} />
        </div>
      ))}
    </CardDisplayContext>
  );
}

/**
 * Explains how an open approval can be decided. A spoken yes works only for the approval that the agent has just
 * asked about.
 */
function ApprovalHint({ message: { id, card }, progress }: { message: Message; progress: CallProgress }) {
  if (card?.type !== 'approval' || card.status !== 'open') return null;
  // Has three cases: false needs a click, true allows a spoken yes, and undefined means that no
  // `approval` event has come for this message. With undefined no hint is shown, since neither way
  // is known yet.
  const byVoice = progress.byVoice[id];
  const text =
    byVoice === false
      ? 'Wirkung nach außen — nur per Klick.'
      : byVoice && progress.askedId === id && 'Oder sag einfach „ja“.';
  // `text` can also be false or undefined, which React renders as nothing.
  return text && <p className="px-3.5 text-ui text-(--call-muted)">{text}</p>;
}

function CallTaskTile({ task }: { task: Task }) {
  const wording = useTasksWording();
  const { title, plan, step } = task;
  const isWaiting = waitsForPerson(task);
  // Used below only if the plan has steps, which avoids a division by zero. One of three steps
  // done gives 33.3, rounded to 33, so the bar gets 0.33.
  const done = plan.filter((planned) => planned.done).length;
  return (
    <button
      type="button"
      onClick={() => navigate({ section: 'tasks', id: task.id })}
      className="grid w-full gap-1 rounded-card border border-(--call-line) bg-(--call-surface) px-3.5 py-3 text-left text-ui transition-colors hover:bg-(--call-btn-hover)"
    >
      <span className="flex items-center gap-2 text-label text-(--call-muted)">
        <StatusDot tone={isWaiting ? 'waiting' : 'working'} size="sm" pulse={!isWaiting} />
        {wording('Auftrag', 'Hintergrundarbeit')}
      </span>
      <span className="truncate text-head font-medium">{title}</span>
      <span className="wrap-anywhere text-(--call-muted)">
        {isWaiting ? 'wartet auf dein Okay' : step || 'läuft'}
      </span>
      {plan.length > 0 && (
        <Progress value={Math.round((100 * done) / plan.length) / 100} label="Fortschritt" className="mt-1" />
      )}
    </button>
  );
}

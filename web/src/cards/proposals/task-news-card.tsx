/*
 * Follows the card's `refMessageId` to the waiting message and draws that message's own approval
 * or question card in its place. If that isn't possible, a single dashed line names the agent and
 * the task, with a button that opens the task. Message, task and agent are read from the store on
 * each render, so the card changes from one form to the other without any state of its own.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { theAgent } from '@norv/shared/text';
import { byId } from '../../client/lookup.ts';
import { navigate } from '../../client/router.ts';
import { selectAgent, selectTask } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ArrowRightIcon } from '../../ui/icons.ts';
import { Card } from '../../ui/layout/card.tsx';
import { QuestionCard } from '../answers/question-card.tsx';
import { ApprovalCard } from '../approval/approval-card.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';

/**
 * Shown in the chat with the CEO: the decision that a task delegated by the CEO waits for. While it is open, the
 * person can decide it here.
 */
export function TaskNewsCard({ card }: { card: CardOf<'task-news'> }) {
  const { event, forTask, refMessageId } = card;
  const message = useAppStore(({ needsYou }) => byId(needsYou, refMessageId));
  const task = useAppStore((state) => selectTask(state, forTask));
  // The agent is found through the task, so without a task in the store there is no agent either.
  // The line below then says "Ein Agent" and has no title and no button.
  const agent = useAppStore((state) => selectAgent(state, task?.agentId));

  // Questions of an incognito agent are shown only in its own chat.
  if (!agent?.incognito && message) {
    const asked = message.card;
    // The status is checked as well as the type, because a message can still be in the list when
    // its card is already decided. Such a card falls through to the line below.
    if (asked?.type === 'approval' && asked.status === 'open') {
      return <ApprovalCard message={message} card={asked} />;
    }
    if (asked?.type === 'question' && asked.status === 'open') {
      return <QuestionCard message={message} card={asked} />;
    }
  }

  // Reached by everything not drawn above. For an incognito agent, the line names neither the
  // agent, the title nor the kind of request, but the button to the task remains.
  const what = event === 'approval' ? 'wartet auf deine Freigabe' : 'hat eine Rückfrage';
  return (
    <Card
      data-card=""
      tabIndex={-1}
      className="flex min-h-9 w-full max-w-lg items-center gap-2 border-dashed bg-transparent py-1 pr-1.5 pl-3.5 text-text-2"
    >
      <CardTypeIcon type={event} quiet className="text-text-3" />
      <p className="flex min-w-0 flex-1">
        {agent?.incognito ? (
          <span className="truncate">Ein Auftrag wartet auf dich</span>
        ) : (
          <>
            <span className="truncate">
              {theAgent(agent?.name ?? 'Ein Agent', 'start')} {what}
              {task && ` — ${task.title}`}
            </span>
            {/* Stays visible when the title is cut. */}
            <span className="flex-none whitespace-pre"> · erledigt</span>
          </>
        )}
      </p>
      {task && (
        <Button size="xs" variant="ghost" onClick={() => navigate({ section: 'tasks', id: task.id })}>
          Öffnen
          <ArrowRightIcon aria-hidden className="size-3.5" />
        </Button>
      )}
    </Card>
  );
}

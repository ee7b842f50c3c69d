/*
 * Draws a background task inside a card, either as one collapsed row or as a full card with
 * progress, buttons and cost. TaskCard looks the task up in the store by the card's id, so both
 * forms show the stored task and not a copy kept in the card. It alone chooses between the forms
 * and holds the unfolded state, which the row and the full card change through callbacks. Both
 * forms take step counts, durations and wording from the same helpers, so they can't disagree.
 * Pause and resume requests go through useTaskControl, and the WishNote at the bottom of the full
 * card tells what became of them.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished, waitsForPerson } from '@norv/shared/tasks';
import { useState } from 'react';
import { formatDuration, formatEuro } from '../../client/format.ts';
import { navigate } from '../../client/router.ts';
import { decisionActionLabel, taskDecisionMessage } from '../../client/rules/decisions.ts';
import {
  selectAgent,
  selectChat,
  selectTask,
  useCardDisplay,
  useCostsVisible,
} from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { taskKey } from '../../client/wishes/index.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import type { Tone } from '../../ui/display/badge.tsx';
import { Progress, type ProgressProps } from '../../ui/display/progress.tsx';
import { ArrowRightIcon, CheckIcon, PauseIcon, PlayIcon } from '../../ui/icons.ts';
import { Card } from '../../ui/layout/card.tsx';
import { MonoNumber } from '../../widgets/page.tsx';
import { PlanSteps } from '../../widgets/records/plan-steps.tsx';
import { taskState } from '../../widgets/records/status.tsx';
import { TaskStatusBadge, useTaskWords } from '../../widgets/records/task-words.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { CollapsedCardRow, FoldButton } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { WishNote } from '../wish-note.tsx';
import { useTaskControl } from './task-control.ts';

export interface TaskCardProps {
  card: CardOf<'task'>;
  /** Undefined outside chats. */
  message?: Message;
}

/** A task with its current state. */
export function TaskCard({ card, message }: TaskCardProps) {
  const task = useAppStore((state) => selectTask(state, card.taskId));
  // Undefined without a message or a known chat. The agent of the task then decides the density.
  const chatAgentId = useAppStore((state) => selectChat(state, message?.chatId)?.agentId);
  // The agent of the surrounding chat comes first, and it can differ from the agent that does the
  // work. The task is read with `?.` because this hook has to run before the early return for a
  // missing task.
  const density = useCardDisplay(chatAgentId ?? task?.agentId);
  const [unfolded, setUnfolded] = useState(false);
  if (!task) return null;

  // Detailed density never folds. Otherwise a task folds once it is no longer unfinished, and
  // minimal density also folds new and running ones. For example, a running task stays open in
  // other densities but becomes a row in minimal. An unfinished task in another status, such as
  // one that needs attention, stays open even there.
  const folds =
    density !== 'detailed' &&
    (!isUnfinished(task) || (density === 'minimal' && (task.status === 'new' || task.status === 'running')));
  // The unfolded state lives here and not in the row, so it survives the switch between the two
  // forms. A card that was opened while its task was running stays open when the task finishes.
  // While the card doesn't fold, the state has no effect.
  if (folds && !unfolded) return <TaskRow task={task} onExpand={() => setUnfolded(true)} />;
  return (
    <FullTask
      task={task}
      detailed={density === 'detailed'}
      onCollapse={folds ? () => setUnfolded(false) : undefined}
    />
  );
}

function TaskRow({ task, onExpand }: { task: Task; onExpand: () => void }) {
  const agentName = useAppStore((state) => selectAgent(state, task.agentId)?.name);
  // These two flags are not opposites. A task for which neither holds gets no opening words, and
  // its row begins with the title.
  const done = task.status === 'done';
  const active = isUnfinished(task);
  const duration = durationOf(task);
  const { step } = useTaskWords(task);
  // Phones hide costs and status in words, to leave room for the title. Icon and badge show the status.
  return (
    <CollapsedCardRow
      icon={done ? <CheckIcon aria-hidden /> : <CardTypeIcon type="task" />}
      trailing={
        <>
          <TaskStatusBadge task={task} />
          <Cost task={task} className="max-md:hidden" />
        </>
      }
      onExpand={onExpand}
    >
      <span className="max-md:hidden">
        {done && 'Hintergrundarbeit fertig: '}
        {active && 'arbeitet im Hintergrund: '}
      </span>
      <span className="font-medium text-text">{task.title}</span>
      {agentName && ` · ${agentName}`}
      {active && step && ` · ${step}`}
      {active && task.plan.length > 0 && ` · ${doneSteps(task)}/${task.plan.length}`}
      {duration && ` · ${duration}`}
      {task.resultTitle && ` · Ergebnis: ${task.resultTitle}`}
    </CollapsedCardRow>
  );
}

interface FullTaskProps {
  task: Task;
  /** Shows the steps of the plan. */
  detailed: boolean;
  /**
   * Undefined if the card doesn't fold in its current state. The fold button is left out then.
   */
  onCollapse: (() => void) | undefined;
}

function FullTask({ task, detailed, onCollapse }: FullTaskProps) {
  const agent = useAppStore((state) => selectAgent(state, task.agentId));
  const costs = useCostsVisible();
  // What can be pressed depends on a wish that waits for the connection as well as on the status,
  // so the buttons below ask this object and not the status.
  const control = useTaskControl(task);
  const { status, plan, hint } = task;
  const { step } = useTaskWords(task);
  const active = isUnfinished(task);
  const done = doneSteps(task);
  // Only these statuses show the hint. They also keep the footer when costs are hidden, because it
  // holds the button that resumes the task.
  const stopped = status === 'paused' || status === 'blocked';

  // The bar and its count appear only for a plan with steps, which also keeps the division from
  // running on zero. With 2 of 5 steps done, the bar gets 0.4 and the count reads 2/5. The current
  // step can stand there without a plan, but both it and the list of steps vanish once the task is
  // no longer active.
  return (
    <Card
      data-card=""
      tabIndex={-1}
      tone={waitsForPerson(task) ? 'waiting' : undefined}
      className={cx('w-full max-w-lg', status === 'blocked' && 'border-blocked-dot/45')}
    >
      <header className="ui-row items-start gap-x-2.5 gap-y-2 px-3.5 py-3">
        <div className="ui-row-field flex items-start gap-2.5">
          {onCollapse && (
            <span className="flex h-6 items-center">
              <FoldButton onCollapse={onCollapse} />
            </span>
          )}
          {agent ? (
            <AgentAvatar
              agent={agent}
              size="md"
              status={false}
              mood={status === 'running' ? 'working' : 'idle'}
            />
          ) : (
            <span className="grid size-6 flex-none place-items-center text-text-3">
              <CardTypeIcon type="task" />
            </span>
          )}
          <div className="min-w-0 flex-1">
            <p title={task.title} className="truncate text-head font-medium">
              {task.title}
            </p>
            <p className="text-text-3">
              <StatusLine task={task} agentName={agent?.name} />
            </p>
            {task.resultTitle && (
              <p className="mt-1 wrap-anywhere">
                <span className="text-text-3">Ergebnis:</span> {task.resultTitle}
              </p>
            )}
          </div>
        </div>
        <OpenButton taskId={task.id} />
      </header>
      {(plan.length > 0 || (active && step)) && (
        <div className="grid gap-2 px-3.5 pb-3">
          {active && step && <p className="wrap-anywhere text-text-2">{step}</p>}
          {plan.length > 0 && (
            <div className="flex items-center gap-2.5">
              <Progress
                value={done / plan.length}
                label="Fortschritt"
                tone={PROGRESS[status] ?? 'neutral'}
                className="flex-1"
              />
              <MonoNumber>
                {done}/{plan.length}
              </MonoNumber>
            </div>
          )}
          {active && detailed && <PlanSteps plan={plan} compact />}
        </div>
      )}
      {stopped && hint && (
        <p className="border-t border-line px-3.5 py-2.5 text-pretty wrap-anywhere text-blocked">{hint}</p>
      )}
      {(status === 'running' || stopped || costs) && (
        <footer className="flex min-h-9 items-center gap-2 border-t border-line px-3.5 py-1.5">
          {control.canPause && (
            <Button size="sm" variant="ghost" className="-ml-2.5" busy={control.busy} onClick={control.pause}>
              <PauseIcon aria-hidden />
              Anhalten
            </Button>
          )}
          {control.canResume && (
            <Button
              size="sm"
              variant="ghost"
              className="-ml-2.5"
              busy={control.busy}
              onClick={control.resume}
            >
              <PlayIcon aria-hidden />
              Fortsetzen
            </Button>
          )}
          <Cost task={task} className="ml-auto" />
        </footer>
      )}
      <WishNote about={taskKey(task.id)} className="border-t border-line px-3.5 py-2.5" />
    </Card>
  );
}

/** The agent, the status and the progress of a task. */
function StatusLine({ task, agentName }: { task: Task; agentName: string | undefined }) {
  const { status, plan } = task;
  const words = useTaskWords(task);
  const active = isUnfinished(task);
  const duration = durationOf(task);
  // Three cases, because a task can have ended without being done. It then gets the neutral noun,
  // and the status words after it say what happened.
  const what =
    status === 'done' ? 'Hintergrundarbeit fertig' : active ? 'arbeitet im Hintergrund' : 'Hintergrundarbeit';
  // The step named is the one after those already done: with 2 of 5 done it reads "Schritt 3 von
  // 5". With all 5 done while the task is still active, the minimum keeps it at 5 instead of 6.
  return (
    <>
      {what}
      {agentName && ` · ${agentName}`}
      {' · '}
      <span className={TINTS[taskState(task).tone]}>{words.status}</span>
      {active && plan.length > 0 && (
        <>
          {' · '}
          <span className="whitespace-nowrap">
            Schritt {Math.min(doneSteps(task) + 1, plan.length)} von {plan.length}
          </span>
        </>
      )}
      {duration && ` · ${duration}`}
    </>
  );
}

/**
 * Tones of the progress bar by status. A status without an entry, such as new or paused, falls
 * back to neutral in FullTask.
 */
const PROGRESS: { [Status in Task['status']]?: ProgressProps['tone'] } = {
  running: 'working',
  waiting: 'waiting',
  blocked: 'blocked',
  done: 'done',
};

/**
 * Keyed by the tone that taskState derives, not by the status itself. A tone without an entry sets
 * no class, so the words inherit the colour of the paragraph around them.
 */
const TINTS: { [Of in Tone]?: string } = {
  waiting: 'text-waiting',
  blocked: 'text-blocked',
  working: 'text-working',
};

/** Opens the task. While one of the task's cards waits for the person, the label says what they have to do. */
function OpenButton({ taskId }: { taskId: string }) {
  // Selects just the type of the card that waits for a decision in this task. Undefined means that
  // nothing waits, which leaves the button with its plain look and label. The click leads to the
  // task either way.
  const waiting = useAppStore((state) => taskDecisionMessage(state.needsYou, taskId)?.card?.type);
  return (
    <Button
      size="sm"
      onClick={() => navigate({ section: 'tasks', id: taskId })}
      className={
        waiting && 'border-transparent bg-waiting text-ground hover:bg-waiting/85 active:bg-waiting/75'
      }
    >
      {waiting ? decisionActionLabel(waiting) : 'Öffnen'}
      <ArrowRightIcon aria-hidden />
    </Button>
  );
}

function Cost({ task, className }: { task: Task; className?: string }) {
  const wording = useTasksWording();
  // FullTask shows its footer for running and stopped tasks even when costs are hidden, so the
  // check has to be here too. The hook runs on each render, as it stands before any return.
  if (!useCostsVisible()) return null;
  const title = wording(
    'Kosten dieses Auftrags (API-Gegenwert)',
    'Kosten dieser Hintergrundarbeit (API-Gegenwert)',
  );
  return (
    <MonoNumber title={title} className={className}>
      {formatEuro(task.costEur)}
    </MonoNumber>
  );
}

/**
 * Counts finished steps wherever they lie in the plan, not just those at its beginning. An empty
 * plan gives 0.
 */
function doneSteps({ plan }: Task): number {
  return plan.filter(({ done }) => done).length;
}

/**
 * Undefined while the task is unfinished, so that callers leave the duration out instead of
 * showing one without an end.
 */
function durationOf(task: Task): string | undefined {
  return isUnfinished(task) ? undefined : formatDuration(task.created, task.finished);
}

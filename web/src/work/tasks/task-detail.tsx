/*
 * Shows one task: its request, messages and steps in a timeline, with actions in the header and a
 * panel for plan and costs at the side. `TaskDetail` waits for the task or an error, and `Detail`
 * then holds the state that the parts share, above all whether single steps are shown. The panel's
 * switch changes that state, and the timeline is rebuilt from it. Whether the task's agent still
 * exists decides if the task can be resumed or written to. The status decides which text counts as
 * current and which buttons are offered.
 */
import type { Task } from '@norv/shared/records/task';
import { readableDescription } from '@norv/shared/tasks';
import { Suspense, useId, useMemo, useState } from 'react';
import { ScreenshotStrip } from '../../agents/computers/screenshots.tsx';
import { WishNote } from '../../cards/wish-note.tsx';
import { useTaskControl } from '../../cards/work/task-control.ts';
import { formatEuro, formatShortDate, formatTokens } from '../../client/format.ts';
import { navigateBack, routeHash } from '../../client/router.ts';
import { stepDecisionMarks } from '../../client/rules/decisions.ts';
import { selectAgent, useTasksView } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { taskKey } from '../../client/wishes/index.ts';
import { Loading } from '../../shell/loading.tsx';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Switch } from '../../ui/controls/switch.tsx';
import { ListChecksIcon, PauseIcon, PlayIcon, XIcon } from '../../ui/icons.ts';
import { Card } from '../../ui/layout/card.tsx';
import { MessageScroller, ScrollerItem } from '../../ui/layout/scroller.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { CostsOnly, EmptyState, ErrorNote, PageHeader } from '../../widgets/page.tsx';
import { KeyValue, SectionLabel } from '../../widgets/panel.tsx';
import { PlanSteps } from '../../widgets/records/plan-steps.tsx';
import { TaskStatusBadge, useTaskWords } from '../../widgets/records/task-words.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { TaskFollowUp } from './task-follow-up.tsx';
import { taskTimeline } from './timeline.ts';
import { TaskMessageRow, TaskStepRow } from './timeline-rows.tsx';
import { type OpenedTask, useOpenedTask } from './use-task.ts';

/** One task with everything that happened in it, from the request to the result. */
export function TaskDetail({ taskId }: { taskId: string }) {
  // The order of the checks matters: a task that is there is shown even if `error` is set, and the
  // error then stands at the end of its timeline. The full error page is for the case that there
  // is nothing else to show.
  const { task, ...opened } = useOpenedTask(taskId);
  const wording = useTasksWording();
  if (task) return <Detail task={task} {...opened} />;
  // Neither a task nor an error means that no answer has come yet, so the page stays empty instead
  // of claiming that the task is unavailable.
  if (!opened.error) return null;
  return (
    <>
      <PageHeader
        title={wording('Auftrag', 'Hintergrundarbeit')}
        onBack={() => navigateBack({ section: 'tasks' })}
      />
      <EmptyState
        icon={<ListChecksIcon aria-hidden />}
        title={wording('Auftrag nicht verfügbar', 'Hintergrundarbeit nicht verfügbar')}
        text={opened.error}
        action={<Button onClick={opened.reload}>Noch einmal</Button>}
      />
    </>
  );
}

type DetailProps = OpenedTask & { task: Task };

function Detail({ task, steps, messages, error, reload }: DetailProps) {
  // Undefined either because the task names no agent or because the store has none with that id.
  // Only the second case counts as gone: the header then says so, and resuming and the field for
  // follow-ups are left out.
  const agent = useAppStore((state) => selectAgent(state, task.agentId));
  // The agent of an older task may have been deleted. Nobody would continue the task.
  const isAgentGone = Boolean(task.agentId) && !agent;
  // Decides where the back button leads: to the tasks if this is set or the task has no chat, and
  // otherwise to that chat.
  const tasksView = useTasksView();
  const wording = useTasksWording();
  // Kept here and not in `SidePanel`, because the timeline needs it as much as the switch does.
  const [showsSteps, setShowsSteps] = useState(true);
  const words = useTaskWords(task);
  const { status, chatId, description, hint } = task;
  // Turning the steps off passes an empty list, so the messages stay and only the step rows go.
  // Each entry has either a message or a step, and the id of whichever is there becomes its key.
  const entries = useMemo(
    () => taskTimeline(messages, showsSteps ? steps : []),
    [messages, steps, showsSteps],
  );
  // Takes all steps, even hidden ones, so the switch doesn't cause it to be worked out again. The
  // rows look up their mark by step id and get undefined if there is none. Of the status, only
  // whether the task is waiting matters.
  const views = useMemo(
    () => stepDecisionMarks(steps, messages, status === 'waiting'),
    [steps, messages, status],
  );

  // The field for follow-ups is keyed by the task's id, so it starts afresh when another task is
  // opened in the same place. It is left out for a cancelled task. A hint appears in the timeline
  // only while the task is blocked or paused, so one left from an earlier state isn't shown as
  // current.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader
        title={task.title}
        onBack={() =>
          navigateBack(tasksView || !chatId ? { section: 'tasks' } : { section: 'chats', id: chatId })
        }
        subtitle={
          <>
            {agent && chatId ? (
              <a
                href={routeHash({ section: 'chats', id: chatId })}
                className="hover:text-text hover:underline"
              >
                {agent.name}
              </a>
            ) : (
              (agent?.name ?? (isAgentGone && 'Agent nicht mehr da'))
            )}
            {(agent || isAgentGone) && ' · '}seit {formatShortDate(task.created)}
          </>
        }
        actions={<TaskActions task={task} isAgentGone={isAgentGone} />}
      />
      <div className="flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col">
          {/* The code of a card may still be loading. The field below stays, with the focus. */}
          <Suspense fallback={<Loading />}>
            <MessageScroller label={wording('Verlauf des Auftrags', 'Verlauf der Hintergrundarbeit')}>
              <div className="mx-auto grid w-full max-w-3xl flex-1 content-start gap-1 px-4 py-5">
                <p className="flex items-center gap-2 text-ui text-text-2 lg:hidden">
                  <TaskStatusBadge task={task} className="flex-none" />
                  {currentStep(task) && <span className="truncate">{words.step}</span>}
                </p>
                {description && (
                  <Card className="my-2 px-4 py-3">
                    <SectionLabel>{wording('Auftrag', 'Hintergrundarbeit')}</SectionLabel>
                    <p className="mt-1.5 text-head wrap-anywhere whitespace-pre-wrap">
                      {readableDescription(description)}
                    </p>
                  </Card>
                )}
                {entries.map(({ message, step }) => (
                  <ScrollerItem key={message?.id ?? step?.id}>
                    {message ? (
                      <TaskMessageRow message={message} />
                    ) : (
                      <TaskStepRow step={step} view={views.get(step.id)} />
                    )}
                  </ScrollerItem>
                ))}
                {hint && (status === 'blocked' || status === 'paused') && (
                  <ErrorNote text={hint} className="my-2" />
                )}
                {error && (
                  <div className="my-2 grid justify-items-start gap-2">
                    <ErrorNote text={error} className="w-full" />
                    <Button size="sm" onClick={reload}>
                      Noch einmal
                    </Button>
                  </div>
                )}
              </div>
            </MessageScroller>
          </Suspense>
          <WishNote about={taskKey(task.id)} className="mx-auto w-full max-w-3xl flex-none px-5 pb-2" />
          {status !== 'cancelled' && !isAgentGone && (
            <TaskFollowUp key={task.id} task={task} agentName={agent?.name} />
          )}
        </div>
        <SidePanel task={task} showsSteps={showsSteps} onShowSteps={setShowsSteps} />
      </div>
    </div>
  );
}

interface TaskActionsProps {
  task: Task;
  isAgentGone: boolean;
}

/**
 * Offers the actions that fit the task's state. Cancelling is possible in every state but done and
 * cancelled, and doesn't depend on the agent, so a blocked task whose agent was deleted can still
 * be ended.
 */
function TaskActions({ task, isAgentGone }: TaskActionsProps) {
  const { status } = task;
  // All buttons act through this one hook. Pausing and resuming share `busy`, so while one request
  // runs, whichever of these buttons are visible show it together.
  const { busy, canPause, canResume, pause, resume, cancel } = useTaskControl(task);
  const wording = useTasksWording();
  // Selects only the location and not the whole agent, as other changes to the agent don't matter
  // here. Without an agent it is undefined.
  const location = useAppStore((state) => selectAgent(state, task.agentId)?.location);
  // All three conditions are needed: the task waits, it waits for `mac`, and its agent has the
  // location `auto`. With any other location the button is left out. A deleted agent has no
  // location, so this needs no check of `isAgentGone`.
  const canMoveToServer = status === 'waiting' && task.waitsFor === 'mac' && location === 'auto';
  // A done task can be run again with the same `resume`, under another label. That case also
  // requires `!canPause`, so a done task that can still be paused offers pausing and not a rerun,
  // unless `canResume` is set too. On narrow screens the words are hidden, and the `aria-label`
  // keeps the names of the buttons.
  return (
    <ClickGuard className="flex items-center gap-1">
      <TaskStatusBadge task={task} className="mr-1 max-lg:hidden" />
      {canPause && (
        <Button busy={busy} onClick={pause} aria-label="Anhalten">
          <PauseIcon aria-hidden />
          <span className="max-md:hidden">Anhalten</span>
        </Button>
      )}
      {!isAgentGone && (canResume || (status === 'done' && !canPause)) && (
        <Button busy={busy} onClick={resume} aria-label={status === 'done' ? 'Nochmal ran' : 'Fortsetzen'}>
          <PlayIcon aria-hidden />
          <span className="max-md:hidden">{status === 'done' ? 'Nochmal ran' : 'Fortsetzen'}</span>
        </Button>
      )}
      {canMoveToServer && (
        <Button busy={busy} onClick={resume} aria-label="Auf dem Server weiter">
          <PlayIcon aria-hidden />
          <span className="max-md:hidden">Auf dem Server weiter</span>
        </Button>
      )}
      {status !== 'done' && status !== 'cancelled' && (
        <ConfirmButton
          title={wording('Auftrag abbrechen?', 'Hintergrundarbeit abbrechen?')}
          text="Offene Freigaben und Rückfragen verfallen."
          confirmLabel="Abbrechen"
          cancelLabel="Weiterlaufen lassen"
          destructive
          onConfirm={cancel}
        >
          <Button variant="ghost" aria-label="Abbrechen">
            <XIcon aria-hidden />
            <span className="max-md:hidden">Abbrechen</span>
          </Button>
        </ConfirmButton>
      )}
    </ClickGuard>
  );
}

interface SidePanelProps {
  task: Task;
  showsSteps: boolean;
  /**
   * Gets the new value and goes straight to the state in `Detail`; the panel keeps no copy of its
   * own.
   */
  onShowSteps: (shown: boolean) => void;
}

/**
 * Hidden below the `lg` width, where `Detail` shows the badge and the current step above the
 * timeline instead. The switch for single steps is hidden with it, and the steps stay as they were
 * last set, which is visible at first.
 */
function SidePanel({ task, showsSteps, onShowSteps }: SidePanelProps) {
  // Connects the label with the switch, so that a click on the words toggles it too. `useId` keeps
  // the id unique on the page.
  const switchId = useId();
  const words = useTaskWords(task);
  // Sections without content are dropped whole: the plan if it has no steps, and the screenshots
  // if the task names no agent. A token count of 0 is passed as undefined, because during the
  // first run it means “not counted yet” and not “none used”.
  return (
    <aside className="grid w-80 flex-none content-start gap-6 overflow-y-auto border-l border-line px-5 py-5 max-lg:hidden">
      <section className="grid gap-1.5">
        <SectionLabel>Gerade</SectionLabel>
        <p className="text-head wrap-anywhere">{currentStep(task) ? words.step : words.status}</p>
      </section>
      {task.plan.length > 0 && (
        <section className="grid gap-2">
          <SectionLabel>Plan</SectionLabel>
          <PlanSteps plan={task.plan} />
        </section>
      )}
      <section className="grid gap-1.5">
        <SectionLabel>Kosten</SectionLabel>
        <CostsOnly>
          <KeyValue k="Bisher">{formatEuro(task.costEur)}</KeyValue>
        </CostsOnly>
        {/* Tokens are counted at the end of a run. */}
        <KeyValue k="Tokens">{formatTokens(task.tokens || undefined)}</KeyValue>
      </section>
      {task.agentId && (
        <ScreenshotStrip
          light
          agentId={task.agentId}
          taskId={task.id}
          title={<SectionLabel className="mb-1.5">Zeitleiste</SectionLabel>}
        />
      )}
      <div className="flex items-center justify-between gap-3 border-t border-line pt-4 text-ui">
        <label htmlFor={switchId}>Einzelschritte zeigen</label>
        <Switch id={switchId} checked={showsSteps} onChange={onShowSteps} />
      </div>
    </aside>
  );
}

/** The current step of a task. An inactive task still has the text of its last run, which no longer applies. */
function currentStep({ status, step }: Task): string | null {
  // Callers use the result only to choose and print the text from `useTaskWords`. A done task
  // whose `step` is still set gives null, so the panel shows the words for its status; a running
  // task without a step does the same.
  return status === 'new' || status === 'running' || status === 'waiting' ? step : null;
}

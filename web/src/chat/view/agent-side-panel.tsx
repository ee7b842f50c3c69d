/*
 * Gathers what the store knows about one agent and shows it beside the messages of the open chat.
 * The agent's tasks are read once; currentTask picks one of them, and that choice feeds the status
 * sentence, the task card and the list of further tasks. The messages decide whether the sections
 * for artifacts and files appear, and together with the tasks they give the cost of the chat. The
 * agent's access is the one part requested from the API here, so it fills in later than the rest.
 */
import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished, waitsForPerson } from '@norv/shared/tasks';
import { type ReactNode, Suspense } from 'react';
import { RecentArtifacts } from '../../cards/artifacts/recent-artifacts.tsx';
import { RecentFiles } from '../../cards/artifacts/recent-files.tsx';
import { api } from '../../client/api/index.ts';
import { formatEuro, formatTokens } from '../../client/format.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { navigate } from '../../client/router.ts';
import { tasksByAgent } from '../../client/rules/chats.ts';
import { useAgentStatus, useCostsVisible, useIsOwner } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { CostsOnly, MonoNumber } from '../../widgets/page.tsx';
import { KeyValue, SectionLabel } from '../../widgets/panel.tsx';
import { trustLevelName } from '../../widgets/records/approvals.ts';
import { PlanSteps } from '../../widgets/records/plan-steps.tsx';
import { AgentStatusDot, agentStatusLabels, ToneBadge, taskState } from '../../widgets/records/status.tsx';
import { selectTaskStep, TaskStatusBadge } from '../../widgets/records/task-words.tsx';

/**
 * Loaded on demand, so the panel can be drawn before this code arrives. The Suspense around the
 * tile holds its place with a 16:10 skeleton, which keeps the wait from spreading to the rest of
 * the panel.
 */
const ComputerStatusTile = lazyView(
  async () => (await import('../../agents/computers/status-tile.tsx')).ComputerStatusTile,
);

export interface AgentSidePanelProps {
  agent: Agent;
  /** The messages of the open chat. */
  messages: readonly Message[];
}

/**
 * Counted without the current task, which has its own card above the list.
 */
const FURTHER_TASKS = 5;

/** The panel beside a direct chat: the agent's current task, its results in this chat, and its rights. */
export function AgentSidePanel({ agent, messages }: AgentSidePanelProps) {
  // The fallback is the shared empty list because a new array in the selector would be a different
  // value on each run, and the store would take that for a change.
  const tasks = useAppStore(
    ({ app }) => tasksByAgent(app?.tasks ?? emptyList).get(agent.id) ?? (emptyList as readonly Task[]),
  );
  // An agent without an entry, or an app state that hasn't loaded, counts as 0 €.
  const monthEur = useAppStore(({ app }) => app?.costs.perAgent[agent.id] ?? 0);
  const costs = useCostsVisible();
  const status = useAgentStatus(agent);
  const current = currentTask(tasks);
  const step = useAppStore((state) => selectTaskStep(state, current));
  // Comparing by identity works because currentTask returns an element of this same array. The
  // filter runs before the cut: of seven tasks with one current, six remain and five are listed.
  // Without a current task, the first five of all are listed. The status plays no part here.
  const further = tasks.filter((task) => task !== current).slice(0, FURTHER_TASKS);
  // Takes all of the agent's tasks, including those that the list above cuts off.
  const chatEur = chatAndTaskCost(messages, tasks);
  return (
    <div className="grid flex-1 content-start gap-7 overflow-auto overscroll-contain px-5 py-5">
      <div className="grid justify-items-center gap-0.5 pt-1 text-center">
        <AgentAvatar agent={agent} size="xl" status={false} className="mb-2 [--edge:5.5rem]" />
        <p className="text-read font-semibold">{agent.name}</p>
        <p className="text-ui text-balance text-text-3">{agent.role}</p>
      </div>
      <Part label="Gerade">
        <p className="flex items-center gap-2">
          <AgentStatusDot agent={agent} />
          <span className="min-w-0">{doing(status, current, step, messages)}</span>
        </p>
      </Part>
      {current && (
        <Part label="Auftrag">
          <CurrentTask task={current} />
        </Part>
      )}
      <Part label="Computer">
        <Suspense fallback={<Skeleton className="aspect-[16/10] h-auto" />}>
          <ComputerStatusTile agent={agent} />
        </Suspense>
      </Part>
      {messages.some(({ card }) => card?.type === 'artifact') && (
        <Part label="Artefakte">
          <RecentArtifacts messages={messages} />
        </Part>
      )}
      {messages.some(hasAgentFile) && (
        <Part label="Dateien">
          <RecentFiles messages={messages} />
        </Part>
      )}
      {further.length > 0 && (
        <Part label="Weitere Aufträge">
          <ul className="-mx-2">
            {further.map((task) => (
              <li
                key={task.id}
                className="relative flex min-h-8 items-center gap-2 rounded-control px-2 has-[button:hover]:bg-quiet"
              >
                <TaskWay taskId={task.id} className="flex-1 truncate">
                  {task.title}
                </TaskWay>
                <TaskStatusBadge task={task} />
              </li>
            ))}
          </ul>
        </Part>
      )}
      {costs && (
        <Part label="Kosten">
          <KeyValue k="Chat + Aufträge">{formatEuro(chatEur)}</KeyValue>
          <KeyValue k="Monat">{formatEuro(monthEur)}</KeyValue>
        </Part>
      )}
      <Part label="Agent">
        <KeyValue k="Stufe">
          <ToneBadge showDot={false}>
            {agent.level} · {trustLevelName(agent.level)}
          </ToneBadge>
        </KeyValue>
        <KeyValue k="Modell">
          <MonoNumber>{agent.model}</MonoNumber>
        </KeyValue>
        <div>
          <p className="text-text-3">Zugänge</p>
          <p className="font-medium wrap-anywhere">
            <AgentAccess agent={agent} />
          </p>
        </div>
        <Button className="mt-1 w-full" onClick={() => navigate({ section: 'agents', id: agent.id })}>
          Profil öffnen
        </Button>
      </Part>
    </div>
  );
}

/** Everything outside of this chat that the agent can reach for this person. */
function AgentAccess({ agent: { id, connectors, computerUse } }: { agent: Agent }) {
  const isOwner = useIsOwner();
  // The empty array is added outside the selector, so the store never has to compare a new one.
  const macFolders = useAppStore(({ app }) => app?.macFolders) ?? [];
  // The agent's id is part of the key, which keeps the answers for different agents apart.
  // Promise.all fails as soon as one request does, so the list never appears with half of its
  // sources.
  const { data, error } = useLoaded(`access of ${id}`, () =>
    Promise.all([api.agentTools(id), api.webLogins()]),
  );
  // Data is checked first: an error beside data that is already there doesn't replace the list.
  if (!data) return error ? 'gerade nicht zu erfahren' : '…';
  const [tools, { mine }] = data;
  // In flatMap an empty array drops the connection and a string adds one entry. Left out are
  // connections without a name, without a scope, or with nothing visible; a scope of 'read' adds
  // "(nur lesen)" to the name.
  const apps = tools.connections.flatMap(({ name, scope, visible }) => {
    if (!name || scope === null || visible === 0) return [];
    return scope === 'read' ? `${name} (nur lesen)` : name;
  });
  // A login counts when this agent's id is among those it is shared with.
  const logins = mine
    .filter(({ agentIds }) => agentIds.includes(id))
    .map(({ domain }) => `Login für ${domain}`);
  // A folder must be both enabled and available at the moment to be listed.
  const folders = macFolders.filter(({ enabled, available }) => enabled && available);
  // The last two entries are unconditional, so the text is never empty once the data is there.
  return [
    ...apps,
    // Connectors belong to the owner's account, so the agent has them only in the owner's chats.
    ...(isOwner ? connectors : []),
    ...logins,
    ...(computerUse === 'off' ? [] : ['dein Rechner']),
    ...folders.map(({ label }) => `${label} auf deinem Mac (nur lesen)`),
    'Web',
    'eigener Ordner',
  ].join(', ');
}

/**
 * The heading appears even when there are no children, so a section that may be empty has to be
 * left out by the caller, as the panel does for artifacts and files.
 */
function Part({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section className="grid gap-2 text-ui">
      <SectionLabel>{label}</SectionLabel>
      {children}
    </section>
  );
}

/**
 * The card is `relative` because the link in its title stretches over the nearest positioned
 * ancestor. The hint is shown just for a blocked or paused task; in any other status it stays
 * hidden even if the task has one.
 */
function CurrentTask({ task }: { task: Task }) {
  const { id, title, status, plan, hint, costEur, tokens } = task;
  return (
    <div className="relative grid gap-2.5 rounded-card border border-line p-3 has-[button:hover]:bg-quiet">
      <div className="flex items-start gap-2">
        <TaskWay taskId={id} className="flex-1 text-head font-medium wrap-anywhere">
          {title}
        </TaskWay>
        <TaskStatusBadge task={task} />
      </div>
      <PlanSteps plan={plan} compact />
      {hint && (status === 'blocked' || status === 'paused') && <p className="text-blocked">{hint}</p>}
      <div className="flex justify-between">
        <CostsOnly>
          <MonoNumber>{formatEuro(costEur)}</MonoNumber>
        </CostsOnly>
        <MonoNumber className="ml-auto">{formatTokens(tokens)}</MonoNumber>
      </div>
    </div>
  );
}

interface TaskWayProps {
  taskId: string;
  className: string;
  children: ReactNode;
}

/** Makes a whole block a link to a task. */
function TaskWay({ taskId, className, children }: TaskWayProps) {
  // The button itself isn't positioned; its `after` layer is, and covers the closest positioned
  // ancestor. Each place that uses it must therefore be `relative`, or the clickable area would
  // spread beyond the block. The focus outline is drawn on the same layer, so it surrounds the
  // block and not just the text.
  return (
    <button
      type="button"
      onClick={() => navigate({ section: 'tasks', id: taskId })}
      className={`min-w-0 text-left outline-none after:absolute after:inset-0 after:rounded-card focus-visible:after:outline-2 focus-visible:after:outline-focus ${className}`}
    >
      {children}
    </button>
  );
}

/** The task to show: first one that waits for the person, then a running one, then one that can be continued. */
export function currentTask(tasks: readonly Task[]): Task | undefined {
  // Each search goes through the whole list before the next begins, so the rank of the state beats
  // the position: a running task at the front still loses to a later one that waits for the
  // person. Within one state the first in the list wins. The result is undefined if none of the
  // three matches, as with an empty list.
  return (
    tasks.find(waitsForPerson) ?? tasks.find(({ status }) => status === 'running') ?? tasks.find(isUnfinished)
  );
}

/**
 * Puts into words what the agent is doing, from the most specific source to the most general. The
 * order of the checks matters, because several can be true at once: a running task and a streaming
 * answer give the words for the task.
 */
function doing(
  status: AgentStatus,
  task: Task | undefined,
  step: string,
  messages: readonly Message[],
): string {
  // An empty step counts as none, hence `||` and not `??`.
  if (task?.status === 'waiting') return step || taskState(task).label;
  // Comes before the running task, so an agent that waits isn't described as working.
  if (status === 'waiting') return agentStatusLabels.waiting;
  if (task?.status === 'running') return step || 'arbeitet';
  // Reached when the current task is neither waiting nor running, or when there is none.
  if (messages.some((message) => message.status === 'streaming')) return 'antwortet im Chat';
  return agentStatusLabels[status];
}

/**
 * Files that the person attached don't count, nor do attachments of another kind. A message
 * without attachments gives false.
 */
function hasAgentFile({ author, attachments }: Message): boolean {
  return author === 'agent' && (attachments?.some(({ kind }) => kind === 'file') ?? false);
}

/**
 * The total costs of messages and tasks. The last message of a task's run repeats the run's cost, which the task
 * already includes.
 */
export function chatAndTaskCost(messages: readonly Message[], tasks: readonly Task[]): number {
  // Example: a message of 0.10 without a task, a message of 0.30 from task A, and task A itself at
  // 0.50 make 0.60, not 0.90. If task A isn't in the list, its message counts and the total is
  // 0.40.
  const counted = new Set(tasks.map(({ id }) => id));
  const ofChat = messages.filter(({ taskId }) => taskId === null || !counted.has(taskId));
  return sum([...ofChat, ...tasks].map(({ costEur }) => costEur));
}

/**
 * An amount of null adds nothing, and an empty list gives 0. The explicit type argument keeps the
 * running total a number; otherwise it would take the type of the elements, which includes null.
 */
function sum(amounts: readonly (number | null)[]): number {
  return amounts.reduce<number>((total, amount) => total + (amount ?? 0), 0);
}

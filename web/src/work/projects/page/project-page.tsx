/*
 * Builds a project's page from the app store and one shared load of the project's details.
 * ProjectPage derives the chain of ancestors, the agents, the chats and two task lists, and hands
 * them to the header, the cards of the main column, the sidebar and the side panel. The state
 * `sheet` ties these together: the header, the sidebar and the "Alle" buttons set it, and
 * ProjectSheetPanel shows that content or closes at null. The cards show only the start of each
 * list, while the panel gets the whole lists.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { counted } from '@norv/shared/text';
import { useMemo, useState } from 'react';
import { formatEuro } from '../../../client/format.ts';
import { byId, newestFirst } from '../../../client/lookup.ts';
import { routeHash } from '../../../client/router.ts';
import {
  canHaveSubproject,
  childProjects,
  projectAncestors,
  projectSubtree,
  projectSums,
  sortProjects,
} from '../../../client/rules/project-tree.ts';
import { useCostsVisible, useTasksView } from '../../../client/selectors.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import type { Tone } from '../../../ui/display/badge.tsx';
import { PlusIcon, TriangleAlertIcon } from '../../../ui/icons.ts';
import { Alert } from '../../../ui/layout/card.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { openNewProject } from '../new/request.ts';
import { projectAgents } from '../project-agents.ts';
import { ProjectIcon } from '../project-icon.tsx';
import { PROJECT_STATUS_LABELS } from '../records.ts';
import { useProjectForm } from '../settings/use-project-form.ts';
import { CardRows } from './card-rows.tsx';
import { ProjectChatRow } from './project-chat-row.tsx';
import { ProjectComposer } from './project-composer.tsx';
import { ProjectHeader } from './project-header.tsx';
import { ProjectNeedsYou } from './project-needs-you.tsx';
import { ProjectSheetPanel } from './project-sheet.tsx';
import { ProjectSidebar } from './project-sidebar.tsx';
import { ProjectTaskList } from './project-task-list.tsx';
import { SubprojectCard } from './subproject-card.tsx';
import { useProjectDetails } from './use-project-details.ts';

/** The contents that the side panel can show. */
export type ProjectSheet = 'files' | 'chats' | 'tasks' | 'settings';

/** Number of chats and tasks on the page. The side panel shows all of them. */
const PROJECT_PAGE_CHATS = 6;
/**
 * Applies to the open and the finished tasks separately, so up to twelve tasks can stand on the
 * page.
 */
const PROJECT_PAGE_TASKS = 6;

/** The page of one project: its goal, its agents, open decisions, chats, tasks and knowledge. */
export function ProjectPage({ project }: { project: Project }) {
  // While the store has no `app` yet, the page renders with `emptyList`, so the code below needs
  // no null checks.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const tasksView = useTasksView();
  // Called once here and passed down, so the header, the sidebar and the panel show the same load,
  // and a `reload` after an edit in the sidebar refreshes all three.
  const details = useProjectDetails(project);
  // Must stay in the page: the panel renders the settings only while they are its content, so a
  // form created in there would lose its edits when the content changes.
  const form = useProjectForm(project);
  // Null means closed. The value also picks the panel's content, so one state is enough for both.
  const [sheet, setSheet] = useState<ProjectSheet | null>(null);
  const chats = useProjectChats(project.id);
  // Both lists keep the store's order. They are separate because each has its own card, with its
  // own limit.
  const { open, finished } = useProjectTasks(project.id);

  // Runs from the topmost project down to this one, which is the last entry. So `chain.at(-2)` is
  // the parent: for the chain A, B, C it gives B, and for a chain with one entry it gives
  // undefined, which means that there is no parent.
  const chain = projectAncestors(projects, project.id);
  const members = projectAgents(project, agents);
  // Undefined if no agent has this id. The head then leaves the lead out and the sidebar offers to
  // choose one.
  const lead = byId(agents, project.lead);
  // Both "Alle" buttons show this sum, because the panel they open lists open and finished tasks
  // together. With 8 open and 3 finished tasks, the first card shows 6 rows and "Alle 11", and the
  // second shows 3 rows and no button.
  const allTasks = open.length + finished.length;
  // `tasksView` hides the open decisions and both task cards, but not the chats. The panel still
  // gets its tasks, open ones first. The card of chats stays when it is empty and shows a hint,
  // while an empty task card is left out. A project with the location `external` has no section
  // for subprojects.
  return (
    <>
      <ProjectHeader
        project={project}
        parent={chain.at(-2)}
        members={members}
        details={details.data}
        openSettings={() => setSheet('settings')}
      />
      <div className="min-h-0 flex-1 overflow-auto [container-type:size]">
        <div className="mx-auto grid w-full max-w-6xl grid-cols-[minmax(0,1fr)] gap-6 px-4 py-5 max-xs:px-2 md:px-6 xl:grid-cols-[minmax(0,1fr)_21rem]">
          <div className="grid min-w-0 grid-cols-[minmax(0,1fr)] content-start gap-5">
            <PathLine chain={chain} />
            <ProjectHead project={project} lead={lead} chatCount={chats.length} />
            <Warnings project={project} />
            <ProjectComposer project={project} />
            {tasksView && <ProjectNeedsYou project={project} />}
            {tasksView && open.length > 0 && (
              <SectionCard
                title="Läuft gerade"
                action={
                  open.length > PROJECT_PAGE_TASKS && (
                    <ShowAll count={allTasks} onClick={() => setSheet('tasks')} />
                  )
                }
              >
                <CardRows>
                  <ProjectTaskList project={project} tasks={open.slice(0, PROJECT_PAGE_TASKS)} />
                </CardRows>
              </SectionCard>
            )}
            <SectionCard
              title="Chats in diesem Projekt"
              action={
                chats.length > PROJECT_PAGE_CHATS && (
                  <ShowAll count={chats.length} onClick={() => setSheet('chats')} />
                )
              }
            >
              {chats.length > 0 ? (
                <CardRows>
                  {chats.slice(0, PROJECT_PAGE_CHATS).map((chat) => (
                    <ProjectChatRow key={chat.id} c={chat} />
                  ))}
                </CardRows>
              ) : (
                <p className="text-pretty text-text-3">
                  Noch keine Chats. Schreib oben, was passieren soll — Chats im Projekt kennen Briefing und
                  Gedächtnis.
                </p>
              )}
            </SectionCard>
            {tasksView && finished.length > 0 && (
              <SectionCard
                title="Erledigte Aufträge"
                action={
                  finished.length > PROJECT_PAGE_TASKS && (
                    <ShowAll count={allTasks} onClick={() => setSheet('tasks')} />
                  )
                }
              >
                <CardRows>
                  <ProjectTaskList project={project} tasks={finished.slice(0, PROJECT_PAGE_TASKS)} />
                </CardRows>
              </SectionCard>
            )}
            {project.location !== 'external' && <Subprojects project={project} projects={projects} />}
          </div>
          {/* When the main column is longer, the sidebar scrolls until its end is visible and then stays there. */}
          <aside className="grid min-w-0 grid-cols-[minmax(0,1fr)] content-start gap-5 xl:sticky xl:bottom-5 xl:min-h-[calc(100cqh-2.5rem)] xl:self-end">
            <ProjectSidebar
              project={project}
              details={details}
              lead={lead}
              members={members}
              parent={chain.at(-2)}
              openSheet={setSheet}
            />
          </aside>
        </div>
      </div>
      <ProjectSheetPanel
        sheet={sheet}
        close={() => setSheet(null)}
        project={project}
        details={details}
        form={form}
        chats={chats}
        tasks={[...open, ...finished]}
      />
    </>
  );
}

/** The chats of the project itself, without subprojects, the latest first. */
function useProjectChats(projectId: string): Chat[] {
  const chats = useAppStore<readonly Chat[]>(({ app }) => app?.chats ?? emptyList);
  // `filter` returns a new array, so `sort` reorders that one and not the list in the store. The
  // result stays the same object until the chats or the project change.
  return useMemo(
    () =>
      chats.filter((chat) => chat.projectId === projectId).sort((a, b) => newestFirst(a.updated, b.updated)),
    [chats, projectId],
  );
}

/** The tasks of the project and its subprojects. */
function useProjectTasks(projectId: string): { open: Task[]; finished: Task[] } {
  const tasks = useAppStore<readonly Task[]>(({ app }) => app?.tasks ?? emptyList);
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  // Depends on the list of projects too, since a project that is added or moved changes which
  // tasks belong here. The memo spares the walk through the tree when the page renders for another
  // reason, such as opening the panel.
  return useMemo(() => {
    // The set holds only ids of projects. Its type admits null and undefined so that `has` accepts
    // the `projectId` of a task without a project, which then matches nothing.
    const ids = new Set<string | null | undefined>(projectSubtree(projects, projectId).map(({ id }) => id));
    const own = tasks.filter((task) => ids.has(task.projectId));
    // The second filter negates the first, so a task is in exactly one of the two lists.
    return { open: own.filter(isUnfinished), finished: own.filter((task) => !isUnfinished(task)) };
  }, [tasks, projects, projectId]);
}

/**
 * `count` is the length of what the panel will show, which can be more than the card's own list.
 */
function ShowAll({ count, onClick }: { count: number; onClick: () => void }) {
  return (
    <Button variant="ghost" size="sm" onClick={onClick} className="-my-1 -mr-2">
      Alle {count}
    </Button>
  );
}

/**
 * Links each ancestor, but shows the last entry as plain text with `aria-current`, because it is
 * the page itself. The chain A, B, C reads "Projekte / A / B / C", with links on "Projekte", A and
 * B.
 */
function PathLine({ chain }: { chain: readonly Project[] }) {
  return (
    <nav aria-label="Pfad" className="flex flex-wrap items-center gap-x-1.5 gap-y-1 text-ui text-text-3">
      <a href={routeHash({ section: 'projects' })} className="hover:text-text hover:underline">
        Projekte
      </a>
      {chain.map(({ id, name }, index) => (
        <span key={id} className="flex min-w-0 items-center gap-x-1.5">
          <span aria-hidden>/</span>
          {index < chain.length - 1 ? (
            <a
              href={routeHash({ section: 'projects', id })}
              className="max-w-48 truncate hover:text-text hover:underline"
            >
              {name}
            </a>
          ) : (
            <span aria-current="page" className="max-w-72 truncate text-text-2">
              {name}
            </span>
          )}
        </span>
      ))}
    </nav>
  );
}

/**
 * Partial on purpose of the lookup in ProjectHead: a status without an entry gets the tone
 * `neutral`. So a paused project has a neutral badge with the label "pausiert".
 */
const STATUS_TONES: Partial<Record<Project['status'], Tone>> = { active: 'working', done: 'done' };

interface ProjectHeadProps {
  project: Project;
  lead: Agent | undefined;
  /**
   * The number of all chats of the project itself, not just of those that fit on the page.
   */
  chatCount: number;
}

function ProjectHead({ project, lead, chatCount }: ProjectHeadProps) {
  // Hides only the text with the costs. The sum below is read either way, since hooks must run in
  // the same order on each render.
  const hasCosts = useCostsVisible();
  const { monthlyCostEur } = useAppStore(({ app }) => projectSums(app?.projects ?? emptyList, project.id));
  const { name, status, goal } = project;
  // A missing lead gives undefined and hidden costs give false. The filter drops both, so no
  // separator is left without text beside it. The number of chats is a text even at zero and
  // stays.
  const parts = [
    lead && `Leitung ${lead.name}`,
    counted(chatCount, 'Chat', 'Chats'),
    hasCosts && `${formatEuro(monthlyCostEur)} diesen Monat`,
  ].filter(Boolean);
  return (
    <div className="flex items-start gap-4 max-xs:flex-wrap">
      <span className="grid size-12 flex-none place-items-center rounded-card border border-line bg-raised text-text-2">
        <ProjectIcon project={project} open className="size-6" />
      </span>
      <div className="grid min-w-0 gap-1">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <h2 className="min-w-0 text-title font-semibold wrap-anywhere">{name}</h2>
          <ToneBadge tone={STATUS_TONES[status] ?? 'neutral'}>{PROJECT_STATUS_LABELS[status]}</ToneBadge>
        </div>
        {goal && <p className="text-read text-pretty wrap-anywhere text-text-2">{goal}</p>}
        <p className="text-ui text-text-3">{parts.join(' · ')}</p>
      </div>
    </div>
  );
}

/**
 * The two alerts are independent and can appear together. `folderMissing` only chooses the title
 * of the first one, which appears only if `configError` has a text.
 */
function Warnings({ project: { configError, folderMissing, gitWarning } }: { project: Project }) {
  return (
    <>
      {configError && (
        <Alert
          tone="blocked"
          icon={<TriangleAlertIcon aria-hidden />}
          title={
            folderMissing
              ? 'Der Ordner ist gerade nicht da — Agenten können hier nicht arbeiten'
              : 'PROJECT.md ist fehlerhaft — Agenten arbeiten mit dem letzten guten Stand'
          }
        >
          <p className="mt-1 font-mono text-label wrap-anywhere">{configError}</p>
        </Alert>
      )}
      {gitWarning && (
        <Alert tone="waiting" icon={<TriangleAlertIcon aria-hidden />} title="Automatischer Commit gestoppt">
          <p className="wrap-anywhere">{gitWarning}</p>
        </Alert>
      )}
    </>
  );
}

/**
 * Shows the direct children as cards, followed by a button for a new one where the project may
 * have subprojects. The button only sends a request with the parent's id; ProjectDialogHost reacts
 * to it.
 */
function Subprojects({ project, projects }: { project: Project; projects: readonly Project[] }) {
  const children = sortProjects(childProjects(projects, project.id));
  const canAdd = canHaveSubproject(project);
  // Without children the section is still useful as a place for the button. Only when both are
  // missing would an empty card remain, so nothing is rendered.
  if (children.length === 0 && !canAdd) return null;
  return (
    <SectionCard
      title="Unterprojekte"
      description={
        children.length > 0
          ? 'Erben das Briefing dieses Projekts.'
          : 'Für Teile, die eigenständig weiterlaufen sollen.'
      }
      bodyClassName="grid grid-cols-[minmax(0,1fr)] gap-2 sm:grid-cols-2"
    >
      {children.map((child) => (
        <SubprojectCard key={child.id} p={child} />
      ))}
      {canAdd && (
        <button
          type="button"
          onClick={() => openNewProject({ parentId: project.id })}
          className="flex min-h-14 items-center justify-center gap-2 rounded-card border border-dashed border-line-strong text-text-3 hover:bg-quiet hover:text-text"
        >
          <PlusIcon aria-hidden />
          Unterprojekt
        </button>
      )}
    </SectionCard>
  );
}

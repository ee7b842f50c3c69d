/*
 * Draws a project proposal as text: name and goal, a row of short facts, a collapsible briefing
 * and the kickoff. The card holds only ids for projects, agents and departments, so they are
 * looked up during rendering, and a fact whose record isn't found is left out of the row. The
 * department is the one value that can be changed here. It belongs to the caller: the view hands
 * the three department props on unread, and the row shows a select while the card is open and
 * plain text after that.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { Project } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import type { ReactNode } from 'react';
import { byId } from '../../client/lookup.ts';
import { navigate } from '../../client/router.ts';
import { projectAncestors } from '../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ChevronRightIcon, CornerDownRightIcon, FolderIcon, LaptopIcon, ServerIcon } from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { DepartmentIcon, useDepartments } from '../../widgets/departments/departments.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { Kickoff } from './kickoff.tsx';
import { ProjectDepartmentSelect } from './project-department-select.tsx';

export interface ProjectProposalViewProps {
  card: CardOf<'project-proposal'>;
  /**
   * The caller's current choice. It matters only while the card is open; a decided card shows
   * `card.departmentId` instead.
   */
  departmentId: string | null;
  onDepartment: (departmentId: string | null) => void;
  /**
   * Id of the department that applies when the project has none of its own, or null if there is
   * nothing to inherit.
   */
  inherited: string | null;
}

/** Shows the project as the card describes it, without edits in the form. */
export function ProjectProposalView({ card, ...department }: ProjectProposalViewProps) {
  const { name, goal, status, briefing, macFolder } = card;
  // The shared `emptyList` stands in until `app` is loaded. A literal `[]` here would be a new
  // array on each call, so the selected value would seem to change each time.
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const agents = useAppStore(({ app }) => app?.agents);
  // Decides how the name is drawn: with a matching project in the store it is a button that leads
  // there, otherwise a plain paragraph, so there is no button without a target.
  const created = byId(projects, card.projectId);
  const parents = projectAncestors(projects, card.parentId);
  const lead = byId(agents, card.lead);
  // `flatMap` with `?? []` drops ids that match no agent and keeps the order of the rest: for ids
  // a, b, c with b unknown, the result is a, c. If nobody is left, the "mit …" fact is not drawn.
  const members = card.members.flatMap((id) => byId(agents, id) ?? []);
  return (
    <>
      <div className="flex items-start gap-3">
        <span className="grid size-10 flex-none place-items-center rounded-card bg-quiet text-text-2">
          <FolderIcon aria-hidden className="size-5" />
        </span>
        <div className="min-w-0 flex-1">
          {created ? (
            <button
              type="button"
              onClick={() => navigate({ section: 'projects', id: created.id })}
              className="rounded-small text-left text-read/5 font-semibold wrap-anywhere hover:underline"
            >
              {name}
            </button>
          ) : (
            <p className="text-read/5 font-semibold wrap-anywhere">{name}</p>
          )}
          <p className="text-pretty wrap-anywhere text-text-2">{goal}</p>
        </div>
      </div>
      <ul className="flex flex-wrap items-center gap-x-4 gap-y-1.5 text-text-2">
        {parents.length > 0 && (
          <Fact icon={<FolderIcon aria-hidden />}>in {parents.map((one) => one.name).join(' / ')}</Fact>
        )}
        {macFolder ? (
          <Fact
            icon={<LaptopIcon aria-hidden />}
            title="Ordner auf deinem Mac — wird angelegt, falls es ihn nicht gibt"
          >
            Ordner auf dem Mac: <span className="font-mono text-label">{macFolder}</span>
          </Fact>
        ) : (
          <Fact icon={<ServerIcon aria-hidden />} title="Standard: Projektordner von Norvd">
            auf dem Server
          </Fact>
        )}
        {lead && (
          <Fact icon={<AgentAvatar agent={lead} size="sm" status={false} />}>
            <span className="font-medium text-text">{lead.name}</span> leitet
          </Fact>
        )}
        {members.length > 0 && <Fact>mit {members.map((member) => member.name).join(', ')}</Fact>}
        <ProjectDepartment card={card} {...department} />
      </ul>
      {briefing && (
        <details className="group">
          <summary className="flex w-fit list-none items-center gap-1 rounded-small text-text-2 hover:text-text [&::-webkit-details-marker]:hidden">
            <ChevronRightIcon aria-hidden className="size-3.5 transition-transform group-open:rotate-90" />
            Briefing
          </summary>
          <div
            ref={focusableWhileScrolling}
            className="mt-2 max-h-96 overflow-auto rounded-control bg-quiet px-3 py-2.5"
          >
            <MarkdownView text={briefing} />
          </div>
        </details>
      )}
      <Kickoff status={status} place="im Projekt-Chat" text={card.kickoff} />
    </>
  );
}

/**
 * Takes the first case that fits: nothing if there are no departments, a select while the card is
 * open, the project's own department, the inherited one, or nothing. The hook must stay above the
 * first return, because React needs the same hooks in each render.
 */
function ProjectDepartment({ card, departmentId, onDepartment, inherited }: ProjectProposalViewProps) {
  const departments = useDepartments();
  if (departments.length === 0) return null;
  // Can be changed even though the rest of the view is read-only. The choice goes straight to the
  // caller through `onDepartment`; nothing is stored or sent from here.
  if (card.status === 'open') {
    return (
      <li className="flex max-w-full items-center gap-2">
        Abteilung
        <ProjectDepartmentSelect
          value={departmentId}
          onChange={onDepartment}
          inherited={inherited}
          className="w-auto min-w-0"
        />
      </li>
    );
  }
  // From here on the card is decided, so its own record counts and not the caller's
  // `departmentId`. An own department wins over the inherited one, which is marked with "erbt".
  const own = byId(departments, card.departmentId);
  if (own) {
    return <Fact icon={<DepartmentIcon department={own} />}>{departmentPath(own.id, departments)}</Fact>;
  }
  if (!inherited) return null;
  return (
    <Fact
      icon={<CornerDownRightIcon aria-hidden />}
      title="Ohne eigene Abteilung — geerbt von Eltern-Projekt bzw. Leitung"
    >
      erbt {departmentPath(inherited, departments)}
    </Fact>
  );
}

interface FactProps {
  /**
   * Optional, since the fact that lists the members has no icon.
   */
  icon?: ReactNode;
  title?: string;
  children: ReactNode;
}

/**
 * Renders an `li`, so it must be placed inside a list. Size and colour are set only on a direct
 * child with the `lucide` class; other icons, such as an avatar, must bring their own size.
 */
function Fact({ icon, title, children }: FactProps) {
  return (
    <li
      title={title}
      className="flex min-w-0 items-center gap-1.5 [&>.lucide]:size-3.5 [&>.lucide]:text-text-3"
    >
      {icon}
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </li>
  );
}

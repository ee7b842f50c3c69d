/*
 * Draws the projects for the two states of the sidebar: a recursive tree, and a flat menu behind
 * one icon. Both take the projects from the store and derive the open project from the route. The
 * tree's entry point works out the top-level rows and the chain from the root to the open project
 * once, then hands the full project list and that chain down through the recursion. Each row finds
 * its own children in that list and decides whether to unfold from the shared set of expanded ids
 * and the chain.
 */
import type { Project } from '@norv/shared/records/project';
import { useMemo } from 'react';
import type { Route } from '../../client/router.ts';
import { navigate } from '../../client/router.ts';
import { childProjects, projectAncestors, sortProjects } from '../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { EllipsisIcon, FolderIcon, PinIcon, PlusIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem, MenuSeparator } from '../../ui/layers/menu.tsx';
import { SidebarGroup, SidebarItem } from '../../ui/layout/sidebar.tsx';
import {
  ProjectStatusDot,
  setProjectExpanded,
  useExpandedProjects,
} from '../../widgets/records/projects.tsx';
import { ProjectContextMenu, ProjectDropdown } from '../../work/projects/menus/project-menu.tsx';
import { openNewProject } from '../../work/projects/new/request.ts';
import { ProjectIcon } from '../../work/projects/project-icon.tsx';
import { SidebarLink, useLeaveSidebar } from './link.tsx';
import { projectActiveCount, useOpenProjectId } from './open-project.ts';

/**
 * Counts top-level projects only; nested rows don't use it up. The tree can still show nine
 * top-level rows when the open project lies outside the first eight.
 */
const SIDEBAR_PROJECT_LIMIT = 8;
/** Reserves the space of the chevron, so that all names are aligned. */
const NO_CHEVRON = '[&>.ui-side-item]:pl-[calc(1.75rem+var(--level,0)*0.875rem)]';

/** The projects as a tree. */
export function SidebarProjects({ route }: { route: Route }) {
  // The shared empty list keeps the same reference while the app state is null. An array literal
  // here would be new on each run and make both memos below recompute.
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const openId = useOpenProjectId(route);
  // Computed once for the whole tree, so that the rows don't each have to walk up from the open
  // project.
  const chain = useMemo(() => projectAncestors(projects, openId), [projects, openId]);
  const listed = useMemo(() => listedProjects(projects, openId), [projects, openId]);
  const leave = useLeaveSidebar();
  return (
    <SidebarGroup
      label="Projekte"
      action={
        <IconButton label="Neues Projekt" size="xs" side="right" onClick={() => leave(openNewProject)}>
          <PlusIcon aria-hidden />
        </IconButton>
      }
    >
      {listed.map((project) => (
        <ProjectRow
          key={project.id}
          project={project}
          projects={projects}
          openId={openId}
          chain={chain}
          level={0}
        />
      ))}
      {childProjects(projects).length > SIDEBAR_PROJECT_LIMIT && (
        <SidebarLink
          to={{ section: 'projects' }}
          label="Alle Projekte…"
          active={route.section === 'projects' && !openId}
          className="[&>.ui-side-item]:text-text-3"
        />
      )}
      {projects.length === 0 && (
        <SidebarItem
          label="Erstes Projekt anlegen"
          icon={<PlusIcon aria-hidden />}
          onClick={() => leave(openNewProject)}
          className="[&>.ui-side-item]:text-text-3"
        />
      )}
    </SidebarGroup>
  );
}

/** The top-level projects to list: the first ones, and the one that contains the open project. */
export function listedProjects(projects: readonly Project[], openId: string | null): Project[] {
  // Without a parent id, the helper returns the top level. Sorting has to come before the filter,
  // because the index there is the position in the sorted list.
  const top = sortProjects(childProjects(projects));
  // The ancestors start at the root, so the first one is the top-level project. With an empty
  // result, root is undefined and matches nothing.
  const [root] = projectAncestors(projects, openId);
  // With 11 top-level projects and the open one inside the tenth, indexes 0 to 7 pass by position
  // and index 9 by being the root, which gives 9 rows. A root at index 3 adds nothing, so 8
  // remain. The comparison is by identity, so the helpers must return the objects of the given
  // list, not copies.
  return top.filter((project, index) => index < SIDEBAR_PROJECT_LIMIT || project === root);
}

/**
 * In the recursion only the project and the level change; the other props are passed on as they
 * are.
 */
interface ProjectRowProps {
  project: Project;
  /**
   * The whole list, not just the children, because each row looks up its children and its count in
   * it.
   */
  projects: readonly Project[];
  openId: string | null;
  /** The open project and its parents. */
  chain: readonly Project[];
  /**
   * 0 for the top level and one more per generation. The pin is shown at level 0 only.
   */
  level: number;
}

/**
 * Renders one project and, while it is unfolded, its children through itself. The child rows are
 * siblings in a fragment, so their indentation comes from the level and not from nesting.
 */
function ProjectRow({ project, projects, openId, chain, level }: ProjectRowProps) {
  const expanded = useExpandedProjects();
  // An empty result also switches off the chevron, the toggle and the expanding on opening.
  const children = sortProjects(childProjects(projects, project.id));
  // The open project is exempt from the forced unfolding, so its own chevron can still fold it.
  // With C open in A > B > C, A and B are unfolded in any case, but C only if its id is in the
  // expanded set.
  const active = project.id === openId;
  // The parents of the open project are always unfolded.
  const unfolded = children.length > 0 && (expanded.has(project.id) || (chain.includes(project) && !active));
  // Needs the full list because the number includes projects below this one: 1 running here and 2
  // waiting in a child give 3.
  const count = projectActiveCount(projects, project);
  // Shared by the context menu and the dropdown, so that both act alike. The hook has to run here,
  // not in the menu callback further down.
  const menu = { projectId: project.id, leave: useLeaveSidebar() };
  return (
    <>
      <SidebarLink
        to={{ section: 'projects', id: project.id }}
        onOpen={() => children.length > 0 && setProjectExpanded(project.id, true)}
        label={project.name}
        title={project.goal || project.name}
        icon={<ProjectIcon project={project} open={unfolded} />}
        active={active}
        level={level}
        expanded={children.length > 0 ? unfolded : undefined}
        onToggle={
          children.length > 0 ? () => setProjectExpanded(project.id, !expanded.has(project.id)) : undefined
        }
        trailing={
          <>
            {level === 0 && project.pinned && <PinIcon aria-hidden className="size-3 opacity-60" />}
            {count > 0 && <span className="tabular-nums max-md:hidden">{count}</span>}
            <ProjectStatusDot project={project} />
          </>
        }
        menu={(row) => <ProjectContextMenu {...menu} target={row} />}
        action={
          <ProjectDropdown
            {...menu}
            side="right"
            trigger={
              <IconButton label={`Menü für ${project.name}`} tooltip={false} size="sm">
                <EllipsisIcon aria-hidden />
              </IconButton>
            }
          />
        }
        className={children.length === 0 ? NO_CHEVRON : undefined}
      />
      {unfolded &&
        children.map((child) => (
          <ProjectRow
            key={child.id}
            project={child}
            projects={projects}
            openId={openId}
            chain={chain}
            level={level + 1}
          />
        ))}
    </>
  );
}

/** A menu with all projects, for the folded sidebar. */
export function SidebarProjectsMenu({ route }: { route: Route }) {
  // Taken in the store's order, without sorting or a limit. As depth only sets the indentation,
  // the menu reads as a tree if parents come before their children.
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  // The single entry stands for all projects, so it is active as soon as one of them is open.
  const openId = useOpenProjectId(route);
  return (
    <SidebarGroup>
      <SidebarItem
        label="Projekte"
        title="Projekte"
        icon={<FolderIcon aria-hidden />}
        active={openId !== null}
        menu={(trigger) => (
          <DropdownMenu trigger={trigger} side="right">
            <MenuHeading>Projekte</MenuHeading>
            {projects.map((project) => (
              <MenuItem
                key={project.id}
                icon={<ProjectIcon project={project} />}
                level={project.depth}
                trailing={<ProjectStatusDot project={project} />}
                onSelect={() => navigate({ section: 'projects', id: project.id })}
              >
                {project.name}
              </MenuItem>
            ))}
            {projects.length > 0 && <MenuSeparator />}
            <MenuItem icon={<PlusIcon aria-hidden />} onSelect={() => openNewProject()}>
              Neues Projekt
            </MenuItem>
          </DropdownMenu>
        )}
      />
    </SidebarGroup>
  );
}

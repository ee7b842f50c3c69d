import type { Project } from '@norv/shared/records/project';
import { useMemo } from 'react';
import { childProjects, projectAncestors, sortProjects } from '../../client/project-tree.ts';
import type { Route } from '../../client/router.ts';
import { navigate } from '../../client/router.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { FolderIcon, FolderOpenIcon, LaptopIcon, PinIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuHeading, MenuItem } from '../../ui/menu.tsx';
import { SidebarGroup, SidebarItem } from '../../ui/sidebar.tsx';
import { ProjectStatusDot, setProjectExpanded, useExpandedProjects } from '../../widgets/projects.tsx';
import { SidebarLink } from './link.tsx';
import { projectActiveCount, useOpenProjectId } from './open-project.ts';

const SIDEBAR_PROJECT_LIMIT = 8;
/** The place of the chevron stays free, so that names stand below each other. */
const NO_CHEVRON = '[&>.ui-side-item]:pl-[calc(1.75rem+var(--level,0)*0.875rem)]';

/** The projects as a tree. */
export function SidebarProjects({ route }: { route: Route }) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const openId = useOpenProjectId(route);
  const chain = useMemo(() => projectAncestors(projects, openId), [projects, openId]);
  const listed = useMemo(() => listedProjects(projects, openId), [projects, openId]);
  if (listed.length === 0) return null;
  return (
    <SidebarGroup label="Projekte">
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
    </SidebarGroup>
  );
}

/** The first of the topmost projects, and the one with the open project wherever it lies. */
export function listedProjects(projects: readonly Project[], openId: string | null): Project[] {
  const top = sortProjects(childProjects(projects));
  const [root] = projectAncestors(projects, openId);
  return top.filter((project, index) => index < SIDEBAR_PROJECT_LIMIT || project === root);
}

interface ProjectRowProps {
  project: Project;
  projects: readonly Project[];
  openId: string | null;
  /** The open project and those above it. */
  chain: readonly Project[];
  level: number;
}

function ProjectRow({ project, projects, openId, chain, level }: ProjectRowProps) {
  const expanded = useExpandedProjects();
  const children = sortProjects(childProjects(projects, project.id));
  const active = project.id === openId;
  // What is open stays in sight, whatever the chevrons above it say.
  const unfolded = children.length > 0 && (expanded.has(project.id) || (chain.includes(project) && !active));
  const count = projectActiveCount(projects, project);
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

function ProjectIcon({ project, open }: { project: Project; open?: boolean }) {
  const Glyph = project.location === 'external' ? LaptopIcon : open ? FolderOpenIcon : FolderIcon;
  return <Glyph aria-hidden />;
}

/** All projects in one menu, while the sidebar shows icons only. */
export function SidebarProjectsMenu({ route }: { route: Route }) {
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  const openId = useOpenProjectId(route);
  if (projects.length === 0) return null;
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
          </DropdownMenu>
        )}
      />
    </SidebarGroup>
  );
}

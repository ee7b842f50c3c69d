/*
 * Draws the top of a project's page: its name, where it belongs, who works on it, what it costs
 * this month and the actions for the whole project. It keeps no state of its own. The project, its
 * parent, its members and its details come in as props, and only the costs are computed here from
 * the project list in the store. Opening the settings is left to the caller, while the menus and
 * avatars act by themselves.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { formatEuro } from '../../../client/format.ts';
import { navigate, navigateBack } from '../../../client/router.ts';
import { projectSums } from '../../../client/rules/project-tree.ts';
import { emptyList, useAppStore } from '../../../client/store.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { EllipsisIcon, MessageSquarePlusIcon, SettingsIcon } from '../../../ui/icons.ts';
import { CostsOnly, MonoNumber, PageHeader } from '../../../widgets/page.tsx';
import { ProjectBreadcrumb } from '../../../widgets/pickers/project-breadcrumb.tsx';
import { NewProjectChatMenu } from '../menus/new-project-chat-menu.tsx';
import { ProjectDropdown } from '../menus/project-menu.tsx';
import { ProjectIcon } from '../project-icon.tsx';

/**
 * Limits the avatars, not the tooltip around them. With six members, four avatars appear and the
 * tooltip still names all six.
 */
const SHOWN_AGENTS = 4;

export interface ProjectHeaderProps {
  project: Project;
  /**
   * Undefined for a project without a parent. It decides both the target of the back button and
   * the form of the subtitle.
   */
  parent: Project | undefined;
  /** The project's lead and members. */
  members: readonly Agent[];
  /**
   * Needed only for the device name in the subtitle, so the header can be drawn while this is
   * still undefined.
   */
  details: ProjectDetails | undefined;
  openSettings: () => void;
}

/** The header of a project's page, with the actions for the whole project. */
export function ProjectHeader({ project, parent, members, details, openSettings }: ProjectHeaderProps) {
  // The sum covers the subprojects too, as the tooltip of the number says, so it is taken from the
  // whole project list and not from `project`. Until the app's data is there, it is computed from
  // an empty list.
  const { monthlyCostEur } = useAppStore(({ app }) => projectSums(app?.projects ?? emptyList, project.id));
  return (
    <PageHeader
      onBack={() => navigateBack({ section: 'projects', id: parent?.id })}
      backOnNarrowOnly
      leading={<ProjectIcon project={project} open className="flex-none text-text-3" />}
      title={project.name}
      subtitle={<Subtitle project={project} parent={parent} details={details} />}
      actions={
        <>
          {members.length > 0 && (
            <div
              title={`Leitung und Mitglieder: ${members.map(({ name }) => name).join(', ')}`}
              className="mr-1 flex items-center -space-x-1.5 max-lg:hidden"
            >
              {members.slice(0, SHOWN_AGENTS).map((agent) => (
                <button
                  key={agent.id}
                  type="button"
                  aria-label={agent.name}
                  onClick={() => navigate({ section: 'agents', id: agent.id })}
                  className="flex rounded-full"
                >
                  <AgentAvatar agent={agent} size="md" status={false} />
                </button>
              ))}
            </div>
          )}
          <CostsOnly>
            <MonoNumber title="Kosten diesen Monat (inkl. Unterprojekte)" className="mr-1 max-md:hidden">
              {formatEuro(monthlyCostEur)}
            </MonoNumber>
          </CostsOnly>
          <IconButton label="Projekt-Einstellungen" side="bottom" onClick={openSettings}>
            <SettingsIcon aria-hidden />
          </IconButton>
          <ProjectDropdown
            projectId={project.id}
            align="end"
            trigger={
              <IconButton label="Projektmenü" side="bottom">
                <EllipsisIcon aria-hidden />
              </IconButton>
            }
          />
          <NewProjectChatMenu
            project={project}
            trigger={
              <Button aria-label="Neuer Chat">
                <MessageSquarePlusIcon aria-hidden />
                <span className="max-sm:hidden">Neuer Chat</span>
              </Button>
            }
          />
        </>
      }
    />
  );
}

/**
 * Picks one of three forms, and the order matters: a project with a parent shows the path of its
 * parents even if its own folder is external.
 */
function Subtitle({ project, parent, details }: Pick<ProjectHeaderProps, 'project' | 'parent' | 'details'>) {
  if (parent) return <ProjectBreadcrumb projectId={parent.id} />;
  // From here on the project has no parent. Only an external folder is worth showing as a path;
  // any other location gets the plain word.
  if (project.location !== 'external') return 'Projekt';
  // Without a known device the path stands alone. With a device called "Studio" it reads "Studio:
  // /pfad/zum/projekt". The tooltip holds the path without the device.
  return (
    <span title={project.path}>
      {details?.device && `${details.device.name}: `}
      <span className="font-mono">{project.path}</span>
    </span>
  );
}

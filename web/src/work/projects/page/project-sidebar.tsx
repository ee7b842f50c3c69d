/*
 * Renders the sidebar from the details that the page has loaded: lead and members, briefing,
 * memory and the first files, followed by the long-term memory, which needs only the project's id.
 * Until `data` is there, the sections stand with placeholders and without their edit buttons. The
 * editors call `reload` after saving, and the new text comes back through `details`. Changes of
 * the team and the full list of files are left to the side panel, which `openSheet` opens.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { counted, withoutComments } from '@norv/shared/text';
import type { ReactNode } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate } from '../../../client/format.ts';
import { routeHash } from '../../../client/router.ts';
import { AgentAvatar } from '../../../figures/agent-avatar.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { Skeleton } from '../../../ui/display/skeleton.tsx';
import { FileIcon } from '../../../ui/icons.ts';
import { focusableWhileScrolling } from '../../../ui/layout/scroll-focus.ts';
import { LoadFailure } from '../../../widgets/load-failure.tsx';
import { MarkdownView } from '../../../widgets/markdown/markdown-view.tsx';
import { SectionCard } from '../../../widgets/page.tsx';
import { LongTermMemoryList } from '../../memory/long-term-memory-list.tsx';
import { MirrorStatusCard } from '../mirror/mirror-status-card.tsx';
import { BriefingEditor } from '../settings/briefing-editor.tsx';
import { ProjectFileEditor } from '../settings/project-file-editor.tsx';
import { hasOlderFiles, listedFiles } from '../settings/project-files-panel.tsx';
import { ProjectInfoSection } from './project-info-section.tsx';
import type { ProjectSheet } from './project-page.tsx';
import type { LoadedDetails } from './use-project-details.ts';

const SHOWN_FILES = 5;
/**
 * Limits the avatars only. The number beside them counts all members except the lead.
 */
const SHOWN_MEMBERS = 5;

export interface ProjectSidebarProps {
  project: Project;
  details: LoadedDetails;
  lead: Agent | undefined;
  /** The project's lead and members. */
  members: readonly Agent[];
  /**
   * The direct parent, or undefined for a project at the top.
   */
  parent: Project | undefined;
  openSheet: (sheet: ProjectSheet) => void;
}

/** The knowledge that all agents of the project share: lead, briefing, memory and files. */
export function ProjectSidebar(props: ProjectSidebarProps) {
  const { project, details, parent, openSheet } = props;
  // `data` is undefined until the first load has succeeded. The edit buttons wait for it, because
  // an editor needs the current text to start from.
  const { data, reload } = details;
  // In a person's own folder, PROJECT.md and MEMORY.md lie in the subfolder `.norv`.
  const folder = project.location === 'external' && !project.deviceId ? '.norv/' : '';
  // A failed load adds a message with a way to retry above the sections but doesn't replace them,
  // so the team, which comes from the store, stays usable.
  return (
    <>
      {data?.device && <MirrorStatusCard project={project} device={data.device} />}
      <SectionCard title="Projektwissen" description="Jeder Agent im Projekt kennt das.">
        {details.error && (
          <div className="mb-3">
            <LoadFailure error={details.error} isLoading={details.isLoading} reload={reload} />
          </div>
        )}
        <Team {...props} />
        <ProjectInfoSection
          title={<FileTitle name="Briefing" file={`${folder}PROJECT.md`} />}
          description={<BriefingSource project={project} parent={parent} />}
          action={data && <BriefingEditor project={project} briefing={data.briefing} done={reload} />}
        >
          <FileText text={data?.briefing} none="Noch kein Briefing." hasFailed={details.error !== null} />
        </ProjectInfoSection>
        <ProjectInfoSection
          title={<FileTitle name="Gedächtnis" file={`${folder}MEMORY.md`} />}
          description="Was Agenten hier gelernt haben (project_note)."
          action={
            data && <ProjectFileEditor project={project} file="MEMORY.md" text={data.memory} done={reload} />
          }
        >
          <FileText text={data?.memory} none="Noch nichts gelernt." hasFailed={details.error !== null} />
        </ProjectInfoSection>
        <Files project={project} data={data} showAll={() => openSheet('files')} />
      </SectionCard>
      <LongTermMemoryList projectId={project.id} />
    </>
  );
}

/**
 * Takes the sidebar's props as they are. The whole row of the lead is a button to the settings,
 * also when there is no lead yet. With a lead and 7 other members it shows 5 small avatars and the
 * number 7.
 */
function Team({ lead, members, openSheet }: ProjectSidebarProps) {
  // Compares objects and not ids, so `lead` and `members` must come from the same list of agents,
  // as they do in ProjectPage. Without a lead, nobody is left out.
  const others = members.filter((agent) => agent !== lead);
  return (
    <ProjectInfoSection title="Leitung">
      <button
        type="button"
        title="Leitung und Mitglieder ändern"
        onClick={() => openSheet('settings')}
        className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2.5 rounded-control px-2 py-1.5 text-left hover:bg-quiet"
      >
        {lead ? (
          <>
            <AgentAvatar agent={lead} size="md" status={false} />
            <span className="min-w-0 truncate font-medium">{lead.name}</span>
          </>
        ) : (
          <span className="text-text-3">Leitung wählen</span>
        )}
      </button>
      {others.length > 0 && (
        <p className="mt-1 flex items-center gap-2 text-label text-text-3">
          <span className="flex gap-0.5">
            {others.slice(0, SHOWN_MEMBERS).map((agent) => (
              <AgentAvatar key={agent.id} agent={agent} size="xs" status={false} />
            ))}
          </span>
          {counted(others.length, 'Mitglied', 'Mitglieder')}
        </p>
      )}
    </ProjectInfoSection>
  );
}

function FileTitle({ name, file }: { name: string; file: string }) {
  return (
    <span className="flex flex-wrap items-baseline gap-x-2">
      {name} <span className="font-mono text-label font-normal text-text-3">{file}</span>
    </span>
  );
}

/**
 * The parent is checked first, because `inherits` matters only if there is something to inherit
 * from. Only the direct parent is named and linked, even if the chain goes further up.
 */
function BriefingSource({ project, parent }: Pick<ProjectSidebarProps, 'project' | 'parent'>): ReactNode {
  if (!parent) return 'Jeder Agent liest es vor jedem Lauf.';
  if (!project.inherits) return 'erbt nicht von den Eltern';
  return (
    <>
      erbt von{' '}
      <a
        href={routeHash({ section: 'projects', id: parent.id })}
        className="wrap-anywhere underline underline-offset-2 hover:text-text"
      >
        {parent.name}
      </a>
    </>
  );
}

interface FileTextProps {
  /** Undefined until it is loaded. */
  text: string | undefined;
  /**
   * Shown when the file is loaded but has no visible text.
   */
  none: string;
  hasFailed: boolean;
}

/** Renders a file's text without the comments that a new file contains as hints for its editor. */
function FileText({ text, none, hasFailed }: FileTextProps) {
  // Compares with undefined, because an empty text is a loaded one and must lead to `none` and not
  // to the placeholders. `hasFailed` counts only while there is no text; a text that is there is
  // shown even after a failed load.
  if (text === undefined) {
    if (hasFailed) return <p className="text-ui text-text-3">Nicht geladen.</p>;
    return (
      <div className="grid gap-2">
        <Skeleton className="h-4" />
        <Skeleton className="h-4 w-2/3" />
      </div>
    );
  }
  const shown = withoutComments(text);
  // Tests the text without comments, so a file that contains nothing but hints counts as empty.
  if (!shown) return <p className="text-ui text-text-3">{none}</p>;
  return (
    <div ref={focusableWhileScrolling} className="max-h-96 overflow-auto overscroll-contain">
      {/* Headings in the text are smaller than those of the card. */}
      <MarkdownView text={shown} className="text-ui [&_:is(h1,h2,h3,h4)]:text-ui" />
    </div>
  );
}

interface FilesProps {
  project: Project;
  data: ProjectDetails | undefined;
  showAll: () => void;
}

/**
 * Shows at most five files, each linked to its content in a new tab. Unlike the cards of the page,
 * it offers "Alle" as soon as there is one file, because the panel shows more than this list does.
 * The number is added only if `hasOlderFiles` returns false.
 */
function Files({ project, data, showAll }: FilesProps) {
  // Stays undefined until the details are loaded. That differs from an empty list: the hint "Noch
  // leer" appears only for the latter.
  const files = data && listedFiles(data);
  return (
    <ProjectInfoSection
      title="Dateien"
      action={
        files &&
        files.length > 0 && (
          <Button variant="ghost" size="xs" onClick={showAll}>
            Alle {!hasOlderFiles(data) && files.length}
          </Button>
        )
      }
    >
      {files?.length === 0 && (
        <p className="text-ui text-pretty text-text-3">
          Noch leer. Agenten legen Arbeitsdateien in <code className="font-mono text-label">files/</code> ab
          und Ergebnisse in <code className="font-mono text-label">results/</code>.
        </p>
      )}
      <ul>
        {files?.slice(0, SHOWN_FILES).map(({ path, changed }) => {
          // Splits the path into name and folder. For `results/q1/report.md` the last slash is at
          // 10, which gives `report.md` and `results/q1`. Without a slash the index is -1, so
          // `slice(0)` keeps the whole path as the name and no folder is shown.
          const slash = path.lastIndexOf('/');
          return (
            <li key={path}>
              <a
                href={api.projectFileUrl(project.id, path)}
                target="_blank"
                rel="noreferrer"
                title={path}
                className="-mx-2 flex items-center gap-2.5 rounded-control px-2 py-1.5 hover:bg-quiet"
              >
                <FileIcon aria-hidden className="flex-none text-text-3" />
                <span className="grid min-w-0">
                  <span className="truncate text-ui">{path.slice(slash + 1)}</span>
                  <span className="truncate text-label text-text-3">
                    {slash > 0 && `${path.slice(0, slash)} · `}
                    {formatShortDate(changed)}
                  </span>
                </span>
              </a>
            </li>
          );
        })}
      </ul>
    </ProjectInfoSection>
  );
}

/*
 * Shows one of four contents of a project in a sliding panel: files, chats, tasks or settings. The
 * page owns the choice and passes it as `sheet`; the panel asks for closing through `close`. It
 * also remembers the last choice in `shown`, which decides title, width and content, while `sheet`
 * alone decides whether the panel is open.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { type ReactNode, useId, useState } from 'react';
import { Sheet } from '../../../ui/layers/sheet.tsx';
import { ProjectFilesPanel } from '../settings/project-files-panel.tsx';
import { ProjectSettingsPanel } from '../settings/project-settings-panel.tsx';
import type { ProjectForm } from '../settings/use-project-form.ts';
import { ProjectChatRow } from './project-chat-row.tsx';
import type { ProjectSheet } from './project-page.tsx';
import { ProjectTaskList } from './project-task-list.tsx';
import type { LoadedDetails } from './use-project-details.ts';

/**
 * Like `contents` below, this record needs an entry for each ProjectSheet, so the type check fails
 * if a new content is added without one.
 */
const TITLES: Record<ProjectSheet, string> = {
  files: 'Dateien',
  chats: 'Chats im Projekt',
  tasks: 'Aufträge im Projekt',
  settings: 'Projekt-Einstellungen',
};

export interface ProjectSheetPanelProps {
  /** Null while it is closed. */
  sheet: ProjectSheet | null;
  close: () => void;
  project: Project;
  details: LoadedDetails;
  form: ProjectForm;
  chats: readonly Chat[];
  tasks: readonly Task[];
}

/** The side panel of a project's page, with the full lists and the settings. */
export function ProjectSheetPanel(props: ProjectSheetPanelProps) {
  const { sheet, close, project, details, form, chats, tasks } = props;
  const description = useId();
  // Keep the content while the panel slides out.
  const [shown, setShown] = useState<ProjectSheet>('files');
  // Setting state while rendering makes React render again at once, before the old content
  // appears. The comparison ends this after one round. When `sheet` goes from `chats` to null,
  // `shown` stays `chats`.
  if (sheet && sheet !== shown) setShown(sheet);

  // Functions, so that only the elements of the shown content are created.
  const contents: Record<ProjectSheet, () => ReactNode> = {
    files: () => <ProjectFilesPanel project={project} details={details} />,
    chats: () => chats.map((chat) => <ProjectChatRow key={chat.id} c={chat} />),
    tasks: () => <ProjectTaskList project={project} tasks={tasks} />,
    settings: () => <ProjectSettingsPanel project={project} details={details} form={form} />,
  };
  return (
    <Sheet
      open={sheet !== null}
      onOpenChange={(open) => !open && close()}
      // Wider, because files and history are shown side by side.
      size={shown === 'files' ? 'xl' : 'lg'}
      title={TITLES[shown]}
      describedBy={description}
    >
      <div className="px-4 py-4 max-xs:px-2 md:px-5">
        <p id={description} className="mb-4 wrap-anywhere text-text-3">
          {project.name}
        </p>
        {contents[shown]()}
      </div>
    </Sheet>
  );
}

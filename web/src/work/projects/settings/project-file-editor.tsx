/*
 * Lets a person edit a project's PROJECT.md or MEMORY.md as a whole, in the shared text dialog.
 * The two files differ in how they are saved: PROJECT.md replaces what is stored, while MEMORY.md
 * is merged with the text stored at that moment. In both cases `done` runs after the write, so
 * that the caller can load the project again.
 */
import type { Project } from '@norv/shared/records/project';
import { mergeMemoryText } from '@norv/shared/team/memory-sections';
import { api } from '../../../client/api/index.ts';
import { changeMemory } from '../../../client/memory-files.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { PencilIcon, SettingsIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { type EditedText, TextEditorDialog } from './text-editor-dialog.tsx';

const ABOUT = {
  'PROJECT.md': 'Kopf (YAML) und Briefing. Die id im Kopf bleibt, wie sie ist.',
  'MEMORY.md': 'Eine Zeile = eine Erkenntnis. Agenten ergänzen sie mit project_note.',
};

/** The history quotes each note of an agent. Projects in a person's own folder have none. */
const STAYS_IN_HISTORY = ' Gelöschte Notizen von Agenten stehen weiter im Verlauf des Projekts.';

/**
 * Also decides how the trigger looks: a `label` equal to this gives the small pencil button, any
 * other text the button with the gear.
 */
const EDIT = 'Bearbeiten';

export interface ProjectFileEditorProps {
  project: Project;
  file: keyof typeof ABOUT;
  text: string;
  label?: string;
  /** Called after each save. */
  done: () => void;
}

/** Edits one of the project's two files as a whole. */
export function ProjectFileEditor({ project, file, text, done, label = EDIT }: ProjectFileEditorProps) {
  const isMemory = file === 'MEMORY.md';
  return (
    <TextEditorDialog
      trigger={
        label === EDIT ? (
          <Button variant="ghost" size="xs" aria-label={`${isMemory ? 'Gedächtnis' : file} bearbeiten`}>
            <PencilIcon aria-hidden className="size-3.5" />
            {label}
          </Button>
        ) : (
          <Button size="sm">
            <SettingsIcon aria-hidden />
            {label}
          </Button>
        )
      }
      title={<span className="font-mono">{file}</span>}
      description={ABOUT[file] + (isMemory && project.location === 'norv' ? STAYS_IN_HISTORY : '')}
      label={file}
      keptAs={`${project.id} ${file}`}
      saved={text}
      merges={isMemory}
      save={async (edited) => {
        // The write comes first, because a rejection has to skip `done` and the toast. The dialog
        // then shows the error instead of closing.
        if (isMemory) await saveMemory(project.id, edited);
        else await api.writeProjectFile(project.id, file, edited.text);
        done();
        toast.success(`${file} gespeichert`);
      }}
    />
  );
}

/** Saves the memory file and keeps lines that agents have added since the person began to edit. */
async function saveMemory(projectId: string, { text, read }: EditedText): Promise<void> {
  // Fetches the memory anew, since the text that the dialog was given may be older than the latest
  // notes.
  const file = {
    read: async () => (await api.project(projectId)).memory,
    write: (next: string, before: string) => api.writeProjectFile(projectId, 'MEMORY.md', next, before),
  };
  // The merge needs `read` as well: a line that is in `now` but not in `typed` was either added by
  // an agent or deleted by the person, and only the text they started from tells which.
  await changeMemory(file, (now) => mergeMemoryText({ read, typed: text, now }));
}

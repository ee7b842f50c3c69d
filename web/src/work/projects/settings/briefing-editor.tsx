/*
 * Connects the general text dialog to the briefing of one project: it supplies the button, the
 * texts, the length limit and the way to save. The caller passes the current briefing and learns
 * through `done` that it should load again.
 */
import { INSTRUCTIONS_MAX } from '@norv/shared/limits';
import type { Project } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { PencilIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { TextEditorDialog } from './text-editor-dialog.tsx';

export interface BriefingEditorProps {
  project: Project;
  /** The briefing including comments, which the page doesn't show. */
  briefing: string;
  /** Called after each save. */
  done: () => void;
}

/** Edits the text of PROJECT.md below its header. */
export function BriefingEditor({ project, briefing, done }: BriefingEditorProps) {
  // `keptAs` contains the project's id, so the key differs between projects and from other texts
  // of the same project.
  return (
    <TextEditorDialog
      trigger={
        <Button variant="ghost" size="xs" aria-label="Briefing bearbeiten">
          <PencilIcon aria-hidden className="size-3.5" />
          Bearbeiten
        </Button>
      }
      title={`Briefing von ${project.name}`}
      description="Ziel, Regeln, Ausgabeformat — Markdown. Jeder Agent liest es vor jedem Lauf; Unterprojekte erben es. Ein Auftrag, der schon läuft, arbeitet noch mit dem alten."
      label="Briefing"
      keptAs={`${project.id} briefing`}
      maxLength={INSTRUCTIONS_MAX}
      saved={briefing}
      save={async ({ text }) => {
        // Must be awaited first. If the request fails, `done` and the success message are skipped
        // and the error reaches the dialog.
        await api.updateProject(project.id, { briefing: text });
        done();
        toast.success('Briefing gespeichert');
      }}
    />
  );
}

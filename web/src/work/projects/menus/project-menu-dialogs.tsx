/*
 * Renders the rename or archive dialog that was last requested through the shared value in
 * `open-dialog.ts`. `ProjectMenuDialogs` copies each request into its own state together with the
 * project, because closing sets the shared value to null while the dialog still needs its content
 * to fade out. Both views close through `closeProjectDialog` and send their change to the API.
 */
import type { Project } from '@norv/shared/records/project';
import { counted } from '@norv/shared/text';
import { type FormEvent, useId, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { byId } from '../../../client/lookup.ts';
import { useIsMultiUser } from '../../../client/selectors.ts';
import { getAppState } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Input } from '../../../ui/controls/field.tsx';
import { AlertDialog } from '../../../ui/layers/alert-dialog.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { toastError } from '../../../widgets/toast-error.ts';
import { WhatEnds } from '../../../widgets/what-ends.tsx';
import { NAME_MAX } from '../records.ts';
import { closeProjectDialog, type ProjectDialog, useProjectDialog } from './open-dialog.ts';

/**
 * Needs a view for each `type` of `ProjectDialog`. The views are function declarations, so they
 * can be used above their definition.
 */
const VIEWS = { rename: RenameDialog, archive: ArchiveDialog };

interface Shown {
  /**
   * The last request, kept after closing. Null only until the first dialog opens.
   */
  dialog: ProjectDialog | null;
  /** The project at the time when the dialog opened. It may be archived elsewhere meanwhile. */
  project: Project | undefined;
  /**
   * Counts the openings and serves as the key of the view, so that opening the same project again
   * starts with fresh state.
   */
  number: number;
}

/** Renders the dialog that a project's menu has opened. */
export function ProjectMenuDialogs() {
  const dialog = useProjectDialog();
  const [shown, setShown] = useState<Shown>({ dialog: null, project: undefined, number: 0 });
  // Setting state while rendering makes React render again at once, before the children. The
  // condition is false by then, which prevents a loop. Requests are compared by identity, so a new
  // object counts as a new opening even with the same content. Null is skipped, so the last dialog
  // stays in `shown`.
  if (dialog && dialog !== shown.dialog) {
    // Read once instead of subscribed, so that later changes in the store don't alter or remove
    // the open dialog.
    const project = byId(getAppState().app?.projects, dialog.projectId);
    setShown({ dialog, project, number: shown.number + 1 });
  }
  // Also covers a request for a project that wasn't in the store when the dialog opened.
  if (!shown.dialog || !shown.project) return null;
  const View = VIEWS[shown.dialog.type];
  // The content comes from the copy, but `isOpen` follows the live request. After closing, the
  // view stays mounted with `isOpen` false.
  return <View key={shown.number} project={shown.project} isOpen={dialog !== null} />;
}

interface ViewProps {
  project: Project;
  /** False while the dialog fades out. */
  isOpen: boolean;
}

/**
 * Only the change to closed matters here, since opening goes through `openProjectDialog`.
 */
function close(open: boolean): void {
  if (!open) closeProjectDialog();
}

function RenameDialog({ project, isOpen }: ViewProps) {
  const field = useRef<HTMLInputElement>(null);
  const form = useId();
  // Starts from the name at opening. The key on the view makes sure that a later opening doesn't
  // inherit unsaved text.
  const [text, setText] = useState(project.name);
  const { run, button } = useActions();
  // The trimmed name is what gets compared and saved: " Crawling " counts as "Crawling", and
  // spaces alone count as empty.
  const name = text.trim();

  // Without `preventDefault` the browser would submit the form itself and reload the page.
  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!name) return;
    // Closes only after success. When the request fails, the dialog stays open with the typed text
    // for another try.
    if (await run('save', () => api.updateProject(project.id, { name }))) closeProjectDialog();
  }

  // The submit button sits in the footer, outside the form element, so the shared id from `useId`
  // connects them.
  return (
    <Dialog
      open={isOpen}
      onOpenChange={close}
      size="sm"
      title="Projekt umbenennen"
      description="Der Name steht in PROJECT.md. Der Ordner behält seinen Namen, damit laufende Aufträge ihn finden."
      initialFocus={field}
      footer={
        <>
          <Button onClick={closeProjectDialog}>Abbrechen</Button>
          <Button
            variant="primary"
            type="submit"
            form={form}
            {...button('save')}
            disabled={!name || name === project.name}
          >
            Speichern
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={save}>
        <Input
          ref={field}
          aria-label="Name des Projekts"
          maxLength={NAME_MAX}
          value={text}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
    </Dialog>
  );
}

function ArchiveDialog({ project, isOpen }: ViewProps) {
  const { id, name } = project;
  const hasOthers = useIsMultiUser();

  // Catches its own errors, because `onConfirm` drops the promise and nobody else would handle a
  // rejection.
  async function archive(): Promise<void> {
    try {
      // The answer names the archive folder, which the toast shows so that the person can find the
      // files again.
      const { archive: folder } = await api.archiveProject(id);
      toast.success(`„${name}“ archiviert`, { description: folder });
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={isOpen}
      onOpenChange={close}
      title={`„${name}“ archivieren?`}
      text={whatStays(project, hasOthers)}
      confirmLabel="Archivieren"
      destructive
      onConfirm={() => void archive()}
    >
      <WhatEnds load={() => api.projectLosses(id)} />
    </AlertDialog>
  );
}

/**
 * Explains what archiving does to the files. The folder of an external project stays in place,
 * while any other is moved with its subprojects.
 */
function whatStays({ id, location, path, deviceId }: Project, hasOthers: boolean): string {
  if (location !== 'external') {
    return `Der Ordner samt Unterprojekten wandert im Datenordner von Norvd nach archive/projects${hasOthers ? ', für alle im Team' : ''}. Chats findest du nur noch über die Suche, und ihre Dateien öffnen sich dort nicht. Live-Seiten und ihre Links bleiben. Schiebst du den Ordner zurück nach projects, läuft alles weiter.`;
  }
  // The note about PROJECT.md appears only for an external project without a `deviceId`.
  const projectFile = deviceId ? '' : ' (inkl. .norv/PROJECT.md)';
  // A project without an entry in `mirrors` counts as having nothing pending, and the sentence is
  // left out. With `pending` at 3, the plural sentence is placed after the one about the folder.
  const { pending = 0 } = getAppState().mirrors[id] ?? {};
  const waiting = pending
    ? ` ${counted(pending, 'Änderung von Agenten fehlt', 'Änderungen von Agenten fehlen')} dort noch.`
    : '';
  return `Norvd nimmt das Projekt aus der Liste — dein Ordner ${path} bleibt, wie er ist${projectFile}.${waiting} Chats findest du nur noch über die Suche. Wählst du denselben Ordner wieder als Projekt, läuft alles weiter.`;
}

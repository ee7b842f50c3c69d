import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Input, Textarea } from '../../../ui/controls/field.tsx';
import { AlertDialog } from '../../../ui/layers/alert-dialog.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { toastError } from '../../../widgets/toast-error.ts';
import { ArtifactCollaboratorsDialog } from './collaborators-dialog.tsx';
import { type ArtifactDialogProps, closeArtifactDialog, useArtifactDialog } from './open-dialog.ts';

const MAX_TITLE_LENGTH = 120;
const MAX_INSTRUCTIONS_LENGTH = 4000;

const VIEWS = {
  rename: RenameDialog,
  collaborators: ArtifactCollaboratorsDialog,
  instructions: InstructionsDialog,
  delete: DeleteDialog,
};

/** Renders the open dialog. It closes when the artifact is deleted, also from another window. */
export function ArtifactDialogs() {
  const dialog = useArtifactDialog();
  const [shown, setShown] = useState({ dialog, number: 0 });
  if (dialog && dialog !== shown.dialog) setShown({ dialog, number: shown.number + 1 });
  const isDeleted = useAppStore(({ deletedArtifacts }) => !!dialog && dialog.artifactId in deletedArtifacts);
  useEffect(() => {
    if (isDeleted) closeArtifactDialog();
  }, [isDeleted]);

  if (!shown.dialog) return null;
  const View = VIEWS[shown.dialog.type];
  return <View key={shown.number} dialog={shown.dialog} isOpen={dialog !== null} />;
}

function close(open: boolean): void {
  if (!open) closeArtifactDialog();
}

function RenameDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title } = dialog;
  const field = useRef<HTMLInputElement>(null);
  const form = useId();
  const [text, setText] = useState(title);
  const { run, button } = useActions();
  const name = text.trim();

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (name && (await run('save', () => api.renameArtifact(artifactId, name)))) closeArtifactDialog();
  }

  return (
    <Dialog
      open={isOpen}
      onOpenChange={close}
      size="sm"
      title="Artefakt umbenennen"
      description="Nur der Name ändert sich — Seite, Versionen und Daten bleiben, wie sie sind."
      initialFocus={field}
      footer={
        <>
          <Button onClick={closeArtifactDialog}>Abbrechen</Button>
          <Button
            variant="primary"
            type="submit"
            form={form}
            {...button('save')}
            disabled={!name || name === title}
          >
            Speichern
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={save}>
        <Input
          ref={field}
          aria-label="Name des Artefakts"
          maxLength={MAX_TITLE_LENGTH}
          value={text}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
    </Dialog>
  );
}

function InstructionsDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title, instructions = '' } = dialog;
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(instructions);
  const { run, button } = useActions();

  async function save(): Promise<void> {
    if (!(await run('save', () => api.setArtifactInstructions(artifactId, text)))) return;
    closeArtifactDialog();
    toast.success('Dauerhafte Anweisungen gespeichert');
  }

  return (
    <Dialog
      open={isOpen}
      onOpenChange={close}
      title="Dauerhafte Anweisungen"
      description={`Gilt bei jedem Lauf aller Mitwirkenden an „${title}“, z. B. „Umsatz immer netto“ oder „Karten nach Priorität sortieren“.`}
      initialFocus={field}
      footer={
        <>
          <Button onClick={closeArtifactDialog}>Abbrechen</Button>
          <Button variant="primary" {...button('save')} onClick={() => void save()}>
            Speichern
          </Button>
        </>
      }
    >
      <Textarea
        ref={field}
        aria-label="Dauerhafte Anweisungen"
        rows={5}
        maxLength={MAX_INSTRUCTIONS_LENGTH}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
    </Dialog>
  );
}

function DeleteDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title } = dialog;

  async function remove(): Promise<void> {
    try {
      await api.deleteArtifact(artifactId);
      toast.success(`„${title}“ gelöscht`);
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <AlertDialog
      open={isOpen}
      onOpenChange={close}
      title={`„${title}“ löschen?`}
      text="Das Artefakt verschwindet aus Norvd: aus der Sidebar, dem Viewer und dem Gedächtnis. Live-Daten und Quellen werden entfernt, der Agent kann es nicht mehr bearbeiten. Die Dateien bleiben im Arbeitsordner des Agenten liegen."
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    />
  );
}

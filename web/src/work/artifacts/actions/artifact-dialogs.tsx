/*
 * Shows whichever artifact dialog is currently requested and carries out what the person confirms
 * in it. The request comes from the shared state behind useArtifactDialog, and closing means
 * clearing that state, not unmounting the view. ArtifactDialogs picks the view by the request's
 * type and keeps the last one mounted with isOpen false. Renaming, saving instructions and
 * deleting call the API from here, while ending the live state goes through setArtifactLive.
 */
import { thousands } from '@norv/shared/format';
import { joinNames } from '@norv/shared/text';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useAppStore } from '../../../client/store.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Input, Textarea } from '../../../ui/controls/field.tsx';
import { AlertDialog } from '../../../ui/layers/alert-dialog.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { CHANGED_ELSEWHERE } from '../../../widgets/forms/changed-elsewhere.ts';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { useEdits } from '../../../widgets/forms/use-edits.ts';
import { toastError } from '../../../widgets/toast-error.ts';
import { ArtifactCollaboratorsDialog } from './collaborators-dialog.tsx';
import { setArtifactLive } from './live-state.ts';
import { type ArtifactDialogProps, closeArtifactDialog, useArtifactDialog } from './open-dialog.ts';

/**
 * Both limits are applied as maxLength, which restricts what a person types or pastes. Browsers
 * don't shorten a longer value that the code itself puts into the field.
 */
const MAX_TITLE_LENGTH = 120;
const MAX_INSTRUCTIONS_LENGTH = 4000;

/**
 * Looked up by the type of the open dialog, so each type needs an entry here. All views take the
 * same two props, dialog and isOpen.
 */
const VIEWS = {
  rename: RenameDialog,
  collaborators: ArtifactCollaboratorsDialog,
  instructions: InstructionsDialog,
  'live-off': LiveOffDialog,
  delete: DeleteDialog,
};

/** Renders the open dialog. It closes when the artifact is deleted, also from another window. */
export function ArtifactDialogs() {
  const dialog = useArtifactDialog();
  // Remembers the last dialog after the shared state has gone back to null, so that the view still
  // has its title and data while it is closing.
  const [shown, setShown] = useState({ dialog, number: 0 });
  // Sets state during rendering, which makes React render again at once with the new value. The
  // comparison is by identity and ends the loop: on the second pass both are the same object. A
  // null dialog leaves the remembered one in place.
  if (dialog && dialog !== shown.dialog) setShown({ dialog, number: shown.number + 1 });
  // Checks only whether the id is a key of deletedArtifacts, whatever value is stored there.
  // Without an open dialog the result is false, so the effect below does nothing.
  const isDeleted = useAppStore(({ deletedArtifacts }) => !!dialog && dialog.artifactId in deletedArtifacts);
  useEffect(() => {
    if (isDeleted) closeArtifactDialog();
  }, [isDeleted]);

  if (!shown.dialog) return null;
  const View = VIEWS[shown.dialog.type];
  // The number goes up with each newly opened dialog and serves as the key. Opening "rename" twice
  // gives keys 1 and 2, so the second one mounts afresh and its field starts from the current
  // title, not from text typed earlier.
  return <View key={shown.number} dialog={shown.dialog} isOpen={dialog !== null} />;
}

/**
 * Adapts the layers' onOpenChange to the shared state. Opening is ignored, because only a new
 * request can open a dialog.
 */
function close(open: boolean): void {
  if (!open) closeArtifactDialog();
}

function RenameDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title } = dialog;
  const field = useRef<HTMLInputElement>(null);
  const form = useId();
  // Takes the title once, on mounting. A title that changes elsewhere doesn't overwrite what the
  // person is typing.
  const [text, setText] = useState(title);
  const { run, button } = useActions();
  // The trimmed name is both compared and sent. With the title "Plan", typing "Plan " still counts
  // as unchanged and keeps the button disabled.
  const name = text.trim();

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Closes only if run reports success. Otherwise the dialog stays open with the typed text, so
    // the person can try again.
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
  const { artifactId, title } = dialog;
  const field = useRef<HTMLTextAreaElement>(null);
  // The store comes first, so a change that arrives while the dialog is open reaches useEdits as
  // the new base. The text fetched on opening is used only while the store has none for this
  // artifact.
  const instructions =
    useAppStore(({ artifacts }) => artifacts[artifactId]?.instructions) ?? dialog.instructions ?? '';
  const form = useEdits({ instructions });

  async function save(): Promise<void> {
    const isSaved = await form.save(async ({ instructions: text }) => {
      // Without changed instructions, no request is sent.
      if (text === undefined) return {};
      const { instructions: stored } = await api.setArtifactInstructions(artifactId, text);
      // Returns what the server stored, which may differ from the text sent. A missing value
      // becomes a string, as the field needs one.
      return { instructions: stored ?? '' };
    });
    // If saving didn't succeed, the dialog and the edited text stay.
    if (!isSaved) return;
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
          <Button variant="primary" busy={form.isSaving} onClick={() => void save()}>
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
        value={form.values.instructions}
        onChange={(event) => form.set('instructions', event.target.value)}
      />
      {form.isChangedElsewhere && (
        <p className="mt-2 text-label text-pretty text-waiting">{CHANGED_ELSEWHERE}</p>
      )}
    </Dialog>
  );
}

/** Asks before the read-only links, the webhook and the triggers of a page end with its live state. */
function LiveOffDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title, links = 0, hasWebhook = false, triggers = [] } = dialog;
  // Each consequence is a sentence or false, and the false ones are filtered out before joining.
  // With two links, no webhook and no triggers, only the sentences about links and stored entries
  // remain.
  const parts = [
    links > 0 && `${linksEnd(links)} Schaltest du die Seite wieder live, brauchen alle neue.`,
    hasWebhook &&
      'Der Webhook weist alles ab, bis die Seite wieder live ist. Was der Absender nicht wiederholt, fehlt dann.',
    triggers.length > 0 && `${triggersWake(triggers)} niemanden, bis die Seite wieder live ist.`,
    'Die Einträge der Seite bleiben gespeichert.',
  ];
  return (
    <AlertDialog
      open={isOpen}
      onOpenChange={close}
      title={`„${title}“ nicht mehr live?`}
      text={parts.filter(Boolean).join(' ')}
      confirmLabel="Live beenden"
      destructive
      onConfirm={() => void setArtifactLive(artifactId, title, false)}
    />
  );
}

/**
 * Callers check for more than zero links first, so the plural branch starts at two.
 */
function linksEnd(count: number): string {
  return count === 1
    ? '1 Nur-lesen-Link endet für immer.'
    : `${thousands(count)} Nur-lesen-Links enden für immer.`;
}

/** Begins a sentence such as "Der Trigger „Morgenbericht“ weckt niemanden mehr." */
function triggersWake(labels: readonly string[]): string {
  // Gives only the beginning of a sentence, with the verb matching the number of labels. The
  // caller adds the rest and must not pass an empty list, which would take the plural form without
  // any names.
  const names = joinNames(labels.map((label) => `„${label}“`));
  return labels.length === 1 ? `Der Trigger ${names} weckt` : `Die Trigger ${names} wecken`;
}

function DeleteDialog({ dialog, isOpen }: ArtifactDialogProps) {
  const { artifactId, title, links = 0, hasWebhook = false, triggers = [] } = dialog;
  // Uses the same optional details as the question about the live state, but words them as final:
  // nothing here speaks of the page going live again.
  const parts = [
    'Das Artefakt verschwindet aus Norvd: aus der Seitenleiste, dem Viewer und dem Gedächtnis. Live-Daten und Quellen werden entfernt, der Agent kann es nicht mehr bearbeiten. Die Dateien bleiben im Arbeitsordner des Agenten liegen.',
    links > 0 && linksEnd(links),
    hasWebhook && 'Ihr Webhook weist dann alles ab.',
    triggers.length > 0 && `${triggersWake(triggers)} dann niemanden mehr.`,
  ];

  // Reports the outcome only as a toast and doesn't touch the dialog state. The effect in
  // ArtifactDialogs closes a dialog that is still open once the store lists the artifact as
  // deleted.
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
      text={parts.filter(Boolean).join(' ')}
      confirmLabel="Löschen"
      destructive
      onConfirm={() => void remove()}
    />
  );
}

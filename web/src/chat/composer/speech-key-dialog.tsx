/*
 * Shows one of two dialogs before a voice memo is recorded, depending on whether the person is the
 * owner. The owner can enter a key, which is stored through the API before the app state is
 * reloaded and the recording starts; other people read that transcription is not set up yet. Both
 * dialogs also offer to record without a transcript. The caller holds the open state, so the
 * dialogs close by calling `setOpen(false)`, and they do that before `onRecord`.
 */
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { isEnter } from '../../ui/keys.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { OpenAiKeyUses } from '../../widgets/records/openai-key-uses.tsx';

export interface SpeechKeyDialogProps {
  open: boolean;
  setOpen: (open: boolean) => void;
  /** Starts the recording, whether or not a key was entered. */
  onRecord: () => void;
}

const TITLE = 'Sprachmemos abschreiben';

/** Asks for the key of the transcription service before the first voice memo. Without it, memos get no transcript. */
export function SpeechKeyDialog(props: SpeechKeyDialogProps) {
  // Two components instead of one with a condition, so the state for the key and the form actions
  // exist only for the owner.
  return useIsOwner() ? <OwnersDialog {...props} /> : <MembersDialog {...props} />;
}

function OwnersDialog({ open, setOpen, onRecord }: SpeechKeyDialogProps) {
  const [key, setKey] = useState('');
  const { isBusy, error, run } = useFormActions();
  const trimmed = key.trim();

  async function save(): Promise<void> {
    // Enter in the field calls this function directly, where the button's `disabled` has no
    // effect, so a blank key has to be stopped here as well.
    if (!trimmed) return;
    await run('save', async () => {
      // If this call or the reload rejects, the steps below are skipped: the dialog stays open,
      // the typed key stays in the field, and no recording starts.
      await api.setSpeechKey(trimmed);
      await loadAppState();
      // The state outlives the closing as long as the caller keeps this component mounted, and the
      // key would then be in the field again at the next opening.
      setKey('');
      setOpen(false);
      toast.success('Key hinterlegt — Sprachmemos werden jetzt abgeschrieben');
      onRecord();
    });
  }

  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      title={TITLE}
      description="Damit deine Agenten verstehen, was du sagst, schreibt Norvd jedes Memo über die OpenAI-API ab (gpt-4o-transcribe, etwa 0,5 ct pro Minute). Der Key landet verschlüsselt im Tresor."
      footer={
        <>
          <RecordWithout setOpen={setOpen} onRecord={onRecord} />
          <Button variant="primary" busy={isBusy} disabled={!trimmed} onClick={() => void save()}>
            Hinterlegen
          </Button>
        </>
      }
    >
      <Field label="OpenAI-Key" hideLabel error={error}>
        <Input
          type="password"
          code
          autoFocus
          autoComplete="new-password"
          placeholder="sk-proj-…"
          value={key}
          onChange={(event) => setKey(event.target.value)}
          onKeyDown={(event) => {
            if (isEnter(event)) void save();
          }}
        />
      </Field>
      <OpenAiKeyUses />
    </Dialog>
  );
}

function MembersDialog({ open, setOpen, onRecord }: SpeechKeyDialogProps) {
  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      title={TITLE}
      description="Das Abschreiben ist noch nicht eingerichtet — das macht der Besitzer. Bis dahin kommt dein Memo nur als Audio an."
      footer={
        <>
          <Button onClick={() => setOpen(false)}>Schließen</Button>
          <RecordWithout setOpen={setOpen} onRecord={onRecord} />
        </>
      }
    />
  );
}

function RecordWithout({ setOpen, onRecord }: Omit<SpeechKeyDialogProps, 'open'>) {
  return (
    <Button
      onClick={() => {
        setOpen(false);
        onRecord();
      }}
    >
      Ohne Abschrift aufnehmen
    </Button>
  );
}

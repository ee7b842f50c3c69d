import type { MemoryEntry } from '@norv/shared/records/memory';
import { createContext, type ReactNode, use, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Textarea } from '../../ui/controls/field.tsx';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { Dialog, DialogClose } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { toastError } from '../../widgets/toast-error.ts';
import { forgetText } from './memory-texts.ts';

/** Maximum length of a fact. The daemon cuts longer ones. */
export const MAX_FACT_LENGTH = 500;

interface FactActions {
  correct(fact: MemoryEntry): void;
  forget(fact: MemoryEntry): void;
  /** Rows call this after each change that they make themselves. */
  onChanged(): void;
}

const FactActionsContext = createContext<FactActions | null>(null);

/** The actions for rows inside `FactDialogs`. */
export function useFactActions(): FactActions {
  const actions = use(FactActionsContext);
  if (!actions) throw new Error('A fact row needs FactDialogs around its list.');
  return actions;
}

export interface FactDialogsProps {
  /** Called after every change of a fact, to load the list again. */
  onChanged: () => void;
  children: ReactNode;
}

/**
 * Wraps a list of facts and contains the dialogs of its rows. A row may disappear at any time, because agents change
 * the memory; an open dialog and its text stay.
 */
export function FactDialogs({ onChanged, children }: FactDialogsProps) {
  const [correcting, setCorrecting] = useState<MemoryEntry | null>(null);
  const [forgetting, setForgetting] = useState<MemoryEntry | null>(null);

  async function forget({ id }: MemoryEntry): Promise<void> {
    try {
      const { note } = await api.forgetFact(id);
      toast.success(note ?? 'Vergessen');
      onChanged();
    } catch (error) {
      toastError(error);
    }
  }

  return (
    <FactActionsContext value={{ correct: setCorrecting, forget: setForgetting, onChanged }}>
      {children}
      {correcting && (
        <CorrectionDialog
          key={correcting.id}
          fact={correcting}
          onChanged={onChanged}
          onClose={() => setCorrecting(null)}
        />
      )}
      <AlertDialog
        open={forgetting !== null}
        onOpenChange={(open) => !open && setForgetting(null)}
        title="Endgültig vergessen?"
        text={forgetting && forgetText(forgetting)}
        confirmLabel="Vergessen"
        destructive
        onConfirm={() => forgetting && void forget(forgetting)}
      />
    </FactActionsContext>
  );
}

interface CorrectionDialogProps extends Pick<FactDialogsProps, 'onChanged'> {
  fact: MemoryEntry;
  onClose: () => void;
}

/** Corrects a fact. Closes only when the daemon has accepted the correction, and otherwise keeps the text. */
function CorrectionDialog({ fact, onChanged, onClose }: CorrectionDialogProps) {
  const [text, setText] = useState(fact.text);
  const { isBusy, error, run } = useFormActions();
  const correction = text.trim();
  const hasReplacement = correction !== '' && correction !== fact.text;

  async function confirm(): Promise<void> {
    await run('correct', async () => {
      const { note } = await api.markFactWrong(fact.id, hasReplacement ? correction : undefined);
      toast.success(note ?? (hasReplacement ? 'Korrigiert' : 'Abgelöst'));
      onClose();
      onChanged();
    });
  }

  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      title="Stimmt nicht"
      description="Der Fakt wird abgelöst, nicht gelöscht — im Verlauf bleibt sichtbar, was vorher galt. Trag ein, was stattdessen stimmt, oder lass das Feld leer."
      footer={
        <>
          <DialogClose>
            <Button>Abbrechen</Button>
          </DialogClose>
          <Button variant="primary" busy={isBusy} onClick={() => void confirm()}>
            {hasReplacement ? 'Korrigieren' : 'Ohne Ersatz ablösen'}
          </Button>
        </>
      }
    >
      <Field label="Was stattdessen stimmt" hideLabel error={error}>
        <Textarea
          rows={3}
          maxLength={MAX_FACT_LENGTH}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </Field>
    </Dialog>
  );
}

/*
 * Runs the import in two steps inside one dialog: the text is sent to have its facts extracted,
 * then the ticked facts are saved. Whether `review` is null decides the step, and with it the
 * description, the buttons and the content. Both requests go through `useFormActions`, which also
 * supplies the busy state and the error in the footer. Opening and closing live in the shared
 * state of `open.ts`, so the dialog can be opened from elsewhere.
 */
import { thousands } from '@norv/shared/format';
import { IMPORT_TEXT_MAX } from '@norv/shared/team/people';
import { counted } from '@norv/shared/text';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useIsMounted } from '../../../client/use-is-mounted.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Dialog } from '../../../ui/layers/dialog.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { ErrorNote } from '../../../widgets/page.tsx';
import { importResultText, type Proposal, proposalsOf, takenFacts } from './facts.ts';
import { ImportInput } from './import-input.tsx';
import { ImportReview } from './import-review.tsx';
import { closeMemoryImport, useMemoryImport } from './open.ts';

/** The dialog that imports what other AI tools know about the person: first their text, then a choice of its facts. */
export function MemoryImportDialog() {
  // A new key makes React discard the old `ImportDialog` and mount a fresh one, so text, review
  // and error start empty. Closing leaves `openings` unchanged, so the content is not reset while
  // the dialog closes.
  const { open, openings } = useMemoryImport();
  return <ImportDialog key={openings} open={open} />;
}

/**
 * The result of the extraction together with the person's choices so far.
 */
interface Review {
  proposals: readonly Proposal[];
  /** No model was available, so the facts are the raw lines of the text. */
  isRaw: boolean;
}

function ImportDialog({ open }: { open: boolean }) {
  const [text, setText] = useState('');
  // Null means the first step. "Zurück" sets it to null again, which drops the ticks but keeps
  // `text`, so the person can edit the text and extract once more.
  const [review, setReview] = useState<Review | null>(null);
  const { isBusy, error, setError, run } = useFormActions();
  const isOpen = useIsMounted();

  const extract = () => {
    // Checked before the request, so a text that is too long is never sent. Exactly
    // `IMPORT_TEXT_MAX` characters are still allowed.
    if (text.length > IMPORT_TEXT_MAX) return setError(memoryImportTooLong(text.length));
    return run('extract', async () => {
      const { facts, fromModel } = await api.extractMemoryImport(text);
      // Without any facts the dialog stays on the first step with a message, so the review list is
      // never opened empty.
      if (facts.length > 0) setReview({ proposals: proposalsOf(facts, fromModel), isRaw: !fromModel });
      else setError('Darin stand nichts, was sich deine Agenten dauerhaft merken sollten.');
    });
  };

  // Gets the proposals as a parameter because `review` may be null here, while the button that
  // calls it exists only when there is a review.
  const apply = (proposals: readonly Proposal[]) =>
    run('apply', async () => {
      const result = await api.applyMemoryImport(takenFacts(proposals));
      toast.success(importResultText(result));
      // These facts were saved but not as "Immer", so they get a second message besides the
      // summary. One fact reads "er ist", three read "sie sind".
      if (result.alwaysTooLong > 0) {
        toast(
          `${counted(result.alwaysTooLong, 'passte', 'passten')} nicht mehr ins Gedächtnis (MEMORY.md) — ${result.alwaysTooLong === 1 ? 'er ist' : 'sie sind'} trotzdem über die Suche da.`,
        );
      }
      // Close only the same opening of the dialog: the person may have closed it and opened it again for another
      // text.
      if (isOpen()) closeMemoryImport();
    });

  // Appears in the button's label and disables it at 0, so an import without a ticked fact can't
  // be sent.
  const taken = review?.proposals.filter(({ isTaken }) => isTaken).length ?? 0;
  return (
    <Dialog
      open={open}
      onOpenChange={(stays) => stays || closeMemoryImport()}
      title="Gedächtnis aus anderen KI-Tools"
      description={
        !review
          ? 'Füg ein, was ChatGPT, Claude oder ein anderes Tool über dich weiß. Norvd zieht einmal die Fakten heraus — gespeichert wird nur, was danach angehakt ist.'
          : review.isRaw
            ? 'Kein Modell erreichbar — hier sind die Zeilen, wie sie dastehen. Hak an, was deine Agenten wissen sollen.'
            : 'Prüf die Vorschläge — gespeichert wird nur, was angehakt ist. „Immer“ heißt: jeder Agent kennt es bei jeder Antwort, der Rest wird bei Bedarf gesucht.'
      }
      size="lg"
      footer={
        <>
          <ErrorNote text={error} className="w-full" />
          {review ? (
            <>
              <Button disabled={isBusy} onClick={() => setReview(null)}>
                Zurück
              </Button>
              <Button
                variant="primary"
                busy={isBusy}
                disabled={taken === 0}
                onClick={() => void apply(review.proposals)}
              >
                {taken} übernehmen
              </Button>
            </>
          ) : (
            <Button variant="primary" busy={isBusy} disabled={!text.trim()} onClick={() => void extract()}>
              {isBusy ? 'Lese …' : 'Fakten herausziehen'}
            </Button>
          )}
        </>
      }
    >
      {review ? (
        <ImportReview
          proposals={review.proposals}
          onChange={(proposals) => setReview({ ...review, proposals })}
        />
      ) : (
        <ImportInput
          text={text}
          disabled={isBusy}
          onChange={setText}
          onFile={(content) => {
            // The content goes into the field even if it is too long, so the person can shorten it
            // there. A file that fits clears an earlier error by setting null.
            setText(content);
            setError(content.length > IMPORT_TEXT_MAX ? memoryImportTooLong(content.length) : null);
          }}
          onError={setError}
        />
      )}
    </Dialog>
  );
}

/**
 * Used both for a chosen file and when extracting, so both report the limit in the same words.
 */
function memoryImportTooLong(length: number): string {
  return `Zu lang (${thousands(length)} Zeichen) — höchstens ${thousands(IMPORT_TEXT_MAX)} auf einmal. Kopier den Teil mit den Erinnerungen hinein oder importier in mehreren Schritten.`;
}

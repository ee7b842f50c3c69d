/*
 * Shows what the daemon would fetch from an app (connection, tool, input, selection, rhythm and
 * daily limit) and sends the person's approval. Everything on display comes from the `source`
 * prop, and the approval carries the hash of that same object, so the text that was read and the
 * version that is approved belong together. The request runs inside `actions.run`, a toast reports
 * how the first fetch went, and the dialog then closes whatever the outcome.
 */
import { sourceTakt } from '@norv/shared/live/rules';
import type { LiveAppSourceState } from '@norv/shared/records/live';
import { api } from '../../../../client/api/index.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { Dialog } from '../../../../ui/layers/dialog.tsx';
import { toast } from '../../../../ui/layers/toast.tsx';
import { focusableWhileScrolling } from '../../../../ui/layout/scroll-focus.ts';
import { DetailLine } from '../../../../widgets/card-parts.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { useLiveScope } from '../../scope.ts';

/**
 * The keys are the values of `source.classifiedBy`. A source without a classification gets no such
 * line in the dialog.
 */
const CLASSIFIED_BY_LABELS = {
  provider: 'laut Anbieter nur lesend',
  human: 'von Hand als lesend eingestuft',
  norv: 'von Norvd am Namen als lesend eingestuft',
};

export interface SourceDialogProps {
  /**
   * The name of the dataset that the source fills. Together with the artifact id it addresses the
   * source in the approval request.
   */
  name: string;
  /**
   * The source at the time when the dialog opened. It must not follow events: the person approves what they have
   * read, and the daemon refuses if the source has changed meanwhile.
   */
  source: LiveAppSourceState;
  onClose: () => void;
}

/** Asks the person to approve the data that the daemon will regularly fetch from an app. */
export function SourceDialog({ name, source, onClose }: SourceDialogProps) {
  const { artifact } = useLiveScope();
  const actions = useActions();

  // Approval and fetch can end differently: the request may succeed and still return a dataset
  // whose freshness is 'error'. The approval stands in that case, so the message says both things
  // instead of reporting a plain failure.
  async function approve(): Promise<void> {
    await actions.run('approve', async () => {
      // Only the hash is sent, not the source, so the daemon can compare it with its current
      // version and refuse an outdated one.
      const dataset = await api.approveSource(artifact.id, name, source.hash);
      // A response without a dataset counts as a success, because only an explicit 'error' leads
      // to the other message.
      if (dataset?.freshness === 'error') {
        toast.error(`Bestätigt — aber der Abruf ist gescheitert: ${dataset.error || 'Fehler'}`);
      } else {
        toast.success(`Quelle „${name}“ bestätigt — Norvd holt die Daten ab jetzt selbst.`);
      }
    });
    // Close after an error, too: the shown source can't be approved any more, and the menu has its new state.
    onClose();
  }

  // `open` is constant here. The dialog disappears when the parent stops rendering it, which is
  // why Escape, the cancel button and a finished approval all have to end in `onClose`.
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onClose()}
      size="lg"
      title={`Quelle „${name}“ bestätigen?`}
      description="Norvd ruft danach ohne Rückfrage ab — mit deiner Verbindung, ohne Agenten-Lauf und ohne Modellkosten. Die Daten bekommt nur diese Fassung der Seite, und Norvd sperrt ihr die üblichen Wege nach außen. Ändert sich Werkzeug, Eingabe, Takt oder die Seite, fragt Norvd neu. Eine absichtlich bösartige Seite kann über den Verbindungsaufbau (Adressname) und WebRTC trotzdem Daten senden; Norvd erschwert das, sperrt es aber nicht vollständig. Bestätige App-Quellen nur für Seiten, deren Agent du vertraust."
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button variant="primary" busy={actions.isBusy} onClick={() => void approve()}>
            Bestätigen
          </Button>
        </>
      }
    >
      <div className="grid gap-2">
        <DetailLine label="Verbindung">{source.connection ?? '—'}</DetailLine>
        <DetailLine label="Werkzeug">
          {source.toolTitle ?? source.tool} <code className="font-mono text-label">{source.tool}</code>
          {source.classifiedBy && (
            <span className="block text-label text-text-3">{CLASSIFIED_BY_LABELS[source.classifiedBy]}</span>
          )}
        </DetailLine>
        <DetailLine label="Eingabe">
          <pre
            ref={focusableWhileScrolling}
            className="max-h-40 overflow-auto rounded-small bg-quiet p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere"
          >
            {JSON.stringify(source.input, null, 2)}
          </pre>
        </DetailLine>
        <DetailLine label="Auswahl">
          {source.pick ? <code className="font-mono text-label">{source.pick}</code> : 'ganze Antwort'}
        </DetailLine>
        <DetailLine label="Takt">
          {sourceTakt(source.every)} · höchstens {source.maxPerDay} Abrufe am Tag
        </DetailLine>
        {source.pageChanged && (
          <DetailLine label="Seite">
            geändert: v{source.pageChanged.version} von {source.pageChanged.by}
          </DetailLine>
        )}
      </div>
    </Dialog>
  );
}

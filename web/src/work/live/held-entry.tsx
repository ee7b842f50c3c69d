/*
 * Draws one list row for a kept dataset that awaits a decision, and carries out that decision. The
 * row learns from the host's bridge state whether an app source is still unconfirmed, and from the
 * live scope whether the person may decide, so it has to stand inside that scope. Deleting first
 * passes through a question in the row; keeping takes one click. Both end in the same call to the
 * host.
 */
import { isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveKeptDataset } from '@norv/shared/records/live';
import { useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import type { BridgeHost } from './bridge-host.ts';
import { EntriesText, entryCount } from './entries-text.tsx';
import { InPlaceQuestion } from './menu/in-place-question.tsx';
import { useLiveScope } from './scope.ts';
import { useBridgeState } from './use-bridge.ts';

export interface HeldEntryProps {
  host: BridgeHost;
  held: LiveKeptDataset;
}

/**
 * Entries that people made beside app data. The person reads all of them before keeping them, because the page could
 * have copied app data into them.
 */
export function HeldEntry({ host, held }: HeldEntryProps) {
  // A page with an app shows what people type only while all its sources are confirmed.
  const isWaiting = useBridgeState(host, ({ datasets }) =>
    [...datasets.values()].some(({ app }) => app && isUnconfirmed(app)),
  );
  // Without this right the row is only an explanation: the entries, the question and both buttons
  // are left out.
  const { canManage } = useLiveScope();
  // Swaps the two buttons for the question, so the row never shows both at once.
  const [asksToDelete, setAsksToDelete] = useState(false);
  const [busy, setBusy] = useState(false);
  const { name, value } = held;
  const count = entryCount(value);

  // True keeps the entries and false deletes them. The row doesn't remove itself afterwards; it
  // stays until its parent no longer renders it.
  async function decide(accept: boolean): Promise<void> {
    setBusy(true);
    await host.decideHeld(held, accept);
    setBusy(false);
  }

  return (
    <li className="grid grid-cols-[minmax(0,1fr)] gap-1.5 px-3 py-2 text-ui">
      <p className="text-pretty wrap-anywhere">
        „{name}“{count && ` (${count})`} ist entstanden, als die Seite auch App-Daten zeigte.{' '}
        {canManage
          ? 'Agenten und Links sehen es erst, wenn du es übernimmst.'
          : 'Ob es bleibt, entscheidet, wer die Runde angelegt hat.'}
        {isWaiting && ' Die Seite zeigt es, sobald ihre App-Quellen bestätigt sind.'}
      </p>
      {canManage && <EntriesText value={value} />}
      {canManage && asksToDelete && (
        <InPlaceQuestion
          question={`„${name}“ mit allen Einträgen und ihrem Verlauf löschen?`}
          confirmLabel="Endgültig löschen"
          destructive
          busy={busy}
          onConfirm={() => void decide(false)}
          onCancel={() => setAsksToDelete(false)}
        />
      )}
      {canManage && !asksToDelete && (
        <div className="flex flex-wrap justify-end gap-1">
          <Button size="xs" variant="ghost" disabled={busy} onClick={() => setAsksToDelete(true)}>
            Löschen
          </Button>
          <Button size="xs" variant="primary" busy={busy} onClick={() => void decide(true)}>
            Übernehmen
          </Button>
        </div>
      )}
    </li>
  );
}

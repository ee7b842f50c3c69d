/*
 * Lists stored entries that are no longer on the page, and lets a person who may manage the
 * artifact move them into a dataset of the page or delete them. KeptPanel loads the list and gives
 * each KeptRow a decide callback, which sends the decision and puts the server's answer in place
 * of the loaded list. Each row keeps its own state for the opened entries and the current
 * question, and hides its buttons while a question is open.
 */
import type { KeptDecision } from '@norv/shared/api/live-artifacts';
import type { LiveKeptDataset } from '@norv/shared/records/live';
import { useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { formatRelative } from '../../../../client/format.ts';
import { useLoaded } from '../../../../client/loading/use-loaded.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { Select } from '../../../../ui/controls/select.tsx';
import { toast } from '../../../../ui/layers/toast.tsx';
import { useActions } from '../../../../widgets/forms/use-actions.ts';
import { EntriesText, entryCount } from '../../entries-text.tsx';
import { ownDatasets } from '../../freshness.ts';
import { useLiveScope } from '../../scope.ts';
import { InPlaceQuestion } from '../in-place-question.tsx';
import { MenuSection, SectionLoadFailure, SectionNote } from '../section.tsx';

/** The entries that the page no longer contains. Renders nothing if there are none. */
export function KeptPanel({ now }: { now: number }) {
  const { artifact, canManage } = useLiveScope();
  const { id, schema } = artifact;
  // The daemon sends the artifact again when entries are added, so load the entries again, too.
  const { data, error, reload, replace } = useLoaded(id, () => api.keptDatasets(id), artifact);
  // The person decides about undecided entries above the page.
  const entries = data?.filter(({ place }) => place !== 'undecided');
  // Computed once for the whole panel; each row then gets the list without its own dataset, so
  // entries can't be offered the list they came from.
  const targets = ownDatasets(schema);
  // Covers the time before the first load as well, when `data` is undefined, so the menu shows no
  // empty section. With an error the section is rendered even without entries, because it holds
  // the button to try again.
  if (!error && !entries?.length) return null;
  return (
    <MenuSection title="Aufbewahrt">
      {error && <SectionLoadFailure error={error} onRetry={reload} />}
      <SectionNote>
        Nicht mehr auf der Seite, aber noch da.
        {!canManage && ' Was damit geschieht, entscheidet, wer die Runde angelegt hat.'}
      </SectionNote>
      <ul className="grid grid-cols-[minmax(0,1fr)] gap-2">
        {entries?.map((kept) => (
          <KeptRow
            key={kept.name}
            kept={kept}
            // Older entries come back into their own list by themselves.
            targets={targets.filter((target) => target !== kept.dataset)}
            now={now}
            decide={async (decision) => replace(await api.decideKept(id, kept.name, decision))}
          />
        ))}
      </ul>
    </MenuSection>
  );
}

interface KeptRowProps {
  kept: LiveKeptDataset;
  /** The datasets of the page that can take the entries. */
  targets: readonly string[];
  now: number;
  /**
   * Settles after the list has been replaced, so this row may already be gone by then. It rejects
   * if the request fails, which is why the row calls it inside actions.run.
   */
  decide: (decision: KeptDecision) => Promise<void>;
}

/**
 * Works in two steps: a button only stores a question, and the confirmation then calls decide.
 * `into: null` deletes the entries, while the name of a dataset moves them there.
 */
function KeptRow({ kept: { dataset, place, value, updated }, targets, now, decide }: KeptRowProps) {
  // For example, a dataset "tickets" reads "tickets, ältere" if its place is "older", and
  // "tickets" otherwise. Both questions and the toast use this label, too.
  const label = place === 'older' ? `${dataset}, ältere` : dataset;
  const { canManage } = useLiveScope();
  // Separate from the question, so opened entries stay visible while the person decides whether to
  // delete or move them.
  const [isOpen, setIsOpen] = useState(false);
  /** `updated` is the time of the entries that the person has seen, because the webhook may add more at any time. */
  const [question, setQuestion] = useState<{ about: 'target' | 'delete'; updated: string } | null>(null);
  // Survives a cancel, so the earlier choice is still there if the person asks again. The confirm
  // button is enabled only while `targets` contains this value, so a dataset that has left the
  // schema in the meantime can't be chosen.
  const [target, setTarget] = useState('');
  const actions = useActions();
  // May be empty for some values; the line then shows only the time, without a separator for the
  // count.
  const count = entryCount(value);

  return (
    <li className="grid grid-cols-[minmax(0,1fr)] gap-1.5 text-ui">
      <p className="wrap-anywhere">
        <span className="font-medium">{label}</span>
        <span className="text-label text-text-3">
          {count && ` · ${count}`} · {formatRelative(updated, now)}
        </span>
      </p>
      {isOpen && <EntriesText value={value} />}
      {question?.about === 'delete' && (
        <InPlaceQuestion
          question={`„${label}“ mit allen Einträgen und ihrem Verlauf löschen?`}
          confirmLabel="Endgültig löschen"
          destructive
          busy={actions.isBusy}
          onConfirm={() =>
            void actions.run('delete', () => decide({ into: null, updated: question.updated }))
          }
          onCancel={() => setQuestion(null)}
        />
      )}
      {question?.about === 'target' && (
        <div className="ui-row items-center gap-2 text-label">
          <Select
            size="sm"
            label="Datensatz, der die Einträge bekommt"
            placeholder="Wohin?"
            value={target}
            onChange={setTarget}
            options={targets.map((option) => ({ value: option, label: option }))}
            className="ui-row-field"
          />
          <span className="flex gap-1">
            <Button size="xs" variant="ghost" onClick={() => setQuestion(null)}>
              Abbrechen
            </Button>
            <Button
              size="xs"
              variant="primary"
              disabled={!targets.includes(target)}
              busy={actions.isBusy}
              onClick={() =>
                void actions.run('bring', async () => {
                  await decide({ into: target, updated });
                  // Reached only if decide has resolved, so a failed request shows no success
                  // message.
                  toast.success(`„${label}“ steht jetzt in „${target}“`);
                })
              }
            >
              Übernehmen
            </Button>
          </span>
        </div>
      )}
      {question === null && (
        <div className="flex flex-wrap gap-1">
          <Button size="xs" onClick={() => setIsOpen(!isOpen)}>
            {isOpen ? 'Zuklappen' : 'Ansehen'}
          </Button>
          {canManage && targets.length > 0 && (
            <Button size="xs" onClick={() => setQuestion({ about: 'target', updated })}>
              Zurückholen…
            </Button>
          )}
          {canManage && (
            <Button size="xs" variant="ghost" onClick={() => setQuestion({ about: 'delete', updated })}>
              Löschen
            </Button>
          )}
        </div>
      )}
    </li>
  );
}

/*
 * Loads the facts for the agent, kind and replaced-facts part of a filter and shows them as rows
 * below a field for adding one. The time range is applied here to the loaded answer, so changing
 * it asks the daemon for nothing new. A saved note reports through `onChanged`, and the list loads
 * again when the caller passes another `version`. The rows get their actions from a context, so
 * the caller has to put `FactDialogs` around the list.
 */
import { FACTS_PER_ANSWER } from '@norv/shared/api/memory';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, useDraft } from '../../client/draft.ts';
import { listOf } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { BrainIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { EmptyState } from '../../widgets/page.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { MAX_FACT_LENGTH } from './fact-dialogs.tsx';
import { MemoryFactRow } from './fact-row.tsx';
import { ListSkeleton } from './list-skeleton.tsx';
import { factFilter, type MemoryFilter } from './memory-filters.tsx';
import { noFactsText } from './memory-texts.ts';

export interface FactListProps {
  filter: MemoryFilter;
  version: string;
  /** The id of the fact to which a link leads. */
  highlightedId: string | undefined;
  /**
   * Zero hides the sentence above the list, and 1 has its own wording.
   */
  factsToday: number;
  onChanged: () => void;
}

/** The facts that match the filter, the newest first, with a field to add one. */
export function FactList({ filter, version, highlightedId, factsToday, onChanged }: FactListProps) {
  const asked = factFilter(filter);
  // The key is text because `asked` is a new object on each render, while equal filters give equal
  // text.
  const { data, ...load } = useLoaded(
    JSON.stringify(asked),
    async () => listOf(await api.facts(asked)),
    version,
  );
  const { from } = filter;
  // `from` is an ISO time in UTC, so comparing as text orders by time as long as `validFrom` has
  // the same form. The hint below the list counts `data` and not `facts`: a full answer may lack
  // older facts even if the time range leaves few rows.
  const facts = from ? data?.filter(({ validFrom }) => validFrom >= from) : data;
  return (
    <>
      {factsToday > 0 && (
        <p className="text-ui text-text-2">
          Norvd hat sich heute {factsToday === 1 ? '1 Ding' : `${factsToday} Dinge`} gemerkt.
        </p>
      )}
      <NoteField kind={filter.kind ?? 'fact'} onChanged={onChanged} />
      <LoadFailure {...load} />
      {!facts && !load.error && <ListSkeleton />}
      {facts?.length === 0 && <EmptyState icon={<BrainIcon aria-hidden />} {...noFactsText(filter)} />}
      <div className="divide-y divide-line">
        {facts?.map((fact) => (
          <MemoryFactRow key={fact.id} fact={fact} highlighted={fact.id === highlightedId} />
        ))}
      </div>
      {data && data.length >= FACTS_PER_ANSWER && (
        <p className="text-ui text-pretty text-text-3">
          Das sind die neuesten {FACTS_PER_ANSWER}. Ältere findest du über die Suche.
        </p>
      )}
    </>
  );
}

interface NoteFieldProps {
  kind: NonNullable<MemoryFilter['kind']>;
  onChanged: () => void;
}

/** A field to add a fact that applies only to this person. Its text outlives a search, which replaces the list. */
function NoteField({ kind, onChanged }: NoteFieldProps) {
  // The user's id in the key keeps the drafts of different people apart.
  const key = `fact:${useMyUserId()}`;
  const [text, setText] = useDraft(key);
  const [busy, setBusy] = useState(false);

  async function note(): Promise<void> {
    const fact = text.trim();
    // Enter gets here without the button, so a second press during a request has to be stopped
    // here.
    if (!fact || busy) return;
    setBusy(true);
    try {
      // The kind is the one the list is filtered by, or `fact` without such a filter, so that the
      // new entry matches the kind on the screen.
      await api.createFact({ text: fact, kind });
      // Keep text that was typed during the request, because it is another fact.
      if (draftOf(key).trim() === fact) setText('');
      toast.success('Gemerkt');
      onChanged();
    } catch (error) {
      // The draft isn't cleared on a failure, so the person can send it again.
      toastError(error);
    } finally {
      setBusy(false);
    }
  }

  return (
    <div className="flex gap-2">
      <Input
        aria-label="Selbst etwas festhalten"
        placeholder="Selbst etwas festhalten, z. B. „Rechnungen immer als XRechnung“"
        maxLength={MAX_FACT_LENGTH}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (isEnter(event)) void note();
        }}
      />
      {text.trim() && (
        <Button variant="primary" busy={busy} onClick={() => void note()}>
          Merken
        </Button>
      )}
    </div>
  );
}

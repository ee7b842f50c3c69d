/*
 * Loads the entries of the shared memory that are still to be divided, lets the owner mark each
 * one, and sends the ids of those meant for everybody. The state holds only the raw choices;
 * `sharedIds` compares them with the loaded entries on each render, and the counter, the controls
 * and the request all use its result. `SplitChoices` holds no state and reports each change as a
 * complete new choice. While a save is running, the controls are disabled and the dialog ignores
 * attempts to close it.
 */
import type { MemorySplitItem } from '@norv/shared/records/memory';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { listOf, RequestError } from '../../client/http.ts';
import { loadAppState } from '../../client/loading/loaders.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { CheckIcon } from '../../ui/icons.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { ListSkeleton } from './list-skeleton.tsx';

/**
 * `as const` keeps the values as literal types, so the comparison with 'norv' in `SplitChoices` is
 * checked by the compiler.
 */
const MEMORY_SCOPE_CHOICES = [
  { value: 'person', label: 'Nur für mich' },
  { value: 'norv', label: 'Für alle' },
] as const;

export interface SplitDialogProps {
  /**
   * Called by the button and also when the dialog is dismissed, unless a save is running.
   * `MemorySplitAssistant` then remembers the postponement for the browser session.
   */
  onLater: () => void;
  /**
   * Called only after the server has accepted the choice.
   */
  onDone: () => void;
}

/**
 * Lets the owner choose which entries of the former shared memory are for everybody. Saving is possible only after
 * the entries were loaded, because an empty choice makes all of them private.
 */
export function SplitDialog({ onLater, onDone }: SplitDialogProps) {
  const {
    data: items,
    error: loadError,
    isLoading,
    reload,
  } = useLoaded('split', async () => listOf((await api.memorySplit()).items));
  // Maps an entry's id to the text it had when it was chosen. An id that is absent means private,
  // so everything starts as private.
  const [chosen, setChosen] = useState<ReadonlyMap<string, string>>(new Map());
  // Derived instead of stored, so a reload needs no cleanup of old choices. If "a" was chosen as
  // "Tee" and "b" as "Kaffee", and "b" now reads "Kaffee schwarz", only "a" is still shared.
  const shared = sharedIds(items, chosen);
  const { isBusy, error, run } = useFormActions();

  async function apply(): Promise<void> {
    await run('apply', async () => {
      const answer = await api.applyMemorySplit([...shared]).catch((failure: unknown) => {
        // The memory has changed. The choices for the lines that are still there stay.
        if (failure instanceof RequestError && failure.status === 409) reload();
        // Thrown again so that the success message and `onDone` below are skipped and `run` learns
        // of the failure.
        throw failure;
      });
      toast.success(`Gedächtnis aufgeteilt: ${answer.shared} für alle, ${answer.private} nur für dich`);
      onDone();
      // Not awaited, so the dialog can close without waiting for the new app state.
      void loadAppState();
    });
  }

  // The primary button saves only once `items` exists; before that it loads again and sends
  // nothing. An empty list counts as loaded, so it can still be confirmed. A load error is shown
  // only while there are no entries, whereas a failed save is shown in any case.
  return (
    <Dialog
      open
      size="lg"
      hideClose
      onOpenChange={(open) => !open && !isBusy && onLater()}
      title="Gedächtnis aufteilen"
      description="Norvd kann jetzt mehrere Menschen. Bisher war das gemeinsame Gedächtnis im Grunde Wissen über dich. Was davon soll für alle gelten? Alles andere bleibt nur für dich — bis du hier entscheidest, sehen andere es nicht."
      className="max-h-[min(45rem,calc(100dvh-2rem))]"
      footer={
        <>
          <Button disabled={isBusy} onClick={onLater}>
            Später
          </Button>
          {items ? (
            <Button variant="primary" busy={isBusy} onClick={() => void apply()}>
              {!isBusy && <CheckIcon aria-hidden />}
              Übernehmen
            </Button>
          ) : (
            <Button variant="primary" busy={isLoading} onClick={reload}>
              {loadError ? 'Noch einmal' : 'Übernehmen'}
            </Button>
          )}
        </>
      }
    >
      <div className="grid gap-3">
        {!items && !loadError && <ListSkeleton />}
        {items?.length === 0 && (
          <p className="text-ui text-text-2">
            Nichts mehr aufzuteilen — mit „Übernehmen“ ist der Assistent erledigt.
          </p>
        )}
        {items && items.length > 0 && (
          <SplitChoices items={items} shared={shared} onChange={setChosen} disabled={isBusy} />
        )}
        <ErrorNote text={error ?? (items ? null : loadError)} />
      </div>
    </Dialog>
  );
}

/** The ids of the entries chosen for everybody. A choice counts only as long as its entry has the same text. */
function sharedIds(
  items: readonly MemorySplitItem[] | undefined,
  chosen: ReadonlyMap<string, string>,
): ReadonlySet<string> {
  // For an entry that was never chosen, `get` gives undefined, which equals no text.
  return new Set(items?.flatMap(({ id, text }) => (chosen.get(id) === text ? [id] : [])));
}

interface SplitChoicesProps {
  items: readonly MemorySplitItem[];
  /** The ids of the entries for everybody. */
  shared: ReadonlySet<string>;
  /**
   * Receives the whole new choice, which replaces the previous one.
   */
  onChange: (chosen: ReadonlyMap<string, string>) => void;
  disabled: boolean;
}

function SplitChoices({ items, shared, onChange, disabled }: SplitChoicesProps) {
  // Rebuilds the choice from the current entries, which also stores their current texts and drops
  // ids that are gone. With entries a, b and c and only a shared, setting c to 'norv' keeps a
  // through `shared.has`, adds c and leaves b out. The two buttons for all entries pass a constant
  // answer instead.
  const share = (isShared: (id: string) => boolean) =>
    onChange(new Map(items.flatMap(({ id, text }) => (isShared(id) ? [[id, text]] : []))));

  return (
    <>
      <header className="sticky top-0 z-1 flex flex-wrap items-center gap-2 border-b border-line bg-raised py-2 text-ui">
        <span className="mr-auto text-text-2 tabular-nums">
          {shared.size} für alle · {items.length - shared.size} nur für mich
        </span>
        <span className="flex gap-2">
          <Button size="sm" disabled={disabled || shared.size === 0} onClick={() => share(() => false)}>
            Alle für mich
          </Button>
          <Button
            size="sm"
            disabled={disabled || shared.size === items.length}
            onClick={() => share(() => true)}
          >
            Alle für alle
          </Button>
        </span>
      </header>
      <ul className="divide-y divide-line">
        {items.map(({ id, text, source, agent }) => (
          <li key={id} className="flex items-start gap-x-4 gap-y-2 py-3 max-md:flex-col">
            <div className="min-w-0 flex-1">
              <p className="text-head wrap-anywhere">{text}</p>
              <p className="mt-0.5 flex items-center gap-2 text-label text-text-3">
                {source === 'line' ? 'aus MEMORY.md' : 'gelernter Fakt'}
                {agent && <Badge>{agent}</Badge>}
              </p>
            </div>
            <SegmentedChoice
              label={`Für wen: ${text}`}
              size="sm"
              value={shared.has(id) ? 'norv' : 'person'}
              options={MEMORY_SCOPE_CHOICES}
              disabled={disabled}
              onChange={(scope) => share((other) => (other === id ? scope === 'norv' : shared.has(other)))}
              className="flex-none"
            />
          </li>
        ))}
      </ul>
    </>
  );
}

/*
 * Shows one screenshot from a list in a dialog and lets the person move through the list by arrow
 * keys, buttons or a slider. It holds no position itself: the parent passes the index and gets the
 * wanted one back through `setI`, with null meaning close. The three ways of moving all go through
 * `go`, which keeps the index inside the list. The picture itself is a separate component, because
 * it remembers whether its image failed to load.
 */
import type { Screen } from '@norv/shared/records/task';
import { Dialog } from 'radix-ui';
import { type KeyboardEvent, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatClock } from '../../client/format.ts';
import { ChevronLeftIcon, ChevronRightIcon, XIcon } from '../../ui/icons.ts';
import { PICTURE_BUTTON, PictureDialog } from '../../widgets/picture-dialog.tsx';

/**
 * The index refers to `screens` as passed in the same render, so a parent whose list can shrink or
 * shift must work out the index again from the screenshot's id.
 */
export interface ScreenshotViewerProps {
  screens: readonly Screen[];
  /** The index of the open screenshot. */
  i: number;
  /** Shows another screenshot, or closes the viewer when called with null. */
  setI: (index: number | null) => void;
}

/**
 * Keys without an entry give `undefined`, which `onKeyDown` treats as not its concern.
 */
const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** Shows screenshots one at a time, each as large as the window allows. */
export function ScreenshotViewer({ screens, i: index, setI: onChange }: ScreenshotViewerProps) {
  const screen = screens[index];
  // Covers an empty list and an index outside it, including the -1 of a failed `findIndex`.
  if (!screen) return null;
  const last = screens.length - 1;
  // Clamps to the ends instead of wrapping around. With five screenshots `last` is 4, so `go(5)`
  // gives 4 and `go(-1)` gives 0. The arrow buttons depend on this, because `aria-disabled` only
  // announces their state and does not block clicks.
  const go = (target: number) => onChange(Math.min(last, Math.max(0, target)));

  function onKeyDown(event: KeyboardEvent): void {
    const step = STEPS[event.key];
    // Both steps are non-zero, so this check stops only on other keys, which keep their default
    // behaviour.
    if (!step) return;
    // Without this, the slider would also handle the key and move a second step.
    event.preventDefault();
    go(index + step);
  }

  return (
    <PictureDialog onClose={() => onChange(null)} onKeyDown={onKeyDown}>
      <header className="flex items-center gap-3 py-2 pr-2 pl-4">
        <div className="min-w-0 flex-1">
          <Dialog.Title className="truncate text-ui font-medium">{screen.title}</Dialog.Title>
          <Dialog.Description className="text-label tabular-nums text-[white]/70">
            {formatClock(screen.time)} · {index + 1} / {screens.length}
          </Dialog.Description>
        </div>
        <Dialog.Close aria-label="Schließen" title="Schließen (Esc)" className={PICTURE_BUTTON}>
          <XIcon aria-hidden />
        </Dialog.Close>
      </header>
      <div className="flex min-h-0 flex-1 items-center justify-center px-2 md:px-6">
        <Picture key={screen.id} screen={screen} />
      </div>
      <footer className="mx-auto flex w-full max-w-2xl items-center gap-2 px-3 pt-2 pb-4">
        <button
          type="button"
          aria-label="Vorheriger Screenshot"
          title="Vorheriger Screenshot (←)"
          aria-disabled={index === 0}
          onClick={() => go(index - 1)}
          className={PICTURE_BUTTON}
        >
          <ChevronLeftIcon aria-hidden />
        </button>
        <input
          type="range"
          aria-label="Screenshot"
          aria-valuetext={`${index + 1} von ${screens.length}, ${formatClock(screen.time)}`}
          min={0}
          max={last}
          step={1}
          value={index}
          onChange={(event) => go(event.target.valueAsNumber)}
          className="h-8 min-w-0 flex-1 accent-[white] pointer-coarse:h-11"
        />
        <button
          type="button"
          aria-label="Nächster Screenshot"
          title="Nächster Screenshot (→)"
          aria-disabled={index === last}
          onClick={() => go(index + 1)}
          className={PICTURE_BUTTON}
        >
          <ChevronRightIcon aria-hidden />
        </button>
      </footer>
    </PictureDialog>
  );
}

function Picture({ screen }: { screen: Screen }) {
  // Set once the image fails to load and not reset here. The caller's `key={screen.id}` mounts a
  // new instance for the next screenshot, which starts with a fresh attempt.
  const [missing, setMissing] = useState(false);
  if (missing) return <p className="text-ui text-[white]/70">Dieses Bild gibt es nicht mehr.</p>;
  return (
    <img
      src={api.screenUrl(screen.id)}
      alt={screen.title}
      draggable={false}
      onError={() => setMissing(true)}
      className="max-h-full max-w-full object-contain"
    />
  );
}

import type { ReactNode } from 'react';
import { closeViewer } from '../../../client/loading/loaders.ts';
import { IconButton } from '../../../ui/controls/button.tsx';
import { Maximize2Icon, Minimize2Icon, XIcon } from '../../../ui/icons.ts';
import { ArtifactKindIcon } from '../../../widgets/records/artifacts.tsx';
import { hasUnsavedInput } from '../../live/use-bridge.ts';

/** The time that a live page has to save a field before the panel closes, in milliseconds. */
const SAVE_MS = 300;

/** The state of the sheet around the panel. */
export interface PanelFrame {
  /** The id for the element with title and subtitle, which describes the sheet to screen readers. */
  headingId: string;
  isWide: boolean;
  toggleWide: () => void;
}

export interface PanelHeaderProps {
  kind: string | undefined;
  /** The name of the file type. */
  kindLabel: string | undefined;
  title: string;
  subtitle: string;
  frame: PanelFrame;
  /** Controls before the buttons for width and closing. */
  children?: ReactNode;
}

export function PanelHeader({ kind, kindLabel, title, subtitle, frame, children }: PanelHeaderProps) {
  return (
    <header className="flex min-h-14 flex-none items-center gap-1 border-b border-line py-1.5 pr-2 pl-4 max-xs:flex-wrap">
      <div
        className="flex min-w-0 flex-1 items-center gap-3 max-xs:basis-full"
        title={[title, subtitle].filter(Boolean).join(' · ')}
      >
        <span className="flex-none text-text-3 max-sm:hidden">
          <ArtifactKindIcon kind={kind} />
        </span>
        <div id={frame.headingId} className="min-w-0">
          <h2 className="truncate text-head font-semibold">
            {title}
            {kindLabel && <span className="font-normal text-text-3"> · {kindLabel}</span>}
          </h2>
          {subtitle && <p className="truncate text-label text-text-3">{subtitle}</p>}
        </div>
      </div>
      <div className="flex flex-none items-center gap-1">
        {children}
        <IconButton
          label={frame.isWide ? 'Verkleinern' : 'Ganze Breite'}
          side="bottom"
          className="max-md:hidden"
          onClick={frame.toggleWide}
        >
          {frame.isWide ? <Minimize2Icon aria-hidden /> : <Maximize2Icon aria-hidden />}
        </IconButton>
        <IconButton label="Schließen" tooltip="Schließen (Esc)" side="bottom" onClick={closeAfterSaving}>
          <XIcon aria-hidden />
        </IconButton>
      </div>
    </header>
  );
}

/**
 * Closes the panel. Many live pages save a field when the person leaves it, and a tap on the button does both at the
 * same moment.
 */
function closeAfterSaving(): void {
  if (hasUnsavedInput()) setTimeout(closeViewer, SAVE_MS);
  else closeViewer();
}

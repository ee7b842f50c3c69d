import { type DragEventHandler, useEffect, useState } from 'react';
import { UploadIcon } from '../../ui/icons.ts';
import { guardPageFromDrops, hasFiles } from '../../widgets/file-drops.ts';

export interface FileDrop {
  /** The person is dragging files over the area. */
  dragging: boolean;
  /** Event handlers for the element that accepts the files. */
  area: {
    onDragEnter: DragEventHandler;
    onDragOver: DragEventHandler;
    onDragLeave: DragEventHandler;
    onDrop: DragEventHandler;
    onPointerMove: (() => void) | undefined;
  };
}

/** Accepts files that are dropped on an area. The browser handles dropped text and links. */
export function useFileDrop(addFiles: (files: readonly File[]) => void): FileDrop {
  // Counts the nested elements that the pointer has entered: entering a child fires before leaving its parent.
  const [depth, setDepth] = useState(0);
  useEffect(guardPageFromDrops, []);
  return {
    dragging: depth > 0,
    area: {
      onDragEnter(event) {
        if (!hasFiles(event)) return;
        event.preventDefault();
        setDepth((count) => count + 1);
      },
      onDragOver(event) {
        if (hasFiles(event)) event.preventDefault();
      },
      onDragLeave: () => setDepth((count) => Math.max(0, count - 1)),
      onDrop(event) {
        const files = [...event.dataTransfer.files];
        setDepth(0);
        if (files.length === 0) return;
        event.preventDefault();
        addFiles(files);
      },
      // No `dragleave` fires for an element that disappears under the pointer. `pointermove` fires only when nothing
      // is being dragged, so it resets the counter.
      onPointerMove: depth > 0 ? () => setDepth(0) : undefined,
    },
  };
}

/** The overlay of the area while files are dragged over it. */
export function DropHint({ target }: { target: string }) {
  return (
    <div className="pointer-events-none absolute inset-2 z-20 grid place-content-center justify-items-center gap-1 rounded-card border-2 border-dashed border-focus bg-ground/92 p-4 text-center">
      <UploadIcon aria-hidden className="mb-2 size-6" />
      <p className="text-head font-medium">Loslassen zum Anhängen</p>
      <p className="text-ui text-text-3">an {target} · bis 25 MB pro Datei</p>
    </div>
  );
}

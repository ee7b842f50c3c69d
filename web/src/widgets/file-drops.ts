import type { DragEvent } from 'react';

/**
 * Prevents the browser from opening a dropped file in place of the page, which would lose all unsent text. Elements
 * that accept files handle the events themselves. Returns a function that removes the protection.
 */
export function guardPageFromDrops(): () => void {
  const refuse = (event: globalThis.DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer || !hasFiles(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  window.addEventListener('dragover', refuse);
  window.addEventListener('drop', refuse);
  return () => {
    window.removeEventListener('dragover', refuse);
    window.removeEventListener('drop', refuse);
  };
}

/** Whether the dragged content is files and not text or a link. */
export function hasFiles({ dataTransfer }: Pick<DragEvent, 'dataTransfer'> | globalThis.DragEvent): boolean {
  return dataTransfer?.types.includes('Files') ?? false;
}

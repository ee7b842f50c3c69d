import type { MouseEvent, ReactNode, RefObject } from 'react';
import { useEffect, useRef } from 'react';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { MicIcon, PaperclipIcon } from '../../ui/icons.ts';
import { Tooltip } from '../../ui/layers/tooltip.tsx';

export interface ComposerToolsProps {
  field: RefObject<HTMLTextAreaElement | null>;
  addFiles: (files: readonly File[]) => void;
  onRecord: () => void;
  /** The send or stop button, at the right end. */
  children: ReactNode;
}

/** The toolbar under the text field. A click on it leaves the focus in the field. */
export function ComposerTools({ field, addFiles, onRecord, children }: ComposerToolsProps) {
  const picker = useRef<HTMLInputElement>(null);
  const latest = useRef(addFiles);
  latest.current = addFiles;

  useEffect(() => {
    const input = picker.current;
    if (!input) return;
    // React's `onChange` would end with the component, and the page may show another view before the photo is taken.
    input.onchange = () => {
      latest.current([...(input.files ?? [])]);
      // Without this, choosing the same file again fires no event.
      input.value = '';
    };
  }, []);

  function keepCursor(event: MouseEvent): void {
    event.preventDefault();
    if (event.target === event.currentTarget) field.current?.focus();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has the field itself
    <div className="flex items-center gap-1 px-2.5 pb-2.5" onMouseDown={keepCursor}>
      <Tooltip text="Datei anhängen — oder reinziehen / einfügen">
        <Button
          variant="ghost"
          aria-label="Datei anhängen"
          className="px-2 font-normal text-text-3"
          onClick={() => picker.current?.click()}
        >
          <PaperclipIcon aria-hidden />
          <span className="max-md:hidden">Anhängen</span>
        </Button>
      </Tooltip>
      <input ref={picker} type="file" multiple hidden />
      <span aria-hidden className="h-4 w-px bg-line" />
      <Tooltip text="Sprachmemo aufnehmen">
        <Button
          variant="ghost"
          aria-label="Sprachmemo aufnehmen"
          className="px-2 font-normal text-text-3"
          onClick={onRecord}
        >
          <MicIcon aria-hidden />
          <span className="max-md:hidden">Sprachmemo</span>
        </Button>
      </Tooltip>
      <ClickGuard className="ml-auto flex">{children}</ClickGuard>
    </div>
  );
}

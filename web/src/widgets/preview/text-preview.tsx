import { thousands } from '@norv/shared/format';
import { useMemo, useState } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { TextWrapIcon } from '../../ui/icons.ts';
import { useFileText } from './file-text.ts';
import { PreviewLoadError, PreviewSkeleton } from './states.tsx';
import { splitLines } from './text-lines.ts';
import './text-preview.css';

/** A text file with line numbers. */
export function TextPreview({ url }: { url: string }) {
  const { text, isCut, error, reload } = useFileText(url);
  if (error) return <PreviewLoadError message={error} retry={reload} />;
  if (text === null) return <PreviewSkeleton />;
  return <TextView text={text} isCut={isCut} />;
}

export interface TextViewProps {
  text: string;
  /** The text is only the beginning of the file. */
  isCut?: boolean;
  /** Wraps long lines initially. The person can change it. */
  wrapsAtFirst?: boolean;
}

/**
 * Shows a text of any length. The lines are grouped in blocks that the browser lays out only near the viewport.
 * Selecting, copying and the browser's own search still work on the whole text.
 */
export function TextView({ text, isCut = false, wrapsAtFirst = false }: TextViewProps) {
  const [wraps, setWraps] = useState(wrapsAtFirst);
  const { blocks, left, width } = useMemo(() => splitLines(text), [text]);
  let number = 0;
  return (
    <div className="relative h-full min-h-0">
      <section
        aria-label="Text der Datei"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what can have the focus
        tabIndex={0}
        data-wraps={wraps || undefined}
        style={{ '--text-width': `${width}ch` }}
        className="text-preview h-full overflow-auto overscroll-contain py-3 font-mono text-label/5 outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
      >
        {blocks.map((lines) => {
          const first = number;
          number += lines.length;
          return (
            <div
              key={first}
              className="text-preview-block"
              style={{ '--first': first, '--lines': lines.length }}
            >
              {lines.map((line, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
                <div key={index}>{line || ' '}</div>
              ))}
            </div>
          );
        })}
        {(isCut || left > 0) && (
          <p className="px-4 pt-3 font-sans text-text-3">
            … {!isCut && `${thousands(left)} `}weitere Zeilen — zum Lesen herunterladen.
          </p>
        )}
      </section>
      <IconButton
        label={wraps ? 'Nicht umbrechen' : 'Zeilen umbrechen'}
        variant="outline"
        size="sm"
        side="left"
        aria-pressed={wraps}
        onClick={() => setWraps(!wraps)}
        className={cx('absolute top-2 right-4', wraps && 'bg-pressed')}
      >
        <TextWrapIcon aria-hidden />
      </IconButton>
    </div>
  );
}

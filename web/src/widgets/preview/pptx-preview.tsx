/*
 * Shows the text of a presentation as numbered cards in a scrolling list. PreviewStates loads the
 * record and calls the inner function only once a preview of kind pptx is there. Each slide
 * becomes a card that sorts its lines into full-width ones and two columns, and hands each group
 * to the same list component. The footer stays below the scroll area and says when the preview was
 * cut.
 */
import type { PptxSlide } from '@norv/shared/records/files';
import { previewCountText } from './attachment-preview.ts';
import { PreviewFooter } from './data-table.tsx';
import { PreviewStates, type ServerPreviewProps } from './server-preview.tsx';
import { PreviewNotice } from './states.tsx';

/**
 * Levels count from 1: level 1 has no margin, and level 3 gets (3 - 1) * 1.25 = 2.5rem. From level
 * 5 on the margin stays at 5rem, so deep nesting can't squeeze the text out of the card.
 */
const MAX_INDENTED_LEVEL = 5;

/** The texts of a presentation, slide by slide. */
export function PptxPreview(props: ServerPreviewProps) {
  return (
    <PreviewStates {...props} kind="pptx">
      {(preview) => (
        <div className="flex h-full min-h-0 flex-col">
          <div className="min-h-0 flex-1 overflow-y-auto bg-quiet p-4">
            {preview.slides.length === 0 && <PreviewNotice text="Keine Folien." />}
            <ol aria-label="Folien" className="mx-auto grid max-w-2xl gap-3">
              {preview.slides.map((slide, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a slide is its place
                <SlideCard key={index} slide={slide} number={index + 1} />
              ))}
            </ol>
          </div>
          <PreviewFooter>
            {previewCountText(preview)}
            {preview.truncated && ' · gekürzt, die ganze Präsentation per Download'}
          </PreviewFooter>
        </div>
      )}
    </PreviewStates>
  );
}

function SlideCard({ slide, number }: { slide: PptxSlide; number: number }) {
  const { title, subtitle, lines, notes } = slide;
  // Index 0 holds the left column and index 1 the right one. Lines without a column match neither
  // and are listed at full width above both. Within each group the lines keep their order on the
  // slide.
  const columns = [0, 1].map((column) => lines.filter((line) => line.column === column));
  const hasColumns = columns.some((column) => column.length > 0);
  return (
    <li className="grid gap-3 rounded-card border border-line bg-raised p-5 [contain-intrinsic-height:auto_12rem] [content-visibility:auto]">
      <header className="flex items-baseline gap-3">
        <span className="flex-none font-mono text-label text-text-3">
          <span className="sr-only">Folie </span>
          {number}
        </span>
        <div className="min-w-0 break-words">
          <h3 className="text-read font-semibold">{title || `Folie ${number}`}</h3>
          {subtitle && <p className="text-ui text-text-3">{subtitle}</p>}
        </div>
      </header>
      <SlideLines lines={lines.filter(({ column }) => column === undefined)} />
      {hasColumns && (
        <div className="grid gap-3 max-md:divide-y max-md:divide-line max-md:*:not-first:pt-3 md:grid-cols-2">
          {columns.map((column, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: left and right
            <SlideLines key={index} lines={column} />
          ))}
        </div>
      )}
      {notes && (
        <details className="border-t border-line pt-2 text-ui text-text-2">
          <summary className="cursor-pointer text-label text-text-3">Notizen</summary>
          <p className="mt-2 break-words whitespace-pre-wrap">{notes}</p>
        </details>
      )}
    </li>
  );
}

function SlideLines({ lines }: { lines: PptxSlide['lines'] }) {
  // Without this, a slide that has no full-width lines would get an empty list, which still takes
  // up a gap in the grid of the card.
  if (lines.length === 0) return null;
  return (
    <ul className="grid content-start gap-1 text-head">
      {lines.map(({ text, level }, index) => (
        <li
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
          key={index}
          style={{ marginLeft: `${(Math.min(level, MAX_INDENTED_LEVEL) - 1) * 1.25}rem` }}
          className={level > 1 ? 'flex gap-2 text-text-2' : 'flex gap-2'}
        >
          <span aria-hidden>{level > 1 ? '–' : '•'}</span>
          <span className="min-w-0 break-words">{text}</span>
        </li>
      ))}
    </ul>
  );
}

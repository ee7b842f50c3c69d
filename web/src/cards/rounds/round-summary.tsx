/*
 * Shows the summary of a round's earlier conversation in two forms: as a line in the chat that
 * expands, and as a block in the panel. Each keeps its own local open state, closed at first. The
 * line adds the text only when opened and then has to scroll, while the block always renders the
 * whole text and merely clips it.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { GroupSummary } from '@norv/shared/records/round';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { formatShortDateTime } from '../../client/format.ts';
import { cx } from '../../ui/cx.ts';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { SectionLabel } from '../../widgets/panel.tsx';

/** A thin line between messages that opens the summary of the earlier conversation. */
export function GroupSummaryCard({ card }: { card: CardOf<'group-summary'> }) {
  const [open, setOpen] = useState(false);
  const line = useRef<HTMLDivElement>(null);

  /** Scrolls the opened text into view: at the end of a chat it would open behind the composer. */
  function toggle(): void {
    // React would otherwise render after this handler, and the scrolling below would measure the
    // line without the opened text. `flushSync` puts the new state into the DOM first.
    flushSync(() => setOpen(!open));
    // `nearest` moves the chat only as far as needed, and not at all if the whole element is
    // already visible.
    line.current?.scrollIntoView({ block: 'nearest', behavior: 'instant' });
  }

  return (
    <div ref={line} className="pl-8 md:pl-11 text-label text-text-3">
      <button
        type="button"
        aria-expanded={open}
        onClick={toggle}
        className="relative flex items-center gap-2 rounded-small after:absolute after:-inset-x-1 after:-inset-y-2 hover:text-text"
      >
        <span aria-hidden className="h-px w-4 flex-none bg-line-strong" />
        <span>
          Zusammenfassung · {card.posts} Beiträge{' '}
          <span className="font-medium underline decoration-line-strong underline-offset-2">
            {open ? 'ausblenden' : 'anzeigen'}
          </span>
        </span>
      </button>
      {open && <MarkdownView text={card.text} className="mt-2 text-text-2" />}
    </div>
  );
}

/** The latest summary, shown in the round's panel. */
export function RoundSummaryBlock({ summary }: { summary: GroupSummary }) {
  const [open, setOpen] = useState(false);
  // While closed, the height is capped and the last 2.5rem fade out, to show that the text goes
  // on. The clipped part is still in the DOM.
  return (
    <section className="grid gap-2">
      <SectionLabel>Zusammenfassung</SectionLabel>
      <div
        className={cx(
          'min-w-0',
          !open && 'max-h-36 overflow-hidden mask-linear-[to_bottom,black_calc(100%-2.5rem),transparent]',
        )}
      >
        <MarkdownView text={summary.text} className="text-ui text-text-2" />
      </div>
      <p className="flex items-center justify-between gap-2 text-label text-text-3">
        Stand {formatShortDateTime(summary.created)}
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="relative font-medium after:absolute after:-inset-2 hover:text-text"
        >
          {open ? 'weniger' : 'ganz lesen'}
        </button>
      </p>
    </section>
  );
}

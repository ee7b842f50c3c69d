import type { Locator } from 'playwright-core';

/** The observations while a list was scrolled. */
export interface ScrollReport {
  /** The frames in which a message moved differently from the finger, or in which no message was visible. */
  jumps: string[];
  /** How often the page itself set the scroll position. On a phone, each time stops the list's momentum. */
  stops: number;
  /** The ids of the messages that were visible. */
  seen: string[];
  /** The largest number of messages that were on the page at once. */
  mostRendered: number;
}

/**
 * Scrolls a list up by most of a screen with every frame, as a finger does, until a message is visible. Before each
 * frame is painted, it compares the positions of the messages with those in the frame before.
 */
export function scrollUpTo(list: Locator, messageId: string): Promise<ScrollReport> {
  return list.evaluate(async (view, goal) => {
    const report: ScrollReport = { jumps: [], stops: 0, seen: [], mostRendered: 0 };
    const seen = new Set<string>();
    const edges = view.getBoundingClientRect();
    const placeOf = (id: string) => document.getElementById(`m-${id}`)?.getBoundingClientRect().bottom;

    /** Runs a function right before the next paint. Observers of sizes run then, and the newest one runs last. */
    const inNextFrame = <T>(read: () => T) =>
      new Promise<T>((resolve) => {
        const observer = new ResizeObserver(() => {
          observer.disconnect();
          setTimeout(resolve, 0, read());
        });
        observer.observe(document.body);
      });

    /** Finds the uppermost visible message. */
    const readVisible = () => {
      const rows = [...view.querySelectorAll('[data-scroller-item]')];
      report.mostRendered = Math.max(report.mostRendered, rows.length);
      const ids = rows.flatMap((row) => {
        const { top, bottom } = row.getBoundingClientRect();
        return bottom > edges.top && top < edges.bottom ? row.id.slice('m-'.length) : [];
      });
      for (const id of ids.toReversed()) seen.add(id);
      const [id = ''] = ids;
      return { id, place: placeOf(id) ?? Number.NaN };
    };

    view.dispatchEvent(new Event('touchstart', { bubbles: true }));
    for (let first = await inNextFrame(readVisible); !seen.has(goal); ) {
      const { id, place } = first;
      const from = view.scrollTop;
      view.scrollTop -= Math.round(edges.height * 0.75);
      const to = view.scrollTop;
      first = await inNextFrame(() => {
        if (view.scrollTop !== to) report.stops++;
        const moved = (placeOf(id) ?? Number.NaN) - place;
        // Near the top, the list may move less, because it can be shorter than the scroll bar has promised.
        const least = view.scrollTop === 0 ? 0 : from - to;
        if (!(moved > least - 1 && moved < from - to + 1))
          report.jumps.push(`${id}: ${moved} for ${from - to} px`);
        return readVisible();
      });
    }
    view.dispatchEvent(new Event('touchend', { bubbles: true }));
    return { ...report, seen: [...seen] };
  }, messageId);
}

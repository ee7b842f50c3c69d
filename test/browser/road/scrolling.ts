import type { Locator } from 'playwright-core';

/** What was seen of a list while somebody scrolled it. */
export interface Ride {
  /** Each time that a message on the screen moved otherwise than the person had moved it, or none was there. */
  jumps: string[];
  /** How often the page set the position itself. On a phone each time ends the swing of the list. */
  stops: number;
  /** The ids of the messages that have passed. */
  seen: string[];
  /** The most messages that were on the page at a time. */
  mostDrawn: number;
}

/**
 * Keeps a finger on a list and pulls it by most of a screen with every frame, until a message is in sight. Before each
 * frame is painted it looks where the messages stand that were in the one before.
 */
export function rideUpTo(list: Locator, messageId: string): Promise<Ride> {
  return list.evaluate(async (view, goal) => {
    const ride: Ride = { jumps: [], stops: 0, seen: [], mostDrawn: 0 };
    const seen = new Set<string>();
    const edges = view.getBoundingClientRect();
    const placeOf = (id: string) => document.getElementById(`m-${id}`)?.getBoundingClientRect().bottom;

    /** Runs last before the next paint: observers of sizes do, the newest after the others. */
    const inNextFrame = <T>(look: () => T) =>
      new Promise<T>((resolve) => {
        const observer = new ResizeObserver(() => {
          observer.disconnect();
          setTimeout(resolve, 0, look());
        });
        observer.observe(document.body);
      });

    /** The uppermost message in sight. */
    const lookAround = () => {
      const rows = [...view.querySelectorAll('[data-scroller-item]')];
      ride.mostDrawn = Math.max(ride.mostDrawn, rows.length);
      const ids = rows.flatMap((row) => {
        const { top, bottom } = row.getBoundingClientRect();
        return bottom > edges.top && top < edges.bottom ? row.id.slice('m-'.length) : [];
      });
      for (const id of ids.toReversed()) seen.add(id);
      const [id = ''] = ids;
      return { id, place: placeOf(id) ?? Number.NaN };
    };

    view.dispatchEvent(new Event('touchstart', { bubbles: true }));
    for (let first = await inNextFrame(lookAround); !seen.has(goal); ) {
      const { id, place } = first;
      const from = view.scrollTop;
      view.scrollTop -= Math.round(edges.height * 0.75);
      const to = view.scrollTop;
      first = await inNextFrame(() => {
        if (view.scrollTop !== to) ride.stops++;
        const moved = (placeOf(id) ?? Number.NaN) - place;
        // The top may come sooner than the scroll bar has promised.
        const least = view.scrollTop === 0 ? 0 : from - to;
        if (!(moved > least - 1 && moved < from - to + 1))
          ride.jumps.push(`${id}: ${moved} for ${from - to} px`);
        return lookAround();
      });
    }
    view.dispatchEvent(new Event('touchend', { bubbles: true }));
    return { ...ride, seen: [...seen] };
  }, messageId);
}

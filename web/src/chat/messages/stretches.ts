/** As many messages as can be drawn between two keys. */
export const STRETCH = 6;

/** Messages that are drawn, and taken off the page again, together: from `start` up to, but not with, `end`. */
export interface Stretch {
  key: string;
  start: number;
  end: number;
}

/**
 * Cuts a list into stretches. `homes` remembers the stretch of each message, which it never leaves, whatever comes
 * before, behind or between: in another one it would be drawn anew, and forget what the person did in it.
 */
export function cutIntoStretches(messages: readonly { id: string }[], homes: Map<string, string>): Stretch[] {
  const stretches: Stretch[] = [];
  /** The stretch of the next message that has one, and where that stands. */
  let ahead = { index: -1, key: '' };
  for (const [index, { id }] of messages.entries()) {
    const last = stretches.at(-1);
    let key = homes.get(id);
    if (key === undefined) {
      if (ahead.index < index) ahead = nextAtHome(messages, index, homes);
      key = last && (last.end - last.start < STRETCH || last.key === ahead.key) ? last.key : id;
      homes.set(id, key);
    }
    if (last?.key === key) last.end = index + 1;
    else stretches.push({ key, start: index, end: index + 1 });
  }
  return stretches;
}

function nextAtHome(messages: readonly { id: string }[], from: number, homes: Map<string, string>) {
  for (let index = from; index < messages.length; index++) {
    const key = homes.get(messages[index]?.id ?? '');
    if (key !== undefined) return { index, key };
  }
  return { index: messages.length, key: '' };
}

/** Number of messages per group. Rendering one group must be fast enough not to delay typing. */
export const STRETCH = 6;

/**
 * A group of neighbouring messages that are rendered and removed together: from index `start` up to, but not
 * including, `end`.
 */
export interface Stretch {
  key: string;
  start: number;
  end: number;
}

/**
 * Divides a list into groups. `homes` stores the group key of each message, and a message never changes its group,
 * wherever other messages are inserted: in another group its component would mount again and lose its state.
 */
export function cutIntoStretches(messages: readonly { id: string }[], homes: Map<string, string>): Stretch[] {
  const stretches: Stretch[] = [];
  /** The index and group key of the next message that already has a group. */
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

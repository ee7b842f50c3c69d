/** Number of messages per group. Rendering one group must be fast enough not to delay typing. */
export const GROUP_SIZE = 6;

/**
 * A group of neighbouring messages that are rendered and removed together: from index `start` up to, but not
 * including, `end`.
 */
export interface GroupRange {
  key: string;
  start: number;
  end: number;
}

/**
 * Divides a list into groups. `groupKeys` stores the key of each message's group. A message never changes its group,
 * wherever other messages are inserted: in another group its component would mount again and lose its state.
 */
export function groupMessages(
  messages: readonly { id: string }[],
  groupKeys: Map<string, string>,
): GroupRange[] {
  const groups: GroupRange[] = [];
  /** The index and group key of the next message that already has a group. */
  let next = { index: -1, key: '' };
  for (const [index, { id }] of messages.entries()) {
    const last = groups.at(-1);
    let key = groupKeys.get(id);
    if (key === undefined) {
      if (next.index < index) next = nextGrouped(messages, index, groupKeys);
      key = last && (last.end - last.start < GROUP_SIZE || last.key === next.key) ? last.key : id;
      groupKeys.set(id, key);
    }
    if (last?.key === key) last.end = index + 1;
    else groups.push({ key, start: index, end: index + 1 });
  }
  return groups;
}

function nextGrouped(messages: readonly { id: string }[], from: number, groupKeys: Map<string, string>) {
  for (let index = from; index < messages.length; index++) {
    const key = groupKeys.get(messages[index]?.id ?? '');
    if (key !== undefined) return { index, key };
  }
  return { index: messages.length, key: '' };
}

/** Checks of an answer's shape. None of them recurses, so a deep value costs only a loop. */

/** A small frame can refer to one list over and over, and so describe more values than could ever be visited. */
const VALUES_MAX = 10_000_000;

/** Whether the value is an ordinary object, and not null, a list, a byte array or an instance of any other class. */
export function plainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/**
 * Whether the value consists only of plain objects, lists without holes and leaves (text, number, boolean, null,
 * undefined), with no object or list deeper than level `depth`. The value itself is level 1. A byte array is not a
 * leaf here, and more than ten million values are refused.
 */
export function flatWithin(value: unknown, depth: number): boolean {
  const stack = [{ members: [value], level: 1 }];
  let valueCount = 0;
  for (let next = stack.pop(); next; next = stack.pop()) {
    const { members, level } = next;
    for (let index = 0; index < members.length; index++) {
      if (!(index in members)) return false;
      const member = members[index];
      if (isLeaf(member)) continue;
      const inner = membersOf(member);
      if (!inner || level > depth) return false;
      valueCount += inner.length;
      if (valueCount > VALUES_MAX) return false;
      if (inner.length > 0) stack.push({ members: inner, level: level + 1 });
    }
  }
  return true;
}

/**
 * Whether no object or list lies deeper than level `depth`. A child checks this before it sends its answer. Typed
 * arrays count as leaves, and the shape is not judged.
 */
export function depthWithin(value: unknown, depth: number): boolean {
  const stack = [{ members: [value], level: 1 }];
  for (let next = stack.pop(); next; next = stack.pop()) {
    for (const member of next.members) {
      if (typeof member !== 'object' || member === null || ArrayBuffer.isView(member)) continue;
      if (next.level > depth) return false;
      stack.push({ members: Object.values(member), level: next.level + 1 });
    }
  }
  return true;
}

function isLeaf(value: unknown): boolean {
  const type = typeof value;
  return (
    value === null || type === 'undefined' || type === 'string' || type === 'number' || type === 'boolean'
  );
}

function membersOf(value: unknown): unknown[] | undefined {
  if (Array.isArray(value)) return value;
  return plainObject(value) ? Object.values(value) : undefined;
}

/**
 * Estimates the heap that `v8.deserialize` would take for a payload, without building anything. The payload's size is
 * no bound: the format lets 13 bytes ask for a list of 30 million empty places, and a heap error ends the daemon.
 */

/** In words of 8 bytes, so about 64 MB. Texts and byte arrays come on top, and are bounded by the payload's size. */
const WORDS_MAX = 8_000_000;
const VALUE_WORDS = 3;
const OBJECT_WORDS = 16;
/** A numeric key makes V8 reserve places up to that index, for a gap of up to 1,024, and half as many again. */
const INDEX_KEY_WORDS = 2048;

/** An object or list that is being read. Its first `elements` entries are values, and then keys and values alternate. */
interface Container {
  length: number;
  elements: number;
  memberCount: number;
}

/**
 * Returns why the payload must not be deserialised, or undefined. Only plain objects, lists, byte arrays and
 * primitive values pass. Whether they are well-formed is left to the deserialiser.
 */
export function payloadProblem(payload: Buffer): string | undefined {
  let at = 0;
  const byte = (): number => payload[at++] ?? 0;
  const varint = (): number => {
    let value = 0;
    for (let shift = 0; shift < 35; shift += 7) {
      const next = byte();
      value += (next & 0x7f) * 2 ** shift;
      if (next < 0x80) return value;
    }
    return Number.POSITIVE_INFINITY;
  };

  // The tags below have this meaning from version 13 on.
  if (byte() !== 0xff || varint() < 13) return 'unbekanntes Format';
  const open: Container[] = [];
  let words = 0;
  while (at < payload.length) {
    const tag = String.fromCharCode(byte());
    if (tag === '\0') continue;
    if (tag === '{' || tag === '$' || tag === '@') {
      varint();
      if (tag !== '{') varint();
      open.pop();
      continue;
    }

    const parent = open.at(-1);
    const position = parent ? parent.memberCount++ - parent.elements : -1;
    let mayBeNewIndex = position >= 0 && position % 2 === 0;
    words += VALUE_WORDS;
    switch (tag) {
      case '_':
      case '0':
      case 'T':
      case 'F':
        break;
      case 'I':
        // The lowest bit is the sign. A list's own places are counted with its length.
        if (varint() / 2 < (parent?.length ?? 0)) mayBeNewIndex = false;
        break;
      case 'U':
      case '^':
        varint();
        break;
      case 'N':
        at += 8;
        break;
      case '"':
      case 'c':
      case 'S': {
        const bytes = varint();
        const first = payload[at] ?? 0;
        if (first < 0x30 || first > 0x39) mayBeNewIndex = false;
        at += bytes;
        break;
      }
      // Node's byte arrays: the kind, the length and the bytes.
      case '\\': {
        varint();
        const bytes = varint();
        at += bytes;
        words += OBJECT_WORDS;
        break;
      }
      // An object, a dense list and a list that may have holes.
      case 'o':
      case 'A':
      case 'a': {
        const length = tag === 'o' ? 0 : varint();
        open.push({ length, elements: tag === 'A' ? length : 0, memberCount: 0 });
        words += OBJECT_WORDS + length;
        break;
      }
      default:
        return 'unbekannte Art von Wert';
    }
    if (mayBeNewIndex) words += INDEX_KEY_WORDS;
    if (words > WORDS_MAX) return 'zu viele Werte';
  }
  return at === payload.length ? undefined : 'Wert abgeschnitten';
}

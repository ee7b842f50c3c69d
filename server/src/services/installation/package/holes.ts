/**
 * Finds the parts of a file that hold only zeros. They are unpacked as holes, which take no space on the disk, because
 * an agent's disk image can be much larger than its content.
 */

const BLOCK_BYTES = 4096;
const ZEROS = Buffer.alloc(BLOCK_BYTES);

interface Range {
  start: number;
  end: number;
}

/**
 * Returns the parts of `chunk` that have to be written. `position` is the chunk's place in its file: the parts begin and
 * end at the file's blocks, because the disk stores a block as a whole.
 */
export function dataRanges(chunk: Buffer, position: number): Range[] {
  const ranges: Range[] = [];
  let open: Range | undefined;
  for (let start = 0; start < chunk.length; ) {
    const end = Math.min(chunk.length, start + BLOCK_BYTES - ((position + start) % BLOCK_BYTES));
    if (chunk.compare(ZEROS, 0, end - start, start, end) === 0) {
      open = undefined;
    } else if (open) {
      open.end = end;
    } else {
      open = { start, end };
      ranges.push(open);
    }
    start = end;
  }
  return ranges;
}

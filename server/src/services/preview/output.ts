/** Limits the texts of a preview, so that the answer that leaves the child stays small. */

/** The largest number of bytes of one UTF-16 code unit in the JSON answer. */
const BYTES_PER_UNIT = 3;

/** Limits the total size of a preview's texts, in estimated bytes of JSON. */
export class OutputBudget {
  #bytesLeft: number;

  constructor(bytes: number) {
    this.#bytesLeft = bytes;
  }

  get isExhausted(): boolean {
    return this.#bytesLeft <= 0;
  }

  /** Charges a text and `overhead` bytes for the structure around it. Returns false once the budget is exhausted. */
  spend(text: string, overhead: number): boolean {
    this.#bytesLeft -= BYTES_PER_UNIT * text.length + overhead;
    return !this.isExhausted;
  }
}

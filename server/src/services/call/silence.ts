/** An agent that was woken answers "STILL" when it has nothing to say. */
const SILENT = /^\s*STILL(?![\p{L}\p{N}_])/u;
/** The number of characters after which it is certain whether the answer is "STILL". */
const ENOUGH = 6;

/** Withholds the answer "STILL" while it streams in, and passes on all others. */
export class SilenceFilter {
  #collected = '';
  #hasPassed = false;
  #isSilent = false;

  /** Returns the text that may be shown and spoken now. */
  push(delta: string): string {
    if (this.#isSilent) return '';
    if (this.#hasPassed) return delta;
    this.#collected += delta;
    return this.#collected.trim().length < ENOUGH ? '' : this.#decide();
  }

  /** Returns the withheld text at the end of the answer, unless the answer is "STILL". */
  end(): string {
    return this.#hasPassed || this.#isSilent ? '' : this.#decide();
  }

  #decide(): string {
    const text = this.#collected;
    this.#collected = '';
    this.#isSilent = SILENT.test(text);
    this.#hasPassed = !this.#isSilent;
    return this.#isSilent ? '' : text;
  }
}

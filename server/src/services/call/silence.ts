/** An agent that was woken answers "STILL" when it has nothing to say. */
const SILENT = /^\s*STILL(?![\p{L}\p{N}_])/u;
/** With so many characters it is certain whether the answer is "STILL". */
const ENOUGH = 6;

/** Keeps that answer from the person while it streams in. */
export class SilenceFilter {
  #collected = '';
  #hasPassed = false;
  #isSilent = false;

  /** Returns the text that may go out now. */
  push(delta: string): string {
    if (this.#isSilent) return '';
    if (this.#hasPassed) return delta;
    this.#collected += delta;
    return this.#collected.trim().length < ENOUGH ? '' : this.#decide();
  }

  /** Returns what is left at the end of the answer. */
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

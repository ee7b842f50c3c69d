/** A sentence of the agent's answer, and how far it has been spoken. */
export interface Sentence {
  text: string;
  /** The time of its first sound on the player's clock, in seconds. */
  start?: number;
  /** From `start` to the end of the sound that came so far, in seconds. */
  duration: number;
  /** All of the sentence's sound has arrived. */
  done: boolean;
  /**
   * Number of characters that the browser's own voice has spoken. Undefined for sentences with sound from the daemon.
   */
  chars?: number;
  /** The browser's own voice speaks the sentence. */
  browser: boolean;
}

/**
 * The text that was heard by `clock`, which is a time in seconds. Subtitles run ahead to the end of the current word;
 * otherwise a word counts only when it is complete.
 */
export function heardText(sentences: readonly Sentence[], clock: number, isSubtitle: boolean): string {
  const cut = isSubtitle ? cutAfterWord : cutBeforeWord;
  const pieces: string[] = [];
  for (const [index, sentence] of sentences.entries()) {
    const progress = progressOf(sentence, clock);
    if (progress === 'over') {
      pieces.push(sentence.text);
      continue;
    }
    // After a change of the voice, an unfinished sentence is announced and spoken once more.
    const isReplaced = sentences.some(({ text }, later) => later > index && text === sentence.text);
    if (isReplaced && (progress === 'waiting' || progress === sentence.text.length)) continue;
    if (progress !== 'waiting') pieces.push(cut(sentence.text, progress));
    break;
  }
  return pieces.filter(Boolean).join(' ');
}

/** The number of characters that were spoken, or whether the sentence is still to come or over. */
function progressOf({ text, ...sentence }: Sentence, clock: number): number | 'waiting' | 'over' {
  const { start, duration, done, chars } = sentence;
  if (sentence.browser) return done ? 'over' : (chars ?? 'waiting');
  if (start === undefined || start > clock) return 'waiting';
  if (done && clock >= start + duration) return 'over';
  const share = duration > 0 ? Math.min(1, (clock - start) / duration) : 0;
  return Math.floor(text.length * share);
}

/** The first `count` characters, without a word that would be cut. */
function cutBeforeWord(text: string, count: number): string {
  const start = text.slice(0, count);
  const next = text[count];
  const isCut = next !== undefined && /\S/.test(next);
  return (isCut ? start.slice(0, Math.max(0, start.lastIndexOf(' '))) : start).trim();
}

/** The first `count` characters, extended to the end of a word that would be cut. */
function cutAfterWord(text: string, count: number): string {
  if (count <= 0) return '';
  const length = text.slice(count).search(/\s/);
  return (length < 0 ? text : text.slice(0, count + length)).trim();
}

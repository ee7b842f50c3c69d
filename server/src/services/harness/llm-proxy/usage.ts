import { type Fields, fields, parseJson, textOf } from '@norv/shared/json';
import { count } from '#runtime/output.ts';
import type { TokenCounts } from '#runtime/prices.ts';

/** The longest event or answer that is read. Longer ones have no usage in them. */
const READ_MAX = 8 * 1024 * 1024;
/** The length of a piece of text in the stream without the text itself. */
const DELTA_FRAME = 90;
const CHARACTERS_PER_TOKEN = 4;

/**
 * Reads from the vendor's answer what it costs, while the answer is forwarded. The vendor reports the input at the
 * beginning of a stream and the output at its end, so the output of a stream that breaks off is estimated.
 */
export class AnswerUsage {
  model = '';
  readonly tokens: Required<TokenCounts> = { input: 0, cache: 0, write: 0, output: 0 };
  readonly #isStream: boolean;
  #unread = '';

  constructor(contentType: string | undefined) {
    this.#isStream = contentType?.startsWith('text/event-stream') === true;
  }

  /** Returns whether the counts have changed. */
  read(piece: Buffer): boolean {
    this.#unread += piece.toString('latin1');
    if (!this.#isStream) {
      if (this.#unread.length > READ_MAX) this.#unread = '';
      return false;
    }
    const lines = this.#unread.split('\n');
    this.#unread = lines.pop() ?? '';
    if (this.#unread.length > READ_MAX) this.#unread = '';
    return lines.filter((line) => this.#event(line)).length > 0;
  }

  /** Call when the answer is complete. */
  end(): void {
    if (!this.#isStream) this.#message(fields(parseJson(this.#unread)));
    this.#unread = '';
  }

  #event(line: string): boolean {
    if (!line.startsWith('data:')) return false;
    if (line.includes('"content_block_delta"')) {
      this.tokens.output += Math.max(1, Math.round((line.length - DELTA_FRAME) / CHARACTERS_PER_TOKEN));
      return true;
    }
    if (!line.includes('"usage"')) return false;
    const event = fields(parseJson(line.slice('data:'.length)));
    this.#message(event.type === 'message_start' ? fields(event.message) : event);
    return true;
  }

  #message({ model, usage }: Fields): void {
    this.model ||= textOf(model);
    const counts = fields(usage);
    const { tokens } = this;
    tokens.input = Math.max(tokens.input, count(counts.input_tokens));
    tokens.cache = Math.max(tokens.cache, count(counts.cache_read_input_tokens));
    tokens.write = Math.max(tokens.write, count(counts.cache_creation_input_tokens));
    if (counts.output_tokens !== undefined) tokens.output = count(counts.output_tokens);
  }
}

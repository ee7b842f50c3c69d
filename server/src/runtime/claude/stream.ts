import { type Fields, fields, isRecord, textOf } from '@norv/shared/json';
import {
  abortedEnd,
  areWordsRefused,
  type HarnessLimitSignal,
  type RunDone,
  type RunError,
  type RunEvent,
  type RunFault,
  type RunUsage,
} from '../adapter.ts';
import { count, readCliLine, sessionId } from '../output.ts';
import type { PriceList } from '../prices.ts';
import { endedSessionRef } from '../session-ref.ts';

/** An item that was parsed from a line of the Claude CLI's output. Grok's CLI uses the same format. */
export type CliItem =
  /** A text. With `fromDelta`, it is a piece of the stream, and otherwise the text of a whole message. */
  | { type: 'text'; delta: string; fromDelta: boolean }
  /** A model call begins. */
  | { type: 'turn'; usage?: CallInput; model?: string; outputTokens?: number }
  /** The number of output tokens of the current model call so far. */
  | { type: 'output'; outputTokens: number }
  | { type: 'tool'; name: string; input: unknown; id?: string }
  | { type: 'ready' }
  | { type: 'thinking' }
  | { type: 'toolStart'; name: string; id?: string }
  | { type: 'toolEnd'; id: string; isError: boolean }
  | { type: 'compacted' }
  | { type: 'waiting'; label: string }
  | ({ type: 'limit' } & HarnessLimitSignal)
  | { type: 'result'; result: CliResult };

export type CallInput = NonNullable<RunUsage['firstCall']>;

export type CliResult = ({ isError: true; error: string } | { isError: false }) & {
  text: string;
  structured: unknown;
  sessionRef: string | null;
  usage: Required<Pick<RunUsage, 'tokensIn' | 'tokensOut' | 'usd' | 'model' | 'cacheRead' | 'cacheWrite'>>;
  /** The costs since the process started or printed its last result. Missing if the CLI does not report them. */
  usdOfRun?: number;
};

/**
 * Parses a line of output. `sawDelta` means that the text was already streamed in pieces, so that whole messages only
 * repeat it.
 */
export function parseCliLine(json: Fields, sawDelta: boolean): CliItem[] {
  switch (json.type) {
    case 'system':
      return systemItem(json);
    case 'rate_limit_event': {
      const info = fields(json.rate_limit_info);
      // The vendor has used up the quota only if it rejects a request and names the limit or its end. Any other
      // rejection lasts for a moment, and the other states are warnings.
      const isExhausted = info.status === 'rejected' && Boolean(info.rateLimitType || info.resetsAt);
      return isExhausted ? [limit(info, 'rejected')] : [];
    }
    case 'stream_event':
      return streamed(fields(json.event));
    case 'assistant':
      return message(json, sawDelta);
    case 'user':
      return contentBlocks(json)
        .filter(({ type }) => type === 'tool_result')
        .map(({ tool_use_id: id, is_error: isError }) => ({
          type: 'toolEnd',
          id: textOf(id),
          isError: isError === true,
        }));
    case 'result':
      return [{ type: 'result', result: result(json) }];
    default:
      return [];
  }
}

function systemItem(json: Fields): CliItem[] {
  switch (json.subtype) {
    case 'init':
      return [{ type: 'ready' }];
    case 'compact_boundary':
      return [{ type: 'compacted' }];
    case 'api_retry': {
      // The run ends with a text of its own once the login is refused for good.
      if (json.error === 'authentication_failed') return [];
      const reason = RETRY_REASONS.get(textOf(json.error)) ?? 'Claude ist nicht erreichbar';
      const seconds = Math.max(1, Math.round(count(json.retry_delay_ms) / 1000));
      return [{ type: 'waiting', label: `${reason}, neuer Versuch in ${seconds} s` }];
    }
    default:
      return [];
  }
}

/** Why a model call failed, by the CLI's names. All other names mean that the model could not be reached. */
const RETRY_REASONS: ReadonlyMap<string, string> = new Map([
  ['overloaded', 'Claude ist überlastet'],
  ['rate_limit', 'Claude nimmt gerade nichts an'],
]);

function streamed(event: Fields): CliItem[] {
  switch (event.type) {
    case 'content_block_delta': {
      const { type, text } = fields(event.delta);
      return type === 'text_delta' && text ? [{ type: 'text', delta: String(text), fromDelta: true }] : [];
    }
    case 'content_block_start': {
      const { type, name, id } = fields(event.content_block);
      if (type === 'thinking' || type === 'redacted_thinking') return [{ type: 'thinking' }];
      return type === 'tool_use' && name ? [{ type: 'toolStart', name: String(name), ...withId(id) }] : [];
    }
    case 'message_start': {
      const { usage, model } = fields(event.message);
      const outputTokens = count(fields(usage).output_tokens);
      return [
        {
          type: 'turn',
          ...(usage ? { usage: callInput(fields(usage)) } : {}),
          ...(model ? { model: String(model) } : {}),
          ...(outputTokens ? { outputTokens } : {}),
        },
      ];
    }
    case 'message_delta': {
      const { output_tokens: outputTokens } = fields(event.usage);
      return Number.isFinite(outputTokens) ? [{ type: 'output', outputTokens: count(outputTokens) }] : [];
    }
    default:
      return [];
  }
}

/** The vendor's answer when an API key has reached the monthly limit of its account. The CLI has no name for it. */
const SPENDING_LIMIT = /^You have reached your specified .*usage limits/;

function message(json: Fields, sawDelta: boolean): CliItem[] {
  const { error, api_error: apiError } = json;
  // Short throttling and overload are reported as errors, too, but are no exhausted quota.
  const { rate_limit_info: info, server_message: reason } = fields(json.api_error_params);
  if ((error === 'rate_limit' && apiError === 'usage_limit_reached') || error === 'billing_error') {
    return [limit(fields(info), String(apiError || error))];
  }
  if (error && SPENDING_LIMIT.test(textOf(reason))) return [limit({}, 'spending_limit')];
  const text = messageText(json);
  const calls = contentBlocks(json)
    .filter(({ type }) => type === 'tool_use')
    .map(({ name, input, id }): CliItem => ({ type: 'tool', name: String(name), input, ...withId(id) }));
  return text && !sawDelta ? [{ type: 'text', delta: text, fromDelta: false }, ...calls] : calls;
}

/**
 * The model's text in an `assistant` line. If the line has an `error`, its text is the CLI's error message and not the
 * model's. An `aborted` line repeats what was streamed before the connection broke.
 */
function messageText(json: Fields): string {
  if (json.error || json.aborted) return '';
  return contentBlocks(json)
    .map((block) => (block.type === 'text' ? String(block.text ?? '') : ''))
    .join('');
}

function contentBlocks(json: Fields): Fields[] {
  const { content } = fields(json.message);
  return Array.isArray(content) ? content.map(fields) : [];
}

function result(json: Fields): CliResult {
  const { is_error: flagged, subtype, errors, result: text, session_id: session } = json;
  const isError = flagged === true || (Boolean(subtype) && subtype !== 'success');
  const listed = Array.isArray(errors) ? errors.join(' · ') : '';
  const usage = fields(json.usage);
  const ofRun = json.model_usage_since_last_result;
  const { input, cacheRead, cacheWrite } = callInput(usage);
  return {
    ...(isError ? { isError, error: String(listed || text || subtype || 'Fehler') } : { isError }),
    text: textOf(text),
    structured: json.structured_output,
    sessionRef: sessionId(session),
    usage: {
      tokensIn: input + cacheWrite + cacheRead,
      tokensOut: count(usage.output_tokens),
      usd: count(json.total_cost_usd),
      model: Object.keys(fields(json.modelUsage))[0] ?? null,
      cacheRead,
      cacheWrite,
    },
    ...(isRecord(ofRun) && { usdOfRun: sumOfCosts(ofRun) }),
  };
}

function sumOfCosts(usageByModel: Fields): number {
  return Object.values(usageByModel).reduce<number>((sum, usage) => sum + count(fields(usage).costUSD), 0);
}

function limit(info: Fields, kind: string): CliItem {
  return { type: 'limit', resetAt: resetMs(info.resetsAt), kind: String(info.rateLimitType || kind) };
}

/** Converts a time in seconds or milliseconds since 1970 to milliseconds. Null if the value can be neither. */
function resetMs(value: unknown): number | null {
  const time = Number(value);
  if (!Number.isFinite(time) || time <= 1e9) return null;
  return Math.round(time < 1e12 ? time * 1000 : time);
}

/** Picks the signal with the later end. A run often reports an exhausted quota twice. */
export function strongerLimit(
  kept: HarnessLimitSignal | null,
  { resetAt, kind }: HarnessLimitSignal,
): HarnessLimitSignal {
  const stronger = !kept || (resetAt !== null && (kept.resetAt === null || kept.resetAt < resetAt));
  return stronger ? { resetAt, kind } : kept;
}

/** The text of an answer, collected over several model calls. */
export class AnswerText {
  text = '';
  /** Whether the text was streamed in pieces, so that whole messages would repeat it. */
  sawDelta = false;
  #newCall = false;

  startCall(): void {
    this.#newCall = true;
  }

  /**
   * Adds a piece of text and returns it as it should be shown. The first piece after a tool call starts a new
   * paragraph.
   */
  add({ delta, fromDelta }: { delta: string; fromDelta: boolean }): string {
    const apart = this.#newCall && this.text && !this.text.endsWith('\n');
    const shown = apart ? `\n\n${delta}` : delta;
    this.#newCall = false;
    this.sawDelta ||= fromDelta;
    this.text += shown;
    return shown;
  }
}

/** Matches the CLI's error texts for an invalid, expired or revoked login. An amount such as $401.95 is no status. */
const AUTH_ERROR =
  /failed to authenticate|oauth (access )?token (has been )?(revoked|expired)|invalid (api key|bearer token|x-api-key)|authentication_error|(?<![$.,])\b401\b(?![.,]\d)/i;

/** The advice that the CLI adds for people who use it themselves. In a chat, nobody can follow it. */
const SIGN_IN_ADVICE = / · Please run \/login\b.*$/s;

/**
 * Follows one turn from its first line to its result, and pushes what happens as the events of a run.
 *
 * The CLI repeats a model call whose stream breaks off, so the streamed text can contain abandoned attempts. The
 * final answer is built from the completed text of the `assistant` lines.
 */
export class ClaudeTurn {
  readonly #push: (event: RunEvent) => void;
  /** Estimates the costs until the result line reports them. */
  readonly #cost: LiveCost | null;
  readonly #streamed = new AnswerText();
  readonly #completed = new AnswerText();
  /** The id of the current model call's message. */
  #messageId = '';
  #model = '';
  #isLoginRefused = false;
  #firstCall: CallInput | undefined;
  #toolSeen = false;
  #estimateUsd = 0;
  #limit: HarnessLimitSignal | null = null;

  constructor(push: (event: RunEvent) => void, cost: LiveCost | null = null) {
    this.#push = push;
    this.#cost = cost;
  }

  /** Whether the turn has produced no text and no tool call yet, so that it can safely be repeated. */
  get isRepeatable(): boolean {
    return !this.#streamed.text && !this.#toolSeen;
  }

  /** The exhausted quota, as a field for an `error` event. Only errors report it. */
  get limit(): Pick<RunError, 'limit'> {
    return this.#limit ? { limit: this.#limit } : {};
  }

  /** Processes a line. Returns the result if this was the turn's last line. */
  read(line: string): CliResult | null {
    const json = readCliLine(line);
    if (json.type === 'assistant') this.#noteMessage(json);
    else if (json.type === 'system' && json.subtype === 'init') this.#model ||= textOf(json.model);
    else if (fields(json.event).type === 'message_start') this.#beginCall(fields(fields(json.event).message));

    for (const item of parseCliLine(json, this.#streamed.sawDelta)) {
      if (item.type === 'result') return item.result;
      this.#take(item);
    }
    return null;
  }

  #noteMessage(json: Fields): void {
    if (json.error) {
      this.#isLoginRefused ||= json.error === 'authentication_failed';
      return;
    }
    const message = fields(json.message);
    // A new id without a `message_start` belongs to a model call that the CLI made without streaming.
    if (message.id && message.id !== this.#messageId) this.#beginCall(message);
    const delta = messageText(json);
    if (delta) this.#completed.add({ delta, fromDelta: false });
  }

  #beginCall({ id, model }: Fields): void {
    this.#messageId = textOf(id);
    this.#model = textOf(model) || this.#model;
    this.#streamed.sawDelta = false;
    this.#streamed.startCall();
    this.#completed.startCall();
  }

  #take(item: Exclude<CliItem, { type: 'result' }>): void {
    switch (item.type) {
      case 'text':
        this.#push({ type: 'text', delta: this.#streamed.add(item) });
        break;
      case 'turn':
        this.#firstCall ??= item.usage;
        if (item.usage) this.#showCost(this.#cost?.startCall(item.usage, item));
        break;
      case 'output':
        this.#showCost(this.#cost?.updateCall(item.outputTokens));
        break;
      case 'limit':
        this.#limit = strongerLimit(this.#limit, item);
        break;
      case 'toolStart':
      case 'tool':
        this.#toolSeen ||= item.type === 'tool';
        this.#push({ ...item, ...(this.#messageId && { messageId: this.#messageId }) });
        break;
      default:
        this.#push(item);
    }
  }

  #showCost(usd: number | null | undefined): void {
    if (typeof usd !== 'number') return;
    this.#estimateUsd = usd;
    this.#push({ type: 'cost', usd });
  }

  isLoginRefused(result: CliResult): boolean {
    return result.isError && (this.#isLoginRefused || AUTH_ERROR.test(result.error));
  }

  /** The result line reports the cost and the models of the whole session, so the model comes from the turn's lines. */
  #usageAndSession(result: CliResult, session: string): Pick<RunDone, 'usage' | 'sessionRef'> {
    const { usage, usdOfRun, sessionRef } = result;
    const model = this.#model || usage.model;
    return {
      usage: {
        ...usage,
        model,
        usdCumulative: true,
        ...(usdOfRun !== undefined && { usdOfRun }),
        ...(this.#firstCall && { firstCall: this.#firstCall }),
      },
      sessionRef: sessionRef ?? session,
    };
  }

  /** The estimated costs of a turn whose process ended without a result line. Empty if no model call began. */
  estimatedCosts(session: string): Pick<RunError, 'usage' | 'sessionRef'> {
    const usd = this.#estimateUsd;
    if (usd <= 0) return {};
    const usage = { tokensIn: 0, tokensOut: 0, usd, model: this.#model || null, estimated: true };
    return { usage, sessionRef: session };
  }

  /** The end of a cancelled turn. It carries the costs, because the session may never report another figure. */
  cancelledEnd(result: CliResult, session: string): RunError {
    return abortedEnd(this.#usageAndSession(result, session));
  }

  /** The end event of a turn that was not cancelled. */
  end(result: CliResult, session: string): RunDone | RunError {
    const known = this.#usageAndSession(result, session);
    if (result.isError) {
      // A request that met an exhausted quota was not refused because of its contents.
      const refusal = this.#limit ? {} : refusalOf(result.error);
      const fault = this.isLoginRefused(result) ? ({ fault: 'login' } as const) : refusal;
      const message = result.error.replace(SIGN_IN_ADVICE, '');
      const end: RunError = { type: 'error', message, ...known, ...this.limit, ...fault };
      // The CLI leaves refused files out of the session itself, but not the words that a tool has read.
      if (areWordsRefused(end)) {
        this.#push({ type: 'session', sessionRef: endedSessionRef(known.sessionRef ?? session) });
      }
      return end;
    }
    const { structured } = result;
    const text = this.#completed.text || this.#streamed.text || result.text;
    return { type: 'done', text, ...(structured !== undefined && { structured }), ...known };
  }
}

/** The CLI's sentences for refused contents. */
const REFUSALS: [RegExp, RunFault][] = [
  [/^API Error: an image in the conversation could not be processed|^Image was too large/, 'image'],
  [/^Request too large/, 'files'],
  [/^Prompt is too long/, 'length'],
  [/^API Error: .*(legal\/aup|Usage Policy|content filtering policy)/s, 'flagged'],
];

/**
 * The CLI names the status of the answer, or in brackets the code of a connection's error. It reports a missing answer
 * without the usual heading. With an API key, it has sentences of its own for an overloaded model and for too many
 * requests. A wrong certificate comes from a router without internet, or from a network that wants a sign-in first:
 * they answer in the vendor's place.
 */
const UNREACHABLE =
  /^(API Error: ((Repeated )?5\d\d\b|.*\((429|E[A-Z_]+|UND_ERR_\w+)\)|Connection |Server is temporarily limiting)|(API Error: )?(Request timed out|Unable to connect to API\b))/;

function refusalOf(error: string): Pick<RunError, 'fault' | 'isRefused' | 'isUnreachable'> {
  const fault = REFUSALS.find(([sentence]) => sentence.test(error))?.[1];
  if (fault) return { fault, isRefused: true };
  if (UNREACHABLE.test(error)) return { isUnreachable: true };
  // Norvd's own proxy answers with the same status at the spending limit, whatever the request contains.
  return /^API Error: 400\b(?!.*\(max_budget\))/.test(error) ? { isRefused: true } : {};
}

/** Estimates the costs of a run while it goes on. The actual costs are reported with its result. */
export class LiveCost {
  readonly #prices: PriceList;
  readonly #model: string;
  /** The estimated costs of the completed model calls. */
  #before = 0;
  #call: { model: string; input: CallInput; output: number } | null = null;

  constructor(prices: PriceList, model: string) {
    this.#prices = prices;
    this.#model = model;
  }

  startCall(input: CallInput, { model, outputTokens = 0 }: { model?: string; outputTokens?: number }) {
    this.#before += this.#ofCall();
    this.#call = { model: model ?? this.#model, input, output: outputTokens };
    return this.#before + this.#ofCall();
  }

  /** Updates the number of output tokens. Returns the new estimate, or null if nothing changed. */
  updateCall(output: number): number | null {
    if (!this.#call || output <= this.#call.output) return null;
    this.#call.output = output;
    return this.#before + this.#ofCall();
  }

  #ofCall(): number {
    if (!this.#call) return 0;
    const { model, input, output } = this.#call;
    const { input: fresh, cacheRead, cacheWrite } = input;
    return this.#prices.estimate(model, { input: fresh, cache: cacheRead, write: cacheWrite, output });
  }
}

function callInput(usage: Fields): CallInput {
  return {
    input: count(usage.input_tokens),
    cacheRead: count(usage.cache_read_input_tokens),
    cacheWrite: count(usage.cache_creation_input_tokens),
  };
}

function withId(id: unknown): { id?: string } {
  return id ? { id: String(id) } : {};
}

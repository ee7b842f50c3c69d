import { type Fields, fields, listOf, textOf } from '@norv/shared/json';
import type { HarnessLimitSignal, RunError, RunEvent, RunFault } from '../adapter.ts';
import { AnswerText } from '../claude/stream.ts';
import { sessionId } from '../output.ts';
import { signInAdvice } from '../sign-in-advice.ts';
import { type TokenTotals, tokenTotals } from './usage.ts';

/** The state of a Codex process, collected from its output. */
export class CodexState {
  /** The id of the thread. Until Codex reports it, the id of the thread to resume. */
  thread: string | null;
  readonly answer = new AnswerText();
  /** The latest message. The last one is the final answer. */
  last = '';
  /** The tokens of the whole thread. Null until a turn has completed successfully. */
  totals: TokenTotals | null = null;
  error: string | null = null;
  /** Whether the process has done anything. If not, the run can safely be repeated. */
  activity = false;

  constructor(thread: string | null) {
    this.thread = thread;
  }
}

/** Updates `state` from a line of `codex exec --json`, and returns the line's events. */
export function parseCodexLine(json: Fields, state: CodexState): RunEvent[] {
  switch (json.type) {
    case 'thread.started': {
      const thread = sessionId(json.thread_id);
      if (thread === null) return [];
      state.thread = thread;
      return [{ type: 'session', sessionRef: `codex:${thread}` }, { type: 'ready' }];
    }
    case 'turn.started':
      state.activity = true;
      return [{ type: 'thinking', turnStart: true }];
    case 'turn.completed': {
      const { input_tokens, cached_input_tokens, output_tokens } = fields(json.usage);
      state.totals = tokenTotals(input_tokens, cached_input_tokens, output_tokens);
      return [];
    }
    case 'turn.failed':
      state.error = textOf(fields(json.error).message) || 'Codex: Turn fehlgeschlagen';
      return [];
    case 'error':
      // Codex also reports errors from which it recovers. Only the end of the process shows whether the run failed.
      state.error = textOf(json.message) || 'Codex-Fehler';
      return [];
    case 'item.started':
      state.activity = true;
      return startedItem(fields(json.item));
    case 'item.completed':
      state.activity = true;
      return completed(fields(json.item), state);
    default:
      return [];
  }
}

function completed(item: Fields, state: CodexState): RunEvent[] {
  const text = textOf(item.text);
  // Codex often reports its thinking only when it has completed.
  if (item.type === 'reasoning') return [{ type: 'thinking' }];
  if (item.type !== 'agent_message' || !text) return changedFiles(item);
  state.last = text;
  state.answer.startCall();
  return [{ type: 'text', delta: state.answer.add({ delta: text, fromDelta: false }) }];
}

/**
 * The events for an item that Codex has started. `codex exec` and `codex app-server` spell the types of items
 * differently.
 */
export function startedItem(item: Fields): RunEvent[] {
  switch (item.type) {
    case 'reasoning':
      return [{ type: 'thinking' }];
    case 'command_execution':
    case 'commandExecution':
      return [{ type: 'tool', name: 'Bash', input: { command: item.command } }];
    case 'mcp_tool_call':
    case 'mcpToolCall': {
      const name = `mcp__${textOf(item.server)}__${textOf(item.tool)}`;
      return [{ type: 'tool', name, input: item.arguments ?? {} }];
    }
    case 'web_search':
    case 'webSearch': {
      const query = textOf(item.query) || textOf(fields(item.action).query);
      return [{ type: 'tool', name: 'WebSearch', input: { query } }];
    }
    default:
      return [];
  }
}

/** The events for an item that changes files; empty for other items. */
export function changedFiles(item: Fields): RunEvent[] {
  if (item.type !== 'file_change' && item.type !== 'fileChange') return [];
  const changes = listOf(item.changes);
  const files = changes.map((change) => textOf(fields(change).path)).filter(Boolean);
  return files.length > 0 ? [{ type: 'tool', name: 'Edit', input: { file_path: files[0], files } }] : [];
}

/** The messages for an exhausted subscription limit, and for an API key without credit. */
const LIMITS: [RegExp, string][] = [
  [/^You['’]ve hit your usage limit\b/m, 'usage_limit_reached'],
  [/^Quota exceeded\. Check your plan and billing details\./m, 'quota_exceeded'],
];

/** Returns a signal if an error text reports an exhausted quota. */
export function codexLimitFromText(message: string): HarnessLimitSignal | null {
  const kind = LIMITS.find(([sentence]) => sentence.test(message))?.[1];
  return kind ? { resetAt: null, kind } : null;
}

/** Returns a signal if an error code of `codex app-server` reports an exhausted quota. */
export function codexLimitFromInfo(info: unknown): HarnessLimitSignal | null {
  const kind = typeof info === 'string' ? info : Object.keys(fields(info))[0];
  return kind === 'usageLimitExceeded' ? { resetAt: null, kind } : null;
}

/** The refusals that people get in our own words. */
const FAULTS: [RegExp, RunFault][] = [
  [/^Invalid image in your last message\b/m, 'image'],
  [/^Codex ran out of room in the model['’]s context window\b/m, 'length'],
  [
    /^Invalid prompt\b|^\{.*"code":\s*"(invalid_prompt|content_policy_violation|content_filter)"/ms,
    'flagged',
  ],
  [/^This (request|content) (was|has been) (flagged for|blocked due to) /m, 'flagged'],
];
/** Codex passes on the vendor's answer to a request that it refuses, which can have several lines. */
const REFUSED = /^\{.*"type":\s*"invalid_request_error"/ms;

/** The beginnings of the messages for a lost connection, an error of the vendor's server, and too many requests. */
const UNREACHABLE = [
  /^(stream disconnected before completion|error sending request|connection failed:|request timed out)/im,
  /^(unexpected status 5\d\d|exceeded retry limit, last status: (5\d\d|429))/im,
  /^(selected model is at capacity|we['’]re currently experiencing high demand|rate limit exceeded:)/im,
];

/**
 * The fields of the error for a failed turn. If it `isRefused`, the thread has to be given up: what the vendor has
 * refused stays in it, so every later turn would fail too.
 */
export function codexFailure(
  text: string,
  isOnNode?: boolean,
): Pick<RunError, 'message' | 'fault' | 'isRefused' | 'isUnreachable'> {
  const fault = FAULTS.find(([sentence]) => sentence.test(text))?.[1];
  if (fault) return { message: text, fault, isRefused: true };
  if (UNREACHABLE.some((sentence) => sentence.test(text))) return { message: text, isUnreachable: true };
  return { message: loginHint(text, isOnNode), ...(REFUSED.test(text) && { isRefused: true }) };
}

/** Adds advice for signing in to an error text that indicates a missing login. Other texts stay unchanged. */
export function loginHint(text: string, isOnNode?: boolean): string {
  if (!/401|unauthori[sz]ed|not logged in|login|api key/i.test(text)) return text;
  return `Codex ist nicht angemeldet: ${text} — ${signInAdvice(isOnNode)}`;
}

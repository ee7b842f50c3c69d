import { type Fields, fields } from '@norv/shared/json';
import type { HarnessLimitSignal, RunEvent } from './adapter.ts';
import { AnswerText } from './claude-stream.ts';
import { type TokenTotals, tokenTotals } from './codex-usage.ts';
import { sessionId, textOf } from './output.ts';

/** What one process of Codex has told so far. */
export class CodexState {
  /** The thread it works in; before its own word the one that it resumes. */
  thread: string | null;
  readonly answer = new AnswerText();
  /** The last message, which is the final answer. */
  last = '';
  /** Of the thread so far, once a turn has ended well. */
  totals: TokenTotals | null = null;
  error: string | null = null;
  /** Whether it did anything, so that the run can't begin once more. */
  activity = false;

  constructor(thread: string | null) {
    this.thread = thread;
  }
}

/** Notes in `state` what one line of `codex exec --json` tells, and returns it as the events of a run. */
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
      // Also said of what Codex gets over by itself: only how the process ends tells.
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
  // Often it reports only here that it has thought.
  if (item.type === 'reasoning') return [{ type: 'thinking' }];
  if (item.type !== 'agent_message' || !text) return changedFiles(item);
  state.last = text;
  state.answer.callBegins();
  return [{ type: 'text', delta: state.answer.add({ delta: text, fromDelta: false }) }];
}

/** What Codex begins to do. Its long-lived process writes the types of items in another way. */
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

/** None when the item is no change of files. */
export function changedFiles(item: Fields): RunEvent[] {
  if (item.type !== 'file_change' && item.type !== 'fileChange') return [];
  const changes = Array.isArray(item.changes) ? item.changes : [];
  const files = changes.map((change) => textOf(fields(change).path)).filter(Boolean);
  return files.length > 0 ? [{ type: 'tool', name: 'Edit', input: { file_path: files[0], files } }] : [];
}

/** The sentences of the subscription's limit, and of an API key without credit. */
const LIMITS: [RegExp, string][] = [
  [/^You['’]ve hit your usage limit\b/m, 'usage_limit_reached'],
  [/^Quota exceeded\. Check your plan and billing details\./m, 'quota_exceeded'],
];

/** Whether an error's text says that the quota is exhausted. */
export function codexLimitFromText(message: string): HarnessLimitSignal | null {
  const kind = LIMITS.find(([sentence]) => sentence.test(message))?.[1];
  return kind ? { resetAt: null, kind } : null;
}

/** The same for the error code of the long-lived process; its other codes are no exhausted quota. */
export function codexLimitFromInfo(info: unknown): HarnessLimitSignal | null {
  const kind = typeof info === 'string' ? info : Object.keys(fields(info))[0];
  return kind === 'usageLimitExceeded' ? { resetAt: null, kind } : null;
}

/** Says what to do about an error that comes from a missing login. */
export function loginHint(text: string): string {
  if (!/401|unauthori[sz]ed|not logged in|login|api key/i.test(text)) return text;
  return `Codex ist nicht angemeldet: ${text} — im Profil unter Harness anmelden.`;
}

import { fields, textOf } from '@norv/shared/json';
import type { HarnessLimitSignal, RunError } from '../adapter.ts';
import { signInAdvice } from '../sign-in-advice.ts';

/**
 * Grok's own tools for sub-agents, schedules and questions. They are disabled because the daemon would not see their
 * costs, steps and approvals.
 */
export const BLOCKED = [
  'Agent',
  'spawn_subagent',
  'scheduler_create',
  'scheduler_delete',
  'scheduler_list',
  'monitor',
  'workflow',
  'ask_user_question',
  'enter_plan_mode',
  'exit_plan_mode',
  'send_feedback',
];

/** The tools of a run without built-in tools. It can only read, and use the tools of its MCP servers. */
export const CHAT_TOOLS = ['read_file', 'grep', 'list_dir'];

/**
 * Tells the agent how to call MCP tools. Grok doesn't offer them by name, but only through one tool that calls them.
 */
const MCP_HINT =
  'Technischer Hinweis: Die Norvd-Werkzeuge (und ggf. apps/browser) sind MCP-Werkzeuge. Du rufst sie mit use_tool auf, tool_name = "<server>__<tool>", z. B. {"tool_name": "norv__create_task", "tool_input": {…}}. Mit search_tool findest du ihre genauen Parameter.';

/** An agent's instructions, extended by the hint about MCP tools. */
export function grokRules(system: string): string {
  return `${system}\n\n${MCP_HINT}`;
}

/** Grok's names of tools, and the names under which the daemon shows them and its rules find them. */
const SYSTEM_NAMES = new Map([
  ['run_terminal_command', 'Bash'],
  ['run_terminal_cmd', 'Bash'],
  ['bash', 'Bash'],
  ['read_file', 'Read'],
  ['list_dir', 'Glob'],
  ['glob', 'Glob'],
  ['grep', 'Grep'],
  ['search_replace', 'Edit'],
  ['edit_file', 'Edit'],
  ['write', 'Write'],
  ['write_file', 'Write'],
  ['web_search', 'WebSearch'],
  ['web_fetch', 'WebFetch'],
]);

/** Matches a tool of an MCP server as `<server>__<tool>`. The server's name may contain single underscores. */
const OF_SERVER = /^[a-z\d-]+(_[a-z\d-]+)*__./i;

/** The tool through which Grok calls the tools of MCP servers. */
const USE_TOOL = 'use_tool';

/** Converts a tool call to the names that the daemon uses. Null for a call that only searches for tools. */
export function grokTool(name: string, input: unknown): { name: string; input: unknown } | null {
  if (name === 'search_tool') return null;
  if (name !== USE_TOOL) return { name: grokName(name), input };
  const { tool_name, tool_input } = fields(input);
  return textOf(tool_name) ? { name: grokName(textOf(tool_name)), input: tool_input ?? {} } : { name, input };
}

/** The name of a tool whose input is not known yet. Null if the name depends on the input. */
export function grokToolStart(name: string): string | null {
  return name === USE_TOOL ? null : (grokTool(name, {})?.name ?? null);
}

function grokName(name: string): string {
  if (name.startsWith('mcp__')) return name;
  return SYSTEM_NAMES.get(name) ?? (OF_SERVER.test(name) ? `mcp__${name}` : name);
}

const LIMIT =
  /You hit your (?:free usage|weekly) limit\.|You['’]ve reached your free Grok Build usage limit|out of credits or over your spending limit|Purchase credits to keep using Grok Build|You['’]ve hit the rate limit for your plan\./;

/** Returns a signal if a text from Grok reports an exhausted quota. Grok handles short throttling itself. */
export function grokLimitFromText(message: string): HarnessLimitSignal | null {
  const phrase = LIMIT.exec(message)?.[0];
  return phrase ? { resetAt: null, kind: phrase.replace(/\.$/, '') } : null;
}

/** Adds advice for signing in to an error text that indicates a missing login. Other texts stay unchanged. */
export function loginHint(text: string, isOnNode?: boolean): string {
  if (!/401|unauthori[sz]ed|not (logged|signed) in|login|api key|sign in/i.test(text)) return text;
  return `Grok ist nicht angemeldet: ${text} — ${signInAdvice(isOnNode)}`;
}

/** The statuses and the network error with which a model call fails that can succeed later. */
const UNREACHABLE =
  /\b(429 Too Many Requests|500 Internal Server Error|502 Bad Gateway|503 Service Unavailable|504 Gateway Timeout|error sending request)\b/;

/** The end event of a run that failed with this text. */
export function grokFailure(message: string, isOnNode?: boolean): RunError {
  const limit = grokLimitFromText(message);
  if (limit) return { type: 'error', message, limit };
  if (UNREACHABLE.test(message)) return { type: 'error', message, isUnreachable: true };
  const isRefused = /\b400 Bad Request\b/.test(message);
  return { type: 'error', message: loginHint(message, isOnNode), ...(isRefused && { isRefused }) };
}

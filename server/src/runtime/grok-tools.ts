import { fields } from '@norv/shared/json';
import type { HarnessLimitSignal, RunError } from './adapter.ts';
import { textOf } from './output.ts';

/**
 * Grok's own tools that would work past the daemon: sub-agents, schedules and questions, with their costs, steps and
 * approvals.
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

/** What a run without built-in tools still has: it can look, and use the tools of its MCP servers. */
export const CHAT_TOOLS = ['read_file', 'grep', 'list_dir'];

/** Grok has no tools of MCP servers by name, only one through which it calls them. */
const MCP_HINT =
  'Technischer Hinweis: Die Norvd-Werkzeuge (und ggf. apps/browser) sind MCP-Werkzeuge. Du rufst sie mit use_tool auf, tool_name = "<server>__<tool>", z. B. {"tool_name": "norv__create_task", "tool_input": {…}}. Mit search_tool findest du ihre genauen Parameter.';

/** The instructions of an agent as Grok needs them. */
export function grokRules(system: string): string {
  return `${system}\n\n${MCP_HINT}`;
}

/** The names under which steps are shown and rules look for tools. */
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

/** A tool of an MCP server, whose own name may hold single underscores. */
const OF_SERVER = /^[a-z\d-]+(_[a-z\d-]+)*__./i;

/** Through this one Grok calls the tools of MCP servers. */
const USE_TOOL = 'use_tool';

/** A call as the rest of the daemon knows it; null for one that only looks for tools. */
export function grokTool(name: string, input: unknown): { name: string; input: unknown } | null {
  if (name === 'search_tool') return null;
  if (name !== USE_TOOL) return { name: grokName(name), input };
  const { tool_name, tool_input } = fields(input);
  return textOf(tool_name) ? { name: grokName(textOf(tool_name)), input: tool_input ?? {} } : { name, input };
}

/** The name of a call whose input isn't known yet; null where only the input tells what is called. */
export function grokToolStart(name: string): string | null {
  return name === USE_TOOL ? null : (grokTool(name, {})?.name ?? null);
}

export function grokName(name: string): string {
  if (name.startsWith('mcp__')) return name;
  return SYSTEM_NAMES.get(name) ?? (OF_SERVER.test(name) ? `mcp__${name}` : name);
}

const LIMIT =
  /You hit your (?:free usage|weekly) limit\.|You['’]ve reached your free Grok Build usage limit|out of credits or over your spending limit|Purchase credits to keep using Grok Build|You['’]ve hit the rate limit for your plan\./;

/** Whether a text of Grok says that the quota is exhausted. It gets over short throttling by itself. */
export function grokLimitFromText(message: string): HarnessLimitSignal | null {
  const phrase = LIMIT.exec(message)?.[0];
  return phrase ? { resetAt: null, kind: phrase.replace(/\.$/, '') } : null;
}

/** Says what to do about an error that comes from a missing login. */
export function loginHint(text: string): string {
  if (!/401|unauthori[sz]ed|not (logged|signed) in|login|api key|sign in/i.test(text)) return text;
  return `Grok ist nicht angemeldet: ${text} — im Profil unter Harness anmelden.`;
}

/** How a run ends that failed with this text. */
export function grokFailure(message: string): RunError {
  const limit = grokLimitFromText(message);
  return { type: 'error', ...(limit ? { message, limit } : { message: loginHint(message) }) };
}

/**
 * The command line and the environment of the Claude harness, which does some things by itself unless it is told not
 * to.
 *
 * Keep in mind:
 * - The Claude command line would read any file that a prompt mentions with `@`, and keep a memory folder that all
 *   agents share. `runEnv` switches both off for every run.
 * - The command line would also run a prompt that begins with a slash as one of its own commands, so send prompts only
 *   through `stdinFor` and `userMessage`.
 * - Skills and the instructions of MCP servers reach the model only where the version is known to be safe, so a
 *   container's `Execution` must state its `claudeVersion`.
 * - A harness also repeats a broken model call, so the stored answer is the text of the final event and not the
 *   streamed text.
 */

import { COMPUTER_USE_MCP } from '@norv/shared/computer-use/tools';
import { readStored } from '#base/files/stored-file.ts';
import { type RunAttachment, type RunInput, type RuntimeTools, SKILLS_PLUGIN_DIR } from '../adapter.ts';
import { BROWSER_HIDDEN_TOOLS, BROWSER_PREFIX } from '../browser-mcp.ts';
import { SECRET_FILE_ARG } from '../secret-file.ts';

/**
 * The command line of a run. `sessionRef` is Claude's own session id or missing. The CLI reads neither settings nor
 * instruction files, whether from the host or from the run folder, so only the approval engine decides what a run may
 * do.
 */
export function buildArgs(input: Omit<RunInput, 'prompt'>, sessionId: string): string[] {
  const { tools, sessionRef, jsonSchema, maxBudgetUsd } = input;
  const effort = effortOf(input);
  return [
    '-p',
    ...['--output-format', 'stream-json'],
    ...(input.attachments?.length ? STREAM_INPUT : []),
    '--verbose',
    '--include-partial-messages',
    ...['--model', input.model],
    // Process arguments cannot contain NUL characters, but anybody can write one into the instructions.
    ...['--system-prompt', input.system.replaceAll('\0', '')],
    ...['--setting-sources', ''],
    ...(tools?.skills ? ['--plugin-dir', SKILLS_PLUGIN_DIR] : []),
    ...['--permission-mode', 'default'],
    // Agents have their own browser, so disable the CLI's.
    '--no-chrome',
    ...['--tools', tools?.builtin.join(',') ?? ''],
    ...(tools?.norvMcpUrl ? mcpArgs(tools, tools.norvMcpUrl) : []),
    ...(tools?.accountConnectors ? [] : ['--strict-mcp-config']),
    ...(input.extraFolders ?? []).flatMap((folder) => ['--add-dir', folder]),
    ...(sessionRef ? ['--resume', sessionRef] : ['--session-id', sessionId]),
    ...(jsonSchema ? ['--json-schema', JSON.stringify(jsonSchema)] : []),
    ...(maxBudgetUsd ? [BUDGET_OPTION, String(maxBudgetUsd)] : []),
    ...(effort ? ['--effort', effort] : []),
  ];
}

/** The option with which the CLI stops by itself once it has spent this many US dollars. */
export const BUDGET_OPTION = '--max-budget-usd';

/** Makes the CLI read messages as lines of JSON instead of plain text. */
export const STREAM_INPUT = ['--input-format', 'stream-json'];

/** The settings of runs with an approval tool. The CLI accepts only one `--settings`, so they are one text. */
const ALWAYS_ASK = JSON.stringify({
  // Without these rules, the CLI writes into some of its own folders, and reads its memory folder, without asking.
  permissions: { ask: ['Write', 'Edit', 'Read(//**/projects/*/memory/**)'] },
  // Otherwise the CLI tells agents with a shell to advertise its maker in commits and pull requests.
  attribution: { commit: '', pr: '' },
});

function mcpArgs(tools: RuntimeTools, norvUrl: string): string[] {
  const { appsMcpUrl, extraMcp = {}, approvalTool } = tools;
  const mcpServers = {
    ...extraMcp,
    ...(appsMcpUrl && { apps: { type: 'http', url: appsMcpUrl } }),
    norv: { type: 'http', url: norvUrl },
  };
  const allowed = [
    ...(tools.norvAllowed ?? []).map((name) => `mcp__norv__${name}`),
    ...(tools.builtinAllowed ?? []),
    // These servers check each call themselves. With the CLI's question, the person would be asked twice.
    ...(appsMcpUrl ? ['mcp__apps'] : []),
    ...(COMPUTER_USE_MCP in extraMcp ? [`mcp__${COMPUTER_USE_MCP}`] : []),
  ];
  const hidden = BROWSER_HIDDEN_TOOLS.map((name) => BROWSER_PREFIX + name);
  return [
    ...['--mcp-config', JSON.stringify({ mcpServers })],
    ...(allowed.length > 0 ? ['--allowedTools', allowed.join(',')] : []),
    ...('browser' in extraMcp ? ['--disallowedTools', hidden.join(',')] : []),
    ...(approvalTool ? ['--permission-prompt-tool', `mcp__norv__${approvalTool}`] : []),
    ...(approvalTool ? ['--settings', ALWAYS_ASK] : []),
  ];
}

/**
 * The effort to pass to the CLI. Null for medium, the default, so that older versions without the option still work,
 * and for small models, which don't support it.
 */
function effortOf({ effort, model }: Pick<RunInput, 'effort' | 'model'>): string | null {
  if (!effort || effort === 'medium' || /haiku/i.test(model)) return null;
  return effort;
}

/**
 * Moves the MCP configuration from the arguments into the secret file. It contains the run's tokens, and every process
 * on the machine can read arguments.
 */
export function mcpConfigAsFile(args: string[]): { args: string[]; secretFile?: string } {
  const at = args.indexOf('--mcp-config') + 1;
  const secretFile = at > 0 ? args[at] : undefined;
  return secretFile === undefined ? { args } : { args: args.with(at, SECRET_FILE_ARG), secretFile };
}

/** Raises the maximal length of tool descriptions. The CLI cuts them at 2,048 characters by default. */
const MCP_ENV = { CLAUDE_CODE_MAX_MCP_DESCRIPTION_LENGTH: '8192' };

/** Disables two features that access the host's files without a tool call, and so bypass the gate. */
const GATE_ENV = {
  // Otherwise the CLI would replace `@path` anywhere in a prompt by the content of that file.
  CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1',
  // Otherwise the CLI would keep a memory folder that every agent on the host can write and every later run reads.
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
};

const LONGEST_COMMAND_MS = '3600000';

/**
 * Makes a command last as long as its call. The CLI would otherwise move it into the background after two minutes and
 * end the answer, and later begin another one that belongs to no turn. With the first variable alone, it would kill the
 * command instead.
 */
const FOREGROUND_ENV = {
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1',
  BASH_DEFAULT_TIMEOUT_MS: LONGEST_COMMAND_MS,
  BASH_MAX_TIMEOUT_MS: LONGEST_COMMAND_MS,
};

/** Makes a resumed session use the system prompt of its new process, and not the one with which it began. */
const PROMPT_ENV = { CLAUDE_CODE_HOST_PROMPT_SUPERSEDES_RECORD: '1' };

/** The first CLI version that supports `CLAUDE_CODE_DISABLE_FILE_MENTIONS`. */
const FILE_MENTIONS_SWITCH_SINCE = '2.1.299';

/**
 * The run's environment variables. `version` is the version of the CLI that will run, if it is known.
 *
 * `CLAUDE_CODE_DISABLE_ATTACHMENTS` disables file mentions in every version, but also hides the list of skills and the
 * instructions of MCP servers. It is left out only if the run needs those and the narrower switch is known to work.
 *
 * Only the time limit of tool calls is raised. The CLI's watchdog for silent calls stays on, and tools that wait for a
 * person send progress notifications.
 */
export function runEnv(tools: RuntimeTools | undefined, version?: string): Record<string, string> {
  const limit = tools?.toolTimeoutMs;
  const keepsAttachments = needsAttachments(tools) && isAtLeast(version, FILE_MENTIONS_SWITCH_SINCE);
  return {
    ...MCP_ENV,
    ...GATE_ENV,
    ...FOREGROUND_ENV,
    ...PROMPT_ENV,
    ...(!keepsAttachments && { CLAUDE_CODE_DISABLE_ATTACHMENTS: '1' }),
    ...(limit && { MCP_TOOL_TIMEOUT: String(limit) }),
  };
}

/**
 * Whether the run needs what `CLAUDE_CODE_DISABLE_ATTACHMENTS` hides: it has skills, asks for the servers'
 * instructions, or has MCP servers besides the daemon's own.
 */
function needsAttachments(tools: RuntimeTools | undefined): boolean {
  if (!tools) return false;
  const { skills, serverInstructions, appsMcpUrl, accountConnectors, extraMcp = {} } = tools;
  return (
    Boolean(skills || serverInstructions || appsMcpUrl || accountConnectors) ||
    Object.keys(extraMcp).length > 0
  );
}

function isAtLeast(version: string | undefined, minimum: string): boolean {
  if (version === undefined || !/^\d+\.\d+\.\d+$/.test(version)) return false;
  return version.localeCompare(minimum, 'en', { numeric: true }) >= 0;
}

/** The text that is written to the CLI's standard input. */
export function stdinFor({ prompt, attachments = [] }: Pick<RunInput, 'prompt' | 'attachments'>): string {
  return attachments.length > 0 ? userMessage(prompt, attachments.flatMap(blockOf)) : promptText(prompt);
}

/** Formats a message for the CLI as a line of JSON. */
export function userMessage(prompt: string, before: object[] = []): string {
  const content = [...before, { type: 'text', text: promptText(prompt) }];
  return `${JSON.stringify({ type: 'user', message: { role: 'user', content } })}\n`;
}

/**
 * Keeps a prompt from being run as a command. The CLI treats a prompt that begins with a slash, such as `/config`, as
 * one of its own commands and runs it with the rights of the host's user. A line before it makes it ordinary text. The
 * CLI's option against commands would also disable skills.
 */
function promptText(prompt: string): string {
  return (prompt.trimStart().startsWith('/') ? `Nachricht:\n${prompt}` : prompt).toWellFormed();
}

/** The content block of an attachment. Empty if the attachment can't be sent to the model directly or can't be read. */
function blockOf(attachment: RunAttachment): object[] {
  const { mime, kind, name } = attachment;
  const pdf = mime === 'application/pdf';
  if (!pdf && kind !== 'image') return [];
  const data = readStored(attachment)?.toString('base64');
  if (data === undefined) return [];
  const source = { type: 'base64', media_type: mime, data };
  return [pdf ? { type: 'document', source, title: name.toWellFormed() } : { type: 'image', source }];
}

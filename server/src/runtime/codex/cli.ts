import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { type Fields, parseJson } from '@norv/shared/json';
import { createInSafely, unlinkSafely } from '#base/safe-fs/index.ts';
import {
  abortedEnd,
  type Execution,
  failedRun,
  type RunEnd,
  type RunHandle,
  type RunInput,
  type RuntimeAdapter,
  type RuntimeProcess,
  type WarmInput,
  type WarmSession,
} from '../adapter.ts';
import { type CliProgram, cliProgram } from '../cli-program.ts';
import { EventQueue } from '../event-queue.ts';
import { grokAnchor, type RunFile, randomHex } from '../grok/files.ts';
import { mcpServer, toml } from '../mcp-servers.ts';
import { collectStderr, exitText, readCliLine, readLines } from '../output.ts';
import type { PriceList } from '../prices.ts';
import { endedSessionRef, ownSession, sessionRefWith, withContext } from '../session-ref.ts';
import { CodexState, codexFailure, codexLimitFromText, parseCodexLine } from './lines.ts';
import { strictSchema, withoutOptionalNulls } from './schema.ts';
import { CodexUsage } from './usage.ts';
import { codexWarm } from './warm.ts';

export interface CodexCliOptions {
  /** The path of the CLI on the host, for development. Without it, Codex runs only in containers. */
  bin?: string;
  prices: PriceList;
  /** The file that stores how many tokens each thread has used. Missing: the counts are only kept in memory. */
  counterFile?: string;
}

/**
 * Runs the Codex command line in an agent's container. The container is its only sandbox; access to anything outside
 * goes through the run's MCP servers, which check each call.
 */
export class CodexCliAdapter implements RuntimeAdapter {
  readonly name = 'codex-cli';
  readonly attachments = { image: true, pdf: false };
  readonly #bin: string | undefined;
  readonly #usage: CodexUsage;

  constructor({ bin, prices, counterFile }: CodexCliOptions) {
    this.#bin = bin;
    this.#usage = new CodexUsage(prices, counterFile);
  }

  /** Always ready: the harness order determines which agents can use it. */
  async check(): Promise<{ ready: boolean; hint: string }> {
    return { ready: true, hint: 'läuft im Computer des Agenten' };
  }

  start(input: RunInput): RunHandle {
    const program = this.#program(input);
    if (!program) return failedRun(UNREACHABLE);
    const run = new CodexRun(program, input, this.#usage);
    return { events: run.events, cancel: () => run.cancel() };
  }

  warm(input: WarmInput): WarmSession | null {
    const program = this.#program(input);
    // This place returns a run's files only after the process has ended, so its processes can't be kept.
    if (!program || program.place.completionAfterEnd) return null;
    const { cwd, model, tools, contextWithoutSession } = input;
    const args = ['app-server', ...configArgs(input)];
    return codexWarm(program.place.start(program.command, args, { cwd, env: {} }), {
      thread: ownSession(input.sessionRef, 'codex'),
      contextWithoutSession,
      settings: {
        model,
        cwd,
        sandbox: tools?.builtin.length ? 'danger-full-access' : 'read-only',
        approvalPolicy: 'never',
      },
      usage: (thread, totals) => this.#usage.book(thread, totals, model),
    });
  }

  #program({ execution, cwd }: WarmInput): CliProgram | null {
    return cliProgram('codex', execution, this.#bin, () => [cwd]);
  }
}

const UNREACHABLE = 'Codex läuft nur im Computer des Agenten, und der ist gerade nicht erreichbar.';

/** The command line of a run. The prompt is written to standard input. */
export function buildArgs(
  input: Omit<RunInput, 'prompt'>,
  { resume, schemaFile }: { resume: string | null; schemaFile: string | null },
): string[] {
  const { model, cwd, tools, attachments = [] } = input;
  const images = attachments.filter(({ kind }) => kind === 'image');
  return [
    ...['exec', '--json', '--skip-git-repo-check', '-m', model, '-C', cwd],
    ...(tools?.builtin.length ? ['--dangerously-bypass-approvals-and-sandbox'] : ['--sandbox', 'read-only']),
    ...configArgs(input),
    ...(schemaFile ? ['--output-schema', schemaFile] : []),
    // One argument per image: a flag with a separate value would take the next arguments for more images.
    ...images.map(({ path }) => `--image=${path}`),
    ...(resume ? ['resume', resume] : []),
    '-',
  ];
}

/** The run's configuration as arguments. Other agents could read a configuration file. */
export function configArgs({ system, tools, effort }: Omit<RunInput, 'prompt'>): string[] {
  const settings = [
    `developer_instructions=${toml(system)}`,
    `web_search=${toml(tools?.builtin.includes('WebSearch') ? 'live' : 'disabled')}`,
    ...(effort ? [`model_reasoning_effort=${toml(effort)}`] : []),
  ];
  for (const [name, { url, timeout }] of mcpServer(tools)) {
    // These servers check each call themselves, so the CLI need not ask.
    settings.push(
      `mcp_servers.${name}={url=${toml(url)},startup_timeout_sec=30,tool_timeout_sec=${timeout},default_tools_approval_mode="approve"}`,
    );
  }
  return settings.flatMap((setting) => ['-c', setting]);
}

/**
 * Answers one message with one process. If the thread is lost or spoilt, a second process repeats it in a new one,
 * unless the first has already said or done something.
 */
class CodexRun {
  readonly events = new EventQueue();
  readonly #program: CliProgram;
  readonly #input: RunInput;
  readonly #usage: CodexUsage;
  #current: RuntimeProcess | null = null;
  #cancelled = false;
  #hasEnded = false;

  constructor(program: CliProgram, input: RunInput, usage: CodexUsage) {
    this.#program = program;
    this.#input = input;
    this.#usage = usage;
    const own = ownSession(input.sessionRef, 'codex');
    if (input.sessionRef && own === null) this.#startAnew();
    else this.#try(own, input.prompt);
  }

  cancel(): void {
    this.#cancelled = true;
    this.#current?.cancel();
  }

  #startAnew(): void {
    this.#try(null, withContext(this.#input.prompt, this.#input.contextWithoutSession));
  }

  #try(resume: string | null, prompt: string): void {
    const { cwd, jsonSchema, model } = this.#input;
    const schema = jsonSchema ? placeSchema(cwd, this.#program.place, jsonSchema) : null;
    const args = buildArgs(this.#input, { resume, schemaFile: schema?.path ?? null });
    const cli = this.#launch(args, schema);
    // The process may end before it has read all of its input.
    cli.stdin.on('error', () => {});
    cli.stdin.end(prompt.toWellFormed());

    const state = new CodexState(resume);
    let hasActed = false;
    const stderrTail = collectStderr(cli.stderr);
    readLines(cli.stdout, (line) => {
      if (this.#hasEnded) return;
      for (const event of parseCodexLine(readCliLine(line), state)) {
        const known = event.type === 'session' && resume !== null && state.thread === resume;
        hasActed ||= event.type === 'text' || event.type === 'tool';
        if (!known) this.events.push(event);
      }
    });
    cli.on('error', (error) => {
      schema?.remove();
      this.#end(notStarted(error));
    });
    cli.on('close', (code, signal) => {
      schema?.remove();
      if (this.#hasEnded) return;
      if (this.#cancelled) {
        // The turn may have completed before the signal arrived, and its tokens must still be booked.
        const { thread, totals } = state;
        return this.#end(abortedEnd(totals ? { usage: this.#usage.book(thread, totals, model) } : {}));
      }
      const succeeded = code === 0 && state.totals !== null;
      // Check for an exhausted quota first: a repetition in a new thread would hide it and give up the thread.
      const limit = succeeded ? null : codexLimitFromText(state.error ?? '');
      if (resume !== null && !state.activity && code !== 0 && !limit) return this.#tryAgain();
      if (succeeded) return this.#end(this.#done(state));
      const message =
        state.error || stderrTail() || `Codex-CLI beendet (${exitText(code, signal)}) ohne Ergebnis.`;
      const { completionAfterEnd } = this.#program.place;
      const failure = limit ? { message, limit } : codexFailure(message, completionAfterEnd);
      if ('isRefused' in failure && state.thread !== null) {
        const sessionRef = endedSessionRef(sessionRefWith('codex', state.thread));
        this.events.push({ type: 'session', sessionRef });
        if (resume !== null && !hasActed) return this.#tryAgain();
      }
      this.#end({ type: 'error', ...failure });
    });
  }

  /** Starts the process. Throws if the place can't start it. */
  #launch(args: string[], schema: RunFile | null): RuntimeProcess {
    const { place, command } = this.#program;
    try {
      this.#current = place.start(command, args, { cwd: this.#input.cwd, env: {} });
      return this.#current;
    } catch (error) {
      schema?.remove();
      throw error;
    }
  }

  /** Repeats the run in a new thread. Reports failures as events, because no caller could catch them. */
  #tryAgain(): void {
    try {
      this.#startAnew();
    } catch (error) {
      this.#end(notStarted(error));
    }
  }

  #done({ thread, answer, last, totals }: CodexState): RunEnd {
    const { jsonSchema, model } = this.#input;
    const structured = jsonSchema ? withoutOptionalNulls(parseJson(last), jsonSchema) : undefined;
    return {
      type: 'done',
      text: answer.text,
      ...(structured !== undefined && { structured }),
      usage: this.#usage.book(thread, totals, model),
      sessionRef: thread === null ? null : sessionRefWith('codex', thread),
    };
  }

  #end(event: RunEnd): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.events.push(event);
    this.events.close();
  }
}

function notStarted(error: unknown): RunEnd {
  return { type: 'error', message: `Codex-CLI konnte nicht gestartet werden: ${errorText(error)}` };
}

/** Writes the answer's schema into the run folder, where the agent may have created links. */
function placeSchema(runFolder: string, place: Execution, schema: Fields): RunFile {
  const { root, rel } = grokAnchor(runFolder, place);
  const entry = [...rel, '.norv', `schema-${randomHex(8)}.json`];
  createInSafely(root, entry, { data: JSON.stringify(strictSchema(schema)), mode: 0o664 });
  return { path: join(root, ...entry), remove: () => unlinkSafely(root, entry) };
}

import { randomUUID } from 'node:crypto';
import { errorText } from '@norv/shared/errors';
import {
  abortedEnd,
  failedRun,
  type RunEnd,
  type RunError,
  type RunHandle,
  type RunInput,
  type RuntimeAdapter,
  type RuntimeProcess,
  type RunUsage,
  type WarmInput,
  type WarmSession,
} from '../adapter.ts';
import { AnswerText, type CliItem, type CliResult, parseCliLine } from '../claude/stream.ts';
import { type CliProgram, cliProgram } from '../cli-program.ts';
import { EventQueue } from '../event-queue.ts';
import { mcpServer, toml } from '../mcp-servers.ts';
import { collectStderr, exitText, readCliLine, readLines } from '../output.ts';
import type { PriceList } from '../prices.ts';
import { endedSessionRef, ownSession, sessionRefWith, withContext } from '../session-ref.ts';
import { placeConfig, queueStart, type RunFile, randomHex, writeRunFile } from './files.ts';
import {
  BLOCKED,
  CHAT_TOOLS,
  grokFailure,
  grokLimitFromText,
  grokRules,
  grokTool,
  grokToolStart,
} from './tools.ts';
import { acpServers, agentProfile, grokWarm } from './warm.ts';

export interface GrokCliOptions {
  /** The path of the CLI on the host, for development. Without it, Grok runs only in containers. */
  bin?: string;
  prices: PriceList;
  /** The folders on the host that contain all run folders. No agent can replace them. */
  mountRoots?: () => string[];
}

const ENV = { GROK_DISABLE_AUTOUPDATER: '1' };
const UNREACHABLE = 'Grok läuft nur im Computer des Agenten, und der ist gerade nicht erreichbar.';

/** Runs the Grok command line in an agent's container. The container is its only sandbox. */
export class GrokCliAdapter implements RuntimeAdapter {
  readonly name = 'grok-cli';
  readonly #options: GrokCliOptions;

  constructor(options: GrokCliOptions) {
    this.#options = options;
  }

  /** Always ready: the harness order determines which agents can use it. */
  async check(): Promise<{ ready: boolean; hint: string }> {
    return { ready: true, hint: 'läuft im Computer des Agenten' };
  }

  start(input: RunInput): RunHandle {
    const program = this.#program(input);
    if (!program) return failedRun(UNREACHABLE);
    const run = new GrokRun(program, input, this.#options.prices);
    return { events: run.events, cancel: () => run.cancel() };
  }

  warm(input: WarmInput): WarmSession | null {
    const program = this.#program(input);
    // This place returns a run's files only after the process has ended, so its processes can't be kept.
    if (!program || program.place.completionAfterEnd) return null;
    const { place, command } = program;
    const { cwd, model, effort, contextWithoutSession } = input;
    let profile: RunFile;
    try {
      profile = writeRunFile(cwd, place, `norv-profile-${randomHex(8)}.md`, agentProfile(input));
    } catch {
      return null;
    }
    const options = [
      '--no-leader',
      '--always-approve',
      '--agent-profile',
      profile.path,
      ...effortArgs(effort),
    ];
    let cli: RuntimeProcess;
    try {
      cli = place.start(command, ['agent', ...options, 'stdio'], { cwd, env: ENV });
    } catch (error) {
      profile.remove();
      throw error;
    }
    cli.on('close', () => profile.remove());
    return grokWarm(cli, {
      session: ownSession(input.sessionRef, 'grok'),
      contextWithoutSession,
      cwd,
      model,
      mcpServers: acpServers(input),
      estimate: (tokens) => this.#options.prices.estimate(model, tokens),
    });
  }

  #program({ execution }: WarmInput): CliProgram | null {
    const { bin, mountRoots } = this.#options;
    return cliProgram('grok', execution, bin, () => mountRoots?.());
  }
}

/** The command line of a run. The prompt comes from a file, and standard input is not used. */
export function buildArgs(
  { model, cwd, system, tools, effort, jsonSchema }: Omit<RunInput, 'prompt'>,
  { promptFile, newSessionId, resume }: { promptFile: string; newSessionId: string; resume: string | null },
): string[] {
  return [
    ...['--prompt-file', promptFile],
    ...['--output-format', 'streaming-messages-json', '--include-partial-messages'],
    ...['--always-approve', '--trust', '--no-auto-update'],
    ...['-m', model, '--cwd', cwd],
    // Process arguments cannot contain NUL characters, but anybody can write one into the instructions.
    ...['--rules', grokRules(system.replaceAll('\0', ''))],
    ...['--disallowed-tools', BLOCKED.join(',')],
    ...(tools?.builtin.length ? [] : ['--tools', CHAT_TOOLS.join(',')]),
    // Search queries are sent out, too, so only runs with the web search tool may search.
    ...(tools?.builtin.includes('WebSearch') ? [] : ['--disable-web-search']),
    ...effortArgs(effort),
    ...(jsonSchema ? ['--json-schema', JSON.stringify(jsonSchema)] : []),
    ...(resume ? ['-r', resume] : ['-s', newSessionId]),
  ];
}

function effortArgs(effort: RunInput['effort']): string[] {
  return effort ? ['--reasoning-effort', effort] : [];
}

/** The content of `.grok/config.toml`, which lists the run's MCP servers. */
export function grokConfig({ tools }: Pick<RunInput, 'tools'>): string {
  const servers = [...mcpServer(tools)].map(
    ([name, { url, timeout }]) => `
[mcp_servers.${name}]
url = ${toml(url)}
enabled = true
startup_timeout_sec = 30
tool_timeout_sec = ${timeout}
`,
  );
  return `# Von Norvd für diesen Lauf geschrieben — wird danach gelöscht.\n${servers.join('')}`;
}

/** Matches what the CLI prints on standard error before it waits for a sign-in with a browser. */
const WAITS_FOR_LOGIN = /not found locally|To sign in, open this URL/i;

/** Answers one message with one process. If the session is lost, a second process repeats it in a new one. */
class GrokRun {
  readonly events = new EventQueue();
  readonly #program: CliProgram;
  readonly #input: RunInput;
  readonly #prices: PriceList;
  #current: RuntimeProcess | null = null;
  #cancelled = false;
  #hasEnded = false;
  /** Removes the files of the current process, and lets the next run in the same folder start. */
  #cleanUp = () => {};

  constructor(program: CliProgram, input: RunInput, prices: PriceList) {
    this.#program = program;
    this.#input = input;
    this.#prices = prices;
    const own = ownSession(input.sessionRef, 'grok');
    if (input.sessionRef && own === null) this.#startAnew();
    else void this.#try(own, input.prompt);
  }

  cancel(): void {
    this.#cancelled = true;
    if (this.#current) this.#current.cancel();
    else this.#end(abortedEnd());
  }

  #startAnew(): void {
    void this.#try(null, withContext(this.#input.prompt, this.#input.contextWithoutSession));
  }

  /** Repeats the run in a new session, because the old one is lost. */
  #tryAgain(): void {
    this.#cleanUp();
    this.#current = null;
    this.#startAnew();
  }

  async #try(resume: string | null, prompt: string): Promise<void> {
    const { cwd } = this.#input;
    const { place, command } = this.#program;
    const { free, leave } = queueStart(cwd);
    this.#cleanUp = leave;
    await free;
    if (this.#hasEnded) return;

    let promptFile: string;
    try {
      promptFile = this.#writeFiles(prompt, leave);
    } catch (error) {
      return this.#end({
        type: 'error',
        message: `Grok: Konfiguration nicht geschrieben (${errorText(error)})`,
      });
    }
    const session = resume ?? randomUUID();
    if (resume === null) this.events.push({ type: 'session', sessionRef: sessionRefWith('grok', session) });
    try {
      const args = buildArgs(this.#input, { promptFile, newSessionId: session, resume });
      const cli = place.start(command, args, { cwd, env: ENV });
      this.#current = cli;
      cli.stdin.on('error', () => {});
      cli.stdin.end();
      this.#follow(cli, session, resume !== null, leave);
    } catch (error) {
      this.#end(notStarted(error));
    }
  }

  /**
   * Writes the configuration and the prompt, and returns the path of the prompt. If writing fails, the end of the run
   * removes the files that were already written.
   */
  #writeFiles(prompt: string, leave: () => void): string {
    const { cwd } = this.#input;
    const { place } = this.#program;
    const files: RunFile[] = [];
    this.#cleanUp = () => {
      for (const file of files) file.remove();
      leave();
    };
    files.push(placeConfig(cwd, place, grokConfig(this.#input)));
    const file = writeRunFile(cwd, place, `prompt-${randomHex(8)}.md`, prompt.toWellFormed());
    files.push(file);
    return file.path;
  }

  /** Reads the output of the process until it ends. Calls `started` as soon as the CLI has read its configuration. */
  #follow(cli: RuntimeProcess, session: string, resumed: boolean, started: () => void): void {
    const answer = new AnswerText();
    /** Whether the model has done anything. If not, the run can safely be repeated. */
    let hasWorked = false;
    /** Whether the CLI waits for a sign-in with a browser. */
    let waitsForLogin = false;
    /** Whether the CLI has reported its result. */
    let hasResult = false;
    /**
     * A result that is reported only when the process has ended, because the place returns the run's files only then.
     */
    let delayedResult: RunEnd | null = null;

    const stderrTail = collectStderr(cli.stderr, (tail) => {
      if (hasWorked || waitsForLogin || hasResult || !WAITS_FOR_LOGIN.test(tail)) return;
      waitsForLogin = true;
      cli.cancel();
    });
    readLines(cli.stdout, (line) => {
      if (hasResult) return;
      const json = readCliLine(line);
      hasWorked ||= json.type === 'assistant' || json.type === 'stream_event';
      if (hasWorked) started();
      for (const item of parseCliLine(json, answer.sawDelta)) {
        if (item.type === 'ready') started();
        if (item.type !== 'result') {
          this.#take(item, answer);
          continue;
        }
        hasResult = true;
        const { result } = item;
        if (resumed && !hasWorked && this.#lostSession(result)) return this.#tryAgain();
        const end = this.#endOf(result, answer, session);
        if (end.type === 'error' && end.isRefused) {
          // The session keeps what the vendor has refused, so every later turn would fail too.
          this.events.push({ type: 'session', sessionRef: endedSessionRef(sessionRefWith('grok', session)) });
        }
        if (end.type === 'done' && this.#program.place.completionAfterEnd) delayedResult = end;
        else this.#end(end);
      }
    });
    cli.on('error', (error) => this.#end(delayedResult ?? notStarted(error)));
    cli.on('close', (code, signal) => {
      if (delayedResult) return this.#end(delayedResult);
      if (hasResult || this.#hasEnded) return;
      if (this.#cancelled) return this.#end(abortedEnd());
      if (waitsForLogin && !resumed)
        return this.#end(this.#failure('Grok verlangt eine Anmeldung (Browser-Login).'));
      const tail = stderrTail();
      if (resumed && !hasWorked && !grokLimitFromText(tail)) return this.#tryAgain();
      this.#end(this.#failure(tail || `Grok-CLI beendet (${exitText(code, signal)}) ohne Ergebnis.`));
    });
  }

  #take(item: Exclude<CliItem, { type: 'result' }>, answer: AnswerText): void {
    switch (item.type) {
      case 'text':
        this.events.push({ type: 'text', delta: answer.add(item) });
        break;
      case 'turn':
        answer.startCall();
        break;
      case 'tool': {
        const tool = grokTool(item.name, item.input);
        if (tool) this.events.push({ type: 'tool', ...tool });
        break;
      }
      case 'toolStart': {
        const name = grokToolStart(item.name);
        if (name) this.events.push({ type: 'toolStart', name });
        break;
      }
      case 'ready':
      case 'thinking':
        this.events.push(item);
        break;
      case 'toolEnd':
      case 'limit':
      case 'output':
      case 'compacted':
      case 'waiting':
      // Grok reports an exhausted quota only in error texts, and the other lines come only from Claude.
    }
  }

  #lostSession(result: CliResult): boolean {
    if (!result.isError || this.#cancelled || grokLimitFromText(result.error)) return false;
    return /session|not found|resume/i.test(result.error);
  }

  #failure(message: string): RunError {
    return grokFailure(message, this.#program.place.completionAfterEnd);
  }

  #endOf(result: CliResult, answer: AnswerText, session: string): RunEnd {
    const usage = this.#usage(result);
    if (this.#cancelled) return abortedEnd({ usage });
    if (result.isError) return { ...this.#failure(result.error), usage };
    const { structured } = result;
    return {
      type: 'done',
      text: answer.text || result.text,
      ...(structured !== undefined && { structured }),
      usage,
      sessionRef: sessionRefWith('grok', result.sessionRef ?? session),
    };
  }

  /** The usage of a run. With a subscription Grok reports no price, so it is estimated from the tokens. */
  #usage({ usage }: CliResult): RunUsage {
    const { tokensIn, tokensOut, cacheRead, usd } = usage;
    const model = usage.model ?? this.#input.model;
    if (usd > 0) return { ...usage, model, estimated: false };
    const tokens = { input: tokensIn - cacheRead, cache: cacheRead, output: tokensOut };
    return { ...usage, model, usd: this.#prices.estimate(model, tokens), estimated: true };
  }

  #end(event: RunEnd): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.#cleanUp();
    this.events.push(event);
    this.events.close();
  }
}

function notStarted(error: unknown): RunError {
  return { type: 'error', message: `Grok-CLI konnte nicht gestartet werden: ${errorText(error)}` };
}

import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorText } from '@norv/shared/errors';
import {
  abortedEnd,
  type Execution,
  type RunEnd,
  type RunHandle,
  type RunInput,
  type RuntimeAdapter,
  type RuntimeProcess,
  type WarmInput,
  type WarmSession,
} from '../adapter.ts';
import { EventQueue } from '../event-queue.ts';
import { assertRealFolder, claudeEnv, hostPlace } from '../host-place.ts';
import { collectStderr, exitText, readLines } from '../output.ts';
import { PriceList } from '../prices.ts';
import { ownSession, withContext } from '../session-ref.ts';
import { buildArgs, mcpConfigAsFile, runEnv, STREAM_INPUT, stdinFor } from './args.ts';
import { ClaudeTurn, type CliResult, LiveCost } from './stream.ts';
import { ClaudeWarm } from './warm.ts';

export interface ClaudeCliOptions {
  /** The path or name of the CLI on the host. */
  bin?: string;
  /** Whether runs on the host use the daemon's `ANTHROPIC_API_KEY` instead of the subscription. */
  keepApiKey?: boolean;
  /** Additional arguments for every run. */
  extraArgs?: string[];
  /** Whether the CLI stores its login in the system's key chain, where checking for it is expensive. */
  keychainLogin?: boolean;
}

/**
 * Runs the Claude command line, on the host or in an agent's container. A conversation continues even if its process,
 * its place or its login changes.
 */
export class ClaudeCliAdapter implements RuntimeAdapter {
  readonly name = 'claude-cli';
  readonly attachments = { image: true, pdf: true };
  hostLogin: (() => Record<string, string> | null) | null = null;
  /** The prices for estimating the costs of a run while it goes on. */
  prices = new PriceList();
  /** The folders on the host that contain all run folders. No agent can replace them. */
  mountRoots: () => string[] = () => [];

  readonly #options: Required<ClaudeCliOptions>;
  /** The version of the CLI on the host, such as "2.1.0 (Claude Code)", once `check` has read it. */
  #hostVersion: string | undefined;

  constructor({
    bin = 'claude',
    keepApiKey = false,
    extraArgs = [],
    keychainLogin = process.platform === 'darwin',
  }: ClaudeCliOptions = {}) {
    this.#options = { bin, keepApiKey, extraArgs, keychainLogin };
  }

  /** Whether the CLI is installed. It may still lack a login. Once it was found, later calls don't start it again. */
  async check(): Promise<{ ready: boolean; hint: string }> {
    const { bin, keepApiKey } = this.#options;
    try {
      const options = { env: claudeEnv(keepApiKey), timeout: 10_000, cwd: '/' };
      this.#hostVersion ??= (await promisify(execFile)(bin, ['--version'], options)).stdout.trim();
      return { ready: true, hint: `claude ${this.#hostVersion}` };
    } catch {
      const hint = 'Claude Code ist nicht installiert, oder Norvd findet es nicht (Hilfe: D301).';
      return { ready: false, hint };
    }
  }

  hasOwnLogin(): boolean {
    const { CLAUDE_CODE_OAUTH_TOKEN, ANTHROPIC_API_KEY, CLAUDE_CONFIG_DIR } = process.env;
    const { keepApiKey, keychainLogin } = this.#options;
    if (CLAUDE_CODE_OAUTH_TOKEN || (keepApiKey && ANTHROPIC_API_KEY) || keychainLogin) return true;
    return existsSync(join(CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), '.credentials.json'));
  }

  /** Whether a run can be repeated with the CLI's own login after the vault's was refused. */
  canFallBackToOwnLogin(): boolean {
    return Object.keys(this.#hostEnv()).length > 0 && this.hasOwnLogin();
  }

  start(input: RunInput): RunHandle {
    const run = new ClaudeRun(this, input);
    return { events: run.events, cancel: () => run.cancel() };
  }

  warm(input: WarmInput): WarmSession | null {
    // This place returns a run's files only after the process has ended, so its processes can't be kept.
    if (input.execution?.completionAfterEnd) return null;
    const own = ownSession(input.sessionRef, 'claude');
    const session = own ?? randomUUID();
    const cli = this.launch({ ...input, sessionRef: own }, session, { stayOpen: true });
    return new ClaudeWarm(cli, session, {
      fresh: own === null,
      newCost: () => new LiveCost(this.prices, input.model),
    });
  }

  /** Starts the CLI in the run's place. Throws if the place can't start it. */
  launch(
    input: Omit<RunInput, 'prompt'>,
    sessionId: string,
    { ownLogin = false, stayOpen = false } = {},
  ): RuntimeProcess {
    const { execution: place = this.#host(input, ownLogin), cwd, tools } = input;
    const { bin, extraArgs } = this.#options;
    const command = [...buildArgs(input, sessionId), ...extraArgs];
    if (stayOpen) command.splice(1, 0, ...STREAM_INPUT);
    const { args, secretFile } = mcpConfigAsFile(command);
    const inContainer = place.location === 'container';
    const env = runEnv(tools, inContainer ? place.claudeVersion : this.#hostVersion?.split(' ')[0]);
    return place.start(inContainer ? 'claude' : bin, args, { cwd, env, secretFile });
  }

  #host({ extraFolders = [] }: Pick<RunInput, 'extraFolders'>, ownLogin: boolean): Execution {
    const mountRoots = this.mountRoots();
    for (const folder of extraFolders) assertRealFolder(folder, mountRoots);
    const login = ownLogin ? {} : this.#hostEnv();
    return hostPlace({ env: { ...claudeEnv(this.#options.keepApiKey), ...login }, mountRoots });
  }

  /**
   * The variables with the vault's login. They override any other login, such as an outdated variable of the daemon.
   */
  #hostEnv(): Record<string, string> {
    return this.hostLogin?.() ?? {};
  }
}

/** One process that tries to answer a run's message. */
interface Attempt {
  /** Counts from 0. */
  number: number;
  /** The run's input. `sessionRef` is Claude's own session id or null. */
  input: RunInput;
  /** The id for a new session, if the attempt resumes none. */
  newSession?: string;
  /** Whether to use the CLI's own login instead of the vault's. */
  ownLogin?: boolean;
}

/**
 * Answers one message with one process. If the session is lost or the login is refused, a second process repeats it.
 */
class ClaudeRun {
  readonly events = new EventQueue();
  readonly #adapter: ClaudeCliAdapter;
  #current: RuntimeProcess | null = null;
  #cancelled = false;

  constructor(adapter: ClaudeCliAdapter, input: RunInput) {
    this.#adapter = adapter;
    const own = ownSession(input.sessionRef, 'claude');
    const foreign = input.sessionRef && own === null;
    this.#try({ number: 0, input: foreign ? startingAnew(input) : { ...input, sessionRef: own } });
  }

  cancel(): void {
    this.#cancelled = true;
    this.#current?.cancel();
  }

  #try(attempt: Attempt): void {
    const { number, input, newSession = randomUUID(), ownLogin } = attempt;
    const session = input.sessionRef ?? newSession;
    const message = stdinFor(input);
    const cli = this.#adapter.launch(input, session, { ownLogin });
    this.#current = cli;
    // The process may end before it has read all of its input.
    cli.stdin.on('error', () => {});
    cli.stdin.end(message);
    if (number === 0) this.events.push({ type: 'session', sessionRef: session });

    const turn = new ClaudeTurn(
      (event) => this.events.push(event),
      new LiveCost(this.#adapter.prices, input.model),
    );
    const stderrTail = collectStderr(cli.stderr);
    let hasEnded = false;
    /**
     * A result that is reported only when the process has ended, because the place returns the run's files only then.
     */
    let delayedResult: RunEnd | null = null;
    const end = (event: RunEnd) => {
      if (hasEnded) return;
      hasEnded = true;
      if (event.type === 'done' && input.execution?.completionAfterEnd) delayedResult = event;
      else this.#end(event);
    };

    readLines(cli.stdout, (line) => {
      const result = hasEnded ? null : turn.read(line);
      if (!result) return;
      if (this.#tryAgain(attempt, turn, result)) hasEnded = true;
      else end(this.#cancelled ? turn.cancelledEnd(result, session) : turn.end(result, session));
    });
    cli.on('error', (error) => {
      end(notStarted(error));
      if (delayedResult) this.#end(delayedResult);
    });
    cli.on('close', (code, signal) => {
      if (delayedResult) this.#end(delayedResult);
      const costs = turn.estimatedCosts(session);
      if (this.#cancelled) return end(abortedEnd(costs));
      const message = `CLI beendet (${exitText(code, signal)}) ohne Ergebnis. ${stderrTail()}`.trim();
      end({ type: 'error', message, ...costs, ...turn.limit });
    });
  }

  /**
   * Starts another attempt if one can help, and returns whether it did. Reports failures as events, because no caller
   * could catch them.
   */
  #tryAgain(attempt: Attempt, turn: ClaudeTurn, result: CliResult): boolean {
    try {
      const next = this.#next(attempt, turn, result);
      if (!next) return false;
      if (next.newSession) this.events.push({ type: 'session', sessionRef: next.newSession });
      this.#try(next);
    } catch (error) {
      this.#end(notStarted(error));
    }
    return true;
  }

  /** Returns the attempt that may succeed after this one failed, or null. */
  #next({ number, input, ownLogin }: Attempt, turn: ClaudeTurn, result: CliResult): Attempt | null {
    if (!result.isError || this.#cancelled) return null;
    if (number === 0 && input.sessionRef && /no conversation found/i.test(result.error)) {
      return { number: 1, input: startingAnew(input), newSession: randomUUID() };
    }
    // Don't repeat a run that has called a tool: the action would happen twice.
    const canRepeat = turn.isRepeatable && !ownLogin && !input.execution && !input.noLoginFallback;
    if (!canRepeat || !turn.isLoginRefused(result) || !this.#adapter.canFallBackToOwnLogin()) return null;
    console.warn(
      '[norvd] Claude: Token aus dem Tresor abgelehnt — Lauf mit dem eigenen Login der CLI wiederholt. Token in Norvd erneuern.',
    );
    // The CLI's own login can resume the same session. A new session gets another id, because the refused attempt may
    // already have used the first one.
    return {
      number: number + 1,
      input,
      ownLogin: true,
      ...(!input.sessionRef && { newSession: randomUUID() }),
    };
  }

  #end(event: RunEnd): void {
    this.events.push(event);
    this.events.close();
  }
}

/** Starts a new session, with the conversation so far before the prompt. */
function startingAnew(input: RunInput): RunInput {
  return { ...input, sessionRef: null, prompt: withContext(input.prompt, input.contextWithoutSession) };
}

function notStarted(error: unknown): RunEnd {
  return { type: 'error', message: `CLI konnte nicht gestartet werden: ${errorText(error)}` };
}

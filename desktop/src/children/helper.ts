/**
 * The native helper, with which agents operate this Mac. The app starts it from its own bundle, so that macOS treats
 * the helper's permissions as the app's. The helper finds the daemon or the node service through files that these
 * write, and reconnects by itself when they restart.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export interface HelperOptions {
  program: string;
  dataDir: string;
  isQuitting: () => boolean;
  /** Whether the node service is running. The helper then prefers it to the daemon. */
  hasNode: () => boolean;
}

const RESTART_MS = 5000;
/** The exit code of a helper that was replaced by that of another copy of the app. */
const REPLACED = 3;

export class Helper {
  readonly #options: HelperOptions;
  #child: ChildProcess | null = null;
  /** Whether the running helper prefers the node service. */
  #prefersNode = false;

  constructor(options: HelperOptions) {
    this.#options = options;
  }

  start(): void {
    const { program, hasNode, isQuitting } = this.#options;
    if (!existsSync(program)) {
      console.warn(`[norv] Norvd-Helfer fehlt (${program}) — Mein Rechner ist aus`);
      return;
    }
    this.#prefersNode = hasNode();
    const child = spawn(program, [], {
      env: { ...process.env, NORV_HELPER_TOKEN_FILE: this.#tokenFiles().join(':') },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    this.#child = child;
    child.on('error', (error) => {
      console.warn(`[norv] Norvd-Helfer: ${error.message}`);
      // A process that could not be started may emit no `exit` event.
      if (child.pid === undefined && this.#child === child) this.#child = null;
    });
    child.on('exit', (code) => {
      if (this.#child !== child) return;
      this.#child = null;
      if (code === REPLACED) return;
      setTimeout(() => !isQuitting() && !this.#child && this.start(), RESTART_MS).unref();
    });
  }

  stop(): void {
    const child = this.#child;
    this.#child = null;
    child?.kill('SIGTERM');
  }

  /**
   * Restarts the helper if it should now connect to another service first. A helper that waits for its restart
   * chooses the service then.
   */
  follow(): void {
    if (!this.#child || this.#prefersNode === this.#options.hasNode()) return;
    this.stop();
    this.start();
  }

  /**
   * The files with the address and token of each service, in order of preference. The helper uses the first one that
   * exists.
   */
  #tokenFiles(): string[] {
    const { dataDir } = this.#options;
    const daemon = join(dataDir, 'helper.json');
    const node = join(dataDir, 'node/helper.json');
    const own = this.#prefersNode ? [node, daemon] : [daemon, node];
    // The last file belongs to a node that was started in a terminal.
    return [...own, join(homedir(), '.norv-node/helper.json')];
  }
}

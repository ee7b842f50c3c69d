/**
 * The node service, which lends this Mac to the server that the window shows. It signs in with the app's own pairing,
 * and runs as long as that connection is shown. After a crash it is restarted, with growing delays.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { NODE_FOLDER } from '@norv/shared/installation/package-check';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import { nodeForNorvd } from './runtime.ts';

export interface NodeOptions {
  rootDir: string;
  dataDir: string;
  /** Variables for the service in addition to the app's environment. */
  environment: Record<string, string>;
  isQuitting: () => boolean;
  /** Called after the service was started or stopped on purpose. */
  onChange: () => void;
}

/** One process of the service, from the decision to start it until it has closed. */
interface Run {
  key: string;
  child: ChildProcess | null;
}

const KILL_MS = 4000;
/** A service that ran at least this long does not count as a failed start. */
const STABLE_MS = 60_000;
const RESTART_MS = 5000;
const RESTART_MAX_MS = 300_000;
/** Differs from the port of a node that was started in a terminal, so that both can run. */
const MCP_PORT = '4338';

export class NodeService {
  readonly #options: NodeOptions;
  #run: Run | null = null;
  /** The connection for which the service runs, or waits for its restart. */
  #key: string | null = null;
  #failedStarts = { key: '', count: 0 };
  /** Resolves when the last process has ended. Until then that process holds the lock of the folder. */
  #closed: Promise<void> = Promise.resolve();

  constructor(options: NodeOptions) {
    this.#options = options;
  }

  get folder(): string {
    return join(this.#options.dataDir, NODE_FOLDER);
  }

  isRunning(): boolean {
    return this.#run !== null;
  }

  /** Stops the service unless it runs for this connection. */
  stopOther(store: Profile, profile: ProfileRecord): void {
    if (this.#key !== null && this.#key !== nodeKey(store, profile)) this.sync(null, null);
  }

  /** Starts, keeps or stops the service. `profile` is the server that is shown, or null for none. */
  sync(store: Profile | null, profile: ProfileRecord | null): void {
    // The person has switched to another connection meanwhile.
    if (profile && store?.active()?.id !== profile.id) return;
    const key = store && profile ? nodeKey(store, profile) : null;
    if (key === this.#key && (key === null || this.#run)) return;
    this.stop();
    if (store && profile && key) this.#begin(store, profile, key);
    this.#options.onChange();
  }

  stop(): void {
    const child = this.#run?.child;
    this.#run = null;
    this.#key = null;
    if (!child) return;
    child.kill('SIGTERM');
    const timer = setTimeout(() => child.kill('SIGKILL'), KILL_MS).unref();
    child.once('close', () => clearTimeout(timer));
  }

  #begin(store: Profile, profile: ProfileRecord, key: string): void {
    const config = nodeConfig(store, profile);
    if (!(config.route === 'nostr' ? config.sk : config.token)) {
      console.warn('[norv] Knoten: Kopplung ohne Zugangsdaten — Mein Rechner bleibt aus');
      return;
    }
    if (this.#failedStarts.key !== key) this.#failedStarts = { key, count: 0 };
    const run: Run = { key, child: null };
    this.#run = run;
    this.#key = key;
    void this.#closed.then(() => {
      if (this.#run !== run || this.#options.isQuitting()) return;
      this.#closed = this.#start(run, profile.name, JSON.stringify(config)).then(() => {
        if (this.#run === run) this.#restartLater(store, run);
      });
    });
  }

  /** Starts the process. Resolves when it has ended or could not be started. */
  #start(run: Run, serverName: string, config: string): Promise<void> {
    const { rootDir, environment } = this.#options;
    const log = this.#openLog();
    log.write(
      `\n── ${new Date().toISOString()} Norvd-App meldet diesen Mac bei ${serverName} als Knoten an ──`,
    );
    const begun = Date.now();
    return new Promise<void>((resolve) => {
      const fail = (error: unknown) => {
        log.write(`── Knoten startet nicht: ${errorText(error)} ──`);
        resolve();
      };
      try {
        const child = spawn(nodeForNorvd(rootDir), [join(rootDir, 'server/dist/norvd.cjs'), 'node', 'run'], {
          cwd: rootDir,
          env: {
            ...process.env,
            ...environment,
            NORV_NODE_DIR: this.folder,
            NORV_NODE_CONFIG: config,
            NORV_NODE_MCP_PORT: MCP_PORT,
            NORV_NODE_HELPER_PORT: '0',
          },
          stdio: ['ignore', log.output, log.output],
        });
        run.child = child;
        // A process that could not be started may emit no `close` event.
        child.on('error', (error) => child.pid === undefined && fail(error));
        child.on('close', (code, signal) => {
          if (child.pid === undefined) return;
          log.write(`── Knoten beendet (${signal ?? `Code ${code}`}) ──`);
          resolve();
        });
      } catch (error) {
        fail(error);
      }
    }).then(() => {
      log.close();
      const { count } = this.#failedStarts;
      if (this.#run === run) this.#failedStarts.count = Date.now() - begun > STABLE_MS ? 0 : count + 1;
    });
  }

  #restartLater(store: Profile, run: Run): void {
    this.#run = null;
    const delay = restartDelay(this.#failedStarts.count);
    setTimeout(() => {
      if (this.#options.isQuitting() || this.#key !== run.key || this.#run) return;
      this.#key = null;
      try {
        this.sync(store, store.active());
      } catch (error) {
        console.warn(`[norv] Knoten: ${errorText(error)}`);
      }
    }, delay).unref();
  }

  /** Opens the log file. The service writes to it directly, so that it does not depend on a pipe to this app. */
  #openLog(): { output: number | 'ignore'; write: (line: string) => void; close: () => void } {
    try {
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      const file = openSync(join(this.folder, 'node.log'), 'a', 0o600);
      const write = (line: string) => {
        try {
          writeSync(file, `${line}\n`);
        } catch (error) {
          console.warn(`[norv] Knoten-Log: ${errorText(error)}`);
        }
      };
      return { output: file, write, close: () => closeSync(file) };
    } catch (error) {
      console.warn(`[norv] Knoten-Log: ${errorText(error)}`);
      return { output: 'ignore', write: () => {}, close: () => {} };
    }
  }
}

/** The delay before a restart after this many failed starts in a row. */
function restartDelay(failedStarts: number): number {
  return Math.min(RESTART_MAX_MS, RESTART_MS * 2 ** Math.min(failedStarts, 6));
}

/**
 * Identifies a connection with its login. After a new token, for example after a data move, the key differs and the
 * service is restarted.
 */
function nodeKey(store: Profile, profile: ProfileRecord): string {
  const parts = [profile.id, profile.address, store.token(profile) ?? '', store.sk(profile) ?? ''];
  return createHash('sha256').update(parts.join('|')).digest('hex');
}

/** The configuration that the service reads in place of its own pairing file. It contains secrets, so never log it. */
function nodeConfig(store: Profile, profile: ProfileRecord) {
  return {
    address: profile.address,
    route: profile.route === 'nostr' ? 'nostr' : 'direct',
    token: store.token(profile) ?? '',
    sk: store.sk(profile) ?? '',
    deviceId: profile.deviceId ?? '',
    name: `${hostname().replace(/\.local$/, '')} (Norvd-App)`,
  };
}

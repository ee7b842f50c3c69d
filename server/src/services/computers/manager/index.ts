/**
 * Keeps one container per computer key on one docker target.
 *
 * `init` asks Docker, adopts the running containers (`adopt.ts`) and prepares the image (`image.ts`). `ensure` reuses a
 * computer (`ensure.ts`) or starts it (`start.ts`), `holdComputer` keeps it for a run, and an unused one stops
 * (`idle.ts`).
 *
 * Docker is the durable truth: the records live in memory, and containers outlive the daemon. Only a person's control
 * of a computer is stored. Per key, starts and endings never overlap. An ending (`stop.ts`) interrupts the start under
 * way, and `ensure` waits for all endings.
 */

import type { Readable } from 'node:stream';
import type { ServerEvent } from '@norv/shared/events';
import type { Computer, ComputerOverview } from '@norv/shared/records/computer';
import { OWNER_ID } from '@norv/shared/team/people';
import { DOCKER_APP } from '#base/machine-name.ts';
import { paste } from '../control/paste.ts';
import type { Pasted, PasteKind } from '../control/types.ts';
import { DEFAULT_INSTANCE } from '../instance.ts';
import { isOutsideKey, keyAgent, keyUser } from '../keys.ts';
import type { MacFolderProbe } from '../mac-folders.ts';
import { cdpEndpoint, cdpHeaders, cdpOk, runningState } from '../screens/browser.ts';
import { guardCdp } from '../screens/guard.ts';
import { adoptContainers, removeHelperLeftovers } from './adopt.ts';
import { DOCKER_MS, type DockerTarget, localTarget } from './docker.ts';
import { ensureComputer, refuseIfGone } from './ensure.ts';
import { checkIdle } from './idle.ts';
import { ensureImage, imageHash } from './image.ts';
import { ensureOutside } from './outside.ts';
import { probeReadable } from './probe.ts';
import { currentHash } from './run-args.ts';
import { clearIdle, removeAbandonedVolumes } from './stop.ts';
import type { ComputerConfig, EnsureOptions, RuntimeState } from './types.ts';

const VERSION_MS = 10_000;
const INIT_RETRY_MS = 30_000;

export class ComputerManager {
  readonly cfg: ComputerConfig;
  readonly target: DockerTarget;
  readonly instance: string;
  /** Resolves when the first `init` has adopted the running containers or has given up. */
  readonly ready: Promise<void>;

  /** The records by computer key, in the order of their first use. */
  readonly computer = new Map<string, RuntimeState>();
  /** By key, the last pending stop, removal, reset or discard. Kept apart because it may outlive the record. */
  readonly endings = new Map<string, Promise<void>>();
  /** The `init` under way. Never rejects. */
  adopting?: Promise<void>;
  /** The image preparation that is under way or has succeeded. */
  building?: Promise<void>;
  /** Whether the image is still to be pulled or built, which takes minutes. */
  lacksImage = false;
  /** Keys whose profile could not be copied, so that their containers mount the legacy volume. */
  readonly legacyProfile = new Set<string>();
  /** Keys whose profile has been moved or needs no move. */
  readonly profileMigrated = new Set<string>();
  /** Keys whose files could not be moved. Their old containers stay until the daemon restarts. */
  readonly filesMigrationFailed = new Set<string>();
  /** The outside keys that have had a container on this Docker. */
  readonly outsideSeen = new Set<string>();
  /** The folders that were reported as impossible to mount. */
  readonly unmountableLogged = new Set<string>();

  readonly #emit: (event: ServerEvent) => void;
  #availability: { available: boolean; hint: string | null } = { available: false, hint: 'wird geprüft…' };
  #image?: string;
  #docker: 'unasked' | 'silent' | 'answered' = 'unasked';
  #retryTimer?: NodeJS.Timeout;
  #isShutDown = false;
  #markReady = () => {};

  /** Touches nothing in Docker. */
  constructor(cfg: ComputerConfig, emit: (event: ServerEvent) => void) {
    this.cfg = cfg;
    this.target = cfg.target ?? localTarget(cfg.dockerBin);
    this.instance = cfg.instance || DEFAULT_INSTANCE;
    this.#emit = emit;
    this.ready = new Promise((resolve) => {
      this.#markReady = resolve;
    });
  }

  // Availability and records

  /** The image of every container. Its name is computed on first use, which keeps the daemon's start short. */
  get image(): string {
    this.#image ??= this.cfg.image || `norv-computer:${imageHash(this.cfg.imageDir)}`;
    return this.#image;
  }

  get available(): boolean {
    return this.#availability.available;
  }

  status(): ComputerOverview {
    return { ...this.#availability, list: [...this.computer.values()].map(({ info }) => info) };
  }

  /** The state of the key's computer; `off` for a key without a record. */
  info(key: string): Computer {
    return this.computer.get(key)?.info ?? this.#initialInfo(key);
  }

  /** The key's record, which is created if there is none. */
  runtime(key: string): RuntimeState {
    const state = this.computer.get(key) ?? initialState(this.#initialInfo(key));
    this.computer.set(key, state);
    return state;
  }

  /** The key's record, if any. Creates it for a computer that a person has controlled since before the restart. */
  known(key: string): RuntimeState | undefined {
    return this.info(key).control === 'human' ? this.runtime(key) : this.computer.get(key);
  }

  /** Changes the record and tells the clients. Does nothing without a record, so a removed computer stays gone. */
  setInfo(key: string, patch: Partial<Computer>): Computer {
    const state = this.computer.get(key);
    if (!state) return this.#initialInfo(key);
    const former = controllerOf(state.info);
    state.info = { ...state.info, ...patch };
    const controller = controllerOf(state.info);
    if (controller !== former) this.cfg.saveController?.(key, controller);
    this.#emit({ type: 'computer.updated', computer: state.info });
    return state.info;
  }

  setAvailable(available: boolean, hint: string | null): void {
    if (available === this.#availability.available && hint === this.#availability.hint) return;
    this.#availability = { available, hint };
    this.#emit({ type: 'computer.availability', available, hint });
  }

  // Start-up and shutdown

  /**
   * Asks Docker and adopts its containers. Waits neither for outdated containers nor for the image. Repeats itself
   * until Docker has answered; after that it does nothing, because a second adoption would end running runs.
   */
  init(): Promise<void> {
    if (this.#docker !== 'answered') {
      this.adopting ??= this.#initOnce()
        .catch((error) => console.error('[computer] Start fehlgeschlagen', error))
        .finally(() => {
          this.adopting = undefined;
          this.#markReady();
        });
    }
    return this.adopting ?? Promise.resolve();
  }

  /** Tries again later what makes computers unavailable. Does nothing if an attempt is planned already. */
  retryLater(ms: number): void {
    if (this.#isShutDown) return;
    this.#retryTimer ??= setTimeout(() => {
      this.#retryTimer = undefined;
      void this.#retry();
    }, ms).unref();
  }

  /** Clears all timers. Containers keep running. */
  shutdown(): void {
    this.#isShutDown = true;
    clearTimeout(this.#retryTimer);
    for (const state of this.computer.values()) clearIdle(state);
  }

  // Life cycle

  /**
   * Starts the key's computer or reuses the running one. A run calls `holdComputer` right afterwards, without an
   * `await` in between. Throws `ComputerRefusedError` if the run must not start at all, and the hint if computers are
   * unavailable.
   */
  async ensure(key: string, options: EnsureOptions = {}): Promise<Computer> {
    // Runs are sent to a node only while it reports that its Docker is running.
    const isWorthRetry = options.retry || !this.target.local;
    if (isWorthRetry && !this.available) await this.#retry();
    await this.adopting;
    if (!this.available) throw new Error(this.#availability.hint || 'Docker nicht verfügbar');
    refuseIfGone(this, key);

    const state = this.runtime(key);
    state.ensuring++;
    clearIdle(state);
    try {
      return await (isOutsideKey(key) ? ensureOutside : ensureComputer)(this, key, state, options);
    } finally {
      state.ensuring--;
      checkIdle(this, key);
    }
  }

  inUse(key: string): boolean {
    return (this.computer.get(key)?.active ?? 0) > 0;
  }

  /** Whether a person works on the computer's open page, or it is needed later. */
  needsPage(key: string): boolean {
    return this.info(key).control === 'human' || this.cfg.isPageNeeded?.(key) === true;
  }

  /** Whether the key's container lacks changes, such as a new project's folder, only because it is in use. */
  keepsOldContainer(key: string): boolean {
    const config = this.computer.get(key)?.config;
    return this.inUse(key) && config !== undefined && config !== currentHash(this, key);
  }

  // Docker calls and mounts

  /** Runs a docker command and returns its standard output. */
  docker(args: string[], timeoutMs = DOCKER_MS): Promise<string> {
    return this.target.exec(args, timeoutMs);
  }

  /** Whether containers can read a folder of this machine; null if that cannot be checked. */
  probeReadable(folder: string, ms = 20_000, id = 'downloads'): Promise<MacFolderProbe | null> {
    return probeReadable(this, folder, ms, id);
  }

  // Screen and browser

  /** Whether the browser answers now. Never fails. */
  cdpOk(state: RuntimeState): Promise<boolean> {
    return cdpOk(state);
  }

  /**
   * Throws `UnguardedCdpError` if the remote control is open, or if the container cannot tell. The owner's computers
   * always pass.
   */
  guardCdp(key: string, state: RuntimeState): Promise<void> {
    return guardCdp(this, key, state);
  }

  /** The address of the browser's remote control while the computer runs. */
  cdpUrl(key: string): string | null {
    return cdpEndpoint(runningState(this, key))?.url ?? null;
  }

  /** The headers that every request to that address needs. They hold the container's secret. */
  cdpHeaders(key: string): Record<string, string> {
    return cdpHeaders(runningState(this, key)?.vncSecret);
  }

  vncPort(key: string): number | null {
    return runningState(this, key)?.vncPort ?? null;
  }

  vncSecret(key: string): string | null {
    return runningState(this, key)?.vncSecret ?? null;
  }

  // Takeover

  /**
   * Puts a text or a picture into the clipboard, or stores a file and puts its path there. Rejects unless a person has
   * control.
   */
  paste(key: string, kind: PasteKind, name: string, body: Readable, size: number): Promise<Pasted> {
    return paste(this, key, { kind, name, body, size });
  }

  /** The state of a computer that is off. A person who had control before the daemon's restart still has it. */
  #initialInfo(key: string): Computer {
    const controlledBy = this.cfg.controller?.(key) ?? null;
    return {
      agentId: keyAgent(key),
      userId: keyUser(key),
      status: 'off',
      hint: null,
      since: null,
      ...(controlledBy === null ? { control: 'agent' } : { control: 'human', controlledBy }),
    };
  }

  async #initOnce(): Promise<void> {
    const isFirst = this.#docker === 'unasked';
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    try {
      await this.docker(['version', '--format', '{{.Server.Version}}'], VERSION_MS);
    } catch {
      this.#docker = 'silent';
      const hint = `Docker nicht erreichbar. Starte ${DOCKER_APP} (Hilfe: D101).`;
      this.setAvailable(false, hint);
      this.retryLater(INIT_RETRY_MS);
      if (isFirst) this.cfg.onInit?.();
      return;
    }
    this.#docker = 'answered';
    // Helper runs never execute on a node, and a node may share its Docker and instance with the daemon.
    await Promise.all([this.target.local && removeHelperLeftovers(this), this.cfg.prepareHost?.()]);
    this.setAvailable(true, null);
    await adoptContainers(this);
    // A failure shows in the availability.
    ensureImage(this).catch(() => {});
    // A node's guard refuses the list of volumes.
    if (this.target.local) void removeAbandonedVolumes(this);
    this.cfg.onInit?.();
  }

  /** Tries again what made computers unavailable. A failure shows in the availability. */
  async #retry(): Promise<void> {
    await this.init();
    if (this.#docker === 'answered' && !this.available) await ensureImage(this).catch(() => {});
  }
}

/** The person who has control of the computer; null while the agent has it. */
function controllerOf({ control, controlledBy }: Computer): string | null {
  return control === 'human' ? (controlledBy ?? OWNER_ID) : null;
}

function initialState(info: Computer): RuntimeState {
  const counts = { active: 0, ensuring: 0, claimed: 0 };
  return { info, ...counts, waitForAgent: new Set(), waitForIdle: new Set() };
}

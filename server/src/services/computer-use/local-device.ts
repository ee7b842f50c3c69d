import { EventEmitter } from 'node:events';
import { hostname } from 'node:os';
import type { DeviceCapabilities } from '@norv/shared/computer-use/settings';
import type { Fields } from '@norv/shared/json';
import { type ComputerUseDevice, callUnlessStopped, type HelperAnswer, safeHelperAnswer } from './device.ts';
import { HelperBridge } from './helper/index.ts';
import type { HelperCommand } from './helper/protocol.ts';
import type { RunProgram } from './run-program.ts';

/** How long to wait for the helper's connection after the daemon has started. */
const HELPER_START_MS = 10_000;

export interface LocalDeviceOptions {
  /** The machine's name, as the person has set it. */
  name: string;
  tokenFile: string;
  log(line: string): void;
}

/** The Mac on which the daemon itself runs. It is never disconnected, but its helper may be missing. */
export class LocalDevice extends EventEmitter<{ capabilities: []; closed: [] }> implements ComputerUseDevice {
  readonly closed = false;
  /** Resolves when the first helper has connected, or after `HELPER_START_MS` without one. */
  readonly ready: Promise<void>;
  readonly #name: string;
  readonly #bridge: HelperBridge;

  constructor({ name, tokenFile, log }: LocalDeviceOptions) {
    super();
    this.setMaxListeners(0);
    this.#name = name;
    const platform = process.platform === 'darwin' ? 'mac' : process.platform;
    this.#bridge = new HelperBridge({ port: 0, tokenFile, platform, log });
    this.#bridge.on('change', () => this.emit('capabilities'));
    this.ready = new Promise((resolve) => {
      const timer = setTimeout(resolve, HELPER_START_MS).unref();
      const check = () => {
        if (!this.hello.capabilities.helper.running) return;
        clearTimeout(timer);
        this.off('capabilities', check);
        resolve();
      };
      this.on('capabilities', check);
    });
  }

  get hello(): { name: string; capabilities: DeviceCapabilities } {
    return { name: this.#name, capabilities: this.#bridge.capabilities() };
  }

  helperCall(tool: string, args: Fields, signal?: AbortSignal, timeoutMs = 60_000): Promise<HelperAnswer> {
    return callUnlessStopped(signal, async () =>
      safeHelperAnswer(await this.#bridge.call(tool, args, timeoutMs)),
    );
  }

  async helperControl(action: HelperCommand, { run }: { run?: string } = {}): Promise<boolean> {
    return this.#bridge.control(action, run);
  }

  /** Ends the connection to the helper and removes the token file. */
  close(): void {
    this.#bridge.close();
  }
}

/** Returns the computer name from the system settings. */
export function computerName(run: RunProgram): string {
  const host = hostname().split('.', 1)[0] ?? '';
  try {
    return run('/usr/sbin/scutil', ['--get', 'ComputerName'], { limitMs: 2000 }).trim() || host;
  } catch {
    return host || 'Dieser Mac';
  }
}

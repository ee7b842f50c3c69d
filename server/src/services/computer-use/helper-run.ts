import { hasFeature } from '@norv/shared/computer-use/capabilities';
import type { Fields } from '@norv/shared/json';
import type { ComputerUseDevice } from './device.ts';
import type { HelperRunControl } from './helper/protocol.ts';
import type { ComputerUseRun } from './run.ts';

/** The time before the cursor shows that the agent waits. Cards that are decided sooner do not change the cursor. */
const SHOW_WAITING_MS = 300;

/** The state of one run in the helper: the agent's cursor, its image, and whether the agent waits for the person. */
export class HelperRun {
  readonly run: ComputerUseRun;
  /** Whether the helper operates in the background. Read once at the start and valid for the whole run. */
  readonly background: boolean;
  #device: ComputerUseDevice;
  #imageSent = false;
  /** The number of calls whose card has been open for a while. */
  #waitingCalls = 0;
  #ended = false;

  constructor(device: ComputerUseDevice, run: ComputerUseRun) {
    this.#device = device;
    this.run = run;
    this.background = hasFeature(device.hello.capabilities, 'background');
    device.on('capabilities', this.#onCapabilities);
  }

  /** The computer. Read it again after each wait, because a machine that was away has a new connection. */
  get device(): ComputerUseDevice {
    const back = this.#device.closed && !this.#ended ? this.run.reconnected?.() : null;
    if (back) {
      this.#device.off('capabilities', this.#onCapabilities);
      this.#device = back;
      back.on('capabilities', this.#onCapabilities);
    }
    return this.#device;
  }

  /** Arguments that let the helper draw the agent's figure. The image is large, so it is sent only when needed. */
  mascotArguments(): Fields {
    const { agentMascot } = this.run;
    if (!agentMascot) return {};
    const image = this.#imageSent ? null : agentMascot.image?.();
    this.#imageSent = true;
    return {
      _agentMascot: agentMascot.id,
      ...(agentMascot.color && { _agentPalette: agentMascot.color }),
      ...(image && { _agentAvatar: image }),
    };
  }

  /** Call this if the helper has lost the image. The next call then sends it again. */
  imageMissing(): void {
    this.#imageSent = false;
  }

  /**
   * Runs `ask`, and lets the cursor show that the agent waits while at least one of the run's calls has an open card.
   */
  async whileAsking<T>(ask: () => Promise<T>): Promise<T> {
    let isCounted = false;
    const timer = setTimeout(() => {
      if (this.#ended) return;
      isCounted = true;
      this.#waitingCalls++;
      if (this.#waitingCalls === 1) this.#control('wait');
    }, SHOW_WAITING_MS);
    try {
      return await ask();
    } finally {
      clearTimeout(timer);
      if (isCounted && !this.#ended) {
        this.#waitingCalls--;
        if (this.#waitingCalls === 0) this.#control('go');
      }
    }
  }

  /** Ends the run's session in the helper. Calls that are still waiting send no more commands. */
  end(): void {
    if (this.#ended) return;
    this.device.off('capabilities', this.#onCapabilities);
    this.#ended = true;
    if (this.#waitingCalls > 0) this.#control('go');
    this.#control('end');
  }

  readonly #onCapabilities = (): void => {
    if (!this.device.hello.capabilities.helper.running) this.#imageSent = false;
  };

  /** Sends a command for the run. Only a helper that operates in the background has sessions. */
  #control(action: HelperRunControl): void {
    const { runId } = this.run;
    if (this.background && runId) void this.device.helperControl(action, { run: runId });
  }
}

import type { ComputerUseDevice } from '#services/computers/computer-use-device.ts';

/**
 * The helper on the daemon's own Mac. The engine's `localDevice` is undefined as long as there is no bridge to
 * it, as on every other machine.
 */
export interface LocalDevice extends ComputerUseDevice {
  /** The helper came, went, or reports something else. */
  on(event: 'capabilities', listener: () => void): unknown;
  close(): void;
}

import type { DeviceCapabilities } from '@norv/shared/computer-use/settings';

/** What a person may tell the helper from the interface. */
export const HELPER_CONTROLS = ['pause', 'resume', 'stop', 'permissions'] as const;
export type HelperControl = (typeof HELPER_CONTROLS)[number];

/** A person's own computer that agents may operate: the daemon's own Mac, or a connected node. */
export interface ComputerUseDevice {
  readonly hello: { name: string; capabilities: DeviceCapabilities };
  /** It went away and won't come back under this object. */
  readonly closed: boolean;
  /** Whether the helper took the control; never fails. */
  helperControl(action: HelperControl): Promise<boolean>;
}

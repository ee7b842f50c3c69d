import { helperOutdated, helperOutdatedText } from '@norv/shared/computer-use/capabilities';
import type { ComputerUseStatus } from '@norv/shared/computer-use/settings';
import { isRelayOnly } from '#base/mode.ts';
import type { ComputerUseDevice } from './device.ts';

/** The status of the computer that a person's agents may operate, for the profile and the chat. */
export function computerUseStatus(device: ComputerUseDevice | null): ComputerUseStatus {
  if (!device) return { device: null, capabilities: null, ...(isRelayOnly() && { isRelayOnly: true }) };
  const { name, capabilities } = device.hello;
  return {
    device: name,
    capabilities,
    ...(helperOutdated(capabilities) && { blocked: helperOutdatedText(name) }),
  };
}

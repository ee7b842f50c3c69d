import type { PairingInput, WaitingPairing } from '@norv/shared/api/devices';
import { normalizeCode } from '@norv/shared/installation/pairing-code';

const SHORT_LENGTH = 6;
/** Setup codes that people choose themselves may be longer. */
const LONG_MIN_LENGTH = 12;
const AGAIN_AFTER_MS = 3000;
const GIVE_UP_AFTER_MS = 10 * 60 * 1000;

/** Whether the code is long enough. Hyphens, spaces and lower case are accepted. */
export function isCodeComplete(code: string, long: boolean): boolean {
  const { length } = normalizeCode(code);
  return long ? length >= LONG_MIN_LENGTH : length === SHORT_LENGTH;
}

/**
 * Pairs this browser with a code. If the pairing must be confirmed on another device, `onWait` gets the message that
 * says so, and the request is repeated until it is confirmed. Rejects with a message to display.
 */
export async function redeemCode(
  code: string,
  deviceName: string,
  onWait: (hint: string) => void,
): Promise<void> {
  const deadline = Date.now() + GIVE_UP_AFTER_MS;
  const input: PairingInput = { code, platform: 'web', deviceName: deviceName.trim() || 'Browser' };
  const request = {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(input),
  };
  for (;;) {
    // Without the API client, which reloads the page when a request is refused.
    const response = await fetch('/api/devices/pair', request);
    const answer: Partial<WaitingPairing & { error: string }> =
      (await response.json().catch(() => null)) ?? {};
    if (response.status !== 202) {
      if (response.ok) return;
      throw new Error(answer.error || `HTTP ${response.status}`);
    }
    onWait(answer.hint || 'Bestätige die Kopplung auf einem schon verbundenen Gerät.');
    if (Date.now() > deadline) throw new Error('Die Kopplung wurde nicht rechtzeitig bestätigt.');
    await new Promise((resolve) => setTimeout(resolve, AGAIN_AFTER_MS));
  }
}

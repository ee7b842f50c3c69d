import type { CapturedKey } from '@norv/shared/installation/desktop-bridge';
import { push } from '../channels/index.ts';
import type { KeyInput, PlatformName } from '../platform/index.ts';
import type { Shell } from '../shell.ts';

/** `pass` leaves a key to menu and page. The other decisions withhold it from both. */
export type KeyDecision = 'pass' | 'withhold' | 'paste' | 'send';

/** Keys that are passed to the live view, which has to know which modifiers are held. */
const MODIFIERS = ['Meta', 'Control', 'Shift', 'Alt', 'AltGraph', 'CapsLock'];
/** The letters of the Mac's shortcuts for quit, hide and minimise, which always apply to the app. */
const MAC_APP_KEYS = ['q', 'h', 'm'];

/** Decides what happens to a key while an agent's computer has the focus. Shortcuts are sent to the agent's desktop. */
export function decideKey(input: KeyInput, platform: PlatformName): KeyDecision {
  const isMac = platform === 'darwin';
  const isShortcut = isMac ? input.meta && !input.control : input.control && !input.meta && !input.alt;
  const key = input.key.length === 1 ? input.key.toLowerCase() : input.key;
  if (!isShortcut || MODIFIERS.includes(key) || (isMac && MAC_APP_KEYS.includes(key))) return 'pass';
  if (input.type === 'keyUp') return 'withhold';
  return key === 'v' ? 'paste' : 'send';
}

const TEXT_MAX = 1_000_000;
const PICTURE_MAX = 20_000_000;

/** Adds the channels with which the live view switches the capture on and writes to the clipboard. */
export function handleKeyCapture(shell: Shell): void {
  const { channels, platform } = shell;
  channels.handle('norv:keyboard-capture', (_sender, on) => {
    shell.capturesKeys = on === true;
    return true;
  });
  channels.handle('norv:clipboard-write', async (_sender, text) => {
    if (!shell.capturesKeys || typeof text !== 'string') return false;
    await platform.clipboard.writeText(text.slice(0, TEXT_MAX));
    return true;
  });
  channels.handle('norv:clipboard-write-image', async (_sender, base64) => {
    if (!shell.capturesKeys || typeof base64 !== 'string' || base64.length > PICTURE_MAX) return false;
    const bytes = Buffer.from(base64, 'base64');
    return bytes.length > 0 && (await platform.clipboard.writePng(bytes));
  });
}

/** Watches the keys of the main window. Every new document switches the capture off. */
export function captureComputerKeys(shell: Shell, page: NonNullable<Shell['mainWindow']>['page']): void {
  page.onNewDocument(() => {
    shell.capturesKeys = false;
  });
  page.onKey((input) => {
    if (!shell.capturesKeys) return false;
    const decision = decideKey(input, shell.platform.name);
    if (decision === 'paste') page.paste();
    if (decision === 'send') push(page, 'norv:captured-key', toCapturedKey(input));
    return decision !== 'pass';
  });
}

function toCapturedKey({ key, code, shift, alt, control, meta }: KeyInput): CapturedKey {
  return { key, code, shiftKey: shift, altKey: alt, ctrlKey: control, metaKey: meta };
}

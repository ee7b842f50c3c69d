import type { KeyboardEvent } from 'react';

/**
 * Whether a key press is an Enter that should trigger an action. The Enter that ends an input-method composition
 * (Chinese, Japanese) only picks a word; some browsers report it after the composition has ended, with the key code
 * 229. Use this function in every field that acts on Enter.
 */
export function isEnter(event: KeyboardEvent): boolean {
  const { isComposing, keyCode } = event.nativeEvent;
  return event.key === 'Enter' && !isComposing && keyCode !== 229;
}

export function isMacPlatform(): boolean {
  return (navigator.platform || navigator.userAgent).includes('Mac');
}

/** Returns the keys of a shortcut such as "⌘⇧A" as they are called on this system: "Strg+Umschalt+A" without a Mac. */
export function keyNames(shortcut: string): string {
  return isMacPlatform() ? shortcut : shortcut.replace('⌘', 'Strg+').replace('⇧', 'Umschalt+');
}

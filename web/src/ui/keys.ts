import type { KeyboardEvent } from 'react';

/**
 * Whether this key press is Enter and means it. The Enter that ends an input-method composition (Chinese, Japanese)
 * only picks a word; some browsers report it after the composition has ended, with the key code 229. Every field that
 * acts on Enter asks this.
 */
export function isEnter(event: KeyboardEvent): boolean {
  const { isComposing, keyCode } = event.nativeEvent;
  return event.key === 'Enter' && !isComposing && keyCode !== 229;
}

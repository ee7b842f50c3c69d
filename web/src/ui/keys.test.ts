import type { KeyboardEvent } from 'react';
import { expect, test } from 'vitest';
import { isEnter } from './keys.ts';

test.each([
  ['Enter', { isComposing: false, keyCode: 13 }, true],
  ['a', { isComposing: false, keyCode: 65 }, false],
  ['Enter during an input-method composition', { isComposing: true, keyCode: 229 }, false],
  ['Enter that ends a composition, reported after its end', { isComposing: false, keyCode: 229 }, false],
])('%s', (name, nativeEvent, expected) => {
  const key = name === 'a' ? 'a' : 'Enter';
  expect(isEnter({ key, nativeEvent } as KeyboardEvent)).toBe(expected);
});

let isPointer = false;
if (typeof window !== 'undefined') {
  window.addEventListener('pointerdown', () => (isPointer = true), true);
  window.addEventListener('keydown', () => (isPointer = false), true);
}

/** Whether the person last pressed a pointer and not a key. */
export function wasPointerLast(): boolean {
  return isPointer;
}

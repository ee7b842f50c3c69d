import { sharedValue, useSharedValue } from '../../../client/shared-value.ts';

// This file is part of the page's first script. The dialog itself is loaded when it opens.

/** `openings` is increased each time, so that the dialog starts empty. */
const state = sharedValue({ open: false, openings: 0 });

/** Opens the dialog that imports what other AI tools know about the person. */
export function openMemoryImport(): void {
  state.set({ open: true, openings: state.get().openings + 1 });
}

export function closeMemoryImport(): void {
  state.set({ ...state.get(), open: false });
}

export function useMemoryImport(): { open: boolean; openings: number } {
  return useSharedValue(state);
}

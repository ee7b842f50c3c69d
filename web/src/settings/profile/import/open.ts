import { sharedValue, useSharedValue } from '../../../ui/shared-value.ts';

// Part of the page's first script: the dialog itself is loaded when it opens.

/** Counts the openings, so that each one begins with an empty dialog. */
const state = sharedValue({ open: false, openings: 0 });

/** Opens the dialog that takes over what other AI tools know about the person. */
export function openMemoryImport(): void {
  state.set({ open: true, openings: state.get().openings + 1 });
}

export function closeMemoryImport(): void {
  state.set({ ...state.get(), open: false });
}

export function useMemoryImport(): { open: boolean; openings: number } {
  return useSharedValue(state);
}

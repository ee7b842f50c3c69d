import { sharedValue, useSharedValue } from '../client/shared-value.ts';
import { readStorage, writeStorage } from '../client/storage.ts';

/** "mono" is black, white and grey; "colorful" has lavender surfaces and accents. */
export type Palette = 'mono' | 'colorful';

const PALETTE_KEY = 'norv.palette';
const MOTION_KEY = 'norv.orbMotion';

const appearance = sharedValue<{ palette: Palette; motion: boolean }>({
  palette: readStorage(PALETTE_KEY) === 'colorful' ? 'colorful' : 'mono',
  motion: readStorage(MOTION_KEY) !== 'off',
});

export function usePalette(): Palette {
  return useSharedValue(appearance).palette;
}

export function setPalette(palette: Palette): void {
  appearance.set({ ...appearance.get(), palette });
  writeStorage(PALETTE_KEY, palette);
  applyAppearance();
}

/** Whether the agents' figures are animated. They are still in any case while the system asks for less motion. */
export function useFigureMotion(): boolean {
  return useSharedValue(appearance).motion;
}

export function setFigureMotion(motion: boolean): void {
  appearance.set({ ...appearance.get(), motion });
  writeStorage(MOTION_KEY, motion ? 'on' : 'off');
  applyAppearance();
}

/**
 * Writes palette and motion to the document element, from which the style sheets read them. Call it once before the
 * first render.
 */
export function applyAppearance(): void {
  const { palette, motion } = appearance.get();
  document.documentElement.dataset.palette = palette;
  document.documentElement.dataset.orbMotion = motion ? 'on' : 'off';
}

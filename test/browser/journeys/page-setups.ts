import type { BrowserContextOptions, Page } from 'playwright-core';
import { SIZES } from '../support/page.ts';

const THEMES = ['light', 'dark'] as const;
const INPUT_DEVICES = ['mouse', 'touch', 'keyboard'] as const;

/**
 * The conditions under which a person uses the page: the window size, the theme, and whether they use mouse, keyboard
 * or touch.
 */
export interface PageSetup {
  name: SetupName;
  size: keyof typeof SIZES;
  theme: (typeof THEMES)[number];
  inputDevice: (typeof INPUT_DEVICES)[number];
  /** Whether the browser's text size is set to 200 %. */
  largeText?: boolean;
}

export type SetupName =
  `${PageSetup['size']}-${PageSetup['theme']}-${PageSetup['inputDevice']}` | 'large-text';

const SETUPS: PageSetup[] = (['phone', 'tablet', 'desktop'] as const).flatMap((size) =>
  THEMES.flatMap((theme) =>
    INPUT_DEVICES.map(
      (inputDevice): PageSetup => ({ name: `${size}-${theme}-${inputDevice}`, size, theme, inputDevice }),
    ),
  ),
);
SETUPS.push({ name: 'large-text', size: 'phone', theme: 'light', inputDevice: 'touch', largeText: true });

/**
 * Returns the usual setup, or those that `ROAD_LOOKS` asks for: `all`, or parts of names such as `phone,dark-keyboard`.
 */
export function chosenSetups(usual: SetupName): PageSetup[] {
  const chosen = process.env.ROAD_LOOKS || usual;
  const setups = SETUPS.filter(
    ({ name }) => chosen === 'all' || chosen.split(',').some((part) => name.includes(part)),
  );
  if (setups.length === 0) throw new Error(`ROAD_LOOKS=${chosen} matches no setup, such as ${usual}`);
  return setups;
}

export function contextFor({ size, theme, inputDevice }: PageSetup): BrowserContextOptions {
  const touch = inputDevice === 'touch';
  return {
    viewport: SIZES[size],
    colorScheme: theme,
    hasTouch: touch,
    isMobile: touch,
    reducedMotion: 'no-preference',
  };
}

/** Doubles the text size as the browser's own setting does, so that media queries in rem follow too. */
export async function enlargeText(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Page.setFontSizes', { fontSizes: { standard: 32, fixed: 26 } });
}

import type { BrowserContextOptions, Page } from 'playwright-core';
import { SIZES } from '../support/page.ts';

const THEMES = ['light', 'dark'] as const;
const HANDS = ['mouse', 'touch', 'keyboard'] as const;

/**
 * The conditions under which a person uses the page: the window size, the theme, and whether they use mouse, keyboard
 * or touch.
 */
export interface Look {
  name: LookName;
  size: keyof typeof SIZES;
  theme: (typeof THEMES)[number];
  hand: (typeof HANDS)[number];
  /** Whether the browser's text size is set to 200 %. */
  largeText?: boolean;
}

export type LookName = `${Look['size']}-${Look['theme']}-${Look['hand']}` | 'large-text';

const LOOKS: Look[] = (['phone', 'tablet', 'desktop'] as const).flatMap((size) =>
  THEMES.flatMap((theme) =>
    HANDS.map((hand): Look => ({ name: `${size}-${theme}-${hand}`, size, theme, hand })),
  ),
);
LOOKS.push({ name: 'large-text', size: 'phone', theme: 'light', hand: 'touch', largeText: true });

/**
 * The usual look, or those that `ROAD_LOOKS` asks for: `all`, or parts of names such as `phone,dark-keyboard`.
 */
export function looksToWalk(usual: LookName): Look[] {
  const wish = process.env.ROAD_LOOKS || usual;
  const looks = LOOKS.filter(
    ({ name }) => wish === 'all' || wish.split(',').some((part) => name.includes(part)),
  );
  if (looks.length === 0) throw new Error(`ROAD_LOOKS=${wish} fits no look, such as ${usual}`);
  return looks;
}

export function contextFor({ size, theme, hand }: Look): BrowserContextOptions {
  const touch = hand === 'touch';
  return { viewport: SIZES[size], colorScheme: theme, hasTouch: touch, isMobile: touch };
}

/** Doubles the text size as the browser's own setting does, so that media queries in rem follow too. */
export async function enlargeText(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  await session.send('Page.setFontSizes', { fontSizes: { standard: 32, fixed: 26 } });
}

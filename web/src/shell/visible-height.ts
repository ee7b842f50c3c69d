import { isTouchScreen } from '../client/viewport.ts';

/** Smaller differences come from the browser's own toolbar, which appears and disappears while scrolling. */
const KEYBOARD_MIN_PX = 120;

/**
 * Keeps the page above the on-screen keyboard. Some browsers show it above the page instead of resizing the page, so
 * it would cover the focused field.
 */
export function followKeyboard(): void {
  const viewport = window.visualViewport;
  if (!viewport || !isTouchScreen()) return;
  const { dataset, style } = document.documentElement;
  let width = 0;
  let full = 0;
  const adjust = () => {
    if (width !== window.innerWidth) full = 0;
    width = window.innerWidth;
    full = Math.max(full, window.innerHeight);
    // Ignore the height while the person has zoomed in.
    if (viewport.scale === 1 && full - viewport.height > KEYBOARD_MIN_PX) {
      dataset.keyboard = '';
      style.setProperty('--visible-height', `${viewport.height}px`);
      // The browser has scrolled the page to show the field, which is no longer necessary.
      window.scrollTo(0, 0);
    } else {
      delete dataset.keyboard;
      style.removeProperty('--visible-height');
    }
  };
  adjust();
  viewport.addEventListener('resize', adjust);
}

import { isTouchScreen } from '../client/viewport.ts';

/** Less than that is the browser's own bar, which comes and goes while the page scrolls. */
const KEYBOARD_MIN_PX = 120;

/**
 * Keeps the page above the keyboard of a phone or tablet. Some browsers lay it over the page instead of making the page
 * smaller, and the field that is being typed in would lie below it.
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
    // Zoomed in, the person sees a part of the page, and it stays as it is.
    if (viewport.scale === 1 && full - viewport.height > KEYBOARD_MIN_PX) {
      dataset.keyboard = '';
      style.setProperty('--visible-height', `${viewport.height}px`);
      // The browser has pushed the page up to show the field; now there is room for it.
      window.scrollTo(0, 0);
    } else {
      delete dataset.keyboard;
      style.removeProperty('--visible-height');
    }
  };
  adjust();
  viewport.addEventListener('resize', adjust);
}

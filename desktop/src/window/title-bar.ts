import type { AppWindow } from '../platform/index.ts';

/**
 * The style of the strip that replaces the Mac's title bar. The bridge script adds the strip's element to the page.
 * This style sheet belongs to the app and not to the interface, because the interface may come from an older server.
 * Older interfaces lack the attributes that it uses, but the strip still moves the window there.
 */
const TITLE_BAR_CSS = `
:root { --norv-title-bar: 2.375rem; }
#norv-title-bar {
  position: fixed;
  inset: 0 0 auto;
  height: var(--norv-title-bar);
  z-index: 40;
  -webkit-app-region: drag;
}
:root:has([role='dialog'], [data-overlay='fullscreen']) #norv-title-bar { display: none; }
[data-region='floating'] { -webkit-app-region: no-drag; }
[data-region='frame'] { box-sizing: border-box; padding-top: var(--norv-title-bar); }
[data-region='frame']::before {
  content: '';
  position: fixed;
  inset: 0 0 auto;
  height: var(--norv-title-bar);
  background: var(--side);
}
@media (min-width: 768px) {
  [data-region='sidebar'] { height: auto; }
}
[data-region='sidebar-sheet'], [data-overlay='fullscreen'] {
  box-sizing: border-box;
  padding-top: var(--norv-title-bar) !important;
}
`;

/**
 * Inserts the style sheet into every document of the window, and removes it in full screen, where there are no window
 * controls.
 */
export function insetTitleBar(window: AppWindow): void {
  const { page } = window;
  let inserted: string | null = null;
  let lastChange = Promise.resolve();

  async function insert(): Promise<void> {
    if (!window.isDestroyed() && !window.isFullScreen()) inserted = await page.insertCss(TITLE_BAR_CSS);
  }

  // Runs the changes one after another, so that entering full screen can't overtake an insertion.
  function change(step: () => Promise<void>): void {
    lastChange = lastChange.then(step).catch(() => {});
  }

  page.onDocumentReady(() =>
    change(async () => {
      inserted = null;
      await insert();
    }),
  );
  window.onFullScreenChange(() =>
    change(async () => {
      if (inserted) await page.removeCss(inserted).catch(() => {});
      inserted = null;
      await insert();
    }),
  );
}

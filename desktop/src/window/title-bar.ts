import type { AppWindow } from '../platform/index.ts';

/**
 * The strip that replaces the Mac's title bar. The bridge script adds its element to the page. The sheet belongs to the
 * app and not to the interface, because the interface can come from an older server. Older interfaces have none of the
 * marks; the strip then still moves the window.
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

/** Keeps the sheet in every document of the window, and takes it out in full screen, where there are no controls. */
export function insetTitleBar(window: AppWindow): void {
  const { page } = window;
  let inserted: string | null = null;
  let lastChange = Promise.resolve();

  async function insert(): Promise<void> {
    if (!window.isDestroyed() && !window.isFullScreen()) inserted = await page.insertCss(TITLE_BAR_CSS);
  }

  // One change after the other, in the order of their causes: entering full screen can't overtake an insertion.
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

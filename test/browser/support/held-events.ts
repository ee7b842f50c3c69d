import type { Page } from 'playwright-core';

/** The daemon's events on their way to one page. */
export interface HeldEvents {
  /** Keeps back all events until `release` is called. */
  hold(): void;
  release(): void;
}

/** Lets a test keep back events. Call it before the page is loaded. */
export async function holdableEvents(page: Page): Promise<HeldEvents> {
  const late: (() => void)[] = [];
  let isHeld = false;
  await page.routeWebSocket(/\/ws$/, (socket) => {
    socket.connectToServer().onMessage((message) => {
      if (isHeld) late.push(() => socket.send(message));
      else socket.send(message);
    });
  });
  return {
    hold() {
      isHeld = true;
    },
    release() {
      isHeld = false;
      for (const send of late.splice(0)) send();
    },
  };
}

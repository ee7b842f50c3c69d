import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ARTIFACT_CSP_HEADER, SEALED_CSP_HEADER, SEALED_SANDBOX } from '@norv/shared/sandbox';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, expect } from 'vitest';
import { renderWithKit } from '../../../server/src/services/artifacts/kit/index.ts';
import { blankPage } from '../support/page.ts';

interface KitPageOptions extends BrowserContextOptions {
  /** Attributes of the html tag. */
  root?: string;
  /** Shows the page as the app does: in a sandboxed frame, under the policy for a person's data. */
  framed?: boolean;
}

const sources: string[] = [];
const consoleErrors: string[] = [];
let server: Server | undefined;

/** Serves pages like the daemon: with the kit's sections, and under the policy for agents' pages. */
async function serverUrl(): Promise<string> {
  if (!server) {
    server = createServer(({ url = '' }, response) => {
      const [, kind, index] = url.split('/');
      response.setHeader('content-type', 'text/html; charset=utf-8');
      if (kind === 'frame') {
        response.end(
          `<!doctype html><iframe sandbox="${SEALED_SANDBOX}" src="/sealed/${index}" style="width:95vw;height:90vh">`,
        );
      } else {
        const policy = kind === 'sealed' ? SEALED_CSP_HEADER : ARTIFACT_CSP_HEADER;
        response.setHeader('content-security-policy', policy).end(sources[Number(index)]);
      }
    });
    await new Promise<void>((resolve) => server?.listen(0, '127.0.0.1', resolve));
  }
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Opens a page with this body. The kit adds the sections that the markup asks for. */
export async function openKitPage(body: string, options: KitPageOptions = {}): Promise<Page> {
  const { root = 'lang="de"', framed = false, ...context } = options;
  const source = `<!doctype html><html ${root}><head><meta charset="utf-8"><title>Seite</title>
<meta name="viewport" content="width=device-width, initial-scale=1"><!-- tessel:css --></head>
<body>${body}<!-- tessel:js --></body></html>`;
  sources.push(renderWithKit(source));
  const page = await blankPage({ reducedMotion: 'reduce', ...context });
  page.on('console', (message) => {
    // Browsers look for an icon, which the policy of sealed pages refuses.
    if (message.type() === 'error' && !message.text().includes('favicon')) consoleErrors.push(message.text());
  });
  await page.goto(`${await serverUrl()}/${framed ? 'frame' : 'page'}/${sources.length - 1}`);
  return page;
}

/** Returns and clears the console errors of this test's pages. Errors that are left fail the test. */
export function takeConsoleErrors(): string[] {
  return consoleErrors.splice(0);
}

/** Stops the page's clock, so that its timers run only with `page.clock.runFor`. */
export async function stopClock(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(60_000);
}

/** Waits until the focus is on an element that matches. */
export async function focusOn(page: Page, selector: string): Promise<void> {
  await page.locator(`${selector}:focus`).waitFor({ state: 'attached' });
}

afterEach(() => {
  expect(takeConsoleErrors()).toEqual([]);
});

afterAll(() => {
  server?.close();
  server = undefined;
});

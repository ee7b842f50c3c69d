import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';

/** A shop's page with a focused text field and a button. It reports what happens on it. */
const PAGE = `<!doctype html><html lang="de"><meta charset="utf-8"><title>Bestellung</title>
<body style="font:16px sans-serif;margin:40px">
<h1>Ihre Bestellung</h1><p>Geschäftskonto, Rechnung 17 über 49,90 €</p>
<textarea autofocus rows="12" cols="80" style="font:inherit"></textarea>
<p><button id="order">Jetzt bestellen</button></p>
<script>
  let count = 0;
  const report = (name, value) => fetch('/report?' + new URLSearchParams({ name, value, count: ++count }));
  const field = document.querySelector('textarea');
  field.oninput = () => report('text', field.value);
  field.onclick = () => report('fieldClicked', 'yes');
  field.onpaste = ({ clipboardData }) => report('pastedType', clipboardData.files[0]?.type ?? 'text');
  document.querySelector('button').onclick = () => report('clicked', 'yes');
  report('loaded', 'yes');
</script>`;

/** Serves the page for the current test. `url` works inside containers, and `state` has the page's latest reports. */
export async function startSite() {
  const state: Partial<Record<'loaded' | 'text' | 'pastedType' | 'clicked' | 'fieldClicked', string>> = {};
  const latest = new Map<string, number>();
  const server = createServer((request, response) => {
    const { name, value, count } = Object.fromEntries(new URL(request.url ?? '', 'http://site').searchParams);
    // Keep only the latest report, because reports can arrive in the wrong order.
    if (name && Number(count) > (latest.get(name) ?? 0)) {
      latest.set(name, Number(count));
      Object.assign(state, { [name]: value });
    }
    response.setHeader('content-type', 'text/html').end(name ? '' : PAGE);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return {
    url: `http://host.docker.internal:${(server.address() as AddressInfo).port}/`,
    state,
    /** Clicks into the text field through a live view. A click before the page is drawn is lost, so it is repeated. */
    async clickField(view: Page) {
      await view.locator('#status').waitFor({ state: 'hidden' });
      let attempts = 0;
      const click = async () => {
        // The VNC server does not move the pointer to its last position again, even if a test has moved it since.
        const x = 400 + (attempts++ % 2) * 20;
        await view.locator('canvas').click({ position: { x, y: 400 } });
        await view.waitForTimeout(500);
        return state.fieldClicked;
      };
      await expect.poll(click).toBe('yes');
    },
  };
}

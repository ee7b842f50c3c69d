/** The tabs of a computer's browser. */

import { type CdpEndpoint, cdpGet, cdpPages } from '#base/cdp-client.ts';
import type { Engine } from '#engine/index.ts';
import type { BrowserUse } from './needed-page.ts';

const REQUEST_MS = 4000;

/** The ids of the open tabs, the one in front first. Null if the browser does not answer. */
export async function openTabs(
  { computer }: Pick<Engine, 'computer'>,
  key: string,
): Promise<string[] | null> {
  const endpoint = endpointOf(computer, key);
  const pages = endpoint && (await cdpPages(endpoint, REQUEST_MS).catch(() => null));
  return pages?.flatMap(({ id }) => (typeof id === 'string' && /^\w{1,64}$/.test(id) ? id : [])) ?? null;
}

/** Brings a tab to the front, or closes it. Ignores failures. */
export async function changeTab(
  { computer }: Pick<Engine, 'computer'>,
  change: 'activate' | 'close',
  { key, tab }: Pick<BrowserUse, 'key' | 'tab'>,
): Promise<void> {
  const endpoint = endpointOf(computer, key);
  if (endpoint && tab) await cdpGet(endpoint, `/json/${change}/${tab}`, REQUEST_MS).catch(() => {});
}

function endpointOf(computer: Engine['computer'], key: string): CdpEndpoint | null {
  const url = computer?.cdpUrl(key);
  return computer && url ? { url, headers: computer.cdpHeaders(key) } : null;
}

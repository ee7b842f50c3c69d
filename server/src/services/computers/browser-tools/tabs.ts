/** The tabs of a computer's browser, and which job uses which. */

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

/**
 * Notes the tab in front for the job that has used the browser last, if its tab is not known yet. `uses` are those of one
 * computer. Returns the open tabs; without an answer of the browser, nothing counts as changed.
 */
export function noteFront(uses: BrowserUse[], open: string[] | null): string[] {
  const known = uses.flatMap(({ tab }) => tab ?? []).reverse();
  const last = uses.at(-1);
  const [front] = open ?? [];
  if (last && last.tab === undefined && front && !known.includes(front)) last.tab = front;
  return open ?? known;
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

import { SEALED_CSP_DIRECTIVES } from '@norv/shared/sandbox';
import { findOpenTag, replaceBlocks } from '#base/html-scan.ts';
import { scriptValue, sourceOf } from '#base/page-script.ts';
import type { BridgeBoot } from './boot.ts';
import { bridgeScript } from './page-script.ts';

const POLICY = "connect-src 'none'; form-action 'none'; base-uri 'none'";
const SEALED_POLICY = SEALED_CSP_DIRECTIVES.join('; ');

const BRIDGE_JS = `${sourceOf(bridgeScript)}();`;

/** Elements whose content is text, in which a tag is none. */
const TEXT_ELEMENTS = ['script', 'style', 'title', 'textarea'];
const TEXT_ELEMENT = new RegExp(`<(?:${TEXT_ELEMENTS.join('|')})`, 'i');

/**
 * Puts state and script of the bridge into a page, before any script of its own. The policy stands in the page as well,
 * because a downloaded file and the phone app's view have no header.
 */
export function injectBridge(page: string, boot: BridgeBoot, { sealed = false } = {}): string {
  const block =
    `<meta http-equiv="Content-Security-Policy" content="${sealed ? SEALED_POLICY : POLICY}">` +
    `<script type="application/json" id="norv-data">${scriptValue(boot)}</script>` +
    `<script>${BRIDGE_JS}</script>`;
  const insertAt = (index: number, text: string) => page.slice(0, index) + text + page.slice(index);

  const headEnd = tagEnd(page, 'head');
  if (headEnd) return insertAt(headEnd, block);
  const htmlEnd = tagEnd(page, 'html');
  if (htmlEnd) return insertAt(htmlEnd, `<head>${block}</head>`);
  return insertAt(/^\s*<!doctype[^>]*>/i.exec(page)?.[0].length ?? 0, block);
}

/** Where the first start tag of that name ends. 0 without one, and when it stands in a script or another text. */
function tagEnd(page: string, name: string): number {
  const tag = findOpenTag(page, name);
  if (!tag) return 0;
  const before = replaceBlocks(page.slice(0, tag.index), TEXT_ELEMENTS, '');
  return TEXT_ELEMENT.test(before) ? 0 : tag.index + tag.text.length;
}

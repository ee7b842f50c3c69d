import { amountReader } from '@norv/shared/amounts';
import { SEALED_CSP_DIRECTIVES } from '@norv/shared/sandbox';
import { findOpenTag, replaceBlocks } from '#base/html-scan.ts';
import { scriptValue, sourceOf } from '#base/page-script.ts';
import type { BridgeBoot } from './boot.ts';
import { bridgeScript } from './page-script.ts';

const POLICY = "connect-src 'none'; form-action 'none'; base-uri 'none'";
const SEALED_POLICY = SEALED_CSP_DIRECTIVES.join('; ');

/** An attribute with code, such as `onclick="add()"`, in the HTML of a page or of its scripts. */
const HANDLER_ATTRIBUTE = /[\s"'`]on[a-z]{3,}(?:=|\s*=\s*\\?["'])|setAttribute\(\s*["'`]on/i;
const WITHOUT_HANDLERS = "; script-src-attr 'none'";

const BRIDGE_JS = `${sourceOf(bridgeScript)}(${sourceOf(amountReader)}());`;

/** Elements that contain only text, in which a string that looks like a tag is not one. */
const TEXT_ELEMENTS = ['script', 'style', 'title', 'textarea'];
const TEXT_ELEMENT = new RegExp(`<(?:${TEXT_ELEMENTS.join('|')})`, 'i');

/**
 * Inserts the bridge's state and script into a page, before the page's own scripts. Also inserts the content policy,
 * because a downloaded file and the phone app's view have no HTTP headers.
 *
 * If a page has no attributes with code, such as `onclick`, the policy forbids them, so that its data can't bring any.
 * This protects older pages, which may insert their data as HTML. New ones are refused
 * (`services/artifacts/check/data-as-html.ts`).
 */
export function injectBridge(page: string, boot: BridgeBoot, { sealed = false } = {}): string {
  const policy = (sealed ? SEALED_POLICY : POLICY) + (HANDLER_ATTRIBUTE.test(page) ? '' : WITHOUT_HANDLERS);
  const block =
    `<meta http-equiv="Content-Security-Policy" content="${policy}">` +
    `<script type="application/json" id="norv-data">${scriptValue(boot)}</script>` +
    `<script>${BRIDGE_JS}</script>`;
  const insertAt = (index: number, text: string) => page.slice(0, index) + text + page.slice(index);

  const headEnd = tagEnd(page, 'head');
  if (headEnd) return insertAt(headEnd, block);
  const htmlEnd = tagEnd(page, 'html');
  if (htmlEnd) return insertAt(htmlEnd, `<head>${block}</head>`);
  return insertAt(/^\s*<!doctype[^>]*>/i.exec(page)?.[0].length ?? 0, block);
}

/**
 * Returns the position after the first start tag with this name. Returns 0 if there is none, or if it is inside a
 * script or another text element.
 */
function tagEnd(page: string, name: string): number {
  const tag = findOpenTag(page, name);
  if (!tag) return 0;
  const before = replaceBlocks(page.slice(0, tag.index), TEXT_ELEMENTS, '');
  return TEXT_ELEMENT.test(before) ? 0 : tag.index + tag.text.length;
}

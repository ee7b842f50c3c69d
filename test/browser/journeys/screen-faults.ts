import type { Page } from 'playwright-core';
import { accessibilityFaults } from '../support/accessibility.ts';

/** Texts that must not appear on a German screen: raw values, and the browser's English messages. */
const RAW_WORDS = [
  /\b(undefined|null|NaN|true|false|Infinity)\b|\[object |Invalid Date/,
  /\b(Failed|failed|fetch|[A-Za-z]*Error|Loading|Unknown|unknown|Close|Cancel|Submit|Notifications|Suggestions)\b/,
  /\b(the|and|with|not|found|pending|approved|rejected|expired|running|queued|streaming|done|aborted|idle)\b/,
  // Names from the code: mcp__app__tool, needs_you, agt_4f2a.
  /\b[a-z]+_+[a-z\d]+/,
];

/**
 * Returns the faults of the present screen, one line each: text that is cut off without an ellipsis or sticks out of
 * its control, a text without room for three letters, a page or list that scrolls sideways, controls outside the
 * window, serious accessibility findings, and raw or English words in texts and labels. Texts that match `allowed` are
 * ignored.
 */
export async function screenFaults(page: Page, allowed: RegExp[] = []): Promise<string[]> {
  const { cut, texts } = await page.evaluate(readScreen);
  const raw = texts.filter((text) => {
    const rest = allowed.reduce((left, pattern) => left.replace(new RegExp(pattern, 'g'), ''), text);
    return RAW_WORDS.some((pattern) => pattern.test(rest));
  });
  const layout = await page.evaluate(readLayout);
  const accessibility = await accessibilityFaults(page);
  return [...new Set([...cut, ...layout, ...accessibility, ...raw.map((text) => `not German: ${text}`)])];
}

/** Runs in the page. */
function readScreen(): { cut: string[]; texts: string[] } {
  const cut: string[] = [];
  const texts = [document.title];
  const root = document.documentElement;
  if (root.scrollWidth > root.clientWidth + 1) cut.push('the page scrolls sideways');

  for (const element of document.querySelectorAll('[aria-label], [title], [placeholder], [alt]')) {
    for (const name of ['aria-label', 'title', 'placeholder', 'alt']) {
      texts.push(element.getAttribute(name) ?? '');
    }
  }

  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const text = node.textContent?.trim();
    const parent = node.parentElement;
    if (!text || !parent?.checkVisibility({ visibilityProperty: true, opacityProperty: true })) continue;
    if (!parent.closest('code, pre')) texts.push(text);
    range.selectNodeContents(node);
    const line = range.getBoundingClientRect();
    if (line.width === 0) continue;

    let block = parent;
    while (/inline$|contents/.test(getComputedStyle(block).display) && block.parentElement) {
      block = block.parentElement;
    }
    const room = block.getBoundingClientRect();
    // Three letters are at most 1.8 times as wide as the font is high.
    const isNarrow = room.width < 1.8 * Number.parseFloat(getComputedStyle(parent).fontSize);
    const isWhole = range.getClientRects().length === 1 && line.width <= room.width + 1;
    if (isNarrow && !isWhole && room.height > 1 && !parent.closest('[aria-hidden=true], [inert], .sr-only')) {
      cut.push(`no room: ${text.slice(0, 60)}`);
      continue;
    }

    for (let box: Element | null = parent; box; box = box.parentElement) {
      const style = getComputedStyle(box);
      const edge = box.getBoundingClientRect();
      if (style.display === 'inline' || style.display === 'contents') continue;
      // Skip texts that are only for screen readers, folded away or shortened with an ellipsis or a fade.
      const hidden = edge.width <= 1 || edge.height <= 1;
      const shortened =
        style.textOverflow === 'ellipsis' || style.webkitLineClamp !== 'none' || style.maskImage !== 'none';
      if (hidden || shortened) break;

      const beside = line.left < edge.left - 1 || line.right > edge.right + 1;
      // A font's box may be a little higher than its line.
      const below = line.top < edge.top - 4 || line.bottom > edge.bottom + 4;
      const control = box.matches('button, a, [role=button]');
      const holds = (overflow: string) => control || overflow === 'hidden' || overflow === 'clip';
      // A vertical list must not also scroll sideways. Code and tables may.
      const scrolls = /auto|scroll/.test(style.overflowX + style.overflowY);
      const column = scrolls && box.scrollHeight > box.clientHeight && !parent.closest('pre, table');
      if ((beside && (holds(style.overflowX) || column)) || (below && holds(style.overflowY))) {
        cut.push(`cut off: ${text.slice(0, 80)}`);
        break;
      }
      if (scrolls || style.position === 'fixed') break;
    }
  }
  return { cut, texts };
}

/** Runs in the page. Code, tables and elements with `data-scrolls-sideways` are meant to scroll sideways. */
function readLayout(): string[] {
  const faults: string[] = [];
  const sideways = 'pre, .ui-prose-table, [data-scrolls-sideways]';
  for (const element of document.body.querySelectorAll('*')) {
    const { left, right, height } = element.getBoundingClientRect();
    if (height <= 1 || element.closest(`${sideways}, [aria-hidden=true], [inert], .sr-only`)) continue;
    if (!element.checkVisibility({ visibilityProperty: true, opacityProperty: true })) continue;
    const { overflowX } = getComputedStyle(element);
    const name = (element.ariaLabel ?? element.textContent ?? '').slice(0, 60);
    if (/auto|scroll/.test(overflowX) && element.scrollWidth > element.clientWidth + 1) {
      faults.push(`scrolls sideways: ${name}`);
    }
    // A shortened title ends inside the window, although the button in it is as wide as its whole text.
    const isControl = element.matches('button, input, textarea') && !element.closest('h1');
    if (isControl && (left < -1 || right > innerWidth + 1)) faults.push(`outside the window: ${name}`);
  }
  return faults;
}

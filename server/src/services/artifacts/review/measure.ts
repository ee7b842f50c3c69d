/** Measures a rendered page: horizontal overflow, and text with too little contrast. */

import { fields } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { sourceOf } from '#base/page-script.ts';
import type { ContrastIssue, OverflowCulprit } from './types.ts';

const CULPRITS_MAX = 3;
const ISSUES_MAX = 3;
const NAME_MAX = 60;
const TEXT_MAX = 40;
const FONTS_MS = 1500;

export interface Measurement {
  scrollWidth: number;
  culprits: OverflowCulprit[];
  contrast: ContrastIssue[];
  lowContrast: number;
}

/**
 * Resolves when the page and its files are loaded. Checks the state of the document, because a page that navigates
 * away while loading gets no load event.
 */
export const LOADED = `${sourceOf(documentComplete)}()`;

/** Waits for the page's fonts, but only for a limited time. */
export const FONTS_READY = `${sourceOf(fontsReady)}(${FONTS_MS})`;

/**
 * Measures the page and returns a `Measurement`. The page can manipulate the result, so read it with
 * `readMeasurement`.
 */
export const MEASURE = `${sourceOf(measurePage)}()`;

/** Checks and copies the result of `MEASURE`, which the page may have manipulated. */
export function readMeasurement(raw: unknown): Measurement {
  const { scrollWidth, culprits, contrast, lowContrast } = fields(raw);
  return {
    scrollWidth: wholeNumber(scrollWidth),
    culprits: listOf(culprits, CULPRITS_MAX).map(({ name, width, over }) => ({
      name: textOf(name, NAME_MAX),
      width: wholeNumber(width),
      over: wholeNumber(over),
    })),
    contrast: listOf(contrast, ISSUES_MAX).map(({ fg, bg, ratio, need, count, where, text }) => ({
      fg: colorOf(fg),
      bg: colorOf(bg),
      ratio: Math.floor(numberOf(ratio) * 10) / 10,
      need: need === 3 ? 3 : 4.5,
      count: wholeNumber(count),
      where: textOf(where, NAME_MAX),
      text: textOf(text, TEXT_MAX),
    })),
    lowContrast: wholeNumber(lowContrast),
  };
}

function listOf(value: unknown, max: number) {
  return Array.isArray(value) ? value.slice(0, max).map(fields) : [];
}

function numberOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(Math.max(value, 0), 1e9) : 0;
}

function wholeNumber(value: unknown): number {
  return Math.round(numberOf(value));
}

function textOf(value: unknown, max: number): string {
  return typeof value === 'string' ? cut(value, max).replace(/\s+/g, ' ') : '';
}

function colorOf(value: unknown): string {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/.test(value) ? value : '#000000';
}

// The functions below run in the page, so they must not use anything outside themselves.

function documentComplete(): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (document.readyState === 'complete') resolve();
    };
    document.addEventListener('readystatechange', check);
    check();
  });
}

async function fontsReady(limitMs: number): Promise<void> {
  await Promise.race([document.fonts?.ready, new Promise((resolve) => setTimeout(resolve, limitMs))]);
}

function measurePage(): Measurement {
  type Color = [red: number, green: number, blue: number, alpha: number];

  const OVERFLOW_ELEMENTS_MAX = 6000;
  const TEXT_ELEMENTS_MAX = 3000;
  const NOT_READ =
    'svg, script, style, noscript, template, [aria-hidden="true"], :disabled, [aria-disabled="true"]';
  const root = document.documentElement;
  const body = document.body as HTMLElement | null;
  const available = root.clientWidth || window.innerWidth;
  const scrollWidth = Math.max(root.scrollWidth, body?.scrollWidth ?? 0);

  function nameOf(element: Element): string {
    const classes =
      typeof element.className === 'string' ? element.className.split(/\s+/).filter(Boolean) : [];
    const id = element.id ? `#${element.id}` : '';
    const suffix = classes
      .slice(0, 2)
      .map((name) => `.${name}`)
      .join('');
    return (element.tagName.toLowerCase() + id + suffix).slice(0, 60);
  }

  function reachesOut(element: Element): boolean {
    return element.getBoundingClientRect().right > available + 1;
  }

  /** Whether an ancestor below the body clips or scrolls the element. */
  function isClipped(element: Element): boolean {
    for (let box = element.parentElement; box && box !== body && box !== root; box = box.parentElement) {
      if (getComputedStyle(box).overflowX !== 'visible') return true;
    }
    return false;
  }

  function findCulprits(): OverflowCulprit[] {
    const culprits: OverflowCulprit[] = [];
    if (!body || scrollWidth <= available + 1) return culprits;
    const elements = [body, ...body.querySelectorAll('*')].slice(0, OVERFLOW_ELEMENTS_MAX);
    for (const element of elements) {
      const { width, right } = element.getBoundingClientRect();
      if (width === 0 || right <= available + 1 || getComputedStyle(element).position === 'fixed') continue;
      // Report only the outermost element.
      const parent = element.parentElement;
      if (parent && parent !== root && reachesOut(parent)) continue;
      if (isClipped(element)) continue;
      const over = Math.round(right - available);
      culprits.push({ name: nameOf(element), width: Math.round(width), over });
      if (culprits.length === 3) break;
    }
    return culprits;
  }

  const canvas = document.createElement('canvas');
  canvas.width = 1;
  canvas.height = 1;
  const pixel = canvas.getContext('2d', { willReadFrequently: true });
  const colors = new Map<string, Color>();

  /** Converts a colour to sRGB by painting it, which supports every notation of the browser. */
  function colorOf(css: string): Color {
    const known = colors.get(css);
    if (known) return known;
    let color: Color = [0, 0, 0, 0];
    if (pixel) {
      pixel.clearRect(0, 0, 1, 1);
      pixel.fillStyle = 'rgba(0, 0, 0, 0)';
      pixel.fillStyle = css;
      pixel.fillRect(0, 0, 1, 1);
      const [red = 0, green = 0, blue = 0, alpha = 0] = pixel.getImageData(0, 0, 1, 1).data;
      color = [red, green, blue, alpha / 255];
    }
    colors.set(css, color);
    return color;
  }

  function over([red, green, blue, alpha]: Color, under: Color): Color {
    const mix = (top: number, below: number) => top * alpha + below * (1 - alpha);
    return [mix(red, under[0]), mix(green, under[1]), mix(blue, under[2]), 1];
  }

  /** The colour that the browser paints behind the whole page. */
  function canvasColor(): Color {
    const own = getComputedStyle(root).colorScheme;
    const meta = document.querySelector('meta[name="color-scheme" i]')?.getAttribute('content') ?? '';
    const allowed = own && own !== 'normal' ? own : meta;
    const isDark = matchMedia('(prefers-color-scheme: dark)').matches && allowed.includes('dark');
    return isDark ? [18, 18, 18, 1] : [255, 255, 255, 1];
  }

  const backgrounds = new Map<Element, Color | null>();

  /**
   * Returns the colour behind an element. Null if that is a picture or a gradient, for which contrast is not checked.
   */
  function backgroundOf(element: Element): Color | null {
    // Collect the ancestors in a list first, because a deeply nested page would overflow the stack in a recursion.
    const chain: Element[] = [];
    let next: Element | null = element;
    for (; next && !backgrounds.has(next); next = next.parentElement) chain.push(next);
    let background: Color | null = next ? (backgrounds.get(next) ?? null) : canvasColor();
    for (const box of chain.reverse()) {
      const { backgroundImage, backgroundColor } = getComputedStyle(box);
      const color = colorOf(backgroundColor);
      if (backgroundImage !== 'none') background = null;
      else if (color[3] === 1) background = color;
      else background = background && over(color, background);
      backgrounds.set(box, background);
    }
    return background;
  }

  function luminance([red, green, blue]: Color): number {
    const linear = (channel: number) => {
      const value = channel / 255;
      return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    };
    return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
  }

  function hex([red, green, blue]: Color): string {
    return `#${[red, green, blue].map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;
  }

  /** Returns the colours if the contrast is too low. Null if it is sufficient or cannot be determined. */
  function judge(element: Element): Pick<ContrastIssue, 'fg' | 'bg' | 'ratio' | 'need'> | null {
    if (element.closest(NOT_READ)) return null;
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return null;
    const { width, height } = element.getBoundingClientRect();
    if (width === 0 || height === 0) return null;
    const style = getComputedStyle(element);
    const ink = colorOf(style.color);
    const background = ink[3] === 0 ? null : backgroundOf(element);
    if (!background) return null;

    const painted = over(ink, background);
    const [darker = 0, lighter = 0] = [luminance(painted), luminance(background)].sort((a, b) => a - b);
    const ratio = (lighter + 0.05) / (darker + 0.05);
    const size = Number.parseFloat(style.fontSize);
    const need = size >= 24 || (size >= 18.66 && Number(style.fontWeight) >= 700) ? 3 : 4.5;
    if (ratio >= need) return null;
    return { fg: hex(painted), bg: hex(background), ratio: Math.floor(ratio * 10) / 10, need };
  }

  function findLowContrast(): { contrast: ContrastIssue[]; lowContrast: number } {
    const groups = new Map<string, ContrastIssue>();
    const judged = new Set<Element>();
    let lowContrast = 0;
    const texts = body && document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
    while (texts?.nextNode() && judged.size < TEXT_ELEMENTS_MAX) {
      const text = (texts.currentNode.nodeValue ?? '').replace(/\s+/g, ' ').trim();
      const element = texts.currentNode.parentElement;
      if (!text || !element || judged.has(element)) continue;
      judged.add(element);
      const issue = judge(element);
      if (!issue) continue;
      lowContrast++;
      const key = issue.fg + issue.bg;
      const group = groups.get(key);
      if (group) group.count++;
      else groups.set(key, { ...issue, count: 1, where: nameOf(element), text: text.slice(0, 40) });
    }
    const contrast = [...groups.values()].sort((a, b) => a.ratio - b.ratio).slice(0, 3);
    return { contrast, lowContrast };
  }

  return { scrollWidth, culprits: findCulprits(), ...findLowContrast() };
}

import { iconTags } from '#base/html-scan.ts';
import { loadKit, usesKit } from './sections.ts';

/** Turns icon tags such as `<i data-icon="sun"></i>` into inline SVG. Tags with an unknown name stay. */
export function replaceIcons(page: string, icons: ReadonlyMap<string, string>): string {
  let output = '';
  let copied = 0;
  for (const { index, end, inner } of iconTags(page)) {
    const markup = icons.get(iconName(inner));
    if (markup === undefined) continue;
    output += page.slice(copied, index) + svg(inner, markup);
    copied = end;
  }
  return output + page.slice(copied);
}

/** Lists the names of icon tags that the kit has no SVG for, each once. Pages without the kit have none. */
export function unknownKitIcons(page: string): string[] {
  if (!usesKit(page)) return [];
  const { icons } = loadKit();
  const names = new Set(iconTags(page).map(({ inner }) => iconName(inner)));
  return [...names].filter((name) => name !== '' && !icons.has(name));
}

const ICON_NAME = /data-icon="([\w-]{1,64})"/;
const CLASS = /class="([^"]*)"/;

function iconName(attributes: string): string {
  return ICON_NAME.exec(attributes)?.[1] ?? '';
}

const SVG =
  'xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" ' +
  'stroke-linecap="round" stroke-linejoin="round"';

function svg(attributes: string, markup: string): string {
  const named = attributes.replace(ICON_NAME, '').replace(/\s+/g, ' ').trim();
  if (named === '') return `<svg class="icon" ${SVG} aria-hidden="true">${markup}</svg>`;
  const ownClass = CLASS.exec(named)?.[1];
  const rest = named.replace(CLASS, '').trim();
  const label = rest.includes('aria-label=') ? 'role="img"' : 'aria-hidden="true"';
  return `<svg class="icon${ownClass ? ` ${ownClass}` : ''}" ${SVG} ${label}${rest && ` ${rest}`}>${markup}</svg>`;
}

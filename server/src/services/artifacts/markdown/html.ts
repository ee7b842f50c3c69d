import { escapeHtml } from '@norv/shared/text';
import type { toHast } from 'mdast-util-to-hast';

type Node = ReturnType<typeof toHast>;
type Properties = Extract<Node, { type: 'element' }>['properties'];

const VOID_TAGS = new Set(['br', 'hr', 'img', 'input']);

/** The schemes that an address may have. All other addresses are removed, except relative ones. */
const SCHEMES: Readonly<Record<string, RegExp>> = {
  href: /^(?:https?|ircs?|mailto|xmpp)$/i,
  src: /^https?$/i,
};

/** Classes that the parser sets for other style sheets. The kit styles only lists without a class. */
const UNUSED_CLASSES = new Set(['contains-task-list', 'task-list-item']);

/** Writes a parsed text as HTML. HTML in the text is escaped, and unsafe addresses are removed. */
export function toHtml(node: Node): string {
  switch (node.type) {
    case 'text':
    case 'raw':
      return escapeHtml(node.value);
    case 'root':
      return node.children.map(toHtml).join('');
    case 'element': {
      const { tagName, properties } = node;
      const start = `<${tagName}${attributes(properties)}>`;
      return VOID_TAGS.has(tagName) ? start : `${start}${node.children.map(toHtml).join('')}</${tagName}>`;
    }
    default:
      return '';
  }
}

function attributes(properties: Properties): string {
  return Object.entries(properties)
    .map(([name, value]) => {
      if (value === undefined || value === null || value === false) return '';
      if (name === 'className') return classes(value);
      const text = value === true ? '' : String(value);
      return ` ${attributeName(name)}="${isSafe(name, text) ? escapeHtml(text) : ''}"`;
    })
    .join('');
}

function classes(value: unknown): string {
  const names = (Array.isArray(value) ? value : [value]).filter((name) => !UNUSED_CLASSES.has(name));
  return names.length > 0 ? ` class="${escapeHtml(names.join(' '))}"` : '';
}

function isSafe(name: string, address: string): boolean {
  const schemes = SCHEMES[name];
  const scheme = /^[^/?#:]*(?=:)/.exec(address)?.[0];
  return !schemes || scheme === undefined || schemes.test(scheme);
}

/** Turns `ariaLabel` into `aria-label` and `dataFootnoteRef` into `data-footnote-ref`. */
function attributeName(name: string): string {
  if (name.startsWith('aria')) return `aria-${name.slice(4).toLowerCase()}`;
  return name.startsWith('data') ? name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`) : name;
}

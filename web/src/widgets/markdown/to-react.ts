import { type Options, toHast } from 'mdast-util-to-hast';
import { type ComponentType, createElement, Fragment, type ReactNode } from 'react';
import type { MarkdownTree } from './parse.ts';

type Node = ReturnType<typeof toHast>;
type Element = Extract<Node, { type: 'element' }>;

/** Views for single elements, in place of the browser's own. */
// biome-ignore lint/suspicious/noExplicitAny: each takes the properties of its element
export type Views = Readonly<Record<string, ComponentType<any>>>;

/** Converts parsed Markdown into React elements. HTML in the Markdown becomes plain text. */
export function toReact(tree: MarkdownTree, views: Views, options: Options): ReactNode {
  return draw(toHast(tree, { ...options, allowDangerousHtml: true }), views);
}

function draw(node: Node, views: Views): ReactNode {
  switch (node.type) {
    case 'text':
    case 'raw':
      return node.value;
    case 'root':
      return createElement(Fragment, null, ...node.children.map((child) => draw(child, views)));
    case 'element': {
      const { tagName } = node;
      const view = Object.hasOwn(views, tagName) ? views[tagName] : undefined;
      const children = TABLE_PARTS.has(tagName)
        ? node.children.filter(({ type }) => type === 'element')
        : node.children;
      return createElement(view ?? tagName, propsOf(node), ...children.map((child) => draw(child, views)));
    }
    default:
      return null;
  }
}

/** React warns about white space between the parts of a table, so it is removed inside these elements. */
const TABLE_PARTS = new Set(['table', 'thead', 'tbody', 'tr']);

function propsOf({ properties }: Element): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(properties).map(([name, value]) => {
      if (name === 'align') return ['style', { textAlign: value }];
      return [attributeOf(name), Array.isArray(value) ? value.join(' ') : value];
    }),
  );
}

/** Converts attribute names for React. Only `aria-*` and `data-*` differ from the parser's names. */
function attributeOf(name: string): string {
  if (name.startsWith('aria')) return `aria-${name.slice(4).toLowerCase()}`;
  return name.startsWith('data') ? name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`) : name;
}

/*
 * Turns a syntax tree back into formula text by recursion over its nodes. Parentheses have nodes
 * of their own, so the grouping survives without any knowledge of precedence here.
 */
import { quoteSheetName } from '../names.ts';
import type { Node } from './syntax.ts';

/** The text of a formula for the file: without a leading "=", and without white space outside texts and sheet names. */
export function serialize(node: Node): string {
  switch (node.t) {
    case 'num':
    case 'bool':
      return String(node.v).toUpperCase();
    case 'str':
      // Reverses what the lexer did when it read the literal, where two quotes stand for one.
      return `"${node.v.replaceAll('"', '""')}"`;
    case 'err':
      return node.v;
    case 'ref':
      return node.sheet === null ? node.text : `${quoteSheetName(node.sheet)}!${node.text}`;
    case 'fn': {
      // A null argument becomes an empty string, so `IF(A1,,2)` keeps both commas and the position
      // of its last argument.
      const args = node.args.map((arg) => (arg ? serialize(arg) : ''));
      return `${node.xlfn ? '_xlfn.' : ''}${node.name}(${args.join(',')})`;
    }
    case 'un':
      return node.signs + serialize(node.x);
    case 'pct':
      return serialize(node.x) + '%'.repeat(node.count);
    case 'ops':
      return serialize(node.first) + node.rest.map(({ op, x }) => op + serialize(x)).join('');
    case 'paren':
      return `(${serialize(node.x)})`;
    case 'arr':
      return `{${node.rows.map((row) => row.map(serialize).join(',')).join(';')}}`;
  }
}

/**
 * Compiles the formulas that agents write. A formula may consist only of literals, references to the same workbook and
 * the functions of an allow-list (`functions.ts`), so it can reach nothing outside the file.
 *
 * The source is prepared while its cell is read. Once all sheet names are known, it is split into tokens (`lexer.ts`)
 * and parsed (`parser.ts`). The file gets the text that is written from the tree (`write.ts`), never the source.
 */

import { thousands } from '@norv/shared/format';
import { cutWithEllipsis } from '@norv/shared/text';
import { clean } from '../../ooxml/text.ts';
import { type CellPosition, FormulaError, refuseCell } from '../errors.ts';
import { XSTRING_ESCAPE } from '../names.ts';
import { tokenize } from './lexer.ts';
import { Parser } from './parser.ts';
import type { Node, RefNode } from './syntax.ts';
import { serialize } from './write.ts';

/** Excel's limit for the characters of one formula. */
const FORMULA_MAX = 8192;

const EXCERPT_MAX = 80;

export interface FormulaCell {
  t: 'formula';
  /** The result of `prepareSource`. */
  source: string;
  /** The syntax tree and the text for the file. `compileFormula` fills both. */
  ast: Node | undefined;
  text: string;
  /** Set by `Calc`: "open" while the value is being calculated. */
  state?: 'open' | 'done';
  /** The value that `Calc` found, before rounding. */
  result?: number | string | boolean;
  /** Set by `daysIn`: 1 if the value is a day. */
  days?: number;
}

/** Returns the cleaned and trimmed formula without its leading "=". Throws `SpreadsheetError`. */
export function prepareSource(formula: string, position: CellPosition): string {
  const source = clean(formula).trim().replace(/^=/, '').trim();
  if (!source) refuseCell(position, 'Formel ist leer.');
  if (source.length > FORMULA_MAX) {
    refuseCell(position, `Formel zu lang (höchstens ${thousands(FORMULA_MAX)} Zeichen).`);
  }
  // Excel would decode the sequence, so a harmless text literal could turn into a quote and formula syntax.
  if (XSTRING_ESCAPE.test(source)) {
    refuseCell(position, '„_xHHHH_“ ist in Formeln nicht erlaubt — Excel liest es als Zeichencode.');
  }
  return source;
}

/**
 * Fills the cell's `ast` and `text`. `sheets` maps the folded name of every sheet to the name as the workbook writes
 * it. Throws `SpreadsheetError` with the cell's position, an excerpt of the formula and the reason.
 */
export function compileFormula(
  cell: FormulaCell,
  sheets: ReadonlyMap<string, string>,
  position: CellPosition,
): void {
  try {
    cell.ast = new Parser(tokenize(cell.source, sheets)).parse();
    cell.text = serialize(cell.ast);
  } catch (error) {
    if (!(error instanceof FormulaError)) throw error;
    refuseCell(
      position,
      `Formel „=${cutWithEllipsis(cell.source, EXCERPT_MAX)}“ abgelehnt — ${error.message}.`,
    );
  }
}

/** Returns all references in a compiled formula. */
export function references({ ast }: FormulaCell): RefNode[] {
  const found: RefNode[] = [];
  const open = [ast];
  while (open.length > 0) {
    const node = open.pop();
    if (node?.t === 'ref') found.push(node);
    else if (node?.t === 'fn') open.push(...node.args.map((arg) => arg ?? undefined));
    else if (node?.t === 'ops') open.push(node.first, ...node.rest.map(({ x }) => x));
    else if (node && 'x' in node) open.push(node.x);
  }
  return found;
}

import { colIndex } from '@norv/shared/format';
import { cut } from '@norv/shared/text';
import { FORMULA_HINT } from '#prompts/formula-hint.ts';
import { FormulaError } from '../errors.ts';
import { fold } from '../names.ts';
import { assertAllowed, GERMAN, XLFN } from './functions.ts';
import type { Ref, Token } from './syntax.ts';

const EXCEL_COLS = 16_384;
const EXCEL_ROWS = 1_048_576;

/** Excel reports a file as damaged if a formula contains a longer text literal. */
const TEXT_LITERAL_MAX = 255;

/** Two-character operators must come first, so that they are matched before their first character alone. */
const OPERATORS = ['<>', '<=', '>=', '<', '>', '=', '+', '-', '*', '/', '^', '&', '%'];
const ERROR_VALUES = ['#NULL!', '#DIV/0!', '#VALUE!', '#REF!', '#NAME?', '#NUM!', '#N/A'];

// Sticky patterns match at the lexer's position, so the rest of the source is never copied.
const SPACE = /\s+/y;
const TEXT = /"((?:[^"]|"")*)"(?!")/y;
const NUMBER = /(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?/y;
const NAME = /[\p{L}_][\p{L}\p{N}_.]*/uy;
const QUOTED_SHEET = /'((?:[^']|'')+)'!/y;
const UNQUOTED_SHEET = /([\p{L}_][\p{L}\p{N}_.]*)!/uy;
const CHARACTER = /./suy;

/** A character that shows that the text before it is not a reference, as in `LOG10(` and `A1B`. */
const AFTER_REF = /[\p{L}\p{N}_.(!$]/uy;

/** Whole rows, a cell or a range of cells, and whole columns, in the order in which they are tried. */
const REFERENCE_FORMS: { pattern: RegExp; toRef: (match: RegExpExecArray) => Ref }[] = [
  {
    pattern: /\$?(\d+)\s*:\s*\$?(\d+)/y,
    toRef: ([, top, bottom]) => rectangle(0, Number(top) - 1, EXCEL_COLS - 1, Number(bottom) - 1),
  },
  {
    pattern: /\$?([A-Za-z]{1,3})\$?(\d+)(?:\s*:\s*\$?([A-Za-z]{1,3})\$?(\d+))?/y,
    toRef: ([, left = '', top, right = left, bottom = top]) =>
      rectangle(colIndex(left), Number(top) - 1, colIndex(right), Number(bottom) - 1),
  },
  {
    pattern: /\$?([A-Za-z]{1,3})\s*:\s*\$?([A-Za-z]{1,3})/y,
    toRef: ([, left = '', right = '']) => rectangle(colIndex(left), 0, colIndex(right), EXCEL_ROWS - 1),
  },
];

/**
 * Splits a prepared source into tokens. `sheets` maps the folded name of every sheet to the name as the workbook
 * writes it. Throws `FormulaError` for anything but literals, operators, allowed functions and references to these
 * sheets.
 */
export function tokenize(src: string, sheets: ReadonlyMap<string, string>): Token[] {
  return new Lexer(src, sheets).tokens();
}

class Lexer {
  private position = 0;
  private isInArray = false;

  constructor(
    private readonly src: string,
    private readonly sheets: ReadonlyMap<string, string>,
  ) {}

  tokens(): Token[] {
    const tokens: Token[] = [];
    for (this.take(SPACE); this.position < this.src.length; this.take(SPACE)) tokens.push(this.token());
    if (this.isInArray) throw new FormulaError('{ ohne }');
    return tokens;
  }

  private token(): Token {
    const char = this.src.charAt(this.position);
    switch (char) {
      case '"':
        return this.text();
      case '#':
        return this.errorValue();
      case '{':
      case '}':
      case '(':
      case ')':
      case ',':
      case ';':
        return this.punctuation(char);
      case '[':
        throw new FormulaError('externe Bezüge ([…]) sind nicht erlaubt');
      case '@':
        throw new FormulaError('„@“ ist in Formeln nicht erlaubt');
      case '|':
      case '\\':
        throw new FormulaError(`„${char}“ ist in Formeln nicht erlaubt (keine externen Aufrufe)`);
    }
    const token =
      this.operator() ?? this.sheetReference() ?? this.reference(null) ?? this.number() ?? this.name();
    if (!token) throw new FormulaError(`Zeichen „${this.take(CHARACTER)?.[0]}“ ist in Formeln nicht erlaubt`);
    return token;
  }

  private text(): Token {
    const v = this.take(TEXT)?.[1]?.replaceAll('""', '"');
    if (v === undefined) throw new FormulaError('Text in Anführungszeichen ist nicht geschlossen');
    if (v.length > TEXT_LITERAL_MAX) {
      throw new FormulaError(
        `Text in einer Formel ist zu lang (höchstens ${TEXT_LITERAL_MAX} Zeichen) — mit & aufteilen oder in eine Zelle schreiben`,
      );
    }
    return { t: 'val', node: { t: 'str', v } };
  }

  private errorValue(): Token {
    // Take one code unit more than is quoted, so that `cut` notices a surrogate pair at the end.
    const written = cut(this.src.slice(this.position, this.position + 9), 8);
    const v = ERROR_VALUES.find((value) => written.slice(0, value.length).toUpperCase() === value);
    if (!v) throw new FormulaError(`„${written}“ ist kein Fehlerwert`);
    this.position += v.length;
    return { t: 'val', node: { t: 'err', v } };
  }

  private punctuation(text: string): Token {
    if (text === '{' && this.isInArray) throw new FormulaError('{…} lässt sich nicht verschachteln');
    if (text === '}' && !this.isInArray) throw new FormulaError('} ohne {');
    if (text === ';' && !this.isInArray) throw new FormulaError(`Semikolon als Trenner — ${FORMULA_HINT}`);
    if (text === '{' || text === '}') this.isInArray = text === '{';
    this.position++;
    return { t: 'p', text };
  }

  private operator(): Token | undefined {
    const text = OPERATORS.find((operator) => this.src.startsWith(operator, this.position));
    if (!text) return undefined;
    this.position += text.length;
    return { t: 'op', text };
  }

  private sheetReference(): Token | undefined {
    const isQuoted = this.src[this.position] === "'";
    const [qualifier, written] = this.take(isQuoted ? QUOTED_SHEET : UNQUOTED_SHEET) ?? [];
    if (written === undefined) {
      if (isQuoted) throw new FormulaError("Blattname in '…' ohne ! danach");
      return undefined;
    }
    const name = written.replaceAll("''", "'");
    if (/[[\]\\/:]/.test(name)) {
      throw new FormulaError('externe Bezüge (andere Dateien, Pfade, Adressen) sind nicht erlaubt');
    }
    const sheet = this.sheets.get(fold(name));
    if (sheet === undefined) {
      throw new FormulaError(`Blatt „${name}“ gibt es in dieser Datei nicht — Bezüge nur auf eigene Blätter`);
    }
    const token = this.reference(sheet);
    if (!token) throw new FormulaError(`nach „${qualifier}“ fehlt der Zellbezug`);
    return token;
  }

  private reference(sheet: string | null): Token | undefined {
    for (const { pattern, toRef } of REFERENCE_FORMS) {
      const match = this.matchAt(pattern, this.position);
      if (!match) continue;
      const [written] = match;
      // A separate test: as a lookahead in the pattern, it would backtrack to a shorter reference.
      if (this.matchAt(AFTER_REF, this.position + written.length)) continue;
      const ref = toRef(match);
      if (ref.c2 >= EXCEL_COLS || ref.r2 >= EXCEL_ROWS || ref.r1 < 0) {
        throw new FormulaError(`Zellbezug „${written}“ gibt es in Excel nicht`);
      }
      this.position += written.length;
      return { t: 'val', node: { t: 'ref', sheet, ref, text: written.replace(/\s/g, '').toUpperCase() } };
    }
    return undefined;
  }

  private number(): Token | undefined {
    const written = this.take(NUMBER)?.[0];
    if (!written) return undefined;
    const v = Number(written);
    if (!Number.isFinite(v)) throw new FormulaError(`Zahl „${written}“ ist zu groß`);
    return { t: 'val', node: { t: 'num', v } };
  }

  private name(): Token | undefined {
    const written = this.take(NAME)?.[0];
    if (!written) return undefined;
    const upper = written.toUpperCase();
    if (GERMAN.has(upper)) {
      throw new FormulaError(`„${written}“ ist ein deutscher Funktionsname — ${FORMULA_HINT}`);
    }
    if (this.src[this.position] === '(') {
      this.position++;
      const name = upper.replace(/^_XLFN\./, '');
      assertAllowed(name);
      return { t: 'fn', name, xlfn: XLFN.has(name) };
    }
    if (upper === 'TRUE' || upper === 'FALSE') return { t: 'val', node: { t: 'bool', v: upper === 'TRUE' } };
    throw new FormulaError(
      `unbekannter Name „${written}“ — erlaubt sind Zellbezüge (A1, $B$2, A1:B9, 'Blatt 2'!A1), Zahlen, "Text", TRUE/FALSE und Funktionen`,
    );
  }

  /** Matches a sticky pattern at the current position and moves past the match. */
  private take(pattern: RegExp): RegExpExecArray | null {
    const match = this.matchAt(pattern, this.position);
    if (match) this.position += match[0].length;
    return match;
  }

  private matchAt(pattern: RegExp, position: number): RegExpExecArray | null {
    pattern.lastIndex = position;
    return pattern.exec(this.src);
  }
}

function rectangle(left: number, top: number, right: number, bottom: number): Ref {
  return {
    c1: Math.min(left, right),
    r1: Math.min(top, bottom),
    c2: Math.max(left, right),
    r2: Math.max(top, bottom),
  };
}

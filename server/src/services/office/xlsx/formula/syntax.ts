/** A rectangle of cells, 0-based and inclusive, with `c1 <= c2` and `r1 <= r2`. */
export interface Ref {
  c1: number;
  r1: number;
  c2: number;
  r2: number;
}

export type ConstantNode =
  { t: 'num'; v: number } | { t: 'str'; v: string } | { t: 'bool'; v: boolean } | { t: 'err'; v: string };

export interface RefNode {
  t: 'ref';
  /** The name as the workbook writes it, or null if the formula names no sheet. */
  sheet: string | null;
  ref: Ref;
  /** The reference as written, in upper case and without white space. */
  text: string;
}

export interface FunctionNode {
  t: 'fn';
  name: string;
  xlfn: boolean;
  /** An empty argument is null. */
  args: (Node | null)[];
}

/** The operands of one precedence level, from left to right. */
export interface OperatorsNode {
  t: 'ops';
  first: Node;
  rest: { op: string; x: Node }[];
}

/** A formula's syntax tree. Chains of operators and signs are flat, so only calls and parentheses add depth. */
export type Node =
  | ConstantNode
  | RefNode
  | FunctionNode
  | OperatorsNode
  | { t: 'un'; signs: string; x: Node }
  | { t: 'pct'; x: Node; count: number }
  | { t: 'paren'; x: Node }
  | { t: 'arr'; rows: ConstantNode[][] };

export type Token =
  | { t: 'val'; node: ConstantNode | RefNode }
  /** A function's name together with its opening parenthesis. */
  | { t: 'fn'; name: string; xlfn: boolean }
  | { t: 'op'; text: string }
  /** One of `( ) , ; { }`. */
  | { t: 'p'; text: string };

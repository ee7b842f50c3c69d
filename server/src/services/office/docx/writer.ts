/** The WordprocessingML namespace, in its transitional form. */
export const NS_W = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

/** A numbering instance: the counter that a list and its sublists of the same kind share. */
export interface Numbering {
  ordered: boolean;
  start: number;
  level: number;
}

/** The state of one document while its blocks are written. */
export class Writer {
  /** The markup of the body, in pieces that are joined once at the end. */
  readonly body: string[] = [];
  /** The targets of the hyperlinks in the order of the text. Equal targets are not merged. */
  readonly links: string[] = [];
  readonly numberings: Numbering[] = [];

  /** HTML and the texts that stand in for pictures are added to `literals`, because they appear as they are. */
  constructor(readonly literals: string[]) {}

  /** Appends a paragraph. `properties` are the children of `w:pPr`, in the order of the schema. */
  addParagraph(properties: string, runs: string): void {
    this.body.push(`<w:p>${properties && `<w:pPr>${properties}</w:pPr>`}${runs}</w:p>`);
  }

  /** Registers a text that the document shows although it stands for something else, and returns it. */
  addLiteral(text: string): string {
    this.literals.push(text);
    return text;
  }

  /** Registers a hyperlink and returns its relationship id. */
  addLink(target: string): string {
    return linkId(this.links.push(target));
  }

  /** Registers a numbering instance and returns its id, which counts from 1. */
  addNumbering(numbering: Numbering): number {
    return this.numberings.push(numbering);
  }
}

/** The relationship id of the n-th link, counted from 1. */
export function linkId(n: number): string {
  return `rIdLink${n}`;
}

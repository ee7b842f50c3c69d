import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, posix } from 'node:path';
import { inflateRawSync } from 'node:zlib';
import { expect } from 'vitest';
import { hasPrograms } from '../../../../../test/programs.ts';

/**
 * The order of child elements that the format demands. Word and PowerPoint refuse other orders, but `xmllint` does
 * not check them.
 */
const CHILD_ORDER: [parent: RegExp, children: string][] = [
  [/^w:pPr$/, 'pStyle keepNext keepLines numPr pBdr shd spacing ind contextualSpacing jc outlineLvl'],
  [/^w:rPr$/, 'rStyle rFonts b i strike color sz szCs u shd lang'],
  [/^w:style$/, 'name basedOn next uiPriority qFormat pPr rPr tblPr'],
  [/^w:tblPr$/, 'tblStyle tblW tblBorders tblCellMar tblLook'],
  [/^w:lvl$/, 'start numFmt lvlText lvlJc pPr'],
  [/^w:numbering$/, 'abstractNum num'],
  [/^a:lvl\dpPr$/, 'lnSpc spcBef buClr buFont buNone buChar defRPr'],
  [/^a:(defRPr|rPr)$/, 'solidFill latin ea cs hlinkClick'],
  [
    /^worksheet$/,
    'sheetPr dimension sheetViews sheetFormatPr cols sheetData autoFilter pageMargins pageSetup',
  ],
];

/** Elements with an attribute that must be unique within their part. */
const UNIQUE_IDS = [
  ['Relationship', 'Id'],
  ['Override', 'PartName'],
  ['p:cNvPr', 'id'],
  ['p:sldId', 'id'],
  ['p:sldLayoutId', 'id'],
  ['w:style', 'w:styleId'],
  ['w:abstractNum', 'w:abstractNumId'],
  ['w:num', 'w:numId'],
  ['sheet', 'sheetId'],
] as const;

const HAS_XMLLINT = hasPrograms('xmllint');

/**
 * Checks an office package for the faults that make Word, Excel and PowerPoint offer a repair, and returns the text
 * of its parts by name, in the order of the archive. Call it on every package that a test makes.
 */
export function checkPackage(archive: Uint8Array): Map<string, string> {
  const parts = unpack(archive);
  expect([...parts.keys()].slice(0, 3)).toEqual(['[Content_Types].xml', '_rels/.rels', 'docProps/core.xml']);
  if (HAS_XMLLINT) checkWellFormed(parts);
  checkContentTypes(parts);
  for (const [name, markup] of parts) {
    checkRelationships(name, parts);
    expect(misplacedElements(markup), `elements out of order in ${name}`).toEqual([]);
    for (const [element, attribute] of UNIQUE_IDS) {
      const ids = attributesOf(markup, element).map((attributes) => attributes[attribute]);
      expect(ids, `${attribute} of ${element} in ${name}`).toEqual([...new Set(ids)]);
    }
  }
  return parts;
}

/** The attributes of every element with this name, still escaped. */
export function attributesOf(markup: string, element: string): Record<string, string>[] {
  return [...markup.matchAll(new RegExp(`<${element}(?=[ />])[^>]*>`, 'g'))].map(([tag]) =>
    Object.fromEntries([...tag.matchAll(/([\w:]+)="([^"]*)"/g)].map(([, name, value]) => [name, value])),
  );
}

/** Reads an archive that `zipFiles` has written, by its local headers. */
function unpack(archive: Uint8Array): Map<string, string> {
  const bytes = Buffer.from(archive);
  const parts = new Map<string, string>();
  for (let at = 0; bytes.readUInt32LE(at) === 0x04034b50; ) {
    const start = at + 30 + bytes.readUInt16LE(at + 26);
    const name = bytes.toString('utf8', at + 30, start);
    const body = bytes.subarray(start, start + bytes.readUInt32LE(at + 18));
    expect(parts.has(name), `${name} stands twice`).toBe(false);
    parts.set(name, (bytes.readUInt16LE(at + 8) === 0 ? body : inflateRawSync(body)).toString());
    at = start + body.length;
  }
  return parts;
}

function checkWellFormed(parts: Map<string, string>): void {
  const folder = mkdtempSync(join(tmpdir(), 'norv-package-'));
  try {
    for (const [name, markup] of parts) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), markup);
    }
    const args = ['--noout', '--nonet', '--huge', ...parts.keys()];
    const { status, stderr } = spawnSync('xmllint', args, { cwd: folder, encoding: 'utf8' });
    // An undeclared prefix is reported on stderr, but does not change the exit code.
    expect({ status, stderr }, 'xmllint').toEqual({ status: 0, stderr: '' });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Checks that every part has its own override, because the default type for `.xml` is not enough for Office. */
function checkContentTypes(parts: Map<string, string>): void {
  const types = parts.get('[Content_Types].xml') ?? '';
  expect(attributesOf(types, 'Default').map(({ Extension }) => Extension)).toEqual(['rels', 'xml']);
  const overridden = attributesOf(types, 'Override').map(({ PartName }) => PartName);
  const typed = [...parts.keys()].slice(1).filter((name) => !name.endsWith('.rels'));
  expect(overridden.sort(), 'content types').toEqual(typed.map((name) => `/${name}`).sort());
}

function checkRelationships(name: string, parts: Map<string, string>): void {
  const markup = parts.get(name) ?? '';
  const folder = posix.dirname(name);
  for (const { Target = '', TargetMode } of attributesOf(markup, 'Relationship')) {
    if (TargetMode === 'External') continue;
    expect(parts.has(posix.join(folder, '..', Target)), `${name} points to ${Target}`).toBe(true);
  }
  const relationships = parts.get(posix.join(folder, '_rels', `${posix.basename(name)}.rels`)) ?? '';
  const declared = new Set(attributesOf(relationships, 'Relationship').map(({ Id }) => Id));
  const used = [...markup.matchAll(/ r:id="([^"]*)"/g)].map(([, id]) => id);
  expect(
    used.filter((id) => !declared.has(id)),
    `r:id without a relationship in ${name}`,
  ).toEqual([]);
}

function misplacedElements(markup: string): string[] {
  const misplaced: string[] = [];
  const open: { name: string; order?: string[]; position: number }[] = [];
  for (const [tag, closing, name = ''] of markup.matchAll(/<(\/?)([\w:]+)[^>]*>/g)) {
    if (closing) {
      open.pop();
      continue;
    }
    const parent = open.at(-1);
    if (parent?.order) {
      const position = parent.order.indexOf(name.slice(name.indexOf(':') + 1));
      if (position < parent.position) misplaced.push(`${name} in ${parent.name}`);
      else parent.position = position;
    }
    if (tag.endsWith('/>')) continue;
    open.push({
      name,
      order: CHILD_ORDER.find(([pattern]) => pattern.test(name))?.[1].split(' '),
      position: 0,
    });
  }
  return misplaced;
}

/**
 * The pieces that the Word, Excel and PowerPoint writers share: the frame of an Open Packaging Conventions package
 * (this file), XML text (`text.ts`), safe hyperlinks (`link.ts`), the Markdown parser (`markdown.ts`) and the ZIP
 * writer (`zip.ts`).
 *
 * A package starts with `[Content_Types].xml`, `_rels/.rels` and `docProps/core.xml`, followed by the writer's own
 * parts. All functions are pure and no part has a time stamp. The same content therefore gives the same bytes, which
 * is how the chat recognises a file that it has already shown.
 */
import { esc } from './text.ts';

/** The date of every entry in an office package: the earliest that a ZIP entry can hold, in local time. */
export const FIXED_DATE = new Date(1980, 0, 1);

const NS_PKG_REL = 'http://schemas.openxmlformats.org/package/2006/relationships';

/** The base of the relationship types, and the namespace of the prefix `r`. */
export const REL = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** The content type of `docProps/core.xml`. */
export const CORE_CONTENT_TYPE = 'application/vnd.openxmlformats-package.core-properties+xml';

export const DEFAULT_AUTHOR = 'Norvd';

export type RelationshipType =
  | 'officeDocument'
  | 'styles'
  | 'numbering'
  | 'hyperlink'
  | 'worksheet'
  | 'sharedStrings'
  | 'slide'
  | 'slideLayout'
  | 'slideMaster'
  | 'notesMaster'
  | 'notesSlide'
  | 'theme'
  | 'presProps'
  | 'viewProps'
  | 'tableStyles';

/** The bytes of one part: the XML declaration and the markup in UTF-8. */
export function xml(markup: string): Uint8Array {
  return Buffer.from(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${markup}`);
}

/** The markup of `[Content_Types].xml`, with one override per given part. Names have no leading slash. */
export function contentTypes(parts: readonly { name: string; contentType: string }[]): string {
  return (
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">' +
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
    '<Default Extension="xml" ContentType="application/xml"/>' +
    parts
      .map(({ name, contentType }) => `<Override PartName="/${name}" ContentType="${contentType}"/>`)
      .join('') +
    '</Types>'
  );
}

/** The markup of `docProps/core.xml`. Title and author are escaped here. */
export function core(title: string, author: string): string {
  return (
    '<cp:coreProperties xmlns:cp="http://schemas.openxmlformats.org/package/2006/metadata/core-properties"' +
    ' xmlns:dc="http://purl.org/dc/elements/1.1/">' +
    `<dc:title>${esc(title)}</dc:title><dc:creator>${esc(author)}</dc:creator><dc:language>de-DE</dc:language>` +
    '</cp:coreProperties>'
  );
}

/** One relationship. The caller escapes the target, and sets `external` only for hyperlinks. */
export function rel(id: string, type: RelationshipType, target: string, external = false): string {
  const mode = external ? ' TargetMode="External"' : '';
  return `<Relationship Id="${id}" Type="${REL}/${type}" Target="${target}"${mode}/>`;
}

/** The markup of a relationships part, around the joined results of `rel`. */
export function rels(items: string): string {
  return `<Relationships xmlns="${NS_PKG_REL}">${items}</Relationships>`;
}

/** The markup of `_rels/.rels`, which points to the main part and to the core properties. */
export function rootRels(target: string): string {
  return rels(
    rel('rId1', 'officeDocument', target) +
      `<Relationship Id="rId2" Type="${NS_PKG_REL}/metadata/core-properties" Target="docProps/core.xml"/>`,
  );
}

/**
 * Turns a Word document into clean HTML. A converter translates it, and a sanitiser then removes everything that could
 * run, load or pose as part of the interface. Only a Word preview loads this module, since both libraries are large.
 */
import type { DocxPreview } from '@norv/shared/records/files';
import { cut, escapeHtml, singleLine } from '@norv/shared/text';
import mammoth from 'mammoth';
import sanitizeHtml from 'sanitize-html';
import { CONVERTER_NUMBERING, WordNumbering } from './numbering.ts';
import { attr, decode, elements, first, without } from './xml.ts';
import { readZipEntries, readZipFile, type ZipEntry, ZipError } from './zip.ts';

const MIB = 1024 * 1024;
const DOCX_UNPACKED_MAX = 100 * MIB;
const IMAGE_MAX = MIB;
const HTML_MAX = 5 * MIB;
/** The most characters that all pictures together may take of these. */
const IMAGES_MAX = 4 * MIB;
const MARGINS_MAX = 4000;
const IMAGE_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
/** The number of bytes per character of base64 text. */
const BASE64_BYTES = 0.75;

const CUT_NOTE = '<p><em>… gekürzt — ganzes Dokument per Download.</em></p>';

const LEVELS = [1, 2, 3, 4, 5, 6, 7, 8, 9];
const LEVEL_CLASSES = LEVELS.map((level) => `level-${level}`);

/** The colours in which people mark texts, by the names that Word has for its marker. Red letters count as one, too. */
const MARKS = Object.entries({
  yellow: ['gelb markiert', 'background:#ff0'],
  green: ['hellgrün markiert', 'background:#0f0'],
  cyan: ['türkis markiert', 'background:#0ff'],
  magenta: ['pink markiert', 'background:#f0f'],
  blue: ['blau markiert', 'background:#00f;color:#fff'],
  red: ['rot markiert', 'background:#f00'],
  darkBlue: ['dunkelblau markiert', 'background:#000080;color:#fff'],
  darkCyan: ['blaugrün markiert', 'background:#008080;color:#fff'],
  darkGreen: ['grün markiert', 'background:#008000;color:#fff'],
  darkMagenta: ['violett markiert', 'background:#800080;color:#fff'],
  darkRed: ['dunkelrot markiert', 'background:#800000;color:#fff'],
  darkYellow: ['dunkelgelb markiert', 'background:#808000;color:#fff'],
  darkGray: ['dunkelgrau markiert', 'background:#808080;color:#fff'],
  lightGray: ['grau markiert', 'background:#c0c0c0'],
  redLetters: ['rote Schrift', 'background:none;color:#f00'],
});
/** The backgrounds with which LibreOffice marks texts, with the names of Word's markers. */
const BACKGROUNDS = new Map([
  ['FFFF00', 'yellow'],
  ['00FF00', 'green'],
  ['00FFFF', 'cyan'],
  ['FF00FF', 'magenta'],
  ['FF0000', 'red'],
]);
const BACKGROUND = /<w:shd\s[^<>]*w:fill="([\dA-F]{6})"[^<>]*>/g;
/** Red letters without a marker, which stands a few properties behind their colour and counts more. */
const RED_LETTERS =
  /<w:color\s[^<>]*w:val="(?:FF0000|EE0000|C00000|C9211E)"[^<>]*>(?!(?:<w:[^<>]*>){0,20}<w:highlight w:val="(?!none))/gi;

/**
 * Rules for underlining, and for styles that the converter does not know. The last two styles come from our own Word
 * writer.
 */
const STYLE_MAP = [
  'u => u',
  "p[style-name='Title'] => h1:fresh",
  "p[style-name='Quote'] => blockquote > p:fresh",
  "p[style-name='Intense Quote'] => blockquote > p:fresh",
  "p[style-name='Code'] => pre:separator('\\n')",
  "r[style-name='Code Char'] => code",
  'comment-reference => sup',
  ...MARKS.map(
    ([name, [title, style]]) => `highlight[color='${name}'] => mark[title='${title}'][style='${style}']`,
  ),
  // The numbers stand in the text. A list of its own for each level needs no levels above it.
  ...LEVELS.map((level) => `p:ordered-list(${level}) => p.level-${level}:fresh`),
  ...LEVELS.map((level) => `p:unordered-list(${level}) => ul.level-${level} > li:fresh`),
];

const ALLOWED: sanitizeHtml.IOptions = {
  allowedTags: [
    ...['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'ul', 'ol', 'li', 'blockquote', 'pre', 'code', 'br'],
    ...['strong', 'em', 'b', 'i', 'u', 's', 'sub', 'sup', 'mark', 'a', 'img'],
    ...['table', 'thead', 'tbody', 'tr', 'td', 'th'],
  ],
  allowedAttributes: {
    // Contents, bookmarks and footnotes link to ids.
    '*': ['id'],
    a: ['href', 'rel', 'target'],
    img: ['src', 'alt'],
    mark: ['title', 'style'],
    td: ['colspan', 'rowspan'],
    th: ['colspan', 'rowspan'],
  },
  // The viewer indents these.
  allowedClasses: { p: LEVEL_CLASSES, ul: LEVEL_CLASSES },
  allowedSchemes: ['http', 'https', 'mailto'],
  allowedSchemesByTag: { img: ['data'] },
  allowProtocolRelative: false,
  transformTags: {
    a: (tagName, attribs) => ({ tagName, attribs: linkAttributes(attribs) }),
    img: (tagName, attribs) => ({ tagName, attribs: imageAttributes(attribs) }),
  },
};

/** The interface that the converter accepts in place of an archive, although its types do not mention it. */
interface DocumentFile {
  exists(name: string): boolean;
  read(name: string, encoding?: string): Promise<string | Uint8Array>;
}

export async function renderDocx(data: Buffer): Promise<Omit<DocxPreview, 'kind'>> {
  checkUnpacked(data);
  let imagesOmitted = 0;
  let imageCharacters = 0;
  const convertImage = mammoth.images.imgElement(async (image) => {
    // Rejects for a picture that is only linked, which the converter then leaves out.
    const base64 = await image.readAsBase64String();
    const isUsable = base64.length * BASE64_BYTES <= IMAGE_MAX && IMAGE_TYPES.has(image.contentType);
    // Pictures must leave room for the text that follows them, which agents read here, too.
    if (!isUsable || imageCharacters + base64.length > IMAGES_MAX) {
      imagesOmitted++;
      return { src: '' };
    }
    imageCharacters += base64.length;
    return { src: `data:${image.contentType};base64,${base64}` };
  });

  const html = nameComments(showTicks(await convert(data, convertImage)));
  // The sanitiser closes the elements that the cut leaves open.
  const cleaned = sanitizeHtml(html.slice(0, HTML_MAX), ALLOWED);
  const margins = marginTexts(data);
  return {
    html: html.length > HTML_MAX ? cleaned + CUT_NOTE : cleaned,
    imagesOmitted,
    ...(margins && { margins }),
    ...(hasTrackedChanges(data) && { hasChanges: true }),
  };
}

/**
 * The different lines of all headers and footers, which the converter leaves out. A letterhead has the sender and the
 * bank account there.
 */
function marginTexts(data: Buffer): string {
  const lines = new Set<string>();
  for (const entry of readZipEntries(data)) {
    if (!MARGIN_PART.test(entry.path)) continue;
    const part = withoutInstructions(readZipFile(data, entry, DOCX_UNPACKED_MAX).toString('utf8'));
    // The part has each text box twice, for newer and for older programs.
    const xml = without(part, 'mc:Choice').replace(/<w:(?:tab|br)\s*\/>/g, '<w:t> </w:t>');
    for (const paragraph of xml.split('</w:p>')) {
      const text = [...elements(paragraph, 'w:t')].map(({ body }) => decode(body)).join('');
      lines.add(singleLine(text));
    }
  }
  lines.delete('');
  return cut([...lines].join('\n'), MARGINS_MAX);
}

/**
 * Empties the texts within the instructions of fields. In "= 1000 * 1,19", the "1000" may be the result of another
 * field, which Word does not show beside the outer field's result.
 */
function withoutInstructions(xml: string): string {
  /** For each open field, whether its instruction goes on. */
  const fields: boolean[] = [];
  return xml.replace(
    /<w:fldChar\s[^<>]*w:fldCharType="(\w+)"|(<w:t(?:\s[^<>]*)?>)[^<]+|<\/w:p>/g,
    (found, type?: string, textTag?: string) => {
      if (textTag) return fields.includes(true) ? textTag : found;
      if (type === 'begin') fields.push(true);
      else if (type === 'end') fields.pop();
      else if (type) fields.splice(-1, 1, false);
      // A damaged field must not hide the paragraphs behind it.
      else fields.fill(false);
      return found;
    },
  );
}

/** Writes the choices of a form's drop-down lists into the text. Word stores only their places in the lists. */
function withChoices(xml: string): string {
  return xml.replace(/<w:ddList>.*?<\/w:fldChar>/gs, (list) => {
    const place = first(list, 'w:result') ?? first(list, 'w:default');
    const choice = [...elements(list, 'w:listEntry')][Number(place ? attr(place.tag, 'w:val') : 0)];
    return `${list}<w:t>${escapeHtml(choice ? (attr(choice.tag, 'w:val') ?? '') : '')}</w:t>`;
  });
}

/** Whether the document shows what was changed. The converter leaves out deleted text, and does not mark new text. */
function hasTrackedChanges(data: Buffer): boolean {
  return readZipEntries(data).some(
    (entry) =>
      TEXT_PART.test(entry.path) &&
      /<w:(?:ins|del|moveFrom)\s/.test(readZipFile(data, entry, DOCX_UNPACKED_MAX).toString('utf8')),
  );
}

/** Replaces the checkboxes of a form with characters, because the sanitiser removes all controls. */
function showTicks(html: string): string {
  return html.replace(/<input type="checkbox"( checked="checked")? \/>/g, (_, checked) =>
    checked ? '☒' : '☐',
  );
}

/**
 * Calls the comments of reviewers by their German name, at their places in the text and at its end. Their numbers alone
 * would look like those of footnotes.
 */
function nameComments(html: string): string {
  return html
    .replace(/( id="comment-ref-[^"]*">)\[/g, '$1[Kommentar ')
    .replace(/<dt( id="comment-[^"]*">)Comment \[([^<]*)<\/dt>/g, '<p$1[Kommentar $2</p>');
}

/** Unpacks every member once, and throws if they have more than `max` bytes together. Declared sizes may be wrong. */
export function checkUnpacked(data: Buffer, max = DOCX_UNPACKED_MAX): void {
  let bytesLeft = max;
  for (const entry of readZipEntries(data)) {
    if (entry.dir) continue;
    if (bytesLeft <= 0) throw new ZipError('too-large', 'Dokument entpackt zu groß');
    bytesLeft -= readZipFile(data, entry, bytesLeft).length;
  }
}

async function convert(
  data: Buffer,
  convertImage: ReturnType<typeof mammoth.images.imgElement>,
): Promise<string> {
  const input = { file: documentFile(data) } as unknown as Parameters<typeof mammoth.convertToHtml>[0];
  try {
    const { value } = await mammoth.convertToHtml(input, {
      convertImage,
      styleMap: STYLE_MAP,
      // A document's own style map could insert any HTML.
      includeEmbeddedStyleMap: false,
      // A linked picture could be any file of this machine.
      externalFileAccess: false,
    });
    return value;
  } catch (error) {
    throw new ZipError('invalid', 'Das Word-Dokument ist nicht lesbar.', { cause: error });
  }
}

/** Parts with paragraphs, whose names may end in a number. */
const TEXT_PART = /(?:^|\/)(?:document|footnotes|endnotes|comments)\d*\.xml$/;
const MARGIN_PART = /(?:^|\/)(?:header|footer)\d*\.xml$/;
const NUMBERING_PART = /(?:^|\/)numbering\d*\.xml$/;
const STYLES_PART = /(?:^|\/)styles\d*\.xml$/;

/**
 * The unpacked members in place of the archive, with the numbers of paragraphs written into the text. The converter
 * must not unpack the archive itself, which may hold more than it declares.
 */
function documentFile(data: Buffer): DocumentFile {
  const entries = new Map<string, ZipEntry>(readZipEntries(data).map((entry) => [entry.path, entry]));
  const content = (entry: ZipEntry) => readZipFile(data, entry, DOCX_UNPACKED_MAX);
  const textOf = (part: RegExp) => {
    const entry = [...entries.values()].find(({ path }) => part.test(path));
    return entry ? content(entry).toString('utf8') : '';
  };
  let numbering: WordNumbering | undefined;
  return {
    exists: (name) => entries.has(name),
    read: async (name, encoding) => {
      const entry = entries.get(name);
      if (!entry) throw new ZipError('invalid', `${name} fehlt`);
      if (encoding === undefined) return content(entry);
      if (encoding === 'base64') return content(entry).toString('base64');
      if (NUMBERING_PART.test(name)) return CONVERTER_NUMBERING;
      const text = new TextDecoder(encoding).decode(content(entry));
      if (!TEXT_PART.test(name)) return text;
      numbering ??= new WordNumbering(textOf(NUMBERING_PART), textOf(STYLES_PART));
      // The converter drops simple fields with their texts, such as an amount from the document's properties, but it
      // keeps the texts of smart tags.
      return numbering.writeInto(
        withChoices(withoutInstructions(text))
          .replace(/<(\/?)w:fldSimple(?=[\s>])/g, '<$1w:smartTag')
          // A text without its formulas would seem complete.
          .replace(/<(\/?)m:oMathPara(?=[\s>])/g, '<$1w:smartTag')
          .replace(/<m:oMath(?:\s[^<>]*)?(?<!\/)>/g, '<w:smartTag><w:r><w:t>[Formel]</w:t></w:r>')
          .replaceAll('</m:oMath>', '</w:smartTag>')
          .replace(BACKGROUND, (_, fill) => `<w:highlight w:val="${BACKGROUNDS.get(fill) ?? 'none'}"/>`)
          .replace(RED_LETTERS, '<w:highlight w:val="redLetters"/>')
          // The converter knows only single lines through a text, and would show doubly crossed out amounts as valid.
          .replace(/(?:<w:strike w:val="(?:0|false)"\/>)?<w:dstrike(?=[\s/>])/g, '<w:strike'),
      );
    },
  };
}

function linkAttributes({ id, href = '' }: sanitizeHtml.Attributes): sanitizeHtml.Attributes {
  const kept: sanitizeHtml.Attributes = id ? { id } : {};
  if (href.startsWith('#')) return { ...kept, href, target: '_self' };
  // Any other link could lead into our own interface or start a program.
  if (!/^(?:https?|mailto):/i.test(href)) return kept;
  return { ...kept, href, rel: 'noreferrer noopener', target: '_blank' };
}

function imageAttributes({ src = '', ...others }: sanitizeHtml.Attributes): sanitizeHtml.Attributes {
  return src.startsWith('data:image/') ? { ...others, src } : others;
}

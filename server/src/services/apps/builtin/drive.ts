/** The tools of the built-in Drive server. */
import { randomBytes } from 'node:crypto';
import { type Fields, fields } from '@norv/shared/json';
import { clamp, isMediaType, pathSegment, requiredText, textArg } from './arguments.ts';
import { type ToolContext, ToolError } from './request.ts';
import { type BuiltinTool, field, MAX_TEXT, objectSchema, READS, records, WRITES } from './tool.ts';

const FILES = '/drive/v3/files';
/**
 * Sent as the fields parameter, because Drive otherwise answers with a few basic fields only. It
 * must name everything that fileOut reads.
 */
const FILE_FIELDS = 'id,name,mimeType,modifiedTime,size,webViewLink,owners(displayName)';
/** The parameter without which the provider says that files in a company's shared drives do not exist. */
const SHARED_DRIVES = { supportsAllDrives: true };
const GOOGLE_DOC = 'application/vnd.google-apps.document';
const GOOGLE_SHEET = 'application/vnd.google-apps.spreadsheet';

/** The media type in which each kind of Google document is exported for reading. */
const EXPORT: ReadonlyMap<string, string> = new Map([
  [GOOGLE_DOC, 'text/plain'],
  [GOOGLE_SHEET, 'text/csv'],
  ['application/vnd.google-apps.presentation', 'text/plain'],
]);
/** The provider exports no other sheet as CSV, and says nothing about it. */
const FIRST_SHEET =
  'Das ist nur das erste Tabellenblatt. Hat die Datei weitere, fehlen sie hier — öffnen über den Link.';
/**
 * Only the start is compared, so any text/ type passes, and so does a type with parameters after
 * it.
 */
const TEXTLIKE = /^(?:text\/|application\/(?:json|xml|javascript|x-yaml|yaml|csv))/;
/** The largest text file that is downloaded, in bytes. */
const MAX_DOWNLOAD = 2 * 1024 * 1024;

/**
 * The schemas only describe the arguments to the model. The run functions still check and convert
 * what they get, because an argument may be missing or of another type.
 */
export const DRIVE_TOOLS: readonly BuiltinTool[] = [
  {
    name: 'drive_search',
    description:
      'Dateien in Google Drive suchen — per Volltext/Name (query) oder mit Drive-Suchsyntax (drive_query).',
    inputSchema: objectSchema({
      query: field('string', 'Suchbegriff (Name und Inhalt)'),
      drive_query: field('string', `Optional: Drive-Suchsyntax, z. B. "mimeType = 'application/pdf'"`),
      max_results: field('number', 'Standard 20, höchstens 100'),
    }),
    annotations: READS,
    run: search,
  },
  {
    name: 'drive_read',
    description:
      'Inhalt einer Drive-Datei lesen: Google Docs/Präsentationen als Text, Tabellen als CSV, Textdateien direkt. Andere Formate liefern nur die Metadaten.',
    inputSchema: objectSchema({ file_id: field('string') }, ['file_id']),
    annotations: READS,
    run: read,
  },
  {
    name: 'drive_create_file',
    title: 'Datei anlegen',
    description: 'Eine neue Datei in Google Drive anlegen (Text), wahlweise als Google Doc.',
    inputSchema: objectSchema(
      {
        name: field('string'),
        content: field('string', 'Text der Datei (für ein Google Doc einfacher Text)'),
        as_google_doc: field('boolean', 'Als Google Doc anlegen (Standard: Textdatei)'),
        mime_type: field('string', 'Standard text/plain (z. B. text/markdown, text/csv)'),
        folder_id: field('string', 'Optional: Zielordner'),
      },
      ['name', 'content'],
    ),
    annotations: WRITES,
    run: createFile,
  },
];

/**
 * Builds one Drive query from up to three conditions joined by "and". With neither argument it
 * lists the files outside the trash, the last modified first.
 */
async function search(args: Fields, context: ToolContext): Promise<unknown> {
  const text = textArg(args.query);
  const expression = textArg(args.drive_query);
  const conditions = ['trashed = false'];
  if (text) conditions.push(`(name contains ${driveQuote(text)} or fullText contains ${driveQuote(text)})`);
  // The parentheses keep an "or" in the expression from escaping the trash condition: "trashed =
  // false and a or b" would also find trashed files that match b.
  if (expression) conditions.push(`(${expression})`);
  const q = conditions.join(' and ');
  const query = {
    q,
    pageSize: clamp(args.max_results, 20, 100),
    fields: `files(${FILE_FIELDS}),nextPageToken,incompleteSearch`,
    ...SHARED_DRIVES,
    includeItemsFromAllDrives: true,
    corpora: 'allDrives',
    // The provider sorts a full-text search by relevance and refuses any other order.
    orderBy: /fullText/i.test(q) ? undefined : 'modifiedTime desc',
  };
  // The page token is not handed on. The caller only learns that there is more, and can narrow the
  // search or raise max_results.
  const answer = fields(await context.request(FILES, { query }));
  return {
    files: records(answer.files).map(fileOut),
    more: Boolean(answer.nextPageToken || answer.incompleteSearch),
  };
}

/**
 * Asks for the metadata first, because the type and size decide whether a second request fetches
 * the content. Every outcome returns the metadata; content is null where nothing was read, with a
 * note that says why.
 */
async function read(args: Fields, context: ToolContext): Promise<unknown> {
  // The id becomes part of the URL path, so it is checked as a single segment. An id such as ".."
  // would otherwise lead to a different path.
  const path = `${FILES}/${pathSegment(requiredText(args, 'file_id'), 'file_id')}`;
  const file = fileOut(await context.request(path, { query: { fields: FILE_FIELDS, ...SHARED_DRIVES } }));
  const mimeType = textArg(file.mime_type);
  const asText = { text: true, maxChars: MAX_TEXT };

  // Must come before the text check: Google's own types do not match TEXTLIKE and would end as
  // metadata only. Such files have no bytes to download and can only be exported.
  const exportType = EXPORT.get(mimeType);
  if (exportType) {
    const content = await context.request(`${path}/export`, { query: { mimeType: exportType }, ...asText });
    return { ...file, content, ...(mimeType === GOOGLE_SHEET && { note: FIRST_SHEET }) };
  }
  if (!TEXTLIKE.test(mimeType)) {
    return { ...file, content: null, note: 'Kein Textformat — nur Metadaten. Öffnen über den Link.' };
  }
  // A file without a size counts as 0 and is downloaded. The limit here concerns the bytes
  // fetched, while maxChars cuts the text that is returned.
  if ((file.size ?? 0) > MAX_DOWNLOAD) {
    return { ...file, content: null, note: 'Datei zu groß zum Lesen (über 2 MB).' };
  }
  return {
    ...file,
    content: await context.request(path, { query: { alt: 'media', ...SHARED_DRIVES }, ...asText }),
  };
}

/**
 * Creates the file in one request whose body has two parts, first the metadata as JSON, then the
 * content. Everything is checked before the request, so a refused argument leaves no file behind.
 */
async function createFile(args: Fields, context: ToolContext): Promise<unknown> {
  const name = requiredText(args, 'name');
  const mimeType = textArg(args.mime_type) || 'text/plain';
  // The type is written into a header line of the body below, where a line break in it would start
  // another header.
  if (!isMediaType(mimeType)) throw new ToolError(`Ungültiger mime_type: ${mimeType}`);
  // Only the boolean counts. Any other value, even the text "true", creates a plain file.
  const isGoogleDoc = args.as_google_doc === true;
  const folderId = textArg(args.folder_id);
  // The type in the metadata is what the file becomes, the one in the second part is what is sent.
  // When they differ, as for a Google Doc sent as text/plain, Drive converts the content.
  const metadata = {
    name,
    mimeType: isGoogleDoc ? GOOGLE_DOC : mimeType,
    ...(folderId && { parents: [folderId] }),
  };
  const content = args.content ?? '';

  // The boundary must not occur in the content, or the part would end there. Twelve random bytes,
  // 24 hex digits, make that practically impossible.
  const boundary = `norv_${randomBytes(12).toString('hex')}`;
  // Each empty string before a part's content yields the blank line that ends its headers. The one
  // after the closing boundary only adds a final line break.
  const body = [
    `--${boundary}`,
    'Content-Type: application/json; charset=UTF-8',
    '',
    JSON.stringify(metadata),
    `--${boundary}`,
    `Content-Type: ${isGoogleDoc ? 'text/plain' : mimeType}; charset=UTF-8`,
    '',
    typeof content === 'string' ? content : JSON.stringify(content),
    `--${boundary}--`,
    '',
  ].join('\r\n');
  return fileOut(
    await context.request(`/upload${FILES}`, {
      method: 'POST',
      query: { uploadType: 'multipart', fields: FILE_FIELDS, ...SHARED_DRIVES },
      contentType: `multipart/related; boundary=${boundary}`,
      body,
    }),
  );
}

/**
 * Writes text as a Drive string literal: it's becomes 'it\'s'. The backslash must be escaped too,
 * or one at the end would swallow the closing quote. A single pass keeps the added backslashes
 * from being doubled.
 */
function driveQuote(text: string): string {
  return `'${text.replace(/[\\']/g, '\\$&')}'`;
}

/**
 * Gives search, read and create the same shape. Drive sends the size as text and omits it for some
 * files, which gives null, so that unknown stays distinct from an empty file's 0. Of several
 * owners only the first is named.
 */
function fileOut(answer: unknown) {
  const file = fields(answer);
  return {
    id: file.id,
    name: file.name,
    mime_type: file.mimeType,
    modified: file.modifiedTime,
    size: file.size === undefined || file.size === null ? null : Number(file.size),
    link: file.webViewLink,
    owner: records(file.owners)[0]?.displayName ?? null,
  };
}

/*
 * Runs the Drive tools through a connected client against a fake Google server and checks both
 * sides: the request that went out and the result that came back. Each test connects, sets the
 * routes it needs and calls one tool by name. The tests cover query building, the choice between
 * export, download and metadata only, decoding, the multipart upload, and arguments refused before
 * any request.
 */
import { expect, it } from 'vitest';
import { uploadParts } from '../../../../../test/fakes/services/google.ts';
import { connectBuiltin } from './testing.ts';

// The last row holds a backslash and a quote, a\'b, and each gets its own backslash: a\\\'b. A
// null order means that the parameter is absent, which must hold for both ways into a full-text
// search.
it.each([
  [{ drive_query: 'starred' }, 'trashed = false and (starred)', 'modifiedTime desc'],
  [{ drive_query: "fullText contains 'a'" }, "trashed = false and (fullText contains 'a')", null],
  [
    { query: "a\\'b" },
    String.raw`trashed = false and (name contains 'a\\\'b' or fullText contains 'a\\\'b')`,
    null,
  ],
])('searches for %o', async (args, q, orderBy) => {
  const { google, call } = await connectBuiltin('google-drive');
  // Size arrives as text and must leave as a number. The second file has neither size nor owner,
  // so both become null instead of NaN or undefined.
  google.routes['GET /drive/v3/files'] = {
    files: [{ id: 'a', size: '12', owners: [{ displayName: 'Anna' }] }, { id: 'b' }],
  };
  expect(await call('drive_search', args)).toEqual({
    files: [
      { id: 'a', size: 12, owner: 'Anna' },
      { id: 'b', size: null, owner: null },
    ],
    more: false,
  });
  const { query } = google.requests[0]!;
  expect([query.get('q'), query.get('orderBy'), query.get('pageSize')]).toEqual([q, orderBy, '20']);
  expect(Object.fromEntries(query), 'also in shared drives').toMatchObject({
    corpora: 'allDrives',
    includeItemsFromAllDrives: 'true',
    supportsAllDrives: 'true',
  });
});

// The two sizes sit on either side of the limit: 2097152 bytes is exactly 2 MB and still read, one
// byte more is not.
it.each([
  [
    'application/vnd.google-apps.spreadsheet',
    undefined,
    { content: 'Export als text/csv', note: expect.stringContaining('nur das erste Tabellenblatt') },
  ],
  ['text/markdown', '2097152', { content: `${'ä'.repeat(60_000)}\n… (gekürzt, 5 Zeichen mehr)` }],
  ['application/json', '2097153', { content: null, note: 'Datei zu groß zum Lesen (über 2 MB).' }],
  ['application/pdf', '1', { content: null, note: 'Kein Textformat — nur Metadaten. Öffnen über den Link.' }],
])('reads a file of type %s', async (mimeType, size, expected) => {
  const { google, call } = await connectBuiltin('google-drive');
  // Metadata and content share one path, and only alt=media tells them apart. The 60,005
  // characters exceed the text limit by 5, the number named in the expected ending.
  google.routes['GET /drive/v3/files/f'] = ({ query }) =>
    query.get('alt') === 'media' ? 'ä'.repeat(60_005) : { mimeType, size };
  google.routes['GET /drive/v3/files/f/export'] = ({ query }) => `Export als ${query.get('mimeType')}`;
  expect(await call('drive_read', { file_id: 'f' })).toMatchObject({ mime_type: mimeType, ...expected });
});

it('reads the umlauts and the euro sign of a bank statement that was saved on Windows', async () => {
  const { google, call } = await connectBuiltin('google-drive');
  // Written as latin1, each character becomes one byte. FC and 80 are not valid UTF-8 here, and 80
  // is the euro sign only in Windows-1252.
  const statement = Buffer.from('M\xfcller;120 \x80', 'latin1');
  google.routes['GET /drive/v3/files/f'] = ({ query }) =>
    query.get('alt') === 'media' ? new Response(statement) : { mimeType: 'text/csv' };
  expect((await call('drive_read', { file_id: 'f' })).content).toBe('Müller;120 €');
});

// The text 'true' does not count as true, so the first file stays Markdown. In the second, the
// Google Doc overrides the given mime_type, and the object is written as JSON.
it.each([
  [
    { as_google_doc: 'true', content: ' Grüße\n' },
    { mimeType: 'text/markdown' },
    'text/markdown',
    ' Grüße\n',
  ],
  [
    { as_google_doc: true, folder_id: 'o', content: { a: 1 } },
    { mimeType: 'application/vnd.google-apps.document', parents: ['o'] },
    'text/plain',
    '{"a":1}',
  ],
])('creates a file from %o', async (args, metadata, mediaType, media) => {
  const { google, call } = await connectBuiltin('google-drive');
  google.routes['POST /upload/drive/v3/files'] = { id: 'neu' };
  expect((await call('drive_create_file', { name: 'Plan', mime_type: 'text/markdown', ...args })).id).toBe(
    'neu',
  );
  expect(uploadParts(google.requests[0]!)).toEqual({
    metadata: { name: 'Plan', ...metadata },
    mediaHead: `Content-Type: ${mediaType}; charset=UTF-8`,
    media,
  });
});

it.each([
  ['drive_read', { file_id: '..' }, 'file_id ungültig.'],
  ['drive_create_file', { content: 'a' }, 'name fehlt.'],
  ['drive_create_file', { name: 'a', mime_type: 'a/b\nX: y' }, 'Ungültiger mime_type: a/b\nX: y'],
])('%s refuses %o before any request', async (tool, args, error) => {
  const { google, call } = await connectBuiltin('google-drive');
  expect(await call(tool, args)).toEqual({ error });
  // An empty log proves the refusal came first, since connecting leaves no entry in it.
  expect(google.requests).toEqual([]);
});

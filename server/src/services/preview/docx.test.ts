/*
 * Runs `renderDocx` and `checkUnpacked` on small archives that are packed in memory. The helpers
 * build just enough WordprocessingML for one paragraph each, and the tests compare the resulting
 * HTML or the error text. They cover what must not get into the HTML, the numbering of clauses,
 * and the limits for pictures, text and unpacked size.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { checkUnpacked, renderDocx } from './docx.ts';
import { pack, patch, relationships } from './testing.ts';

/**
 * The prefixes matter as well as the addresses, because `docx.ts` searches the XML for literal
 * names such as `w:t`.
 */
const NAMESPACES = [
  ['w', 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'],
  ['r', 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'],
  ['a', 'http://schemas.openxmlformats.org/drawingml/2006/main'],
  ['wp', 'http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing'],
  ['pic', 'http://schemas.openxmlformats.org/drawingml/2006/picture'],
]
  .map(([prefix, uri]) => `xmlns:${prefix}="${uri}"`)
  .join(' ');
/**
 * The converter takes a picture's content type from here by its extension, and `renderDocx`
 * decides by that type whether to show it.
 */
const TYPES = `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
  <Default Extension="png" ContentType="image/png"/><Default Extension="emf" ContentType="image/x-emf"/></Types>`;

function documentXml(body: string): string {
  return `<w:document ${NAMESPACES}><w:body>${body}</w:body></w:document>`;
}

/**
 * `reference` is the attribute that names the relationship: `r:embed` for a member of the archive,
 * `r:link` for a target outside it.
 */
function picture(reference: string): string {
  const blip = `<pic:pic><pic:blipFill><a:blip ${reference}/></pic:blipFill></pic:pic>`;
  const graphic = `<a:graphic><a:graphicData>${blip}</a:graphicData></a:graphic>`;
  return `<w:p><w:r><w:drawing><wp:inline><wp:docPr descr="Bild"/>${graphic}</wp:inline></w:drawing></w:r></w:p>`;
}

/**
 * Relationships are numbered from 1 in the order of their list, so `link(5, …)` leads to the fifth
 * entry.
 */
function link(relationship: number, text: string): string {
  return `<w:p><w:hyperlink r:id="r${relationship}"><w:r><w:t>${text}</w:t></w:r></w:hyperlink></w:p>`;
}

test('a document cannot show files of the host, run anything or write its own HTML', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-preview-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const secret = join(folder, 'geheim.png');
  // The linked file really exists, so its absence from the HTML cannot come from a failed lookup.
  writeFileSync(secret, 'GEHEIM');
  const { html } = await renderDocx(
    pack({
      '[Content_Types].xml': TYPES,
      'word/document.xml': documentXml(
        [
          picture('r:link="r1"'),
          link(2, 'Skript'),
          link(3, 'Intern'),
          link(4, 'Datei'),
          link(5, 'Netz'),
          '<w:p><w:r><w:t>&lt;script&gt;</w:t></w:r></w:p>',
        ].join(''),
      ),
      'word/_rels/document.xml.rels': relationships([
        ['image', pathToFileURL(secret).href, 'External'],
        ['hyperlink', 'javascript:alert(1)', 'External'],
        ['hyperlink', '/api/chats', 'External'],
        ['hyperlink', '//evil.example/x', 'External'],
        ['hyperlink', 'https://example.org/', 'External'],
      ]),
      'mammoth/style-map': "p => img[src='/api/chats'] > iframe[src='https://evil.example/']",
    }),
  );
  // The linked picture leaves not even a paragraph. The script, the path and the address without a
  // scheme lose their `href` but keep their text, as `linkAttributes` passes only `#`, http, https
  // and mailto. The archive's own style map has no effect.
  expect(html).toBe(
    '<p><a>Skript</a></p><p><a>Intern</a></p><p><a>Datei</a></p>' +
      '<p><a href="https://example.org/" rel="noreferrer noopener" target="_blank">Netz</a></p><p>&lt;script&gt;</p>',
  );
});

test('a clause that was struck out or moved with tracked changes takes no number in its old place', async () => {
  // `mark` goes into the paragraph's properties, because Word tracks the paragraph mark separately
  // from the runs in `text`.
  const clause = (text: string, mark = '') =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>${mark}</w:pPr>${text}</w:p>`;
  const { html } = await renderDocx(
    pack({
      'word/numbering.xml': `<w:numbering ${NAMESPACES}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/>
        <w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>
        <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
      'word/document.xml': documentXml(
        [
          clause('<w:r><w:t>Miete</w:t></w:r>'),
          clause(
            '<w:del w:id="2"><w:r><w:delText>Garten</w:delText></w:r></w:del>',
            '<w:rPr><w:del w:id="1"/></w:rPr>',
          ),
          clause(
            '<w:moveFrom w:id="4"><w:r><w:t>Tiere</w:t></w:r></w:moveFrom>',
            '<w:rPr><w:moveFrom w:id="3"/></w:rPr>',
          ),
          clause('<w:r><w:t>Kaution</w:t></w:r>'),
          clause(
            '<w:moveTo w:id="6"><w:r><w:t>Tiere</w:t></w:r></w:moveTo>',
            '<w:rPr><w:moveTo w:id="5"/></w:rPr>',
          ),
        ].join(''),
      ),
    }),
  );
  // Each tag becomes a bar, so two bars separate neighbouring paragraphs. Of the five clauses,
  // "Garten" and the old place of "Tiere" use up no number, so "Kaution" gets 2 and the moved
  // "Tiere" gets 3.
  expect(html.replace(/<[^>]*>/g, '|')).toBe('|1. Miete||2. Kaution||3. Tiere|');
});

test('pictures are shown from within the document, and counted when they are too large or of another kind', async () => {
  // One picture is fine, one has 1,100,000 bytes and so exceeds the limit of 1,048,576, and one
  // has a type that is not in `IMAGE_TYPES`.
  const document = pack({
    '[Content_Types].xml': TYPES,
    'word/document.xml': documentXml([1, 2, 3].map((id) => picture(`r:embed="r${id}"`)).join('')),
    'word/_rels/document.xml.rels': relationships([
      ['image', 'klein.png'],
      ['image', 'gross.png'],
      ['image', 'plan.emf'],
    ]),
    'word/klein.png': 'png',
    'word/gross.png': Buffer.alloc(1_100_000),
    'word/plan.emf': 'emf',
  });
  // An omitted picture keeps its alternative text, but has no `src`.
  const alone = '<p><img alt="Bild" /></p>';
  // Comparing the whole result also shows that `margins` and `hasChanges` are not set for such a
  // document.
  expect(await renderDocx(document)).toEqual({
    html: `<p><img alt="Bild" src="data:image/png;base64,cG5n" /></p>${alone}${alone}`,
    imagesOmitted: 2,
  });
});

test('the text after many photos is not cut', async () => {
  const photos = Array.from({ length: 9 }, (_, index) => `foto${index}.png`);
  const total = '<w:p><w:r><w:t>Summe 1.250,50 €</w:t></w:r></w:p>';
  // Each photo is below the limit for a single picture, but takes 933,336 characters as base64.
  // Four take 3,733,344 of the 4,194,304 allowed together, and a fifth would exceed them, so five
  // of the nine are omitted.
  const document = pack({
    '[Content_Types].xml': TYPES,
    'word/document.xml': documentXml(photos.map((_, id) => picture(`r:embed="r${id + 1}"`)).join('') + total),
    'word/_rels/document.xml.rels': relationships(photos.map((name) => ['image', name])),
    ...Object.fromEntries(photos.map((name) => [`word/${name}`, Buffer.alloc(700_000)])),
  });
  const { html, imagesOmitted } = await renderDocx(document);
  expect([html.endsWith('<p>Summe 1.250,50 €</p>'), imagesOmitted]).toEqual([true, 5]);
});

test('a long document is cut, and ends with a note', async () => {
  // Six paragraphs of 1,000,000 characters exceed the 5,242,880 that are kept, so the cut falls
  // into the sixth.
  const paragraph = `<w:p><w:r><w:rPr><w:b/></w:rPr><w:t>${'Wort '.repeat(200_000)}</w:t></w:r></w:p>`;
  const { html } = await renderDocx(pack({ 'word/document.xml': documentXml(paragraph.repeat(6)) }));
  // The cut may fall anywhere in a word. The sanitiser has to close `strong` and `p` before the
  // note follows.
  expect(html).toMatch(
    /Wo?r?t? ?<\/strong><\/p><p><em>… gekürzt — ganzes Dokument per Download\.<\/em><\/p>$/,
  );
  // The closing tags and the note come on top of the 5 MiB, hence the small margin.
  expect(html.length).toBeLessThan(5.1 * 2 ** 20);
});

test('the unpacked members may have exactly the limit together, but not more', () => {
  const archive = pack({ a: 'x'.repeat(600), b: 'x'.repeat(400) });
  // After `a`, 400 bytes are left, which `b` uses up exactly.
  checkUnpacked(archive, 1000);
  // With 399 bytes left, the reader stops within `b` and names it. With none left, `checkUnpacked`
  // throws before it reads `b`.
  expect(() => checkUnpacked(archive, 999)).toThrow('b: entpackt zu groß');
  expect(() => checkUnpacked(archive, 600)).toThrow('Dokument entpackt zu groß');
});

test('members that the archive does not count are never unpacked', async () => {
  // The 200 MiB of spaces are twice the limit, but pack into very little.
  const bomb = pack({ a: 'x', 'word/document.xml': ' '.repeat(200 * 2 ** 20) });
  await expect(renderDocx(bomb)).rejects.toThrow('word/document.xml: entpackt zu groß');
  // Offset 10 of a ZIP file's end record holds the number of entries. With 1 there, only `a` is
  // listed and the size check passes, but the converter then finds no `word/document.xml`.
  await expect(renderDocx(patch(bomb, 'end', 10, 1))).rejects.toThrow('Das Word-Dokument ist nicht lesbar.');
});

/*
 * Renders the Word and Excel previews to static markup and checks the hints that they add to a
 * file's content. The hook that loads a preview is replaced by one that returns a shared object.
 * Each test puts its own record into that object before it renders, so the order of the tests
 * doesn't matter.
 */
import type { AttachmentPreview } from '@norv/shared/records/files';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import { DocxPreview } from './docx-preview.tsx';
import { XlsxPreview } from './xlsx-preview.tsx';

/**
 * Vitest runs vi.mock before the imports. vi.hoisted creates the object just as early, so that the
 * factory can refer to it.
 */
const loaded = vi.hoisted(() => ({ preview: null as AttachmentPreview | null, error: null }));
vi.mock('./attachment-preview.ts', () => ({ useAttachmentPreview: () => loaded }));
vi.mock('../../ui/theme/root-font-size.ts', () => ({ rootFontSize: () => 16 }));

test('a Word document with tracked changes says so', () => {
  const shown = (more: { hasChanges?: true }) => {
    loaded.preview = { kind: 'docx', html: '<p>Miete 900 €</p>', imagesOmitted: 0, ...more };
    return renderToStaticMarkup(<DocxPreview attachmentId="a" downloadUrl="" />);
  };
  expect(shown({ hasChanges: true })).toContain('nachverfolgte Änderungen');
  expect(shown({})).not.toContain('Änderungen');
});

test('columns and rows that Excel hides are grey, and the footer says why', () => {
  const shown = (hidden: string[]) => {
    const rows = [
      ['Kunde', 'Summe'],
      ['Huth', '12'],
    ];
    const sheet = { name: 'Offen', rows, formulas: {}, hidden, truncated: false };
    loaded.preview = { kind: 'xlsx', sheets: [sheet], truncated: false };
    const html = renderToStaticMarkup(<XlsxPreview attachmentId="a" downloadUrl="" />);
    const grey = [...html.matchAll(/<td [^>]*text-text-3[^>]*>([^<]+)</g)].map(([, text]) => text);
    return [grey, html.includes('grau: in Excel ausgeblendet')];
  };
  expect(shown(['B'])).toEqual([['Summe'], true]);
  expect(shown(['1'])).toEqual([['Kunde', 'Summe'], true]);
  expect(shown(['2'])).toEqual([[], true]);
  // Column C lies beyond the two columns of the rows, so no cell is grey and the footer has
  // nothing to explain.
  expect(shown(['C'])).toEqual([[], false]);
});

test('a part of a cell that is crossed out is shown so', () => {
  // The first cell splits at "~~" into three parts, the second into only two, so its single marker
  // stays as text.
  const sheet = { name: 'Wein', rows: [['~~12~~ 6', '~~ 5 °C']], formulas: {}, truncated: false };
  loaded.preview = { kind: 'xlsx', sheets: [sheet], truncated: false };
  const html = renderToStaticMarkup(<XlsxPreview attachmentId="a" downloadUrl="" />);
  expect(html).toContain('<s>12</s> 6</td>');
  expect(html).toContain('>~~ 5 °C</td>');
});

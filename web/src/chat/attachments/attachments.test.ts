/*
 * Pins down how attachments are labelled and how the bars of a voice memo follow from its id.
 */
import { expect, test } from 'vitest';
import { fileExtension, fileTypeLabel } from './file-type.tsx';
import { waveformBars } from './sound.ts';

test('a file type is named by the extension, or else by the MIME type', () => {
  // Name, MIME type, expected extension, expected label. Only the part after the last dot counts,
  // and "archiv.backup" yields no extension, so its label is the general one.
  const cases: [string, string, string, string][] = [
    ['bericht.final.pdf', 'application/pdf', 'PDF', 'PDF'],
    ['Angebot.DOCX', '', 'DOCX', 'Word'],
    ['archiv.backup', '', '', 'Datei'],
    ['README', 'text/plain', '', 'Text'],
    ['modell.blend', '', 'BLEND', 'BLEND'],
  ];
  for (const [name, mime, extension, label] of cases) {
    expect([fileExtension(name), fileTypeLabel(name, mime)], name).toEqual([extension, label]);
  }
});

test('the waveform of a memo is stable, and its bars stay within the limits', () => {
  for (const id of ['att_1', 'att_2']) {
    const bars = waveformBars(id);
    expect(waveformBars(id)).toEqual(bars);
    expect(bars).toHaveLength(36);
    for (const bar of bars) expect(bar).toBeGreaterThanOrEqual(28);
    for (const bar of bars) expect(bar).toBeLessThanOrEqual(100);
  }
  // Without this, a function that returns the same bars for every id would pass.
  expect(waveformBars('att_1')).not.toEqual(waveformBars('att_2'));
});

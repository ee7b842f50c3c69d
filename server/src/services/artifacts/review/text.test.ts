/*
 * Pins the exact German text of reviewText, once for a review without findings and once for one
 * that fills every section. A helper builds a result for each entry of REVIEW_PASSES, so a test
 * names only what differs from a clean pass. The expected texts are written out in full, so a
 * change to the wording, the order or the limits makes a test fail.
 */
import { expect, it } from 'vitest';
import { reviewText } from './text.ts';
import { type ContrastIssue, REVIEW_PASSES, type ReviewPassResult } from './types.ts';

const PICTURE = 'Bild anbei: 1280 hell (links) und 390 dunkel (rechts), jeweils der erste Bildschirm';
const ISSUE: ContrastIssue = {
  ...{ fg: '#777777', bg: '#888888', ratio: 1.2, need: 4.5, count: 7 },
  ...{ where: 'p.hint', text: 'Stand' },
};

/** Returns the text for a review with these findings, given by the name of the pass. */
function textFor(findings: Record<string, Partial<ReviewPassResult>>): string {
  // The keys of the findings are slugs such as "390-dark". A key that matches no pass is ignored
  // without an error.
  const passes = REVIEW_PASSES.map((pass): ReviewPassResult => {
    const clean = {
      consoleErrors: [],
      overflow: null,
      contrast: [],
      lowContrast: 0,
      blocked: [],
      tooLarge: [],
    };
    // The findings come last so that they replace the clean defaults. For a pass without an entry,
    // spreading undefined adds nothing.
    return { pass, screen: new Uint8Array(), ...clean, ...findings[pass.slug] };
  });
  return reviewText({ passes, image: new Uint8Array() });
}

it('says so if a page has no faults', () => {
  expect(textFor({})).toBe(
    ` Sehprüfung (1280 und 390 px, hell und dunkel): ohne Befund bei Konsole, Überlauf und Kontrast. ${PICTURE} — sieh es dir an und bessere nur nach, wenn etwas sichtbar nicht stimmt (Hierarchie, Abstände, Lesbarkeit).`,
  );
});

it('lists the findings in a fixed order, each only once', () => {
  const everywhere = { consoleErrors: ['A'], tooLarge: ['https://a/1', 'https://a/2', 'https://a/3'] };
  // The dark pass at 390 px reports 700 px, but the light one comes first, so the text shows 608
  // px.
  const overflow = { scrollWidth: 608, culprits: [{ name: 'table', width: 600, over: 218 }] };
  const text = textFor({
    '1280-light': { ...everywhere, contrast: [ISSUE], lowContrast: 10 },
    '1280-dark': { ...everywhere, blocked: ['https://b/1'] },
    '390-light': { ...everywhere, consoleErrors: ['A', 'B', 'C'], overflow },
    '390-dark': {
      ...{ ...everywhere, consoleErrors: ['A', 'B', 'D', 'E'], overflow: { scrollWidth: 700, culprits: [] } },
      ...{ contrast: [{ ...ISSUE, ratio: 2.5, need: 3, count: 1 }], lowContrast: 1 },
    },
  });
  // Nine findings: four lines on console errors, one on overflow, two on contrast and one each on
  // blocked and too large files. Of the five distinct errors three are shown, which leaves 2; 10
  // texts minus the 7 of the light issue leave 3.
  expect(text.split('\n')).toEqual([
    ' Sehprüfung (1280 und 390 px, hell und dunkel): 9 Befunde — bessere einmal nach (gleiche id → neue Version):',
    '- Konsolenfehler (alle Durchläufe): A',
    '- Konsolenfehler (390 hell, 390 dunkel): B',
    '- Konsolenfehler (390 hell): C',
    '- … und 2 weitere Konsolenfehler',
    '- Horizontaler Überlauf bei 390 px: Seite 608 px breit — table (600 px, ragt 218 px hinaus). Feste Breiten durch max-width: 100%, Umbruch oder einen scrollbaren Kasten ersetzen.',
    '- Kontrast 1.2:1 statt 4.5:1 (hell): p.hint „Stand“ — #777777 auf #888888, 7 Stellen; dazu 3 weitere Textstellen. Farben aus den Tokens nehmen (foreground, muted-foreground), auch für Dunkel.',
    '- Kontrast 2.5:1 statt 3:1 (dunkel): p.hint „Stand“ — #777777 auf #888888. Farben aus den Tokens nehmen (foreground, muted-foreground), auch für Dunkel.',
    '- Blockiert: 1 Anfrage an lokale oder private Adressen (https://b/1) — eine Seite lädt nur aus dem offenen Netz.',
    '- Nicht geladen, zu groß (über 5 MB je Datei bzw. 20 MB je Seite): https://a/1, https://a/2 — kleinere Bilder nehmen.',
    `${PICTURE}.`,
  ]);
});

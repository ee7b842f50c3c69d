/** Converts the findings of a review to text for the end of the artifact tool's answer. */

import { REVIEW_BUDGET_BYTES } from './net.ts';
import { MAX_RESPONSE_BYTES } from './request.ts';
import {
  type ContrastIssue,
  type PageReview,
  REVIEW_PASSES,
  type ReviewPassResult,
  type ReviewPassSpec,
  SCHEME_WORDS,
} from './types.ts';

const MIB = 1024 * 1024;
const ERRORS_SHOWN = 3;
const URLS_SHOWN = 2;
/**
 * Starts with a space because the text follows on from the tool's answer.
 */
const INTRODUCTION = ' Sehprüfung (1280 und 390 px, hell und dunkel):';
const PICTURE = 'Bild anbei: 1280 hell (links) und 390 dunkel (rechts), jeweils der erste Bildschirm';

/**
 * Reads only the passes; the text mentions the picture but does not contain it. The order of the
 * calls below is the order of the findings.
 */
export function reviewText({ passes }: PageReview): string {
  const findings = [
    ...errorLines(passes),
    ...overflowLines(passes),
    ...contrastLines(passes),
    ...blockedLines(passes),
    ...tooLargeLines(passes),
  ];
  if (findings.length === 0) {
    return `${INTRODUCTION} ohne Befund bei Konsole, Überlauf und Kontrast. ${PICTURE} — sieh es dir an und bessere nur nach, wenn etwas sichtbar nicht stimmt (Hierarchie, Abstände, Lesbarkeit).`;
  }
  // Counts lines, so the line that sums up further console errors is a finding, too.
  const count = findings.length === 1 ? 'ein Befund' : `${findings.length} Befunde`;
  const lines = findings.map((finding) => `- ${finding}`);
  return [
    `${INTRODUCTION} ${count} — bessere einmal nach (gleiche id → neue Version):`,
    ...lines,
    `${PICTURE}.`,
  ].join('\n');
}

function errorLines(passes: readonly ReviewPassResult[]): string[] {
  const errors = distinct(passes.flatMap(({ consoleErrors }) => consoleErrors));
  const lines = errors.slice(0, ERRORS_SHOWN).map((error) => {
    // Compares whole messages, so two errors that differ in one character get separate lines.
    const where = passNames(passes.filter(({ consoleErrors }) => consoleErrors.includes(error)));
    return `Konsolenfehler (${where}): ${error}`;
  });
  // Zero or negative if all errors are shown: 5 distinct errors give 2, and 3 give 0 and no extra
  // line.
  const moreCount = errors.length - ERRORS_SHOWN;
  return moreCount > 0 ? [...lines, `… und ${moreCount} weitere Konsolenfehler`] : lines;
}

function passNames(passes: readonly ReviewPassResult[]): string {
  // Comparing the lengths is enough because callers pass a filtered part of the results, which
  // hold one entry per pass.
  if (passes.length === REVIEW_PASSES.length) return 'alle Durchläufe';
  return passes.map(({ pass }) => pass.label).join(', ');
}

function overflowLines(passes: readonly ReviewPassResult[]): string[] {
  return distinct(REVIEW_PASSES.map(({ width }) => width)).flatMap((width) => {
    // Light and dark share a width, so at most one line per width appears. The first pass with an
    // overflow wins, which is the light one if both have it.
    const overflow = passes.find((result) => result.pass.width === width && result.overflow)?.overflow;
    if (!overflow) return [];
    const names = overflow.culprits.map(
      ({ name, width: own, over }) => `${name} (${own} px, ragt ${over} px hinaus)`,
    );
    const culprits = names.length > 0 ? ` — ${names.join(', ')}` : '';
    return `Horizontaler Überlauf bei ${width} px: Seite ${overflow.scrollWidth} px breit${culprits}. Feste Breiten durch max-width: 100%, Umbruch oder einen scrollbaren Kasten ersetzen.`;
  });
}

function contrastLines(passes: readonly ReviewPassResult[]): string[] {
  return (['light', 'dark'] as const).flatMap((scheme) => {
    const affected = passes.filter(({ pass, contrast }) => pass.scheme === scheme && contrast.length > 0);
    // Each list starts with its worst issue, so the first entries suffice. On equal ratios the
    // earlier pass wins.
    const worst = affected
      .flatMap(({ contrast }) => contrast.slice(0, 1))
      .reduce<ContrastIssue | null>(
        (least, issue) => (least && least.ratio <= issue.ratio ? least : issue),
        null,
      );
    if (!worst) return [];
    // Takes the maximum, not the sum, because a text that shows at both widths would otherwise
    // count twice. With 10 texts and a count of 7, 3 remain. The list is not empty here, since an
    // issue was found.
    const more = Math.max(...affected.map(({ lowContrast }) => lowContrast)) - worst.count;
    return contrastLine(worst, scheme, more);
  });
}

function contrastLine(issue: ContrastIssue, scheme: ReviewPassSpec['scheme'], more: number): string {
  const { ratio, need, where, text, fg, bg, count } = issue;
  const places = count > 1 ? `, ${count} Stellen` : '';
  const others = more > 0 ? `; dazu ${more} weitere Textstellen` : '';
  return `Kontrast ${ratio}:1 statt ${need}:1 (${SCHEME_WORDS[scheme]}): ${where} „${text}“ — ${fg} auf ${bg}${places}${others}. Farben aus den Tokens nehmen (foreground, muted-foreground), auch für Dunkel.`;
}

function blockedLines(passes: readonly ReviewPassResult[]): string[] {
  const urls = distinct(passes.flatMap(({ blocked }) => blocked));
  // Without this check, an empty list would still produce a finding, and the page would never
  // count as being without faults.
  if (urls.length === 0) return [];
  const requests = urls.length === 1 ? '1 Anfrage' : `${urls.length} Anfragen`;
  return [
    `Blockiert: ${requests} an lokale oder private Adressen (${firstOf(urls)}) — eine Seite lädt nur aus dem offenen Netz.`,
  ];
}

function tooLargeLines(passes: readonly ReviewPassResult[]): string[] {
  const urls = distinct(passes.flatMap(({ tooLarge }) => tooLarge));
  if (urls.length === 0) return [];
  // Derived from the limits themselves, so the text follows when they change. A limit that is not
  // a whole number of MiB would show decimals.
  const limits = `über ${MAX_RESPONSE_BYTES / MIB} MB je Datei bzw. ${REVIEW_BUDGET_BYTES / MIB} MB je Seite`;
  return [`Nicht geladen, zu groß (${limits}): ${firstOf(urls)} — kleinere Bilder nehmen.`];
}

/**
 * Drops the remaining addresses without a hint; only the line on blocked requests also gives their
 * number.
 */
function firstOf(urls: readonly string[]): string {
  return urls.slice(0, URLS_SHOWN).join(', ');
}

function distinct<T>(values: readonly T[]): T[] {
  // A Set keeps the order of insertion, so values stay in the order of the passes and the text is
  // the same for the same results.
  return [...new Set(values)];
}

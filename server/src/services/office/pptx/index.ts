/**
 * Writes a list of slides as a PowerPoint presentation (.pptx): 16:9, one master, three layouts and speaker notes.
 *
 * The whole input is validated first (`read.ts`). Then each slide is written as placeholders of its layout (`slide.ts`)
 * and packed with the fixed parts (`package.ts`). Input over a limit is refused, never cut, and the same input gives
 * the same bytes. Only the office child may load this module; the daemon imports `limits.ts` alone.
 */
import { sizeText } from '@norv/shared/format';
import { joinNames } from '@norv/shared/text';
import { DEFAULT_AUTHOR, FIXED_DATE } from '../ooxml/parts.ts';
import { zipFiles } from '../ooxml/zip.ts';
import { overfullSlides } from './fullness.ts';
import { packageEntries } from './package.ts';
import { PresentationError, readSlides } from './read.ts';

export { PresentationError };

/** Returns a sentence for the agent about slides with too much text. Empty if there are none. */
export function fullnessHint(input: unknown): string {
  const slides = overfullSlides(readSlides(input)).map(String);
  if (slides.length === 0) return '';
  const subject = slides.length === 1 ? 'Folie' : 'Folien';
  return `Zu voll: ${subject} ${joinNames(slides)} — der Text passt dort nicht ganz ins Bild. Kürze ihn oder teil die Folie auf, und erstelle die Datei neu.`;
}

/**
 * Returns the complete .pptx file for the slides, given as JSON text or as a parsed list.
 * Throws `PresentationError` for wrong input and for a file larger than `maxBytes`.
 */
export function presentationToPptx(
  input: unknown,
  meta: { title?: string; author?: string; maxBytes?: number } = {},
): Uint8Array {
  const { title = '', author = DEFAULT_AUTHOR, maxBytes = Number.POSITIVE_INFINITY } = meta;
  const file = zipFiles(packageEntries(readSlides(input), title, author), FIXED_DATE);
  if (file.length > maxBytes) {
    throw new PresentationError(
      `Die PowerPoint-Datei wäre zu groß (${sizeText(file.length)}, max. ${sizeText(maxBytes)}) — auf mehrere Dateien aufteilen.`,
    );
  }
  return file;
}

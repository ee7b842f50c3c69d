/**
 * Search in the German documentation that ships with the daemon. The CEO answers questions about Norvd from it. Each
 * question reads all pages again, so there is no index that could be outdated after an update. The answer is always a
 * text for the agent, even if the documentation is missing or has nothing on the subject.
 */

import { DOCS_URL } from '@norv/shared/installation/publisher';
import { cut } from '@norv/shared/text';
import { rootPath } from '#base/root.ts';
import { type RankedSection, searchDocs } from './score.ts';
import { docSections } from './sections.ts';

const DOCS_DIR = rootPath('docs');

const MAX_HITS = 3;
/** The most characters of one section's text in an answer. */
const MAX_CHARS = 1_200;
/** The lowest score of a further section, as a share of the best section's score. */
const MIN_RELATIVE = 0.3;
/** A longer question is cut: each of its words is looked up in every section. */
const MAX_QUESTION = 1_000;

/** Finds the sections that answer a question best, and returns them with their sources as a text for the CEO. */
export async function norvHelp(text: string, folder = DOCS_DIR): Promise<string> {
  const question = cut(text.trim(), MAX_QUESTION);
  if (!question) return 'Gib eine Frage oder Stichworte an, z. B. „Backup wiederherstellen“.';

  const sections = await docSections(folder);
  if (!sections?.length) {
    return `Die Norvd-Doku ist in dieser Installation nicht enthalten (kein docs/ unter ${folder}). Beantworte die Frage aus deinem Wissen über Norvd, sag dazu, dass du nicht in der Doku nachsehen konntest, und verweise auf ${DOCS_URL}.`;
  }

  const ranked = searchDocs(question, sections);
  if (!ranked.length) {
    const pages = new Set(sections.map(({ file }) => file)).size;
    return `Zu „${question}“ steht nichts in der Norvd-Doku (${pages} Seiten durchsucht). Versuch andere Stichworte — oder sag dem Nutzer offen, dass die Doku das nicht abdeckt.`;
  }

  const intro =
    'Aus der Norvd-Doku — antworte daraus in eigenen Worten und nenne die Quelle (Seite bzw. Link):';
  return `${intro}\n\n${bestOf(ranked).map(describe).join('\n\n---\n\n')}`;
}

/** The best sections, which the answer contains. */
export function bestOf(ranked: readonly RankedSection[]): RankedSection[] {
  const least = (ranked[0]?.score ?? 0) * MIN_RELATIVE;
  return ranked.filter(({ score }) => score >= least).slice(0, MAX_HITS);
}

function describe({ heading, file, text }: RankedSection): string {
  return `## ${heading}\nQuelle: ${file} · ${webLink(file)}\n\n${shorten(text) || '(ohne Text)'}`;
}

function webLink(file: string): string {
  const path = file
    .replace(/^docs\//, '')
    .replace(/\.mdx?$/, '')
    .replace(/(^|\/)index$/, '');
  return path ? `${DOCS_URL}/${path}` : DOCS_URL;
}

/** Ends a long text after a paragraph or sentence where possible, and closes a code block that was cut open. */
function shorten(text: string): string {
  if (text.length <= MAX_CHARS) return text;
  const start = cut(text, MAX_CHARS);
  const end = Math.max(start.lastIndexOf('\n\n'), start.lastIndexOf('. '));
  const piece = (end > MAX_CHARS / 2 ? start.slice(0, end + 1) : start).trimEnd();
  const fences = piece.match(/^[^\S\n]*```/gm)?.length ?? 0;
  return `${piece}${fences % 2 ? '\n```' : ''}\n…`;
}

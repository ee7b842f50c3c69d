/** Ranks sections of the documentation by how well they fit a question. */

import type { DocSection } from './sections.ts';
import { terms } from './terms.ts';

export interface RankedSection extends DocSection {
  score: number;
}

const HEADING_WEIGHT = 3;
const PAGE_TITLE_WEIGHT = 0.1;
/** A term inside a longer word, such as "backup" in "backupziel". Shorter terms would be found everywhere. */
const PART_WEIGHT = 0.5;
const SHORTEST_PART = 5;
/**
 * The parameters k1 and b of BM25: how quickly further matches in the text count less, and how much a long text
 * lowers the score.
 */
const SATURATION = 1.2;
const LENGTH_SHARE = 0.75;

interface Indexed {
  section: DocSection;
  /** The terms of the heading and of the file name, which is English and so matches technical words. */
  head: string[];
  page: string[];
  body: string[];
}

/** The sections that match a question, best first. Equal scores keep the reading order. */
export function searchDocs(question: string, sections: readonly DocSection[]): RankedSection[] {
  const wanted = [...new Set(terms(question))];
  if (!wanted.length) return [];
  const indexed = sections.map(indexSection);
  const averageLength = indexed.reduce((sum, { body }) => sum + body.length, 0) / sections.length || 1;

  const ranked = indexed.map(({ section }) => ({ ...section, score: 0 }));
  const covered = new Array<number>(sections.length).fill(0);
  for (const term of wanted) {
    const matches = indexed.map(({ head, body }) => ({
      head: matchesOf(term, head),
      body: matchesOf(term, body),
    }));
    const frequency = matches.filter(({ head, body }) => head || body).length;
    const rarity = Math.log(1 + sections.length / (1 + frequency));
    for (const [index, { head, body }] of matches.entries()) {
      const entry = indexed[index];
      const result = ranked[index];
      if (!entry || !result || !(head || body)) continue;
      const length = SATURATION * (1 - LENGTH_SHARE + (LENGTH_SHARE * entry.body.length) / averageLength);
      const inPage = Math.min(matchesOf(term, entry.page), 1);
      result.score +=
        rarity *
        (HEADING_WEIGHT * Math.min(head, 1) +
          PAGE_TITLE_WEIGHT * inPage +
          ((SATURATION + 1) * body) / (body + length));
      covered[index] = (covered[index] ?? 0) + 1;
    }
  }
  for (const [index, result] of ranked.entries()) result.score *= (covered[index] ?? 0) / wanted.length;
  return ranked.filter(({ score }) => score > 0).sort((a, b) => b.score - a.score);
}

function indexSection(section: DocSection): Indexed {
  const fileName = section.file.slice(section.file.lastIndexOf('/') + 1).replace(/\.mdx?$/, '');
  return {
    section,
    head: terms(`${section.heading} ${fileName}`),
    page: terms(section.heading.split(' › ')[0] ?? ''),
    body: terms(section.text),
  };
}

function matchesOf(term: string, words: readonly string[]): number {
  const findsParts = term.length >= SHORTEST_PART;
  let matches = 0;
  for (const word of words) {
    if (word === term) matches += 1;
    else if (findsParts && word.length > term.length && word.includes(term)) matches += PART_WEIGHT;
  }
  return matches;
}

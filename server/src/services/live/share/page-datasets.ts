/** Finds out which datasets a page shows. A new link gives out only those, unless a person chooses others. */

import type { LiveDataset } from '@norv/shared/records/live';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { blocks } from '#services/artifacts/check/tags.ts';
import type { LiveArtifact } from '../index.ts';

const NAME = '[a-z][a-z0-9_]{0,39}';
/**
 * A dataset's name in a script, as a text or as a property. A text after `.set(` does not count, because there the page
 * only writes the dataset.
 */
const IN_SCRIPT = new RegExp(`(?<!\\.set\\()(["'\`])(${NAME})\\1|\\.(${NAME})\\b`, 'g');
/** The names in `const { prices, stock } = norv.data()`. */
const DESTRUCTURED = /\{([^{}]*)\}\s*=\s*(?:window\.)?norv\.data\(\s*\)/g;
/** A name in an attribute such as `data-set="prices"`, which a script of the page reads. */
const IN_ATTRIBUTE = new RegExp(`\\bdata-[\\w-]{1,100}=["'](${NAME})["']`, 'g');
/** A name for which a page asks the bridge. */
const ASKED = new RegExp(`\\bnorv\\??\\.(?:data|subscribe|freshness|set)\\(\\s*(["'\`])(${NAME})\\1`, 'g');
const READS_ALL = /\bnorv\.(?:data\(\s*\)|subscribe\(\s*["'`]\*)/;
/** A call that reads datasets whose names are not written in it, such as `norv.data(name)`. */
const READS_ANY = /\bnorv\??\.(?:data|subscribe)\(\s*(?:["']\*|(?!["'\s]))/;
/** A call such as `norv.data(name)`, and a name in `const lists = { prices: …, stock: … }`, from which it gets that. */
const BY_VARIABLE = /\bnorv\??\.(?:data|subscribe)\(\s*\w/;
const KEY = new RegExp(`[{,]\\s*(${NAME})\\s*:`, 'g');

/** Returns the datasets that the current version of the page shows. Empty if its file cannot be read. */
export function pageDatasets({ artifacts }: Pick<Engine, 'artifacts'>, artifact: LiveArtifact): string[] {
  try {
    const { content } = artifacts.read(artifact.id, artifact.version);
    return shownByPage(content, Object.keys(artifact.schema.datasets));
  } catch (error) {
    if (error instanceof HttpError) return [];
    throw error;
  }
}

/** Returns those of the datasets that the page's source names. A page that reads all and names none shows all. */
export function shownByPage(source: string, datasets: readonly string[]): string[] {
  const named = new Set<string | undefined>();
  for (const { content } of blocks(source, 'script')) {
    for (const [, , text, property] of content.matchAll(IN_SCRIPT)) named.add(text ?? property);
    for (const [, names = ''] of content.matchAll(DESTRUCTURED)) {
      for (const [name] of names.matchAll(/\w+/g)) named.add(name);
    }
    if (BY_VARIABLE.test(content)) for (const [, name] of content.matchAll(KEY)) named.add(name);
  }
  for (const [, name] of source.matchAll(IN_ATTRIBUTE)) named.add(name);
  const shown = datasets.filter((name) => named.has(name));
  return shown.length === 0 && READS_ALL.test(source) ? [...datasets] : shown;
}

/**
 * Returns the datasets for a saved copy of the page. People send copies to customers, who must not find in the file
 * what the page doesn't show. If the source leaves open which datasets the page reads, the copy gets all.
 */
export function copiedDatasets(source: string, datasets: readonly LiveDataset[]): readonly LiveDataset[] {
  const names = datasets.map(({ name }) => name);
  const shown = READS_ANY.test(source) ? [] : shownByPage(source, names);
  return shown.length > 0 ? datasets.filter(({ name }) => shown.includes(name)) : datasets;
}

/** Returns the names for which a page asks although no dataset has them. The page stays empty there. */
export function unknownDatasets(source: string, datasets: readonly string[]): string[] {
  const asked = [...blocks(source, 'script')].flatMap(({ content }) => [...content.matchAll(ASKED)]);
  return [...new Set(asked.map(([, , name = '']) => name))].filter((name) => !datasets.includes(name));
}

/** Converts the YAML of agents, projects and departments. Comments and the order of the fields stay. */

import { escapeRegExp } from '@norv/shared/text';
import { type Document, isMap, isNode, isScalar, isSeq, type Node, type YAMLMap } from 'yaml';
import { normalized, OPENING, parseYaml, splitFrontMatter, YAML_OUTPUT } from '#base/files/front-matter.ts';
import { migrateVoiceProviderRef } from '#db/migrations/english/names.ts';
import {
  AGENT_COMMENTS,
  AGENT_KEYS,
  AGENT_VALUES,
  DEPARTMENT_KEYS,
  DEPARTMENTS_HINT,
  type Names,
  PROJECT_COMMENTS,
  PROJECT_KEYS,
  PROJECT_VALUES,
  type Values,
  VOICE_KEYS,
  WISH_KEYS,
  WISH_VALUES,
} from './names.ts';

/** The converted text of an `AGENT.md`; null when there is nothing to change or its header cannot be read. */
export function migrateAgentMd(text: string): string | null {
  return rewriteFrontmatter(text, AGENT_WORDS, (fields) => {
    const changed = renameYamlMap(fields, AGENT_KEYS, AGENT_VALUES, AGENT_COMMENTS);
    const voice = fields.get('voice');
    return isMap(voice) ? migrateVoice(voice) || changed : changed;
  });
}

/** Like `migrateAgentMd`, for a `PROJECT.md`. */
export function migrateProjectMd(text: string): string | null {
  return rewriteFrontmatter(text, PROJECT_WORDS, (fields) =>
    renameYamlMap(fields, PROJECT_KEYS, PROJECT_VALUES, PROJECT_COMMENTS),
  );
}

/** Like `migrateAgentMd`, for the list of departments. */
export function migrateDepartmentsYaml(text: string): string | null {
  const converted = withParentKeys(text) ?? text;
  const result = converted.replace(DEPARTMENTS_HINT.old, DEPARTMENTS_HINT.now);
  return result === text ? null : result;
}

function withParentKeys(text: string): string | null {
  if (!text.includes('eltern')) return null;
  const document = readYaml(text);
  if (!document || !isSeq(document.contents)) return null;
  const changes = document.contents.items.map((item) => isMap(item) && renameYamlMap(item, DEPARTMENT_KEYS));
  return changes.includes(true) ? document.toString(YAML_OUTPUT) : null;
}

function migrateVoice(voice: YAMLMap): boolean {
  let changed = renameYamlMap(voice, VOICE_KEYS);
  for (const field of ['provider', 'fallback']) {
    const node = voice.get(field, true);
    if (!isScalar(node) || typeof node.value !== 'string') continue;
    const reference = migrateVoiceProviderRef(node.value);
    changed ||= reference !== node.value;
    node.value = reference;
  }
  const wish = voice.get('wish');
  return isMap(wish) ? renameYamlMap(wish, WISH_KEYS, WISH_VALUES) || changed : changed;
}

/**
 * Converts the header with `change`, and returns null if nothing changed. Parsing is slow and this runs at every
 * start, so only headers with one of the old words are parsed.
 */
function rewriteFrontmatter(raw: string, words: RegExp, change: (fields: YAMLMap) => boolean): string | null {
  const text = normalized(raw);
  const header = text.startsWith(OPENING) ? splitFrontMatter(text)?.header : undefined;
  if (!header || !words.test(header)) return null;
  const document = readYaml(header);
  if (!document || !isMap(document.contents) || !change(document.contents)) return null;
  return OPENING + document.toString(YAML_OUTPUT) + text.slice(OPENING.length + header.length);
}

/** Parses YAML; null if it has errors or is too large. */
function readYaml(text: string): Document.Parsed | null {
  try {
    const document = parseYaml(text, { prettyErrors: false });
    return document.errors.length === 0 ? document : null;
  } catch {
    return null;
  }
}

/** Changes the entries of a map in place. Returns whether there was anything to change. */
function renameYamlMap(map: YAMLMap, keys: Names, values: Values = {}, comments: Names = {}): boolean {
  let changed = false;
  for (const { key, value } of map.items) {
    if (!isScalar(key)) continue;
    const renamed = lookUp(keys, key.value);
    // If the header already has the new name, a second field of that name would make it invalid.
    if (renamed !== undefined && !map.has(renamed)) {
      key.value = renamed;
      changed = true;
    }
    const table = values[String(key.value)];
    for (const node of isSeq(value) ? value.items : [value]) {
      const current = table && isScalar(node) ? lookUp(table, node.value) : undefined;
      if (current === undefined || !isScalar(node)) continue;
      node.value = current;
      changed = true;
    }
    for (const node of [key, value]) {
      if (isNode(node) && renameComments(node, comments)) changed = true;
    }
  }
  return changed;
}

/** Renames the comments of a node. The parser attaches a comment behind a list's colon to the list's first item. */
function renameComments(node: Node, comments: Names): boolean {
  const comment = lookUp(comments, node.comment);
  const before = lookUp(comments, node.commentBefore);
  if (comment !== undefined) node.comment = comment;
  if (before !== undefined) node.commentBefore = before;
  return comment !== undefined || before !== undefined;
}

function lookUp(names: Names, name: unknown): string | undefined {
  return typeof name === 'string' && Object.hasOwn(names, name) ? names[name] : undefined;
}

/**
 * A pattern for old fields, old values behind a colon or in a list, and old comments. It may also match a few headers
 * that need no change.
 */
function wordsOf(keys: readonly Names[], values: readonly Values[], comments: Names): RegExp {
  const oneOf = (words: string[]) => `(?:${words.map(escapeRegExp).join('|')})`;
  const oldKeys = oneOf(keys.flatMap((names) => Object.keys(names)));
  const oldValues = oneOf(
    values.flatMap((fields) => Object.values(fields)).flatMap((names) => Object.keys(names)),
  );
  return new RegExp(
    [
      `(?:^|[\\s{,"'])${oldKeys}["']?\\s*:`,
      `[:,[-]\\s*["']?${oldValues}["']?\\s*(?:[#,}\\]]|$)`,
      `#${oneOf(Object.keys(comments))}`,
      'openai-kompatibel:|vorlage:',
    ].join('|'),
    'm',
  );
}

const AGENT_WORDS = wordsOf([AGENT_KEYS, VOICE_KEYS, WISH_KEYS], [AGENT_VALUES, WISH_VALUES], AGENT_COMMENTS);
const PROJECT_WORDS = wordsOf([PROJECT_KEYS], [PROJECT_VALUES], PROJECT_COMMENTS);

/** Determines the risk and the effect of a tool. Both are stored when the tool is listed. */
import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import { fields, parseJson } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import type { Risk } from '@norv/shared/records/apps';
import { doubtOfName, nameEffect, namesChange } from '#services/approval/policy/connector.ts';
import type { McpTool } from '../client/index.ts';
import { readAnnotations } from '../client/messages.ts';

/** The fields of a catalogue app that take part in the classification. Own servers have no catalogue app. */
export type ClassifiedApp =
  | { name: string; effects?: Readonly<Record<string, Effect>>; transport?: { type: string } }
  | null
  | undefined;

export const RANK: Readonly<Record<Risk, number>> = { read: 0, write: 1, destructive: 2 };

/** Effects that a destructive tool or call keeps instead of getting `delete`, because they are more serious. */
export const MOST_SERIOUS_EFFECTS: readonly Effect[] = ['money', 'production', 'permissions'];

/** The columns of a tool's record that decide on its classification, or result from it. */
interface StoredClassification {
  /** The server's hints as JSON text. */
  annotations: string;
  risk: Risk;
  effect: Effect;
  effectManual: number;
}

/**
 * Classifies a listed tool. `stored` is its record, if there is one: an effect that a person has set stays. Pages,
 * routines and agents rely on a tool that has counted as reading, so another version of the name rules takes that away
 * only if the tool certainly changes something.
 */
export function classifyTool(
  app: ClassifiedApp,
  { name, annotations }: { name: string; annotations: string },
  stored?: StoredClassification,
): { risk: Risk; effect: Effect } {
  const hints = readAnnotations(fields(parseJson(annotations)));
  const risk = riskFor(app, { name, annotations: hints });
  const isDoubtful =
    risk === 'write' &&
    hints?.readOnlyHint === undefined &&
    !catalogEffect(app, name) &&
    nameEffect(name) === 'modify-external' &&
    !namesChange(name);
  if (isDoubtful && stored?.risk === 'read' && stored.annotations === annotations) {
    return { risk: 'read', effect: stored.effect };
  }
  return { risk, effect: stored?.effectManual ? stored.effect : effectFor(app, name, risk) };
}

/**
 * Determines the risk from the server's hints, or else from the tool's name. A missing hint never counts as its default
 * value. For a pinned server the catalogue decides, and may also lower what the server says.
 */
export function riskFor(
  app: ClassifiedApp,
  { name, annotations }: Pick<McpTool, 'name' | 'annotations'>,
): Risk {
  const pinned = pinnedEffect(app, name);
  if (pinned) return riskOf(pinned);
  if (annotations?.readOnlyHint === true) return 'read';
  if (annotations?.destructiveHint === true) return 'destructive';
  const effect = catalogEffect(app, name) ?? nameEffect(name);
  return effect !== 'delete' && annotations?.readOnlyHint === false ? 'write' : riskOf(effect);
}

/**
 * Determines the effect. A pattern of the catalogue takes precedence. Otherwise the effect that the name suggests is
 * adjusted to the risk.
 */
export function effectFor(app: ClassifiedApp, name: string, risk: Risk): Effect {
  const fromCatalog = catalogEffect(app, name);
  if (fromCatalog) return fromCatalog;
  const effect = nameEffect(name);
  switch (risk) {
    case 'read':
      return 'read';
    case 'write':
      return effect === 'read' ? 'modify-external' : effect;
    case 'destructive':
      return MOST_SERIOUS_EFFECTS.includes(effect) ? effect : 'delete';
  }
}

/**
 * Whether a tool's calls need an approval only because Norvd knows nothing but its name. Call for tools whose effect no
 * person has set.
 */
export function isUnclearTool(
  app: ClassifiedApp,
  { name, effect, annotations }: Pick<McpTool, 'name' | 'annotations'> & { effect: Effect },
): boolean {
  if (catalogEffect(app, name)) return false;
  if (HARD_EFFECTS.includes(effect)) {
    return annotations?.readOnlyHint === undefined && !annotations?.destructiveHint && !namesChange(name);
  }
  return effect === 'modify-external' && doubtOfName(name, effect, Boolean(app)).unknownTool === true;
}

/**
 * The effect that the catalogue gives a tool of a local app. The app's exact version is pinned, so its tools are known.
 * Null for all other apps.
 */
export function pinnedEffect(app: ClassifiedApp, name: string): Effect | null {
  return app?.transport?.type === 'stdio' ? catalogEffect(app, name) : null;
}

/** The effect of the app's first pattern that matches the whole name, in any case. */
export function catalogEffect(app: ClassifiedApp, name: string): Effect | null {
  const lowerName = name.toLowerCase();
  const patterns = Object.entries(app?.effects ?? {});
  return patterns.find(([pattern]) => matchesGlob(pattern.toLowerCase(), lowerName))?.[1] ?? null;
}

function riskOf(effect: Effect): Risk {
  if (effect === 'delete') return 'destructive';
  return effect === 'read' || effect === 'internal' ? 'read' : 'write';
}

/**
 * Matches a glob by searching its literal parts from left to right. A regular expression could backtrack on a long
 * name.
 */
function matchesGlob(pattern: string, name: string): boolean {
  const [head = '', ...parts] = pattern.split('*');
  const tail = parts.pop();
  if (tail === undefined) return name === head;
  if (!name.startsWith(head)) return false;
  let position = head.length;
  for (const part of parts) {
    const found = name.indexOf(part, position);
    if (found < 0) return false;
    position = found + part.length;
  }
  return name.length - tail.length >= position && name.endsWith(tail);
}

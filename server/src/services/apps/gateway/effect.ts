import { type Fields, fields } from '@norv/shared/json';
import type { Effect } from '@norv/shared/records/approval';
import { MOST_SERIOUS_EFFECTS } from '../tools/classification.ts';
import type { VisibleTool } from './visibility.ts';

/** The effect of one call: the tool's own, unless the input makes the call do something more serious. */
export function callEffect({ risk, effect }: Pick<VisibleTool, 'risk' | 'effect'>, input: unknown): Effect {
  if (MOST_SERIOUS_EFFECTS.includes(effect)) return effect;
  const given = fields(input);
  // Reading tools have the same fields as filters.
  if (risk !== 'read' && (isSet(given.archived) || isSet(given.in_trash))) return 'delete';
  return writesPipeline(given) ? 'production' : effect;
}

const UNSET = ['', 'false', '0', 'no', 'null'];

/** Models also send flags as texts or numbers. */
function isSet(flag: unknown): boolean {
  return typeof flag === 'string' ? !UNSET.includes(flag.trim().toLowerCase()) : Boolean(flag);
}

/** Whether an input holds a MongoDB aggregation that replaces or changes a collection, although aggregating only reads. */
function writesPipeline(input: Fields): boolean {
  const values: unknown[] = [input];
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue;
    if (Object.hasOwn(value, '$out') || Object.hasOwn(value, '$merge')) return true;
    // Spreading a very long list would overflow the stack.
    for (const member of Object.values(value)) values.push(member);
  }
  return false;
}

/** The steps of deciding a call that the gates of chats and tasks share. */

import { HARD_EFFECTS } from '@norv/shared/effects';
import type { Level } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import type { ToolRule } from '@norv/shared/records/apps';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { absoluteBrowserFilename } from './browser.ts';
import { type Decision, decide } from './decide.ts';
import type { Classification, GrantOffer } from './record.ts';

/** The rules that apply before the agent's level. */
export interface Rules {
  /** The person's sentence that makes this call ask. */
  askRule: Pick<ApprovalRule, 'sentence'> | null;
  /** The rule of an app's tool; missing for calls that come without one. */
  toolRule?: ToolRule;
  /** The call could carry files of the person's Mac into the net. */
  brake?: boolean;
}

const BRAKE =
  'Dein Agent hat in diesem Turn Dateien aus deinen Mac-Ordnern gelesen — bevor er etwas ins Netz schickt oder daraus holt, fragt Norvd.';

/** The most values in a call's input. Judging and storing a call takes time per value, and blocks the daemon. */
const INPUT_VALUES_MAX = 20_000;

export const TOO_LARGE = 'Nicht erlaubt: Der Aufruf hat zu viele Werte. Teile ihn in kleinere Aufrufe auf.';

/** Whether an input has too many values to be judged. Ask before anything else reads it. */
export function isTooLarge(input: unknown): boolean {
  const values = [input];
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue;
    const members = Object.values(value);
    if (values.length + members.length > INPUT_VALUES_MAX) return true;
    values.push(...members);
  }
  return false;
}

/** The person's own sentence wins over the rule of the tool. */
export function effectiveRule({ askRule, toolRule }: Rules): ToolRule | undefined {
  return askRule ? 'ask' : toolRule;
}

/** Whether a call runs, asks or is refused, before anything that was allowed earlier counts. */
export function firstDecision(
  k: Classification,
  rules: Rules,
  { level, capped }: { level: Level; capped?: boolean },
): Decision {
  const { askRule, brake } = rules;
  const rule = effectiveRule(rules);
  if (k.blocked === undefined) {
    const sentence = askRule && `Deine Regel: ${askRule.sentence}`;
    if (brake) return { kind: 'ask', reason: sentence ? `${BRAKE} ${sentence}` : BRAKE };
    if (rule === 'allow' && !k.alwaysAsk && !HARD_EFFECTS.includes(k.effect)) return { kind: 'allow' };
    if (rule === 'ask') {
      const reason = sentence ?? 'Für dieses Werkzeug hast du „immer fragen“ eingestellt.';
      const more = typeof k.alwaysAsk === 'string' ? ` Außerdem: ${k.alwaysAsk.replace(/\.$/, '')}.` : '';
      return { kind: 'ask', reason: reason + more };
    }
  }
  return decide(level, k, { capped });
}

/** The offer with only some of its scopes. */
export function narrowed(offer: GrantOffer, keep: (scope: GrantScope) => boolean): GrantOffer {
  return { ...offer, scopes: offer.scopes.filter(keep) };
}

export interface ApprovedVersion {
  input: unknown;
  /** A person changed it on the card. */
  changed: boolean;
}

/**
 * The version to run of an approved call. The stored input lacks secrets and link signatures: when it is this very
 * call that was approved, and as it came, its own input runs.
 */
export function versionToRun(
  call: { tool: string; input: unknown; runDir?: string },
  approved: ApprovedVersion,
  sameCall = true,
): unknown {
  if (sameCall && !approved.changed) return call.input;
  return absoluteBrowserFilename(call.tool, approved.input, call.runDir);
}

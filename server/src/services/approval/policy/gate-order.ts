/** The parts of the approval check that chats and tasks share. */

import { HARD_EFFECTS } from '@norv/shared/approvals/effects';
import type { Level } from '@norv/shared/records/agent';
import type { GrantScope } from '@norv/shared/records/approval';
import type { ToolRule } from '@norv/shared/records/apps';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { restoreSignatures } from '#db/store/core.ts';
import { absoluteBrowserFilename } from './browser.ts';
import { type Decision, decide } from './decide.ts';
import type { Classification, GrantOffer } from './record.ts';

/** The rules that are applied before the agent's level. */
export interface Rules {
  /** The person's rule that requires a card for this call. */
  askRule: Pick<ApprovalRule, 'sentence'> | null;
  /** The setting for the app's tool; missing for tools that have none. */
  toolRule?: ToolRule;
  /** The call could send files from the person's Mac to the internet. */
  mayLeakMacFiles?: boolean;
}

const MAC_FILES_READ =
  'Dein Agent hat in diesem Turn Dateien aus deinen Mac-Ordnern gelesen — bevor er etwas ins Netz schickt oder daraus holt, fragt Norvd.';

/** The maximum number of values in a call's input. Checking and storing more would block the daemon for too long. */
const INPUT_VALUES_MAX = 20_000;

export const TOO_LARGE = 'Nicht erlaubt: Der Aufruf hat zu viele Werte. Teile ihn in kleinere Aufrufe auf.';

/** Whether an input has too many values. Call this before anything else reads the input. */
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

/** The longest input that a card can show, as JSON. Storing and sending a card with more would block the daemon. */
const CARD_INPUT_MAX = 1_000_000;

export const TOO_LONG_TO_ASK =
  'Nicht erlaubt: Der Aufruf braucht eine Freigabe und ist zu lang für eine Karte. Teile ihn in kleinere Aufrufe auf.';

/** Whether a card can't show a tool's input, because it is too long. */
export function isTooLongForCard(input: unknown): boolean {
  return (JSON.stringify(input) ?? '').length > CARD_INPUT_MAX;
}

/** The rule that applies to the tool. The person's own rule takes precedence over the tool's setting. */
export function effectiveRule({ askRule, toolRule }: Rules): ToolRule | undefined {
  return askRule ? 'ask' : toolRule;
}

/** Decides whether a call is allowed, asks or is refused, without regard to remembered permissions. */
export function firstDecision(
  classification: Classification,
  rules: Rules,
  { level, capped }: { level: Level; capped?: boolean },
): Decision {
  const { askRule, mayLeakMacFiles } = rules;
  const rule = effectiveRule(rules);
  if (classification.blocked === undefined) {
    const sentence = askRule && `Deine Regel: ${askRule.sentence}`;
    if (mayLeakMacFiles)
      return { kind: 'ask', reason: sentence ? `${MAC_FILES_READ} ${sentence}` : MAC_FILES_READ };
    const isFree = !classification.alwaysAsk && !HARD_EFFECTS.includes(classification.effect);
    // At L0 each effect needs a card, whatever was allowed for good.
    if (rule === 'allow' && isFree && level !== 'L0') return { kind: 'allow' };
    if (rule === 'ask') {
      const reason = sentence ?? 'Für dieses Werkzeug hast du „immer fragen“ eingestellt.';
      const more =
        typeof classification.alwaysAsk === 'string'
          ? ` Außerdem: ${classification.alwaysAsk.replace(/\.$/, '')}.`
          : '';
      return { kind: 'ask', reason: reason + more };
    }
  }
  return decide(level, classification, { capped });
}

/** Returns the offer with only the scopes that `keep` accepts. */
export function filterScopes(offer: GrantOffer, keep: (scope: GrantScope) => boolean): GrantOffer {
  return { ...offer, scopes: offer.scopes.filter(keep) };
}

export interface ApprovedVersion {
  input: unknown;
  /** Whether a person has edited the input on the card. */
  changed: boolean;
}

/**
 * The input with which an approved call runs. The stored input lacks secrets and link signatures. If the person has
 * not edited it and this is still the same call (`sameCall`), the call's own input is used instead. Otherwise the
 * links that the call still has get their signatures back.
 */
export function versionToRun(
  call: { tool: string; input: unknown; runDir?: string },
  approved: ApprovedVersion,
  sameCall = true,
): unknown {
  if (sameCall && !approved.changed) return call.input;
  return absoluteBrowserFilename(call.tool, restoreSignatures(approved.input, call.input), call.runDir);
}

/** Texts that describe the state of the sources, triggers and push rules of a live page in one line. */

import type { LiveAppSourceState, LivePushRuleState, LiveTriggerState } from '@norv/shared/records/live';
import { formatRelative } from '../../client/format.ts';

type Firings = Pick<LiveTriggerState, 'lastFired' | 'lastSkipped'>;

export function sourceStateText(
  { state, pageChanged, lastRun }: Pick<LiveAppSourceState, 'state' | 'pageChanged' | 'lastRun'>,
  now: number,
): string {
  if (state === 'pending') return 'wartet auf Bestätigung';
  if (state === 'paused') {
    // A changed page is named only while the source is paused. In the states handled below,
    // `pageChanged` has no effect on the text.
    return pageChanged ? `Seite geändert (v${pageChanged.version} von ${pageChanged.by})` : 'pausiert';
  }
  return lastRun ? `abgerufen ${formatRelative(lastRun, now)}` : 'noch nicht abgerufen';
}

export function triggerStateText(
  trigger: Firings & Pick<LiveTriggerState, 'problem' | 'needsApproval' | 'paused'>,
  now: number,
): string {
  // The first match wins, so a paused trigger that also needs approval shows only the pause.
  if (trigger.problem) return trigger.problem;
  if (trigger.paused) return 'pausiert — was inzwischen kommt, holt er nicht nach';
  if (trigger.needsApproval) return 'wartet auf Freigabe';
  return firingText(trigger, now);
}

export function pushRuleStateText(
  rule: Firings & Pick<LivePushRuleState, 'problem' | 'today' | 'maxPerDay'>,
  now: number,
): string {
  if (rule.problem) return rule.problem;
  // A rule that was last skipped, with 3 pushes today and a maximum of 5, ends in "(Deckel) ·
  // heute 3/5".
  return `${firingText(rule, now, ' (Deckel)')} · heute ${rule.today}/${rule.maxPerDay}`;
}

function firingText({ lastFired, lastSkipped }: Firings, now: number, reason = ''): string {
  // The later of the two events is shown, and `reason` follows only a skip. If both have the same
  // time, the firing is shown.
  if (lastSkipped && (!lastFired || lastSkipped > lastFired)) {
    return `ausgesetzt ${formatRelative(lastSkipped, now)}${reason}`;
  }
  return lastFired ? `zuletzt ${formatRelative(lastFired, now)}` : 'noch nie';
}

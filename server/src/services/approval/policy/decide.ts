import { EFFECT_LABEL, HARD_EFFECTS as HARD } from '@norv/shared/approvals/effects';
import { LEVELS, type Level } from '@norv/shared/records/agent';
import type { Classification } from './record.ts';

export type Decision =
  { kind: 'allow' } | { kind: 'ask'; reason: string } | { kind: 'block'; reason: string };

const ALLOW: Decision = { kind: 'allow' };

/** Decides whether a call is allowed, asks or is refused. `capped`: untrusted text or speech may have shaped the task. */
export function decide(
  level: Level,
  classification: Classification,
  options: { capped?: boolean } = {},
): Decision {
  if (classification.blocked !== undefined) return { kind: 'block', reason: classification.blocked };
  if (classification.alwaysAsk) {
    return ask(
      classification.alwaysAsk === true
        ? 'Das fragt Norvd auf deinem Rechner immer nach.'
        : classification.alwaysAsk,
    );
  }
  if (classification.effect === 'read') return ALLOW;
  if (HARD.includes(classification.effect))
    return ask(`${EFFECT_LABEL[classification.effect]} braucht immer deine Freigabe.`);
  if (classification.effect === 'internal') {
    return level === 'L0' ? ask('Stufe L0 (Beobachter): jede Wirkung braucht Freigabe.') : ALLOW;
  }
  const isChange = classification.effect === 'modify-external';
  const sureChange = isChange && !classification.uncertain && !options.capped;
  if (classification.unknownTool && (level === 'L3' || (level === 'L2' && isChange))) {
    return ask('Norvd kennt dieses Werkzeug nicht. Es könnte auch etwas löschen oder Geld kosten.');
  }
  if (level === 'L3' || (level === 'L2' && sureChange)) return ALLOW;
  return ask(`Stufe ${level}: Wirkungen nach außen brauchen deine Freigabe.`);
}

/** The origin of a task, as far as it can lower the agent's level. */
export interface TaskOccasion {
  /** The levels of the agents that delegated the task or handed its request on; null for one that no longer exists. */
  delegators?: readonly (Level | null)[];
  /** A webhook or a live artifact triggered the task. */
  external?: boolean;
  /** The task was created during a voice call. */
  call?: boolean;
  /** The task was created in a wake-up that handled a colleague's result. */
  handBack?: boolean;
}

/** The level that applies to a task, and whether external effects always ask. */
export function levelForTask(own: Level, occasion: TaskOccasion): { level: Level; capped: boolean } {
  const capped = Boolean(occasion.external || occasion.call || occasion.handBack);
  const caps = [own, ...(occasion.delegators ?? []).map((level) => level ?? 'L0')];
  if (capped) caps.push('L2');
  return { level: LEVELS.find((level) => caps.includes(level)) ?? 'L0', capped };
}

function ask(reason: string): Decision {
  return { kind: 'ask', reason };
}

import { ruleCaveat } from '@norv/shared/approvals/approval-rules';
import type { Agent } from '@norv/shared/records/agent';
import { HttpError } from '#base/http-error.ts';
import type { SettingCardsEngine } from './index.ts';
import { addCard, openProposals, type SettingLocation } from './post.ts';

/**
 * Proposes an approval rule to the person for whom it would apply, and returns the answer for the agent. Throws the
 * errors of `approvalRules`. The text on the card is made from the checked fields, never taken from the model.
 */
function proposeRule(
  engine: SettingCardsEngine,
  agent: Agent,
  personId: string,
  rule: unknown,
  location: SettingLocation,
): string {
  const { approvalRules, store } = engine;
  const spec = approvalRules.check(personId, rule);
  const clashing = approvalRules.clashes(personId, spec);
  if (clashing.some(({ action }) => action === spec.action)) return 'Diese Regel gibt es schon.';

  const { action, effect, target, agentId, note } = spec;
  const isOpen = openProposals(engine, 'rule').some(
    ({ chatId, card }) =>
      card.rule?.action === action &&
      (card.rule.effect ?? null) === effect &&
      (card.rule.target ?? null) === target &&
      (card.rule.agentId ?? null) === agentId &&
      store.chatOwner(chatId) === personId,
  );
  if (isOpen) return 'Liegt dem Nutzer schon als Vorschlag vor.';

  const caveat = ruleCaveat(spec);
  addCard(
    engine,
    { author: 'agent', agentId: agent.id },
    location,
    {
      kind: 'rule',
      scope: 'person',
      title: approvalRules.sentenceOf(spec),
      rationale: note && `Du hast gesagt: ${note}`,
      rule: {
        action,
        ...(effect && { effect }),
        ...(target && { target }),
        ...(agentId && { agentId }),
        note,
      },
      ...(caveat && { caveat }),
      ...(clashing.length > 0 && { replaces: clashing.map(({ id, sentence }) => ({ id, sentence })) }),
    },
    { rule: action },
  );
  const answer = 'Vorschlag liegt dem Nutzer als Karte vor. Sag in einem kurzen Satz, was die Regel bewirkt.';
  // The agent may already have permission for what the same message asks of it.
  return action === 'ask'
    ? `${answer} Bis zu seinem Klick gilt sie nicht: Was sie betrifft, zeigst du ihm so lange erst im Chat und tust es nur, wenn er zustimmt.`
    : answer;
}

/** The tool `propose_rule`, which exists only in a person's own chats. */
export function proposeRuleTool(
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  { action, target, effect, note, all_agents }: Record<string, unknown>,
): string {
  const person = engine.store.principalOf(location.chatId);
  const rule = { action, target, effect, note, agentId: all_agents === false ? agent.id : null };
  try {
    return proposeRule(engine, agent, person, rule, location);
  } catch (error) {
    if (error instanceof HttpError) return error.message;
    console.error('[norvd] Regelvorschlag', error);
    return 'Die Regel ließ sich nicht vorschlagen.';
  }
}

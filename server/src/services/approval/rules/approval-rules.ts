/**
 * People's standing approval rules, such as "always ask about mails to this customer".
 *
 * A rule is validated, compared with the person's existing rules and stored. `verdict` reads the rules for every
 * tool call, so a change applies from the next call on. Only a rule's own person can read or change it; the owner
 * is no exception.
 */

import {
  canTrust,
  checkRuleSpec,
  type RuleSpec,
  ruleCaveat,
  ruleClashes,
  ruleSentence,
} from '@norv/shared/approval-rules';
import { EFFECTS } from '@norv/shared/records/approval';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { HttpError } from '#base/http-error.ts';
import { onceEach } from '#base/once-each.ts';
import type { Store } from '#db/store/index.ts';
import type { StoredRule } from '#db/store/rules.ts';
import type { Classification } from '../policy/record.ts';
import { type ActionTargets, actionTargets, evaluate, type Trust } from '../policy/targets.ts';

/** What a person's rules say about one call. */
export interface RuleVerdict {
  /** Wins over everything else. */
  ask: ApprovalRule | null;
  /** The rules that cover every target of the call. */
  trust: Trust | null;
  targets: ActionTargets;
}

/**
 * What people say once about approvals: "always ask about mails to this customer", "I trust that partner". A rule holds
 * for the work of its person, and nobody else reads or changes it, the owner included.
 */
export class ApprovalRules {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Newest first. */
  list(person: string): ApprovalRule[] {
    return this.#shown(this.#store.approvalRulesOf(person));
  }

  /** The rule as its person reads it. */
  sentenceOf(spec: Omit<RuleSpec, 'note'>): string {
    return ruleSentence(spec, this.#agentName(spec.agentId));
  }

  /** The rule that comes from outside, or why the person can't have it. */
  check(person: string, raw: unknown): RuleSpec {
    const checked = checkRuleSpec(raw, EFFECTS);
    if ('refusal' in checked) throw new HttpError(400, checked.refusal);
    const { spec } = checked;
    if (spec.agentId && !this.#store.seesAgent(spec.agentId, person)) {
      throw new HttpError(404, 'Norvd nicht gefunden');
    }
    return spec;
  }

  /** The person's rules whose place a new one would take. */
  clashes(person: string, spec: RuleSpec): ApprovalRule[] {
    return this.#shown(this.#store.approvalRulesOf(person).filter((rule) => ruleClashes(rule, spec)));
  }

  /** `replaceIds` are the rules that the person agreed to give up for it; those of others stay. */
  create(person: string, raw: unknown, replaceIds: readonly string[] = []): ApprovalRule {
    const spec = this.check(person, raw);
    const rule = this.#store.transaction(() => {
      for (const ruleId of replaceIds) {
        if (this.#store.approvalRule(ruleId)?.userId === person) this.#store.deleteApprovalRule(ruleId);
      }
      return this.#store.saveApprovalRule({ ...spec, userId: person });
    });
    return this.#show(rule);
  }

  /** What is missing stays as it is. The rule counts as new afterwards. */
  update(person: string, ruleId: string, patch: { action?: unknown; note?: unknown }): ApprovalRule {
    const old = this.#own(person, ruleId);
    const { action = old.action, note = old.note } = patch;
    const checked = this.check(person, { ...old, action, note });
    return this.#show(this.#store.saveApprovalRule({ ...old, action: checked.action, note: checked.note }));
  }

  remove(person: string, ruleId: string): void {
    this.#store.deleteApprovalRule(this.#own(person, ruleId).id);
  }

  /** Which of the person's rules hold for a call. Read afresh each time: a rule counts from the next call on. */
  verdict(
    person: string,
    agentId: string,
    tool: string,
    input: unknown,
    k: Pick<Classification, 'effect' | 'preview'>,
  ): RuleVerdict {
    const targets = actionTargets(tool, input, k);
    const rules = this.#store.approvalRulesOf(person);
    const { ask, trust } = evaluate(rules, agentId, k.effect, targets);
    return {
      ask: ask && this.#show(ask),
      trust: trust && { ...trust, rules: this.#shown(trust.rules) },
      targets,
    };
  }

  #own(person: string, ruleId: string): StoredRule {
    const rule = this.#store.approvalRule(ruleId);
    if (rule?.userId !== person) throw new HttpError(404, 'Regel nicht gefunden');
    return rule;
  }

  #agentName(agentId: string | null): string | null {
    return agentId && (this.#store.agent(agentId)?.name ?? null);
  }

  #shown(rules: readonly StoredRule[]): ApprovalRule[] {
    const agentName = onceEach((agentId) => this.#agentName(agentId));
    return rules.map((rule) => this.#show(rule, rule.agentId && agentName(rule.agentId)));
  }

  #show({ userId, ...rule }: StoredRule, agentName = this.#agentName(rule.agentId)): ApprovalRule {
    return {
      ...rule,
      sentence: ruleSentence(rule, agentName),
      caveat: ruleCaveat(rule),
      trustable: canTrust(rule),
    };
  }
}

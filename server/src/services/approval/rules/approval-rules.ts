/**
 * People's standing approval rules, such as "always ask about mails to this customer".
 *
 * A rule is validated, compared with the person's existing rules and stored. `verdict` reads the rules for every
 * tool call, so a change applies from the next call on. Only a rule's own person can read or change it; the owner
 * is no exception.
 */

import type { RuleChanges } from '@norv/shared/api/rules';
import {
  canTrust,
  checkRuleSpec,
  type RuleSpec,
  ruleCaveat,
  ruleClashes,
  ruleSentence,
} from '@norv/shared/approvals/approval-rules';
import { EFFECTS, type Effect } from '@norv/shared/records/approval';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { memoize } from '#base/async/memoize.ts';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import type { Store } from '#db/store/index.ts';
import type { StoredRule } from '#db/store/rules.ts';
import type { Classification } from '../policy/record.ts';
import { type ActionTargets, actionTargets, evaluate, type Trust } from '../policy/targets.ts';

/** The result of applying a person's rules to one call. */
export interface RuleVerdict {
  /** A rule that requires a card. It overrides everything else. */
  ask: ApprovalRule | null;
  /** The trust rules, if they cover every target of the call. */
  trust: Trust | null;
  targets: ActionTargets;
}

/** People's approval rules. Each rule applies to the work for its own person. */
export class ApprovalRules {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** The person's rules, newest first. */
  list(person: string): ApprovalRule[] {
    return this.#shown(this.#store.approvalRulesOf(person));
  }

  /** The rule as a German sentence. */
  sentenceOf(spec: Omit<RuleSpec, 'note'>): string {
    return ruleSentence(spec, this.#agentName(spec.agentId));
  }

  /** Validates a rule from client input or an agent. Throws `HttpError` if the person can't have it. */
  check(person: string, raw: unknown): RuleSpec {
    const checked = checkRuleSpec(raw, EFFECTS);
    if ('refusal' in checked) throw new HttpError(400, checked.refusal);
    const { spec } = checked;
    if (spec.agentId && !this.#store.seesAgent(spec.agentId, person)) {
      throw new HttpError(404, 'Norvd nicht gefunden');
    }
    return spec;
  }

  /** The person's existing rules that a new one would replace. */
  clashes(person: string, spec: RuleSpec): ApprovalRule[] {
    return this.#shown(this.#store.approvalRulesOf(person).filter((rule) => ruleClashes(rule, spec)));
  }

  /** Creates a rule. `replaceIds` are the rules that the person agreed to replace; rules of others are ignored. */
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

  /** Changes the given fields of a rule, which then counts as the newest. */
  update(person: string, ruleId: string, patch: Unchecked<RuleChanges>): ApprovalRule {
    const old = this.#own(person, ruleId);
    const { action = old.action, note = old.note } = patch;
    const checked = this.check(person, { ...old, action, note });
    return this.#show(this.#store.saveApprovalRule({ ...old, action: checked.action, note: checked.note }));
  }

  remove(person: string, ruleId: string): void {
    this.#store.deleteApprovalRule(this.#own(person, ruleId).id);
  }

  /** Applies the person's current rules to a call. */
  verdict(
    person: string,
    agentId: string,
    tool: string,
    input: unknown,
    classification: Pick<Classification, 'effect' | 'isAlsoChange' | 'preview'>,
  ): RuleVerdict {
    const rules = this.#store.approvalRulesOf(person);
    const judge = (effect: Effect) => {
      const targets = actionTargets(tool, input, { ...classification, effect });
      return { targets, ...evaluate(rules, agentId, effect, targets) };
    };
    const { targets, trust, ...own } = judge(classification.effect);
    const ask = own.ask ?? (classification.isAlsoChange ? judge('modify-external').ask : null);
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
    const agentName = memoize((agentId) => this.#agentName(agentId));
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

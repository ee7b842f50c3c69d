import type { AgentGrant } from '@norv/shared/records/approval';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { cut } from '@norv/shared/text';
import { statement, valueStatement } from '../statements.ts';
import { id, now } from './core.ts';
import type { Store } from './index.ts';

/** A rule as it is stored, without the fields that are derived from it. */
export interface StoredRule extends Omit<ApprovalRule, 'sentence' | 'caveat' | 'trustable'> {
  /** The person it belongs to. */
  userId: string;
}

const LABEL_MAX = 200;

/** Permanent decisions of people: their approval rules, and the tools that an agent may always use. */
export const rules = {
  /** The rules of a person, newest first. */
  approvalRulesOf(this: Store, person: string): StoredRule[] {
    return statement<StoredRule>(
      this.db,
      `SELECT ${RULE} FROM approval_rules WHERE user_id = ? ORDER BY created DESC, rowid DESC`,
    ).all(person);
  },

  /** Returns a rule of any person. The caller has to check whose it is. */
  approvalRule(this: Store, rule: string): StoredRule | null {
    return (
      statement<StoredRule>(this.db, `SELECT ${RULE} FROM approval_rules WHERE id = ?`).get(rule) ?? null
    );
  },

  /** Stores a rule. It replaces the person's rule for the same agent, effect and target. */
  saveApprovalRule(this: Store, rule: Omit<StoredRule, 'id' | 'created'>): StoredRule {
    const stored = statement<StoredRule>(
      this.db,
      `INSERT INTO approval_rules (id, user_id, agent_id, effect, target, action, note, created)
       VALUES (@ruleId, @userId, @agentId, @effect, @target, @action, @note, @now)
       ON CONFLICT (user_id, coalesce(agent_id, ''), coalesce(effect, ''), coalesce(target, ''))
       DO UPDATE SET action = excluded.action, note = excluded.note, created = excluded.created
       RETURNING ${RULE}`,
    ).get({
      ruleId: id('rul'),
      userId: rule.userId,
      agentId: rule.agentId,
      effect: rule.effect,
      target: rule.target,
      action: rule.action,
      note: rule.note,
      now: now(),
    });
    if (!stored) throw new Error('The saved rule is missing');
    return stored;
  },

  /** Returns whether the rule existed. */
  deleteApprovalRule(this: Store, rule: string): boolean {
    return statement(this.db, 'DELETE FROM approval_rules WHERE id = ?').run(rule).changes === 1;
  },

  /** The grants of an agent, oldest first. */
  grants(this: Store, agent: string): AgentGrant[] {
    return statement<AgentGrant>(
      this.db,
      'SELECT key, label, created FROM agent_grants WHERE agent_id = ? ORDER BY created, rowid',
    ).all(agent);
  },

  /** The grants of all agents, by agent. */
  grantsPerAgent(this: Store): Map<string, AgentGrant[]> {
    const rows = statement<AgentGrant & { agentId: string }>(
      this.db,
      'SELECT agent_id AS agentId, key, label, created FROM agent_grants ORDER BY created, rowid',
    ).all();
    const grants = new Map<string, AgentGrant[]>();
    for (const { agentId, ...grant } of rows) {
      const known = grants.get(agentId);
      if (known) known.push(grant);
      else grants.set(agentId, [grant]);
    }
    return grants;
  },

  hasGrant(this: Store, agent: string, key: string): boolean {
    const sql = 'SELECT 1 FROM agent_grants WHERE agent_id = ? AND key = ?';
    return valueStatement<number>(this.db, sql).get(agent, key) === 1;
  },

  addGrant(this: Store, agent: string, key: string, label: string): void {
    statement(
      this.db,
      `INSERT INTO agent_grants (agent_id, key, label, created) VALUES (?, ?, ?, ?)
       ON CONFLICT (agent_id, key) DO UPDATE SET label = excluded.label, created = excluded.created`,
    ).run(agent, key, cut(label, LABEL_MAX), now());
  },

  /** Returns whether the grant existed. */
  removeGrant(this: Store, agent: string, key: string): boolean {
    const sql = 'DELETE FROM agent_grants WHERE agent_id = ? AND key = ?';
    return statement(this.db, sql).run(agent, key).changes === 1;
  },
};

const RULE = 'id, user_id AS userId, agent_id AS agentId, effect, target, action, note, created';

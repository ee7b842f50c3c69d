/** The permissions of agents on people's own computers. */

import { COMPUTER_USE_OFF, type ComputerUseSettings } from '@norv/shared/computer-use/settings';
import { parseTexts } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import { isOwner } from '@norv/shared/team/people';
import type { Lookup } from '../lookup-cache.ts';
import { statement, valueStatement } from '../statements.ts';
import { now } from './core.ts';
import type { Store } from './index.ts';

export const computerUse = {
  /** The agent's permissions on the person's own computer. The owner's settings are stored in the agent file. */
  computerUseFor(this: Store, agent: Agent, person: string): ComputerUseSettings {
    if (isOwner(person)) {
      return {
        level: agent.computerUse,
        apps: agent.computerUseApps,
        dirs: agent.computerUseDirs,
        autonomy: agent.computerUseAutonomy,
      };
    }
    return toComputerUse(this.computerUseRows.get(`${agent.id} ${person}`));
  },

  /** Changes a member's settings. Does nothing for the owner, whose settings belong in the agent file. */
  setComputerUse(this: Store, agentId: string, person: string, patch: Partial<ComputerUseSettings>): void {
    const agent = this.agent(agentId);
    if (!agent || isOwner(person)) return;
    const current = this.computerUseFor(agent, person);
    statement(
      this.db,
      `INSERT INTO agent_computer_use (agent_id, user_id, level, apps, dirs, autonomy, updated)
       VALUES (@agentId, @person, @level, @apps, @dirs, @autonomy, @now)
       ON CONFLICT (agent_id, user_id) DO UPDATE SET level = excluded.level, apps = excluded.apps,
         dirs = excluded.dirs, autonomy = excluded.autonomy, updated = excluded.updated`,
    ).run({
      agentId,
      person,
      level: patch.level ?? current.level,
      apps: JSON.stringify(patch.apps ?? current.apps),
      dirs: JSON.stringify(patch.dirs ?? current.dirs),
      autonomy: patch.autonomy ?? current.autonomy,
      now: now(),
    });
  },

  /**
   * Whether any agent may act on this person's computer. Private agents of other people don't count: they never work
   * for this person, who could not take the access back.
   */
  computerUseArmed(this: Store, person: string): boolean {
    const [level, settings] = isOwner(person)
      ? ['a.computer_use', '']
      : ['u.level', 'JOIN agent_computer_use u ON u.agent_id = a.id AND u.user_id = @person'];
    const sql = `SELECT EXISTS (
      SELECT 1 FROM agents a ${settings}
      WHERE ${level} <> 'off' AND a.archived IS NULL AND (a.visibility <> 'private' OR a.owner_user_id = @person)
    )`;
    return valueStatement<number>(this.db, sql).get({ person }) === 1;
  },

  /** A member's settings by agent. Agents for which the member has allowed nothing are missing. */
  computerUseByAgent(this: Store, person: string): Map<string, ComputerUseSettings> {
    const rows = statement<ComputerUseRow & { agentId: string }>(
      this.db,
      'SELECT agent_id AS agentId, level, apps, dirs, autonomy FROM agent_computer_use WHERE user_id = ?',
    ).all(person);
    return new Map(rows.map((row) => [row.agentId, toComputerUse(row)]));
  },
};

export interface ComputerUseRow extends Pick<ComputerUseSettings, 'level' | 'autonomy'> {
  apps: string;
  dirs: string;
}

/** The computer-use settings by agent and person. The key is both ids with a space between them. */
export const COMPUTER_USE_ROW: Lookup<ComputerUseRow | null> = {
  name: 'computer_use',
  table: 'agent_computer_use',
  keyOf: (row) => `${row}.agent_id || ' ' || ${row}.user_id`,
  read: (db, key) =>
    statement<ComputerUseRow>(
      db,
      'SELECT level, apps, dirs, autonomy FROM agent_computer_use WHERE agent_id = ? AND user_id = ?',
    ).get(...key.split(' ')) ?? null,
};

/** Without a row, the person has allowed nothing. */
function toComputerUse(row?: ComputerUseRow | null): ComputerUseSettings {
  if (!row) return structuredClone(COMPUTER_USE_OFF);
  const { level, autonomy, apps, dirs } = row;
  return { level, autonomy, apps: parseTexts(apps), dirs: parseTexts(dirs) };
}

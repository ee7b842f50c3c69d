/** Finds out with whose own logins an agent works. */

import { OWNER_ID } from '@norv/shared/team/people';
import type { Lookup } from '../lookup-cache.ts';
import { statement } from '../statements.ts';
import type { WatchedTable } from '../watch-table.ts';

const watched = (table: string, columns?: readonly string[]): WatchedTable => ({
  name: `own_logins_${table}`,
  table,
  keyOf: () => "''",
  columns,
});

/**
 * The people by agent, under the only key ''. An app or a login counts as soon as it is switched on for the agent, also
 * while it is disabled or signed out: it may come back when nobody looks at the agent's instructions.
 */
export const OWN_LOGINS: Lookup<ReadonlyMap<string, readonly string[]>> = {
  ...watched('agent_connections'),
  others: [
    watched('connections', ['user_id']),
    watched('web_login_agents'),
    watched('agent_computer_use', ['level']),
    watched('agents', ['connectors', 'computer_use']),
  ],
  read: (db) => {
    const people = new Map<string, string[]>();
    const rows = statement<{ agentId: string; person: string }>(
      db,
      `SELECT e.agent_id AS agentId, c.user_id AS person
         FROM agent_connections e JOIN connections c ON c.id = e.connection_id WHERE c.user_id IS NOT NULL
       UNION SELECT u.agent_id, l.owner_user_id FROM web_login_agents u JOIN web_logins l ON l.id = u.login_id
       UNION SELECT agent_id, user_id FROM agent_computer_use WHERE level <> 'off'
       UNION SELECT id, ? FROM agents WHERE connectors <> '[]' OR computer_use <> 'off'
       ORDER BY agentId, person`,
    ).all(OWNER_ID);
    for (const { agentId, person } of rows) people.set(agentId, [...(people.get(agentId) ?? []), person]);
    return people;
  },
};

import type { UsageCounts } from '@norv/shared/api/system';
import { CEO_ID } from '@norv/shared/team/people';
import type { DB } from '#db/open.ts';
import { valueStatement } from '#db/statements.ts';

/** Counts what people have made here. The CEO and the conversations with it exist from the start. */
export function usageCounts(db: DB): UsageCounts {
  const count = (what: string, ...values: string[]) =>
    valueStatement<number>(db, `SELECT count(*) FROM ${what}`).get(...values) ?? 0;
  return {
    agents: count('agents WHERE id <> ?', CEO_ID),
    // The CEO is created with direct chats like every agent, and its main chats take their place.
    chats: count("chats WHERE type <> 'norv' AND agent_id IS NOT ?", CEO_ID),
    projects: count('projects'),
    tasks: count('tasks'),
    messages: count("messages WHERE author = 'human'"),
  };
}

export function hasUserData(counts: UsageCounts): boolean {
  return Object.values(counts).some((count) => count > 0);
}

import type { HistoryEntry } from '@norv/shared/records/agent';
import { isOwner, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { arrayStatement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { userLabel, userName } from '#db/store/user-names.ts';

/**
 * Names the people in a history as they are called now, or were called when they left. Commits hold only their ids, and
 * those from before people were told apart not even that.
 */
export function withPeopleNames<Entry extends HistoryEntry>(
  store: Store,
  entries: readonly Entry[],
): Entry[] {
  return entries.map((entry) => {
    const { human, userId } = entry;
    if (userId) return { ...entry, author: nameOf(store, userId) };
    return human ? { ...entry, author: 'ein Mensch' } : entry;
  });
}

/**
 * Returns a function that replaces the names of agents which the reader doesn't see, also of archived ones. Commits and
 * branches hold only names, so a name that a visible agent has, too, stays. An agent's first name counts as well,
 * because older commits keep it when the agent gets another one.
 */
export function agentNamesFor(store: Store, reader: Principal): (name: string) => string {
  const agents = arrayStatement<[id: string, name: string]>(
    store.db,
    `SELECT id, name FROM agents
     UNION SELECT agents.id, audit.data ->> '$.name' FROM audit JOIN agents ON agents.id = audit.object
       WHERE audit.action = 'agent.created'`,
  ).all();
  const visible = new Set(agents.filter(([id]) => store.seesAgent(id, reader)).map(([, name]) => name));
  const hidden = new Set(agents.map(([, name]) => name).filter((name) => !visible.has(name)));
  return (name) => (hidden.has(name) ? 'privater Agent' : name);
}

/** Names the person who asked an agent for a change, such as "Paula für Kevin". A person without a team needs no name. */
export function withRequester(store: Store, agentName: string, person: string, reader: string): string {
  if (person !== reader) return `${agentName} für ${nameOf(store, person, 'den Besitzer')}`;
  return store.hasMembers() ? `${agentName} für dich` : agentName;
}

/**
 * The names of the members besides the reader who have changed an agent's instructions or settings, the latest first.
 * Pages show them to a person who is about to give the agent a login of their own. The owner is left out, because the
 * owner can change every shared agent at any time.
 */
export function otherEditors(store: Store, agentId: string, reader: string): string[] {
  return valueStatement<string>(
    store.db,
    `SELECT actor FROM audit WHERE action = 'config.changed' AND object = ? AND actor GLOB 'usr_*' AND actor NOT IN (?, ?)
     GROUP BY actor ORDER BY max(rowid) DESC`,
  )
    .all(agentId, reader, OWNER_ID)
    .map((person) => nameOf(store, person));
}

/** `owner` stands for an owner without a name. */
function nameOf(store: Store, person: string, owner = 'der Besitzer'): string {
  return isOwner(person) ? (userName(store, person) ?? owner) : userLabel(store, person);
}

/** The fixed id of the owner. All data from before there could be several people belongs to the owner. */
export const OWNER_ID = 'usr_owner';

/** The fixed id of the CEO agent. */
export const CEO_ID = 'agt_ceo';

/**
 * The id that determines whose data a run may use: the person's id in their own chats, the chat's id in a round, and
 * the owner's id if there is no chat. It is never empty; internally, null means all people.
 */
export type Principal = string;

/** The longest name a person may give in their profile, in characters. */
export const OWNER_NAME_MAX = 40;
/** The same limit, for the names of all people. */
export const USER_NAME_MAX = OWNER_NAME_MAX;

/** The most characters of one memory import from another AI tool. */
export const IMPORT_TEXT_MAX = 60_000;

/** The most facts taken from one such import. */
export const IMPORT_FACTS_MAX = 80;

/** The source of imported facts, in place of the id of a message or task. */
export const IMPORT_SOURCE_REF = 'import';

export function isOwner(id: string | null | undefined): boolean {
  return id === OWNER_ID;
}

export function isCeo(agentId: string | null | undefined): boolean {
  return agentId === CEO_ID;
}

/** The name under which people and agents who have left the team go on to be shown and read. */
export function formerName(name: string | null | undefined): string {
  return name ? `${name} (nicht mehr im Team)` : 'Ehemaliges Mitglied';
}

/** Returns the id if it is that of a member, and null if it means the owner or everybody. */
export function memberOf(id: string | null | undefined): string | null {
  return id && !isOwner(id) ? id : null;
}

/** Whether a principal is a person and not a round. */
export function isUserId(id: string | null | undefined): boolean {
  return id?.startsWith('usr_') ?? false;
}

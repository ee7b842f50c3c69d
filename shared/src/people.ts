/** The fixed id of the owner: person 1, who owns everything that was there before there were several people. */
export const OWNER_ID = 'usr_owner';

/** The fixed id of the CEO agent. */
export const CEO_ID = 'agt_ceo';

/**
 * Whose data may flow into a run: in a person's own chat that person's id, in a round the round's chat id,
 * and the owner's id where there is no chat. Never empty; internally null stands for all people at once.
 */
export type Principal = string;

/** The longest name a person may give in their profile, in characters. */
export const OWNER_NAME_MAX = 40;
export const USER_NAME_MAX = OWNER_NAME_MAX;

/** The most characters of one memory import from another AI tool. */
export const IMPORT_TEXT_MAX = 60_000;

/** The most facts taken from one such import. */
export const IMPORT_FACTS_MAX = 80;

/** What imported facts carry as their source instead of a message or task id. */
export const IMPORT_SOURCE_REF = 'import';

export function isOwner(id: string | null | undefined): boolean {
  return id === OWNER_ID;
}

export function isCeo(agentId: string | null | undefined): boolean {
  return agentId === CEO_ID;
}

/** The member something belongs to; null means the owner or everybody. */
export function memberOf(id: string | null | undefined): string | null {
  return id && !isOwner(id) ? id : null;
}

/** Whether a principal names a person and not a round. */
export function isUserId(id: string | null | undefined): boolean {
  return id?.startsWith('usr_') ?? false;
}

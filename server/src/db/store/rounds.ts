/** The columns of a round's `chats` row that its state is made of. */
export interface RoundRow {
  id: string;
  user_id: string;
  lead_id: string | null;
}

/** Rounds with their members, settings and state. */
export const rounds = {};

/** Why a run did not start, without amounts: everybody in the chat may read it. */
export const NORV_LIMIT_REASON = 'Kostengrenze erreicht (Einstellungen › Kosten)';

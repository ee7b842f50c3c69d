/** Why a run did not start, without amounts: everybody in the chat may read it. */
export const NORV_LIMIT_REASON = 'Kostengrenze erreicht (Einstellungen › Kosten)';

/** Why a run that strangers caused did not start. */
export const EXTERNAL_HARNESS_STOP =
  'Läufe von außen (Webhook, Artefakt) nur mit Claude — nur dort prüft Norvd Freigaben';

/**
 * SQL that looks into `messages.card`. Cards of old releases may be no JSON, on which a bare `json_extract`
 * fails. SQLite takes an index over a card only when a query holds the very same words, so write these
 * conditions with the constants below, and their values not as parameters.
 */
export const cardField = (name: string): string =>
  `CASE WHEN json_valid(card) THEN json_extract(card, '$.${name}') END`;

/** Cards that wait for a person. Ordered by `created`, the index serves the order too. */
export const CARD_IS_OPEN = `${cardField('status')} IN ('open', 'new')`;

/** The summary of a round; indexed by chat and time. */
export const CARD_IS_SUMMARY = `${cardField('type')} = 'group-summary'`;

/** Indexed for `= ?`. */
export const CARD_TASK = cardField('taskId');

/** Indexed for `= ?`. */
export const CARD_ARTIFACT = cardField('artifactId');

/**
 * SQL conditions on `messages.card`. Cards of old releases may be invalid JSON, on which a bare `json_extract` fails.
 * SQLite uses an index on a card field only if the query contains exactly the indexed expression. Therefore build
 * conditions from the constants below, and write constant values into the SQL instead of passing them as parameters.
 */
export const cardField = (name: string): string =>
  `CASE WHEN json_valid(card) THEN json_extract(card, '$.${name}') END`;

/** Cards that wait for a person. The index also covers `ORDER BY created`. */
export const CARD_IS_OPEN = `${cardField('status')} IN ('open', 'new')`;

/** The summary cards of rounds. Indexed by chat and time. */
export const CARD_IS_SUMMARY = `${cardField('type')} = 'group-summary'`;

/** The task of a card. Indexed for comparisons with `= ?`. */
export const CARD_TASK = cardField('taskId');

/** The artifact of a card. Indexed for comparisons with `= ?`. */
export const CARD_ARTIFACT = cardField('artifactId');

import { cardField } from './card-sql.ts';

/**
 * The messages that count as a chat's last one: only conversation moves a chat up. Cards show where a person
 * acts on them, except for documents and pages.
 */
export const CONVERSATION = `author <> 'system' AND (card IS NULL OR ${cardField('type')} = 'artifact')`;

/** The name of the reception, which answers in a person's main chat while there is no CEO. */
export const RECEPTION_NAME = 'Norvd';

/** The former name of the reception. Sessions that started with it still hand over to this name. */
export const LEGACY_RECEPTION_NAME = 'Norv';

const RECEPTION_NAMES = [RECEPTION_NAME, LEGACY_RECEPTION_NAME].map((name) => name.toLowerCase());

/**
 * Whether a name means the reception. One leading "@" is ignored, because it marks a mention. A name with two of them
 * means somebody else.
 */
export function isReceptionName(name: string): boolean {
  return RECEPTION_NAMES.includes(name.trim().replace(/^@/, '').toLowerCase());
}

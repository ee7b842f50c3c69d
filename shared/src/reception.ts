/** The name under which the reception answers in a person's main chat while no CEO is there. */
export const RECEPTION_NAME = 'Norvd';

/** Its former name. Sessions that began with it still hand over to it. */
export const LEGACY_RECEPTION_NAME = 'Norv';

const RECEPTION_NAMES = [RECEPTION_NAME, LEGACY_RECEPTION_NAME].map((name) => name.toLowerCase());

/**
 * Whether a name addresses the reception. One leading "@" is the mention mark and ignored; with two of them it
 * is somebody else's name.
 */
export function isReceptionName(name: string): boolean {
  return RECEPTION_NAMES.includes(name.trim().replace(/^@/, '').toLowerCase());
}

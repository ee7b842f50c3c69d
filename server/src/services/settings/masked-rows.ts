/**
 * The texts on a card that changes settings. A card is stored with the mask in place of vault values, while the
 * settings themselves contain the real ones.
 */

import { MASK } from '@norv/shared/mask';
import type { SettingChange } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';

/** Whether the present value still is the old one on the card, apart from masked values. */
export function isUnchanged(store: Store, message: Message, old: string, current: string): boolean {
  const shown = (text: string) => store.mask(text, store.maskUser(message)).trim();
  return shown(current) === shown(old);
}

/** Refuses a new value that would put the mask where a secret belongs. Masks that the setting itself has may stay. */
export function assertKeepsSecrets(
  store: Store,
  message: Message,
  { label, new: value }: Pick<SettingChange, 'label' | 'new'>,
  current: string,
): void {
  const hasSecret = store.mask(current, store.maskUser(message)) !== current;
  if (masksIn(value) <= (hasSecret ? 0 : masksIn(current))) return;
  throw new HttpError(
    400,
    `${label}: Im neuen Text steht ${MASK}, wie Norvd Werte aus dem Tresor zeigt — so ginge der echte Wert verloren. Trag ihn ein oder nimm die Stelle heraus.`,
  );
}

function masksIn(text: string): number {
  return text.split(MASK).length - 1;
}

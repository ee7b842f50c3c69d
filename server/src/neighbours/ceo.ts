import type { SettingCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { missing } from './missing.ts';

/** Cards on which the CEO proposes to change, move or merge projects. */
export interface CeoProjects {
  /** Applies an open card. `set` stores the card's new state. */
  decide(
    message: Message,
    card: SettingCard,
    edited: Record<string, string>,
    userId: string,
    set: (patch: Partial<SettingCard>) => Message,
  ): Message;
}

export const noCeoProjects = (): CeoProjects => ({
  decide: () => missing('Projekte'),
});

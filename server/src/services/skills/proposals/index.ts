/**
 * The CEO's proposals for skills.
 *
 * The CEO reads what there is (`read.ts`) and posts a card (`propose.ts`, `change.ts`), which changes nothing. A person
 * decides on the card, and `apply.ts` then installs, assigns and shares item by item. An item that no longer fits is
 * skipped with a reason. The learning loop posts the same card for a skill that an agent wrote.
 */

import type { SkillDecision } from '@norv/shared/api/cards';
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { SkillProposalItem } from '@norv/shared/records/skills';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { changeCard } from '#services/announce.ts';
import { type Application, applyItem } from './apply.ts';
import { changeSkillsTool } from './change.ts';
import type { Host } from './people.ts';
import { proposeSkillsTool } from './propose.ts';
import { skillsTool } from './read.ts';

type SkillCard = CardOf<'skill-proposal'>;

export class SkillProposals {
  readonly #host: Host;
  /** The messages whose cards are being applied. */
  readonly #applying = new Set<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  /** The tool `skills`, which only reads. */
  readTool(chat: Chat): McpToolDef[] {
    return [skillsTool(this.#host, chat)];
  }

  /** The tool `propose_skills`. */
  proposeTool(ceo: Agent, chat: Chat): McpToolDef[] {
    return [proposeSkillsTool(this.#host, ceo, chat)];
  }

  /** The tool `change_skills`. `wake` tells at each call whether the CEO runs without a person's request. */
  changeTool(ceo: Agent, chat: Chat, { wake }: { wake?: () => boolean } = {}): McpToolDef[] {
    return [changeSkillsTool(this.#host, ceo, chat, wake)];
  }

  /**
   * Applies or rejects a card. The caller checks that the person may decide cards in that chat. A card of which nothing
   * could be applied stays open, unless a further try cannot help.
   */
  async decide(messageId: string, { decision, shared }: SkillDecision, userId: string): Promise<Message> {
    const { store } = this.#host;
    const message = store.message(messageId);
    const card = message?.card;
    if (!message || card?.type !== 'skill-proposal')
      throw new HttpError(404, 'Kein Skill-Vorschlag gefunden');
    if (this.#applying.has(messageId)) throw new HttpError(409, 'Wird gerade eingerichtet');
    if (card.status !== 'open') throw new HttpError(409, 'Vorschlag wurde schon entschieden');
    if (decision === 'reject') {
      store.audit('human', 'skills.rejected', messageId);
      return changeCard(this.#host, messageId, { ...card, status: 'rejected' });
    }

    const person = store.chatOwner(message.chatId) ?? userId;
    const change = card.change === true;
    const forTeam = !change && shared === true && isOwner(person);
    this.#applying.add(messageId);
    try {
      return await this.#apply(card, { messageId, person, shared: forTeam, change });
    } finally {
      this.#applying.delete(messageId);
    }
  }

  async #apply(card: SkillCard, application: Application): Promise<Message> {
    const { messageId, shared } = application;
    const items: SkillProposalItem[] = [];
    let staleCount = 0;
    for (const item of card.items) {
      if (item.status === 'applied') {
        items.push(item);
        continue;
      }
      const result = await applyItem(this.#host, application, item);
      items.push(result.item);
      if (result.stale) staleCount++;
    }
    const applied = items.filter(({ status }) => status === 'applied').map(({ ref }) => ref);
    this.#host.store.audit('human', 'skills.applied', messageId, { applied, shared });
    return changeCard(this.#host, messageId, { ...card, items, ...outcome(card, items, staleCount, shared) });
  }
}

function outcome(
  { change }: SkillCard,
  items: readonly SkillProposalItem[],
  staleCount: number,
  shared: boolean,
): Partial<SkillCard> {
  if (items.some(({ status }) => status === 'applied')) return { status: 'applied', shared, hint: undefined };
  if (staleCount === items.length) {
    return {
      status: 'outdated',
      hint: 'Veraltet — Details an den Einträgen. Bitte den CEO um einen neuen Vorschlag.',
    };
  }
  return { hint: `${change ? 'Nichts geändert' : 'Nichts eingerichtet'} — Details an den Einträgen.` };
}

/**
 * The CEO's rights on projects: its four tools (`tools.ts`), and a person's decision on the cards that these post
 * (`decide.ts`).
 *
 * Only a project's name and status change at once, and only when the person asked. All other changes, every move of a
 * task and every merge are cards. A decision checks everything again and acts only on what the card showed.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { decide } from './decide.ts';
import { changeProjectTool, mergeProjectsTool, moveTaskTool, projectsTool } from './tools.ts';

export type ProjectsHost = Pick<
  Engine,
  'store' | 'emit' | 'emitMessage' | 'push' | 'memory' | 'projects' | 'departments'
>;

export type SettingCard = CardOf<'setting'>;

export interface ToolOptions {
  /** Whether name and status may change at once. Throws in a call whose turn is unknown. */
  direct: () => boolean;
}

export class CeoProjects {
  readonly #host: ProjectsHost;
  /** The messages whose cards are being applied. */
  readonly #deciding = new Set<string>();

  constructor(host: ProjectsHost) {
    this.#host = host;
  }

  /** The tools for one run of the CEO in one conversation. */
  tools(ceo: Agent, chat: Chat, options: ToolOptions): McpToolDef[] {
    const readBriefings = new Set<string>();
    return [
      projectsTool(this.#host, chat, readBriefings),
      changeProjectTool(this.#host, ceo, chat, options, readBriefings),
      moveTaskTool(this.#host, ceo, chat),
      mergeProjectsTool(this.#host, ceo, chat),
    ];
  }

  /** Whether a card is being applied. It is still open then, but nobody may decide it again. */
  isDeciding(messageId: string): boolean {
    return this.#deciding.has(messageId);
  }

  /**
   * Applies an open card, or marks it as outdated when something has changed since the proposal. `edited` holds the
   * values that the person changed, by field, and `set` stores the card's new state. A refusal that leaves the card open
   * is thrown.
   */
  async decide(
    message: Message,
    card: SettingCard,
    edited: Readonly<Record<string, string>>,
    userId: string,
    set: (patch: Partial<SettingCard>) => Message,
  ): Promise<Message> {
    if (this.isDeciding(message.id)) throw new HttpError(409, 'Vorschlag wurde schon entschieden');
    this.#deciding.add(message.id);
    try {
      return await decide(this.#host, { message, card, edited, userId, set });
    } finally {
      this.#deciding.delete(message.id);
    }
  }
}

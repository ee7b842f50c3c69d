/**
 * Setting cards, with which an agent proposes a change to its settings, a memory file or an approval rule.
 *
 * A proposal is validated and posted as a card (`post.ts`), and applied only when a person accepts it
 * (`decide.ts`). A card is applied at most once. A decision that is refused leaves the
 * card open.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { MemoryEntry } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import type { ToolAnswer } from '#engine/types.ts';
import type { MemoryPlace } from '#services/config/memory-files.ts';
import { type ChangeOptions, proposeChange } from './change.ts';
import type { SettingCard, SettingLocation } from './post.ts';
import * as remember from './remember.ts';
import { settingTools } from './tools.ts';

export type SettingCardsEngine = Pick<
  Engine,
  | 'approvalRules'
  | 'ceoProjects'
  | 'config'
  | 'departments'
  | 'emit'
  | 'learning'
  | 'memory'
  | 'setComputerUse'
  | 'store'
>;

/** Posts proposals as cards and applies them. Agents never change settings, memories or rules directly. */
export class Settings {
  readonly #engine: SettingCardsEngine;

  constructor(engine: SettingCardsEngine) {
    this.#engine = engine;
  }

  /** The tools of one run, in a chat or in a task. */
  tools(agentId: string, location: SettingLocation): McpToolDef[] {
    return settingTools(this.#engine, agentId, location);
  }

  /**
   * Posts a card that proposes to change settings of the agent, or returns why that is impossible. `fields` may hold
   * anything, as it comes from a model.
   */
  proposeChange(
    agent: Agent,
    fields: Record<string, unknown>,
    location: SettingLocation,
    options: ChangeOptions = {},
  ): ToolAnswer {
    return proposeChange(this.#engine, agent, fields, location, options);
  }

  /**
   * Proposes to write an often used fact of the long-term memory into a memory file. Returns whether a card was posted.
   */
  proposeRemember(
    agent: Agent,
    chatId: string,
    fact: string,
    scope: remember.MemoryScope,
    rationale: string,
  ): boolean {
    return remember.proposeRemember(this.#engine, agent, chatId, fact, scope, rationale);
  }

  /** Proposes a corrected sentence for a memory file that still has the line with the earlier one. */
  proposeCorrection(
    agent: Agent,
    chatId: string,
    text: string,
    replaces: MemoryEntry,
    scope: remember.MemoryScope,
  ): void {
    remember.proposeCorrection(this.#engine, agent, chatId, text, replaces, scope);
  }

  /** Closes the open proposals to remember a fact that no longer holds. */
  withdrawFact(fact: MemoryEntry): void {
    remember.withdrawFact(this.#engine, fact);
  }

  /** Closes the open proposals to remember lines that were removed from a memory file. */
  withdrawLines(place: MemoryPlace, lines: readonly string[]): void {
    remember.withdrawLines(this.#engine, place, lines);
  }

  /** Asks the person on a card whether the agent may learn a lesson. Needed for the first lesson on a topic. */
  proposeLesson(
    agent: Agent,
    location: SettingLocation,
    text: string,
    rationale: string,
    lesson: NonNullable<SettingCard['lesson']>,
  ): Message {
    return remember.proposeLesson(this.#engine, agent, location, text, rationale, lesson);
  }

  /** Proposes a fact that the reception learned about the person, or returns why that is impossible. */
  proposeNorvRemember(chatId: string, fact: string, rationale: string): ToolAnswer {
    return remember.proposeNorvRemember(this.#engine, chatId, fact, rationale);
  }
}

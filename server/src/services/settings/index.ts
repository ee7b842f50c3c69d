/**
 * Setting cards, with which an agent proposes a change to its settings, a memory file or an approval rule.
 *
 * A proposal is validated and posted as a card (`post.ts`), and applied only when a person accepts it
 * (`decide.ts`). A card is applied at most once. A decision that is refused leaves the
 * card open.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import type { ToolAnswer } from '#engine/types.ts';
import { type ChangeOptions, proposeChange } from './change.ts';
import { decide, type SettingDecision } from './decide.ts';
import type { SettingCard, SettingLocation } from './post.ts';
import * as remember from './remember.ts';
import { proposeRule } from './rule.ts';
import { settingTools } from './tools.ts';

/**
 * Agents never change their own settings, anybody's memory or a rule: they lay a card before the person, and only the
 * person's click writes. All there is to know stands on the card.
 */
export class Settings {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** The tools of one run, in a chat or in a task. */
  tools(agentId: string, location: SettingLocation): McpToolDef[] {
    return settingTools(this.#engine, agentId, location);
  }

  /** Proposes a change of the agent, or says why not. The values come as a model sent them. */
  proposeChange(
    agent: Agent,
    fields: Record<string, unknown>,
    location: SettingLocation,
    options: ChangeOptions = {},
  ): ToolAnswer {
    return proposeChange(this.#engine, agent, fields, location, options);
  }

  /** Proposes a rule about approvals for this person; returns the answer for the agent. */
  proposeRule(agent: Agent, personId: string, rule: unknown, location: SettingLocation): string {
    return proposeRule(this.#engine, agent, personId, rule, location);
  }

  /** Proposes a fact that the long-term memory is often asked for; false when there is no card. */
  proposeRemember(
    agent: Agent,
    chatId: string,
    fact: string,
    scope: remember.MemoryScope,
    rationale: string,
  ): boolean {
    return remember.proposeRemember(this.#engine, agent, chatId, fact, scope, rationale);
  }

  /** Asks whether the agent may learn a lesson. */
  proposeLesson(
    agent: Agent,
    location: SettingLocation,
    text: string,
    rationale: string,
    lesson: NonNullable<SettingCard['lesson']>,
  ): Message {
    return remember.proposeLesson(this.#engine, agent, location, text, rationale, lesson);
  }

  /** Proposes what the reception has learnt about the person, or says why not. */
  proposeNorvRemember(chatId: string, fact: string, rationale: string): ToolAnswer {
    return remember.proposeNorvRemember(this.#engine, chatId, fact, rationale);
  }

  /** A person accepts or rejects a card; returns its message. */
  decide(messageId: string, decision: SettingDecision, person: string): Message | Promise<Message> {
    return decide(this.#engine, messageId, decision, person);
  }
}

import type { ChatHit } from '@norv/shared/api/chats';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { insertChat } from './chats.ts';
import { now } from './core.ts';
import type { Store } from './index.ts';

/** The number of newest matching messages that a search examines. */
const SEARCH_DEPTH = 400;

/** How many characters a snippet shows before and after the match. */
const BEFORE_HIT = 50;
const AFTER_HIT = 70;

const EMPTY_DIRECT_CHAT = `type = 'direct' AND project_id IS NULL AND deleted IS NULL
  AND NOT EXISTS (SELECT 1 FROM messages WHERE chat_id = chats.id)`;

/**
 * Conversations with the CEO. These are chats of type `norv`, and each person can have any number of them. While there
 * is no CEO they belong to no agent, and the reception answers in them.
 */
export const ceoChats = {
  /**
   * The conversation that a person used last. Messages for the main chat go there. The weekly check and archived
   * conversations are returned only if there is no other.
   */
  norvChat(this: Store, agent: string | null | undefined, person: string): Chat | null {
    const chat = valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'norv' AND user_id = @person AND deleted IS NULL AND (@agent IS NULL OR agent_id = @agent)
       ORDER BY archived IS NOT NULL, purpose IS NOT NULL,
         (SELECT created FROM messages WHERE chat_id = chats.id AND author = 'human'
          ORDER BY created DESC LIMIT 1) DESC,
         EXISTS (SELECT 1 FROM messages WHERE chat_id = chats.id) DESC,
         updated DESC, rowid DESC
       LIMIT 1`,
    ).get({ agent: agent ?? null, person });
    return chat ? this.chat(chat) : null;
  },

  /** Returns an empty conversation. Reuses one that is still empty. */
  newNorvChat(this: Store, agentId: string, person: string): { chat: Chat; created: boolean } {
    const empty = valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'norv' AND agent_id = ? AND user_id = ?
         AND deleted IS NULL AND archived IS NULL AND purpose IS NULL
         AND NOT EXISTS (SELECT 1 FROM messages WHERE chat_id = chats.id)
       ORDER BY created DESC, rowid DESC LIMIT 1`,
    ).get(agentId, person);
    const chat = empty ? this.chat(empty) : null;
    if (chat) return { chat, created: false };
    return { chat: insertChat(this, conversation(this, agentId, person)), created: true };
  },

  /** Sets the creation time to the first message: an empty conversation may have been prepared days before. */
  beginNorvChat(this: Store, chat: string): void {
    statement(this.db, 'UPDATE chats SET created = ? WHERE id = ?').run(now(), chat);
  },

  /** The owner's conversation for the weekly check, even if it is archived. Creates it if necessary. */
  weeklyNorvChat(this: Store, agentId: string): Chat {
    const weekly = valueStatement<string>(
      this.db,
      `SELECT id FROM chats
       WHERE type = 'norv' AND agent_id = ? AND user_id = ? AND purpose = 'weekly' AND deleted IS NULL
       ORDER BY created, rowid LIMIT 1`,
    ).get(agentId, OWNER_ID);
    const chat = weekly ? this.chat(weekly) : null;
    if (chat) return chat;
    return insertChat(this, {
      ...conversation(this, agentId, OWNER_ID),
      topic: 'Wochencheck',
      pinned: true,
      purpose: 'weekly',
    });
  },

  /** The person's conversations that contain a text, each with its newest match. */
  searchNorvChats(this: Store, agent: string, person: string, query: string, limit = 40): ChatHit[] {
    const wanted = query.trim();
    if (wanted.length < 2) return [];
    const messages = statement<{ chat_id: string; text: string; created: Timestamp }>(
      this.db,
      `SELECT m.chat_id, m.text, m.created FROM chats c JOIN messages m ON m.chat_id = c.id
       WHERE c.type = 'norv' AND c.agent_id = ? AND c.user_id = ? AND c.deleted IS NULL
         AND m.author <> 'system' AND instr(lower(m.text), lower(?)) > 0
       ORDER BY m.created DESC, m.rowid DESC LIMIT ${SEARCH_DEPTH}`,
    ).all(agent, person, wanted);

    const hits = new Map<string, ChatHit>();
    for (const message of messages) {
      if (hits.size >= limit) break;
      if (hits.has(message.chat_id)) continue;
      hits.set(message.chat_id, {
        chatId: message.chat_id,
        snippet: snippet(message.text, wanted),
        created: message.created,
      });
    }
    return [...hits.values()];
  },

  /** The number of a person's conversations that are not archived, without the weekly check. */
  norvChatCount(this: Store, agent: string, person: string): number {
    return (
      valueStatement<number>(
        this.db,
        `SELECT count(*) FROM chats
         WHERE type = 'norv' AND agent_id = ? AND user_id = ?
           AND deleted IS NULL AND archived IS NULL AND purpose IS NULL`,
      ).get(agent, person) ?? 0
    );
  },

  /**
   * Whether `bindNorvChat` would change anything: there are conversations that don't belong to this agent, or empty
   * direct chats with it.
   */
  needsNorvChatBinding(this: Store, agent: string): boolean {
    const sql = `SELECT EXISTS (SELECT 1 FROM chats WHERE type = 'norv' AND agent_id IS NOT @agent)
       OR EXISTS (SELECT 1 FROM chats WHERE agent_id = @agent AND ${EMPTY_DIRECT_CHAT})`;
    return valueStatement<number>(this.db, sql).get({ agent }) === 1;
  },

  /**
   * Assigns the conversations of all people to the CEO, and deletes the empty direct chats that were created with it.
   */
  bindNorvChat(this: Store, agent: string, title: string): void {
    tx(this.db, () => {
      statement(
        this.db,
        `UPDATE chats SET deleted = ?, session_ref = NULL
         WHERE agent_id = ? AND ${EMPTY_DIRECT_CHAT}`,
      ).run(now(), agent);
      statement(this.db, "UPDATE chats SET agent_id = ?, title = ? WHERE type = 'norv'").run(agent, title);
    });
  },

  /** Takes the conversations away from a removed CEO, so that the reception answers in them. */
  unbindNorvChat(this: Store): void {
    statement(
      this.db,
      "UPDATE chats SET agent_id = NULL, title = 'Norvd', session_ref = NULL WHERE type = 'norv'",
    ).run();
  },

  /** Renames, pins or archives a conversation. A name that a person chose is not replaced by a generated one. */
  updateNorvChat(
    this: Store,
    chat: string,
    patch: { topic?: string; pinned?: boolean; archived?: boolean },
  ): void {
    tx(this.db, () => {
      if (this.chatType(chat) !== 'norv') return;
      if (patch.topic !== undefined) this.setTopicAi(chat, patch.topic);
      if (patch.pinned !== undefined) {
        statement(this.db, 'UPDATE chats SET pinned = ? WHERE id = ?').run(patch.pinned ? 1 : 0, chat);
      }
      if (patch.archived !== undefined) {
        const archived = patch.archived ? now() : null;
        statement(this.db, 'UPDATE chats SET archived = ? WHERE id = ?').run(archived, chat);
      }
    });
  },
};

function conversation(store: Store, agentId: string, person: string) {
  const agent: Agent | null = store.agent(agentId);
  if (!agent) throw new Error('Agent fehlt');
  return {
    workspaceId: agent.workspaceId,
    type: 'norv',
    title: agent.name,
    agentId,
    userId: person,
  } as const;
}

/** The text around the first match, on one line. */
function snippet(message: string, wanted: string): string {
  const text = oneLine(message);
  const pattern = oneLine(wanted).replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  const hit = new RegExp(pattern, 'i').exec(text);
  const from = Math.max(0, (hit?.index ?? 0) - BEFORE_HIT);
  const to = (hit ? hit.index + hit[0].length : 0) + AFTER_HIT;
  // Both ends may have cut a surrogate pair in half; remove the rest of it.
  const shown = cut(text.slice(from), to - from).replace(/^[\uDC00-\uDFFF]/, '');
  return `${from > 0 ? '…' : ''}${shown}${to < text.length ? '…' : ''}`;
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ');
}

/** The tool with which the CEO reads along in a person's chats with other agents. */

import type { Chat } from '@norv/shared/records/chat';
import { isCeo, isUserId } from '@norv/shared/team/people';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { asText } from '#services/text.ts';
import { type CeoRunContext, READ_CHAT_TOOL, unaskedNow } from '../index.ts';
import { READ_CHAT_DEFAULT, READ_CHAT_MAX, readChatText } from '../reading/read-chat.ts';
import { findAgent, unknownAgent } from './known-agents.ts';

/**
 * Builds a read-only tool that finds out whose chat this is, picks one agent or none, and lets
 * `readChatText` write the answer. The handler refuses an unasked run and a chat whose principal
 * is not a user before it looks at the arguments. An agent name must match one of the person's
 * agents. Just before the reading, the chat is marked as having seen foreign content, so refusals
 * leave no such mark.
 */
export function readChatTool(
  engine: Pick<Engine, 'store' | 'noteForeign'>,
  chat: Chat,
  context: CeoRunContext,
): McpToolDef {
  return {
    name: READ_CHAT_TOOL,
    description: `Liest die Chats des Nutzers mit seinen Agenten, aber nur die, die er zum Mitlesen freigegeben hat. Ohne agent alle Karten, die dort auf ihn warten (Vorschläge zum Merken, Lektionen, Freigaben, Rückfragen), im Wortlaut; mit agent=<Name> die letzten Nachrichten dieses Chats (Standard ${READ_CHAT_DEFAULT}, höchstens ${READ_CHAT_MAX}) und seine offenen Karten. Nur lesen: Über Karten entscheidet der Nutzer.`,
    inputSchema: schema(
      {
        agent: text('Name des Agenten. Ohne ihn kommt die Übersicht der wartenden Karten.'),
        messages: {
          type: 'number',
          description: `Wie viele Nachrichten, 1 bis ${READ_CHAT_MAX}. Standard: ${READ_CHAT_DEFAULT}.`,
        },
      },
      [],
    ),
    handler: async (args) => {
      if (unaskedNow(context)) {
        return 'Aus einer Meldung von Norvd heraus nicht — frag den Nutzer, wenn er wieder spricht.';
      }
      const { store } = engine;
      // The person comes from the chat and not from the arguments, so the model can't ask for
      // somebody else's chats.
      const person = store.principalOf(chat.id);
      if (!isUserId(person)) return 'Hier gibt es kein Mitlesen.';
      const agents = store.agentsFor(person);
      const name = asText(args.agent).trim();
      // A null target means the overview of waiting cards. A name that matches nobody must
      // therefore be answered below, or a typo would bring the overview instead of an error.
      const target = name ? findAgent(agents, name) : null;
      // The search covers the CEO too, but the names offered after a miss leave it out.
      if (name && !target) {
        return unknownAgent(
          name,
          agents.filter(({ id }) => !isCeo(id)),
        );
      }
      // Note this before reading: the CEO has now seen foreign content, so a task that it delegates later in this
      // turn must not count as the person's own request.
      engine.noteForeign(chat.id);
      return readChatText(store, person, agents, target, args.messages);
    },
  };
}

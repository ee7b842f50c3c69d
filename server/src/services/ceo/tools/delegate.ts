/** The tools with which the CEO gives work to other agents. The engine holds their rules. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { sentences } from '#prompts/text.ts';
import type { CeoRunContext } from '../index.ts';

/**
 * Binds the CEO and the conversation to the tool, so the model supplies only the agent, the title
 * and the brief. The handler returns just the `message` of the engine's result, so a refusal
 * reaches the CEO as text, like a success. `canReadChats` affects only the description: it must be
 * false in a run without `read_chat`, or the CEO would be told to use a tool it lacks.
 */
export function delegateTool(
  engine: Pick<Engine, 'delegateTask'>,
  ceo: Agent,
  chat: Chat,
  context: CeoRunContext,
  { canReadChats }: { canReadChats: boolean },
): McpToolDef {
  return {
    name: 'delegate',
    description: sentences(
      'Gibt einem anderen Agenten einen Auftrag. Er arbeitet im Hintergrund in seinem eigenen Chat, mit seinen Werkzeugen und Freigaben; nach dem Ende wirst du geweckt und fasst dem Nutzer das Ergebnis zusammen.',
      'Er beginnt sofort. Soll etwas erst später geschehen („am Freitag um 9“), gib die Bitte mit hand_off weiter: Nur im Chat kann er es für dann zusagen.',
      canReadChats &&
        'Lies vorher mit read_chat, was der Nutzer diesem Agenten zuletzt gesagt hat, wenn der Chat freigegeben ist.',
    ),
    inputSchema: schema({
      agent: text('Name des Agenten.'),
      title: text('Kurzer Titel, höchstens 80 Zeichen.'),
      brief: text(
        'Was genau zu tun ist und wie das Ergebnis aussehen soll, mit allem, was er aus dem Gespräch braucht: Er sieht davon nur einen Auszug.',
      ),
    }),
    // Copy the context at each call: in a warm process it changes with every turn.
    handler: async (args) => engine.delegateTask(ceo, chat, args, { ...context }).message,
  };
}

/**
 * Works like `delegateTool`, but `engine.startRound` has no parameter for the conversation, so the
 * handler passes it inside the context.
 */
export function startRoundTool(
  engine: Pick<Engine, 'startRound'>,
  ceo: Agent,
  chat: Chat,
  context: CeoRunContext,
): McpToolDef {
  return {
    name: 'start_round',
    description:
      'Startet eine Runde (Gruppenchat) mit mindestens zwei Agenten zu einem Thema. Du bist kein Mitglied: Deine message ist der erste Beitrag, danach sprechen die Agenten.',
    inputSchema: schema(
      {
        title: text('Kurzer Titel.'),
        members: {
          type: 'array',
          items: { type: 'string' },
          description: 'Namen von mindestens zwei Agenten, höchstens mit deiner Stufe und ohne dich.',
        },
        lead: text('Name des Mitglieds, das die Runde leitet. Darf fehlen.'),
        message: text('Der erste Beitrag: Thema, Ziel und wer was beiträgt.'),
      },
      ['members', 'message'],
    ),
    // The spread reads the context at the moment of the call, so a getter such as `fromMessage`
    // yields the message of the current turn. `source` comes after the spread, so no field of the
    // context can replace it.
    handler: async (args) => engine.startRound(ceo, args, { ...context, source: chat }).message,
  };
}

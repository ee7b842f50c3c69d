/**
 * The tools that only the CEO has, and only in its own conversations. This file orders them and selects those that a
 * run may have; the files beside it implement them.
 *
 * One list serves all turns of a warm process or a voice call, and the daemon starts some of these turns.
 *
 * Keep in mind:
 * - A tool that acts at once calls `unaskedNow` first and outside every `try`, copies the run's context only when it is
 *   called, and reads levels and agents afresh.
 * - The person is always the one of the conversation, and names come from `known-agents.ts`, so that a member never
 *   learns of another person's private agents.
 * - Pass the title of a task through `taskNames`, which hides what incognito agents do.
 * - A tool that returns foreign text calls `noteForeign`, or a later delegation in the same turn would count as the
 *   person's own wish.
 * - Each field of a project that the CEO can change is one row in `projects/fields.ts`, for the tool and for the click
 *   alike.
 * - `ceoScene()` in `services/ceo/testing.ts` calls the tools in a test.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { CEO_CARD_TOOLS, CEO_READ_TOOLS, type CeoRunContext, READ_CHAT_TOOL, unaskedNow } from '../index.ts';
import { changeAgentTool, proposeAgentsTool } from './agents.ts';
import { delegateTool, startRoundTool } from './delegate.ts';
import { helpTool } from './help.ts';
import { levelNow } from './known-agents.ts';
import { departmentLeadTool } from './lead.ts';
import { rememberNameTool } from './name.ts';
import { readChatTool } from './read-chat.ts';
import { statusTool } from './status.ts';

type CeoToolsEngine = Pick<
  Engine,
  | 'ceoProjects'
  | 'delegateTask'
  | 'departments'
  | 'emit'
  | 'memory'
  | 'missions'
  | 'noteForeign'
  | 'now'
  | 'proposeAgentsCard'
  | 'rules'
  | 'settings'
  | 'skillProposals'
  | 'startRound'
  | 'store'
  | 'updateUser'
>;

/** The tools that give work to other agents. A person's time routine may use them too. */
const HAND_OUT_TOOLS = ['delegate', 'start_round'];

/** The tools that the CEO lacks at level `L0`. */
const NOT_FOR_OBSERVERS = [...HAND_OUT_TOOLS, 'set_department_lead'];

/** The CEO's tools for one run. Their order is fixed, because a change would invalidate the prompt cache. */
export function ceoTools(
  engine: CeoToolsEngine,
  ceo: Agent,
  chat: Chat,
  context: CeoRunContext,
): McpToolDef[] {
  const { store, missions, skillProposals, ceoProjects } = engine;
  const canReadChats = isOffered(READ_CHAT_TOOL, ceo, chat, context);
  const readDescriptions = new Set<string>();
  const wake = () => unaskedNow(context);
  const tools = [
    delegateTool(engine, ceo, chat, context, { canReadChats }),
    startRoundTool(engine, ceo, chat, context),
    statusTool(engine, chat, { readDescriptions, canReadChats }),
    proposeAgentsTool(engine, ceo, chat, context),
    departmentLeadTool(engine, ceo, chat, context),
    changeAgentTool(engine, chat, context, readDescriptions),
    ...skillProposals.readTool(chat),
    ...skillProposals.proposeTool(ceo, chat),
    ...skillProposals.changeTool(ceo, chat, { wake }),
    missions.proposeTool(ceo, chat, { wake }),
    // In a call, `wake` throws if the turn is unknown, so it has to be called before the level is checked.
    ...ceoProjects.tools(ceo, chat, { direct: () => !wake() && levelNow(store, ceo) !== 'L0' }),
    rememberNameTool(engine, chat, context),
    readChatTool(engine, chat, context),
    helpTool(),
  ];
  return tools.filter(({ name }) => isOffered(name, ceo, chat, context));
}

/** Whether a run gets the CEO's tool of this name. */
export function isOffered(
  name: string,
  { level }: Pick<Agent, 'level'>,
  { purpose }: Pick<Chat, 'purpose'>,
  { external, wake, routine = false }: Pick<CeoRunContext, 'external' | 'wake' | 'routine'>,
): boolean {
  if (name === READ_CHAT_TOOL) return !external && !wake && purpose !== 'weekly';
  if (CEO_READ_TOOLS.includes(name)) return true;
  if (external) return false;
  if (CEO_CARD_TOOLS.includes(name)) return true;
  if (level === 'L0' && NOT_FOR_OBSERVERS.includes(name)) return false;
  return !wake || (routine && HAND_OUT_TOOLS.includes(name));
}

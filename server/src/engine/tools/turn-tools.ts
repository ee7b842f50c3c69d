/**
 * The daemon's own tools for a chat turn. This file selects them, and the files beside it implement them.
 *
 * The tools are built before the harness starts and then registered on the MCP endpoint. A warm process keeps them
 * for several turns, so handlers must read per-turn values at call time. The order of the tools is fixed, because a
 * change would invalidate the prompt cache of a resumed session.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import type { ToolText } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { approvalTool } from '#services/approval/approval-tool.ts';
import { kitTool } from '#services/artifacts/kit/index.ts';
import { type CeoRunContext, unaskedNow } from '#services/ceo/index.ts';
import { ceoTools } from '#services/ceo/tools/index.ts';
import { attachmentFiles } from '#services/chat-tools/apps.ts';
import { type ChatGate, projectOf } from '#services/chat-tools/gate.ts';
import { passTool, roundTools } from '#services/rounds/tools.ts';
import { ROUTINE_TOOLS } from '#services/routines/tools.ts';
import { SETTING_TOOLS } from '#services/settings/tools.ts';
import { taskFile } from '../chats/chat-excerpt.ts';
import type { Engine } from '../index.ts';
import { externalWake } from '../turn/costs.ts';
import type { ToolHandler, ToolTurn, TurnTools, TurnToolsContext } from '../types.ts';
import { askColleagueTool } from './ask-colleague.ts';
import { commitTool } from './commit.ts';
import { continueTaskTool } from './continue-task.ts';
import { createTaskTool } from './create-task.ts';
import { handOffTool } from './hand-off.ts';
import { toolFlags } from './turn-flags.ts';
import {
  askColleagueText,
  CONTINUE_TASK_TEXT,
  commitText,
  createTaskText,
  handOffText,
} from './turn-tool-texts.ts';

/** The handlers of the engine's own tools, by tool name. */
const HANDLERS: Readonly<Record<string, ToolHandler>> = {
  hand_off: handOffTool,
  ask_colleague: askColleagueTool,
  create_task: createTaskTool,
  continue_task: continueTaskTool,
  commit: commitTool,
};

/**
 * Tools that never need approval. The names are listed even in turns that lack the tool, because the harness starts
 * before the tools are built.
 */
const ALWAYS_ALLOWED = [
  'continue_task',
  'commit',
  'request_app',
  'artifact',
  'artifact_kit',
  'artifact_data',
  'artifact_team',
  'artifact_ask',
  'show',
  ...SETTING_TOOLS,
  ...ROUTINE_TOOLS,
  'propose_project',
];

export function chatTools(engine: Engine, agent: Agent, chat: Chat, context: TurnToolsContext): TurnTools {
  const { chatRun, live } = engine;
  const { group, run, runKey = () => null, withTools = false } = context;
  const turn = buildToolTurn(engine, agent, chat, context);
  const { external } = turn;
  const gate = withTools ? chatRun.gate(agent, chat, runKey) : null;
  const project = gate && projectOf(engine, gate);
  const fileOfTask = (taskId: string, name: string) => taskFile(engine, agent.id, taskId, chat.id, name);
  // A turn with tools may show files of tasks from outside, but never reads them: they can contain a stranger's orders.
  const readableFile: typeof fileOfTask = (taskId, name) =>
    engine.tasks.externalOrigin(taskId) ? null : fileOfTask(taskId, name);
  const place = { chatId: chat.id, taskId: null, external };
  const files = {
    ...{ chatId: chat.id, taskId: null, taskFile: fileOfTask },
    ...(gate && { folder: gate.folder, roots: project ? [project.folder] : [] }),
  };
  const withHandler = (text: ToolText): McpToolDef => ({
    ...text,
    handler: async (args) => handlerOf(text)(engine, turn, args),
  });

  const team = engine.store.colleaguesFor(engine.store.principalOf(chat.id));
  const colleagues = team.filter(({ id }) => id !== agent.id);
  const workers = colleagues.filter(({ id, incognito }) => !isCeo(id) && !incognito);
  const flags = () => toolFlags(engine, turn, turn.unasked());
  const passTools = group
    ? [passTool(run), ...roundTools(engine, agent, chat, { run, group, flags })]
    : [withHandler(handOffText(colleagues.map(({ name }) => name)))];
  const askTools =
    group || turn.ceoRun || workers.length === 0
      ? []
      : [withHandler(askColleagueText(workers.map(({ name }) => name)))];
  // An agent with file and shell tools works in the chat itself and needs tasks only to change a mirrored project.
  const mirrorOnly = project?.writable === false;
  const createTools =
    (!gate || mirrorOnly) && mayCreateTask(turn) ? [withHandler(createTaskText(mirrorOnly))] : [];
  const proposeTools = mayProposeRound(turn)
    ? [engine.roundProposals.tool(agent, chat, { external, team })]
    : [];
  const ceo = turn.ceoRun ? ceoTools(engine, agent, chat, ceoContext(turn)) : [];

  const buildTools = (): McpToolDef[] => [
    ...passTools,
    ...askTools,
    ...createTools,
    withHandler(CONTINUE_TASK_TEXT),
    withHandler(commitText(turn.ceoRun)),
    ...engine.artifacts.tool(agent.id, { ...place, taskFile: fileOfTask, runKey }),
    kitTool(),
    live.tool(agent.id, chat.id),
    live.teamTool(agent.id, chat.id, external),
    live.askTool(agent.id, chat.id, external, flags),
    engine.media.tool(agent.id, files),
    ...(gate
      ? [
          engine.media.readTool(agent.id, {
            ...files,
            taskFile: readableFile,
            colleaguesFile: (path) => attachmentFiles(engine, gate, [path]),
          }),
        ]
      : []),
    engine.requests.chatTool(agent, chat.id, () => {}, { external, withTools, flags }),
    ...engine.settings.tools(agent.id, place),
    ...engine.routines.tools(agent, { ...place, flags }),
    engine.projectProposals.tool(agent, chat, { external, colleagues: team }),
    ...(agent.incognito ? [] : [engine.memory.tool(agent, { chat })]),
    ...proposeTools,
    ...ceo,
    ...(gate ? [chatApprovalTool(engine, gate), ...chatRun.workTools(agent, gate)] : []),
  ];
  let tools: McpToolDef[] | null = null;
  return {
    get tools() {
      tools ??= buildTools();
      return tools;
    },
    allowed: [
      ...names([...createTools, ...passTools, ...askTools]),
      ...ALWAYS_ALLOWED,
      ...names(proposeTools),
      'recall',
      ...names(ceo),
      ...(gate ? chatRun.workAllowed(gate) : []),
    ],
    gate,
    apps: gate ? chatRun.appsTools(gate) : [],
  };
}

function names(tools: McpToolDef[]): string[] {
  return tools.map(({ name }) => name);
}

function handlerOf({ name }: ToolText): ToolHandler {
  const handler = HANDLERS[name];
  if (!handler) throw new Error(`No handler for ${name}`);
  return handler;
}

function buildToolTurn(engine: Engine, agent: Agent, chat: Chat, context: TurnToolsContext): ToolTurn {
  const { wakeCall, call = false, wakeNow } = context;
  const routine = wakeCall?.kind === 'routine' ? engine.store.routine(wakeCall.routineId) : null;
  // Without `wakeNow` a call cannot tell who started a turn, so all its turns count as wake-ups.
  const wake = wakeCall !== null || (call && !wakeNow);
  return {
    agent,
    chat,
    context,
    ceoRun: engine.ceoChat(agent, chat, context.group),
    wake,
    userRoutine: routine?.trigger === 'time',
    external: Boolean(context.external) || externalWake(engine, wakeCall),
    unasked: () => unaskedNow({ wake, ...(call && wakeNow && { wakeNow }) }),
  };
}

function mayCreateTask({ agent, context, ceoRun, wake, userRoutine }: ToolTurn): boolean {
  if (ceoRun && wake && !userRoutine) return false;
  return context.wakeCall?.kind !== 'heartbeat' || agent.level === 'L2' || agent.level === 'L3';
}

/** Whether the agent gets the tool to propose a round. The CEO gets it only when it may not start one itself. */
function mayProposeRound({ agent, chat, context, ceoRun, external }: ToolTurn): boolean {
  if (context.group || chat.type === 'group') return false;
  if (chat.type === 'direct') return !isCeo(agent.id);
  return ceoRun && !external && (agent.level === 'L0' || context.wakeCall !== null || context.call === true);
}

function ceoContext({ context, wake, userRoutine, external }: ToolTurn): CeoRunContext {
  const { call = false, wakeNow, chain, run } = context;
  return {
    wake,
    ...(call && wakeNow && { wakeNow }),
    routine: userRoutine,
    call,
    external,
    // A getter, because each turn of a warm process answers a different message.
    get fromMessage() {
      return context.fromMessage();
    },
    chain,
    run,
  };
}

/** The tool through which the harness asks to approve any call that is not pre-approved. May wait for a person. */
function chatApprovalTool({ chatRun }: Engine, gate: ChatGate): McpToolDef {
  return approvalTool((tool, input, signal) => chatRun.check(gate, tool, input, signal));
}

/** Whether a chat run gets a browser. If Claude runs on the host, no computer is started just to provide one. */
export function chatBrowser(engine: Pick<Engine, 'claudeLocation' | 'computer'>, key: string): boolean {
  return engine.claudeLocation().location === 'container' || Boolean(engine.computer?.cdpUrl(key));
}

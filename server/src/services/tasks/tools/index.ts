/**
 * The daemon's own tools in a task's run. This file selects and orders the tools; the files beside it implement them.
 *
 * Keep the order of the tools, because a change invalidates the prompt cache of a resumed session. `guarded` makes each
 * tool obey `PAUSE` and return the person's news with its result.
 *
 * Keep in mind:
 * - `services/tasks/run/equip.ts` registers the MCP servers of a run, of which this folder's tools are one.
 * - Cancelling a run invalidates its tokens at once, so a harness that is slow to stop reaches no tool.
 * - Files leave a run's folders only through `services/tasks/files.ts`.
 * - In tests, the stand-in command lines play a task from its details (see `test/fakes/scenario.mjs`).
 */

import { isOwner } from '@norv/shared/team/people';
import { APPROVAL_TOOL } from '#base/mcp/redact.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { approvalTool } from '#services/approval/approval-tool.ts';
import { kitTool } from '#services/artifacts/kit/index.ts';
import { afterPause } from '../cards/waits.ts';
import { handedOn } from '../markers.ts';
import type { WorkRun } from '../run/record.ts';
import type { RunContext, TasksEngine } from '../state.ts';
import { addStep } from '../status.ts';
import { takeNews } from '../supplements/news.ts';
import { withNote } from '../supplements/texts.ts';
import { askQuestionTool, requestAppTool } from './ask.ts';
import { officeTools } from './office.ts';
import { PDF_TEXT } from './office-texts.ts';
import { reportStepTool, setPlanTool } from './progress.ts';
import { publicLinkTool } from './public-link.ts';
import { reportResultTool } from './result.ts';

/** A group of tools that a run gets as a whole or not at all. */
interface ToolGroup {
  /** Decides whether a run gets the group. Without this function, every run does. */
  offered?(engine: TasksEngine, run: WorkRun): boolean;
  build(engine: TasksEngine, run: WorkRun): McpToolDef[];
}

const TOOL_GROUPS: readonly ToolGroup[] = [
  {
    build: (engine, { context }) =>
      [setPlanTool, reportStepTool, reportResultTool, askQuestionTool, requestAppTool].map((tool) =>
        tool(engine, context),
      ),
  },
  {
    offered: (_engine, { location }) => location.browser,
    build: ({ tasks }, { context }) => tasks.computerTools(context),
  },
  {
    offered: (_engine, { externalHarness }) => !externalHarness,
    build: ({ tasks }, { context }) => [
      approvalTool((tool, input, signal) => tasks.check(context, tool, input, signal)),
    ],
  },
  { build: artifactTool },
  { build: () => [kitTool()] },
  {
    build: ({ live, store, tasks }, { agentId, chatId, taskId, external }) => [
      live.tool(agentId, chatId),
      live.teamTool(agentId, chatId, external),
      live.askTool(agentId, chatId, external, () =>
        handedOn(store.taskDelegator(taskId), tasks.flags(taskId)),
      ),
    ],
  },
  { build: fileTools },
  {
    build: (engine, { context, agent, project }) =>
      officeTools(engine, context, agent.name, project).filter(
        ({ name }) => name !== PDF_TEXT.name || context.execution,
      ),
  },
  {
    build: ({ settings }, { agentId, chatId, taskId, external }) =>
      settings.tools(agentId, { chatId, taskId, external }),
  },
  {
    build: ({ projects, store }, { project, external, agent, taskId }) =>
      project && !external
        ? [projects.noteTool(project.project.id, agent, () => store.taskRequester(taskId))]
        : [],
  },
  {
    // The storage belongs to the owner, and everybody in the chat can see the link.
    offered: ({ store }, { external, chatId, taskId }) =>
      !external && !store.sharedRound(chatId) && isOwner(store.taskOwner(taskId)),
    build: (engine, { context, chatId }) => publicLinkTool(engine, context, chatId),
  },
  {
    offered: (_engine, { agent }) => !agent.incognito,
    build: ({ memory, store }, { agent, chatId, task }) => [
      memory.tool(agent, { chat: store.chat(chatId), projectId: task.projectId }),
    ],
  },
];

export function runTools(engine: TasksEngine, run: WorkRun): McpToolDef[] {
  return TOOL_GROUPS.flatMap(({ offered, build }) =>
    !offered || offered(engine, run) ? build(engine, run) : [],
  );
}

/**
 * The names of the tools that the harness may run without calling the approval tool: all others. Those with an effect
 * ask for approval themselves.
 */
export function preApproved(tools: readonly McpToolDef[]): string[] {
  return tools.map(({ name }) => name).filter((name) => name !== APPROVAL_TOOL);
}

/**
 * Makes a tool obey `PAUSE` and return the person's news with its result. The approval tool stays unchanged: its
 * answer has the harness's own format, and the approval check already does both.
 */
export function guarded(
  engine: Pick<Engine, 'tasks' | 'store' | 'emit' | 'now'>,
  run: RunContext,
  tool: McpToolDef,
): McpToolDef {
  if (tool.name === APPROVAL_TOOL) return tool;
  return {
    ...tool,
    handler: async (args, meta) => {
      if (run.paused) return afterPause(engine, run);
      const result = await tool.handler(args, meta);
      // The result of an aborted call is lost, so leave the supplements for the next run.
      const note = run.paused || meta.signal.aborted ? null : takeNews(engine, run, meta.signal);
      return withNote(result, note);
    },
  };
}

function artifactTool(engine: TasksEngine, run: WorkRun): McpToolDef[] {
  const { artifacts } = engine;
  const { agentId, chatId, taskId, runId, external, context } = run;
  return artifacts.tool(agentId, {
    chatId,
    taskId,
    external,
    folder: context.workDir,
    runDir: context.runDir,
    runKey: () => runId,
    onSuccess: ({ title, version }) => {
      const text = version > 1 ? `Überarbeitet: ${title} (v${version})` : `Erstellt: ${title}`;
      addStep(engine, context, 'artifact', 'internal', text, 'auto');
    },
  });
}

function fileTools({ media, tasks }: TasksEngine, run: WorkRun): McpToolDef[] {
  const { agentId, chatId, taskId, external, context } = run;
  const { workDir, runDir } = context;
  const where = {
    ...{ chatId, taskId, runDir },
    folder: workDir,
    roots: extraFolders(run),
    ...(external && { workRoot: runDir }),
  };
  const colleaguesFile = (path: string) => tasks.attachmentFiles(context, [path]);
  return [media.tool(agentId, where), media.readTool(agentId, { ...where, colleaguesFile })];
}

/** The project folder, if the run may use it besides its run folder. */
export function extraFolders({ external, context, project }: WorkRun): string[] {
  if (external) return context.readOnly;
  return project ? [project.folder] : [];
}

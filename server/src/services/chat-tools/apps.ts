/** The tools of the connected apps in a chat turn. Each call goes through the chat's approval check. */

import type { McpToolDef } from '#base/mcp/tool.ts';
import { withNewer } from '#services/files/attachments/newer-files.ts';
import { check } from './check.ts';
import { type ChatGate, type ChatToolsEngine, classContext, projectOf } from './gate.ts';

/** The folders in which apps find the chat's files. The office tools name those of a project as its `results/…`. */
function fileRun(engine: ChatToolsEngine, gate: ChatGate) {
  const { agentId, folder } = gate;
  return { agentId, workDir: projectOf(engine, gate)?.folder ?? folder, runDir: folder };
}

/** Reads files by the rules of the chat's file tools. */
export function attachmentFiles(
  engine: ChatToolsEngine,
  gate: ChatGate,
  paths: string[],
): ReturnType<ChatToolsEngine['tasks']['attachmentFiles']> {
  const run = { ...fileRun(engine, gate), taskId: null, chatId: gate.chatId };
  const rules = classContext(engine, gate, engine.store.agent(gate.agentId));
  return engine.tasks.attachmentFiles(run, paths, rules);
}

export function appsTools(engine: ChatToolsEngine, gate: ChatGate): McpToolDef[] {
  const { apps, store, tasks, media } = engine;
  const { agentId, chatId, folder } = gate;
  return apps.gatewayTools(
    {
      agentId,
      // A getter, because each turn of a warm process is a run of its own.
      get runId() {
        return gate.runKey() ?? chatId;
      },
      taskId: null,
      principal: gate.appsPrincipal,
      files: (paths) => attachmentFiles(engine, gate, paths),
      syncFiles: async () => engine.computer?.syncFiles(gate.key),
      urlFile: (value) => tasks.urlFile({ ...fileRun(engine, gate), external: false }, value),
      withNewer: (files, input) => withNewer(engine, { chatId, taskId: null }, files, input),
      outcome: (outcome) => gate.news.outcome(outcome),
      giveBack(when) {
        if (!gate.news.giveBack(when)) return null;
        return when === 'now'
          ? 'Die Freigabe gilt noch eine Stunde: Ruf das Werkzeug später genauso wieder auf.'
          : 'Die Freigabe bleibt gültig: Nach der Anmeldung bekommst du Bescheid und führst die Aktion dann aus.';
      },
    },
    async ({ tool, input, classification, rule, signal, files }) => {
      const approved = store.chatApprovals(chatId, agentId, tool, 'approved');
      const message = tasks.newerInProject(fileRun(engine, gate).workDir, files, approved);
      if (message) return { allowed: false, message };
      const answer = await check(engine, gate, tool, input, signal, { classification, rule, files });
      return answer.behavior === 'allow'
        ? { allowed: true, input: answer.updatedInput, files: answer.files }
        : { allowed: false, message: answer.message };
    },
    (result, { app, fetch }) =>
      media.fromAppResult(result, { chatId, taskId: null, agentId }, app, fetch, {
        dir: folder,
        absolute: gate.inContainer || projectOf(engine, gate) !== null,
      }),
  );
}

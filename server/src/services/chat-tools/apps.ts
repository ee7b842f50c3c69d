/** The tools of the connected apps in a chat turn. Each call goes through the chat's approval check. */

import type { McpToolDef } from '#base/mcp/tool.ts';
import { check } from './check.ts';
import { type ChatGate, type ChatToolsEngine, classContext, projectOf } from './gate.ts';

export function appsTools(engine: ChatToolsEngine, gate: ChatGate): McpToolDef[] {
  const { apps, tasks, media, store } = engine;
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
      files: (paths) =>
        tasks.attachmentFiles(
          { agentId, taskId: null, workDir: folder, runDir: folder },
          paths,
          classContext(engine, gate, store.agent(agentId)),
        ),
      syncFiles: async () => engine.computer?.syncFiles(gate.key),
      urlFile: (value) => tasks.urlFile({ agentId, runDir: folder, external: false }, value),
      outcome: (outcome) => gate.news.outcome(outcome),
      giveBack(when) {
        if (!gate.news.giveBack(when)) return null;
        return when === 'now'
          ? 'Die Freigabe gilt noch eine Stunde: Ruf das Werkzeug später genauso wieder auf.'
          : 'Die Freigabe bleibt gültig: Nach der Anmeldung bekommst du Bescheid und führst die Aktion dann aus.';
      },
    },
    async ({ tool, input, classification, rule, signal, files }) => {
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

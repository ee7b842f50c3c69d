/** Creates office files in a chat. */

import { join } from 'node:path';
import type { OfficeRun } from '#services/tasks/types.ts';
import { type ChatGate, type ChatToolsEngine, projectOf } from './gate.ts';
import { commitFiles } from './project-files.ts';

/**
 * The settings for the office tools in a chat. Each file is shown as soon as it is created, because files are collected
 * at the end of a run only in tasks. Values that can change between turns are getters, because the tools may outlive
 * the turn.
 */
export function officeRun(engine: ChatToolsEngine, gate: ChatGate): OfficeRun {
  const { store, tasks } = engine;
  const { chatId, agentId, folder } = gate;
  // All chats of a person with the agent share the chat folder, and two projects may each have an "Angebot.pdf".
  const { type, projectId } = store.chat(chatId) ?? {};
  const outputs = join(folder, 'outputs', type === 'direct' && !projectId ? '' : chatId);
  return {
    get runId() {
      return gate.runKey() ?? chatId;
    },
    taskId: null,
    agentId,
    computerKey: gate.key,
    get workDir() {
      const project = projectOf(engine, gate);
      return project?.writable ? project.folder : folder;
    },
    runDir: folder,
    readOnly: [],
    get execution() {
      return gate.execution;
    },
    chat: {
      save: (file, data, tool) => {
        const project = projectOf(engine, gate);
        const commit = (files: readonly string[]) => commitFiles(engine, gate, project?.id ?? '', files);
        const requestedBy = store.requesterIn(chatId);
        const copy = project?.writable && !project.external ? { ...project, requestedBy, commit } : null;
        return tasks.writeOutput(agentId, outputs, file, data, tool, copy);
      },
      done: (file, addition) => {
        const path = join(outputs, file);
        const shown = engine.media.showFiles({ chatId, taskId: null, agentId }, [path]);
        return `Gespeichert als ${path}${addition}. ${shownNote(shown)}.`;
      },
    },
  };
}

function shownNote({ attachments, seen }: { attachments: unknown[]; seen: unknown[] }): string {
  if (attachments.length) {
    return 'Der Nutzer sieht die Datei jetzt im Chat als Karte mit Vorschau — nicht zusätzlich mit show zeigen';
  }
  if (seen.length) {
    return 'Der Nutzer hat genau diese Fassung schon gesehen — zeig sie nur mit show, wenn er sie noch einmal sehen will';
  }
  return 'Die Karte im Chat ließ sich nicht anlegen — zeig die Datei mit show';
}

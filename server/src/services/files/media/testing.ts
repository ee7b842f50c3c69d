import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { testAgent, testTask } from '#db/store/testing.ts';
import { testProjects } from '#services/projects/testing.ts';

export const MIB = 1024 * 1024;

/** Writes a file and creates its folders. A number creates a sparse file of that size. */
export function put(path: string, content: string | Buffer | number = path): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'number' ? '' : content);
  if (typeof content === 'number') truncateSync(path, content);
  return path;
}

/** An engine with an agent, the owner's chat with it, and a running task without a harness. */
export function mediaScene() {
  const test = testProjects();
  const { engine, store } = test;
  const { agent, chat } = testAgent(store);
  const taskId = testTask(store, agent.id, chat.id);
  const runDir = engine.tasks.folder(agent.id, taskId);
  mkdirSync(join(runDir, 'outputs'), { recursive: true });
  return {
    ...test,
    media: engine.media,
    agent,
    runDir,
    workDir: engine.config.keyWorkDir(agent.id),
    inTask: { agentId: agent.id, chatId: chat.id, taskId },
    inChat: { agentId: agent.id, chatId: chat.id, taskId: null },
    /** The agent's messages in the chat, with the names of their attachments. */
    posted: (chatId = chat.id) =>
      store
        .messages(chatId)
        .filter(({ author }) => author === 'agent')
        .map(({ text, attachments = [] }) => ({ text, files: attachments.map(({ name }) => name) })),
  };
}

/*
 * Checks how project chats are found, opened and started, and what archiving a project does to its
 * chats, device watches and waiting tasks. The tests call the engine's chat methods,
 * `startProject` or `archiveProject`, then compare the store with the collected `chat.updated`
 * events. `withProject` supplies a fresh engine, a project and a `start` shortcut that acts as the
 * owner. Agents must exist before `start` is called, because it may have to choose among them.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent, testProject, testTask } from '#db/store/testing.ts';
import { testEngine } from '../testing.ts';
import { archiveProject } from './archive-project.ts';
import { startProject } from './project-chats.ts';

/** Creates a project and agents whose turns never run. */
function withProject({ led = false } = {}) {
  // With `determineTopic` replaced as well, no generated name can overwrite the topic that a first
  // message gives its chat.
  const test = testEngine({ with: { runAgent: async () => {}, determineTopic: async () => {} } });
  const { engine } = test;
  const { store } = engine;
  const lead = led ? testAgent(store, { name: 'Leitung' }).agent.id : null;
  const project = testProject(store, 'prj_a', { lead });
  // The empty `agentId` is falsy, so `startProject` falls back to the lead, the first member or
  // the only agent unless a test passes an id.
  const start = (values: Partial<Parameters<typeof startProject>[3]> = {}) =>
    startProject(engine, project, OWNER_ID, { agentId: '', ...values });
  return { ...test, store, project, lead, start };
}

describe('chats in a project', () => {
  it('continue the most recent one, or start a new one on request', () => {
    const { engine, store, eventsOf, project } = withProject();
    const { agent } = testAgent(store);
    const first = engine.projectChat(project, agent.id, OWNER_ID);
    const second = engine.newProjectChat(project, agent.id, OWNER_ID);
    expect(second).toMatchObject({ type: 'direct', projectId: project, title: 'Ada' });
    expect(second.id).not.toBe(first.id);
    // Both chats may have been created in the millisecond of the message.
    store.db.prepare("UPDATE chats SET updated = '1' WHERE id = ?").run(second.id);
    store.addMessage({ chatId: first.id, author: 'human', text: 'Weiter' });
    expect(engine.projectChat(project, agent.id, OWNER_ID).id).toBe(first.id);
    // One event for each of the two created chats. The last `projectChat` finds an existing chat
    // and emits nothing.
    expect(eventsOf('chat.updated')).toHaveLength(2);
  });

  it('are refused to people who cannot see the agent or the project', () => {
    const { engine, store, project } = withProject();
    const member = store.addUser('Mia');
    const hidden = testAgent(store, { visibility: 'private' }, OWNER_ID).agent;
    const gone = testAgent(store, { name: 'Ben' }).agent;
    store.archiveAgent(gone.id);
    // A private agent of someone else, an archived one and an unknown id get the same 404, so the
    // answer does not reveal which of them exists.
    for (const agentId of [hidden.id, gone.id, 'agt_none']) {
      expect(() => engine.projectChat(project, agentId, member)).toThrow(
        new HttpError(404, 'Agent nicht gefunden'),
      );
    }
    // This agent is archived too, yet the error names the project, because `mustReach` checks the
    // project first.
    expect(() => engine.newProjectChat('prj_none', gone.id, member)).toThrow('Projekt nicht gefunden');
  });

  it('are started once, however often the page sends the message', () => {
    const { store, start } = withProject({ led: true });
    const job = { text: 'Bericht', new: true, messageId: 'msg_0123456789abcdef' };
    const first = start(job);
    // `new` is set, so without the lookup by `messageId` the repeat would open a second chat.
    expect(start(job)).toEqual({ chat: store.chat(first.chat.id), message: first.message });
    expect(start({ ...job, messageId: 'msg_0123456789abcde0' }).chat.id).not.toBe(first.chat.id);
  });

  it('are not started by a message that waited for hours, which learns whether it had arrived', () => {
    const { store, start } = withProject({ led: true });
    const job = { text: 'Bericht', new: true, messageId: 'msg_0123456789abcdef', ageMs: 3 * 3_600_000 };
    expect(() => start(job)).toThrow('Nicht gesendet');
    // The age is checked before a chat is opened, so the refusal leaves no empty chat behind. The
    // filter drops chats outside projects, such as the lead's main chat.
    expect(store.chats(OWNER_ID).filter(({ projectId }) => projectId)).toEqual([]);
    const { chat } = start({ ...job, ageMs: 0 });
    // The job is three hours old again, but its message is stored by now, and that lookup comes
    // before the age check.
    expect(start(job).chat.id).toBe(chat.id);
  });

  it('are opened with the chosen agent, the lead or the only agent', () => {
    const { store, lead, start } = withProject({ led: true });
    const { agent } = testAgent(store);
    expect(start().chat.agentId).toBe(lead);
    expect(start({ agentId: agent.id }).chat.agentId).toBe(agent.id);

    const alone = withProject();
    // The CEO does not count as the only agent, so nobody is left to choose.
    testAgent(alone.store, { id: CEO_ID, name: 'CEO' });
    expect(alone.start).toThrow('Wer soll das übernehmen?');
    const only = testAgent(alone.store).agent;
    expect(alone.start().chat.agentId).toBe(only.id);
    testAgent(alone.store, { name: 'Ben' });
    expect(alone.start).toThrow('Wer soll das übernehmen?');
  });

  it("begin with the person's first message", () => {
    const { store, start } = withProject();
    testAgent(store);
    const { chat, message } = start({ text: ' ' });
    expect(message).toBeNull();
    // Without `new`, this message would go to the empty chat opened above.
    const sent = start({ text: 'Leg los', new: true });
    expect(sent).toMatchObject({ message: { text: 'Leg los' }, chat: { topic: 'Leg los' } });
    expect(sent.chat.id).not.toBe(chat.id);
  });

  it('remain when the project is archived, and the device stops watching the folder', async () => {
    const { engine, store, eventsOf, project } = withProject();
    const { agent } = testAgent(store);
    const below = testProject(store, 'prj_b', { parentId: project, path: `${project}/b` });
    const far = testProject(store, 'prj_c', { location: 'external', deviceId: 'dev_1' });
    const chats = [project, below, far].map((id) => store.newChat(agent.id, id, OWNER_ID).id);
    const watched: string[] = [];
    engine.mirror.refreshWatch = (deviceId) => void watched.push(deviceId);
    mkdirSync(join(engine.projects.root, project));
    const announced = () => eventsOf('chat.updated').map(({ chat }) => chat.id);

    expect((await archiveProject(engine, project)).projectIds).toEqual([project, below]);
    // The subproject's chat is announced along with its parent's, the external project's chat is
    // not. Sorting leaves the order of the events open.
    expect(announced().sort()).toEqual(chats.slice(0, 2).sort());
    expect(watched).toEqual([]);
    await archiveProject(engine, far);
    expect(announced()).toContain(chats[2]);
    expect(watched).toEqual(['dev_1']);
  });

  it('lose the wait for the folder of an archived project', async () => {
    const { engine, store } = withProject();
    const { agent, chat } = testAgent(store);
    const projects = ['dev_1', 'dev_2'].map((deviceId) =>
      testProject(store, `prj_${deviceId}`, { location: 'external', deviceId }),
    );
    const tasks = projects.map((projectId) => {
      const taskId = testTask(store, agent.id, chat.id, { status: 'waiting' });
      store.updateTask(taskId, { waitsFor: 'folder' });
      store.db.prepare('UPDATE tasks SET project_id = ? WHERE id = ?').run(projectId, taskId);
      return taskId;
    });
    const started: string[] = [];
    engine.tasks.start = (taskId) => void started.push(taskId);
    await archiveProject(engine, projects[0]!);
    // The task of the project on `dev_2` keeps waiting, because that project is not archived.
    expect(started).toEqual([tasks[0]]);
  });
});

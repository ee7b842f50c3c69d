/*
 * Checks which tools `chatTools` offers in a chat turn, what some of their handlers answer, and
 * that the tool texts stay fixed. `withTeam` gives a test its own engine with a small team. Its
 * `build` calls `engine.chatTools` with the context of an ordinary turn, which a test overrides
 * field by field, and `names` reduces the result to tool names. The list tests then change one
 * condition at a time, such as the chat, the level or the wake-up. The last test compares the
 * texts themselves with a file snapshot.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import { testAgent, testProject, testRound, testTask } from '#db/store/testing.ts';
import { toolHash } from '#prompts/index.ts';
import { REQUEST_APPROVAL_TEXT } from '#services/approval/approval-tool.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { passTool, roundTools } from '#services/rounds/tools.ts';
import { externalKey } from '#services/tasks/markers.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import type { TurnToolsContext, WakeReason } from '../types.ts';
import {
  askColleagueText,
  CONTINUE_TASK_TEXT,
  commitText,
  createTaskText,
  handOffText,
} from './turn-tool-texts.ts';

const tool = (name: string) => [{ name, description: '', inputSchema: {}, handler: async () => '' }];

/** Creates Ada and a colleague. Each service whose tools depend on the turn contributes one fake tool. */
function withTeam(fields: Partial<Engine> = {}) {
  // `recall` comes from the memory service, so the lists can contain it only because this fake
  // supplies it.
  const test = testEngine({
    memory: { tool: () => tool('recall')[0]! },
    with: fields,
  });
  const { engine } = test;
  const { store } = engine;
  const ada = testAgent(store);
  // `ask_colleague` needs at least one colleague who is neither the CEO nor incognito. Without
  // Ben, Ada would not get the tool.
  testAgent(store, { name: 'Ben' });
  const ceo = testAgent(store, { id: CEO_ID, name: 'CEO', level: 'L2' }).agent;
  const conversation = store.newNorvChat(CEO_ID, OWNER_ID).chat;
  // The defaults describe a turn that a person started: no wake-up, no call and no group.
  // `context` is spread last, so a test's fields win.
  const build = (agent: Agent, chat: Chat, context: Partial<TurnToolsContext> = {}) =>
    engine.chatTools(agent, chat, {
      original: () => 'Mach mir ein Logo',
      fromMessage: () => null,
      chain: [],
      wakeCall: null,
      run: { commitments: 0, tasks: [] },
      group: null,
      ...context,
    });
  // Reading `.tools` triggers the lazy build in `chatTools`, so the names are those of the
  // complete list.
  const names = (...args: Parameters<typeof build>) => build(...args).tools.map(({ name }) => name);
  return { ...test, store, ada, ceo, conversation, build, names };
}

const HEARTBEAT: WakeReason = { kind: 'heartbeat' };

describe('the tools of a chat turn', () => {
  it('depend on the agent, the chat and the reason for the turn', () => {
    const { store, ada, ceo, conversation, names } = withTeam();
    const group = { agentId: ada.agent.id } as GroupRun;
    const round = store.chat(testRound(store, OWNER_ID, [], [ada.agent.id]));
    if (!round) throw new Error('unreachable');
    const proposals = ['remember', 'forget', 'propose_setting'];
    // `propose_rule` is kept apart from the other proposals because a round and a turn from
    // outside lack it.
    const settings = [...proposals, 'propose_rule'];
    const artifacts = ['artifact', 'artifact_kit', 'artifact_data', 'artifact_team', 'artifact_ask'];
    // `toEqual` also compares the order, so moving a tool in `buildTools` fails here. A changed
    // order would invalidate the prompt cache of resumed sessions.
    const usual = [
      'hand_off',
      'ask_colleague',
      'create_task',
      'continue_task',
      'commit',
      ...artifacts,
      'show',
      'request_app',
      ...settings,
      'propose_routine',
      'end_routine',
      'propose_project',
      'recall',
    ];

    expect(names(ada.agent, ada.chat)).toEqual([...usual, 'propose_round']);
    // Only the tool list loses `recall` for an incognito agent. The name stays in `allowed`, which
    // does not depend on that flag.
    expect(names({ ...ada.agent, incognito: true }, ada.chat)).not.toContain('recall');
    // With a group, `group_pass` takes the place of `hand_off`, and `ask_colleague` and
    // `propose_round` disappear.
    expect(names(ada.agent, round, { group })).toEqual([
      'group_pass',
      'create_task',
      'continue_task',
      'commit',
      ...artifacts,
      'show',
      'request_app',
      ...proposals,
      'propose_routine',
      'end_routine',
      'propose_project',
      'recall',
    ]);
    // `external` is an object here, so it counts as true even with zero tasks.
    expect(names(ada.agent, ada.chat, { external: { tasks: 0 } })).not.toContain('propose_rule');
    // After a heartbeat only levels L2 and L3 may create tasks, which is why the next line repeats
    // the case with L2.
    expect(names(ada.agent, ada.chat, { wakeCall: HEARTBEAT })).not.toContain('create_task');
    expect(names({ ...ada.agent, level: 'L2' }, ada.chat, { wakeCall: HEARTBEAT })).toContain('create_task');
    // The CEO's own tools follow at the end, from `delegate` on. `propose_round` is missing
    // because the CEO is at L2 and somebody asked.
    expect(names(ceo, conversation)).toEqual([
      'hand_off',
      'create_task',
      'continue_task',
      'commit',
      ...artifacts,
      'show',
      'request_app',
      ...settings,
      'propose_routine',
      'end_routine',
      'propose_project',
      'recall',
      'delegate',
      'start_round',
      'norv_status',
      'propose_agents',
      'set_department_lead',
      'change_agent',
      'skills',
      'propose_skills',
      'change_skills',
      'propose_plan',
      'projects',
      'change_project',
      'move_task',
      'merge_projects',
      'remember_name',
      'read_chat',
      'norv_help',
    ]);
    expect(names({ ...ceo, level: 'L0' }, conversation)).toContain('propose_round');
  });

  it('do not let the CEO act if nobody asked, except in a scheduled routine', () => {
    const { engine, ceo, conversation, names } = withTeam();
    const woken = (trigger: 'time' | 'webhook') => {
      // Must be replaced before `names` runs, because the routine's trigger is looked up while the
      // turn is being built.
      engine.store.routine = () => ({ trigger }) as ReturnType<typeof engine.store.routine>;
      return names(ceo, conversation, { wakeCall: { kind: 'routine', routineId: 'rtn_1' } });
    };
    expect(names(ceo, conversation, { wakeCall: HEARTBEAT })).not.toContain('create_task');
    expect(names(ceo, conversation, { call: true })).not.toContain('create_task');
    // The mere presence of `wakeNow` makes the turn count as asked for when the tools are
    // selected. Its result matters only later, when `unasked` is called.
    expect(names(ceo, conversation, { call: true, wakeNow: () => false })).toContain('create_task');
    expect(woken('time')).toContain('create_task');
    expect(woken('time')).toContain('propose_round');
    expect(woken('webhook')).not.toContain('create_task');
    // Both routines are wake-ups of the CEO, so the difference comes from the webhook turn
    // counting as external.
    expect(woken('webhook')).not.toContain('propose_round');
  });

  it('tell only the CEO to leave work at a certain time to others, because it could not do that then', () => {
    const { ada, ceo, conversation, build } = withTeam();
    const commit = (...args: Parameters<typeof build>) =>
      build(...args).tools.find(({ name }) => name === 'commit')?.description;
    expect(commit(ceo, conversation)).toContain('Zur Uhrzeit kannst du dem Nutzer nur schreiben.');
    expect(commit(ada.agent, ada.chat)).not.toContain('Zur Uhrzeit kannst');
  });

  it('include tasks only for mirrored projects if the turn has file and shell tools', () => {
    const { store, ada, build } = withTeam();
    const chatTools = build(ada.agent, ada.chat, { withTools: true });
    const list = chatTools.tools.map(({ name }) => name);
    expect(list).not.toContain('create_task');
    // The tools that need a gate come last, so the slice covers exactly that tail. If
    // `request_approval` were missing, `indexOf` would give -1 and the slice would hold only the
    // last tool.
    expect(list.slice(list.indexOf('request_approval'))).toEqual([
      'request_approval',
      'announce',
      'request_takeover',
      'login',
      'create_document',
      'create_spreadsheet',
      'create_presentation',
      'create_pdf',
    ]);
    // The harness asks for approvals through this tool itself, so it is not listed among the
    // pre-approved ones.
    expect(chatTools.allowed).not.toContain('request_approval');
    expect(chatTools.allowed).toEqual(expect.arrayContaining(['commit', 'announce', 'login']));

    const project = testProject(store, 'prj_a', { location: 'external', deviceId: 'dev_1' });
    const mirrored = build(ada.agent, store.newChat(ada.agent.id, project, OWNER_ID), { withTools: true });
    expect(mirrored.tools.find(({ name }) => name === 'create_task')?.description).toMatch(
      /^Startet Hintergrundarbeit im gespiegelten Projektordner/,
    );
    // `allowed` starts with the task tool, although the tool list starts with `hand_off`. Without
    // a mirrored project, `hand_off` would be first here too.
    expect(mirrored.allowed[0]).toBe('create_task');
  });

  it('read files of earlier tasks, but none of tasks from outside', async () => {
    const { engine, store, ada, build } = withTeam();
    // Built once, before either task exists, so the handler has to check a task's origin when it
    // is called.
    const { tools } = build(ada.agent, ada.chat, { withTools: true });
    const read = async (isExternal: boolean) => {
      const task = testTask(store, ada.agent.id, ada.chat.id);
      if (isExternal) store.writeSetting(externalKey(task), '1');
      const folder = engine.tasks.folder(ada.agent.id, task);
      mkdirSync(folder, { recursive: true });
      // The file exists in both cases. "Nicht gefunden" can therefore only result from the task's
      // origin.
      writeFileSync(join(folder, 'a.txt'), 'Text');
      const tool = tools.find(({ name }) => name === 'read_document');
      return tool?.handler({ file: `${task}/a.txt` }, { signal: new AbortController().signal });
    };
    expect(await read(false)).toContain('mit deinen anderen Werkzeugen');
    expect(await read(true)).toContain('nicht gefunden');
  });

  it("return approvals and refusals in the harness's format", async () => {
    const { engine, ada, build } = withTeam();
    const asked: [ChatGate, string, unknown][] = [];
    engine.chatRun.check = async (gate, name, input) => {
      asked.push([gate, name, input]);
      return name === 'Read'
        ? { behavior: 'allow', updatedInput: input, files: [] }
        : { behavior: 'deny', message: 'Nein' };
    };
    const { tools, gate } = build(ada.agent, ada.chat, { withTools: true });
    const approval = tools.find(({ name }) => name === 'request_approval');
    const call = async (args: Record<string, unknown>) =>
      JSON.parse(String(await approval?.handler(args, { signal: new AbortController().signal })));
    // The fake check also returns `files`, which must not reach the harness.
    expect(await call({ tool_name: 'Read', input: { path: 'a' } })).toEqual({
      behavior: 'allow',
      updatedInput: { path: 'a' },
    });
    expect(await call({ tool_name: 'Bash' })).toEqual({ behavior: 'deny', message: 'Nein' });
    // A call without `input` reaches the check as an empty object, and both calls carry the gate
    // of this turn.
    expect(asked).toEqual([
      [gate, 'Read', { path: 'a' }],
      [gate, 'Bash', {}],
    ]);
  });

  it('have the same fingerprint in every turn, even if two colleagues have the same name', () => {
    const { store, ada, build } = withTeam();
    testAgent(store, { name: 'Ben' });
    const { tools } = build(ada.agent, ada.chat);
    // There are two colleagues named Ben, but the enum lists the name once.
    expect(tools[0]?.inputSchema).toMatchObject({
      properties: { to: { enum: ['Ben', 'CEO', 'Norvd', 'Norv'] } },
    });
    // Status and messages change between turns. If either leaked into a description or schema, the
    // hashes would differ.
    store.setAgentStatus(ada.agent.id, 'working');
    store.addMessage({ chatId: ada.chat.id, author: 'human', text: 'Hallo' });
    expect(toolHash(build(ada.agent, ada.chat).tools)).toBe(toolHash(tools));
  });
});

it('all texts match their snapshot and are short enough for every harness', async () => {
  const { engine, store, ada } = withTeam();
  const place = { chatId: ada.chat.id, taskId: null };
  // Returning an empty array drops the CEO, since `flatMap` flattens it away.
  const members = store.agents().flatMap(({ id }) => (id === CEO_ID ? [] : id));
  const values = { memberIds: members, leadId: ada.agent.id, mode: 'work', goal: 'Umziehen' };
  const round = engine.groups.create(values, OWNER_ID);
  const run = { commitments: 0, tasks: [] };
  // The order of this list is the order of the sections in the snapshot, so add or move entries
  // together with the snapshot file.
  const texts = [
    handOffText(['Ben']),
    askColleagueText(['Ben']),
    createTaskText(false),
    createTaskText(true),
    CONTINUE_TASK_TEXT,
    commitText(false),
    commitText(true),
    engine.media.tool(ada.agent.id, place),
    engine.media.tool(ada.agent.id, { ...place, folder: '/chat' }),
    engine.projectProposals.tool(ada.agent, ada.chat),
    engine.roundProposals.tool(ada.agent, ada.chat, { external: false, team: [ada.agent] }),
    passTool(run),
    ...roundTools(engine, ada.agent, round, {
      run,
      group: { agentId: ada.agent.id } as GroupRun,
      flags: () => ({}),
    }),
    REQUEST_APPROVAL_TEXT,
  ];
  // The limit is exclusive: a description of exactly `MAX_TOOL_DESCRIPTION` characters fails.
  for (const { description } of texts) expect(description.length).toBeLessThan(MAX_TOOL_DESCRIPTION);
  const page = texts.map(
    ({ name, description, inputSchema }) =>
      `## ${name}\n\n${description}\n\n\`\`\`json\n${JSON.stringify(inputSchema, null, 2)}\n\`\`\`\n`,
  );
  await expect(page.join('\n')).toMatchFileSnapshot('./snapshots/turn-tools.md');
});

/*
 * Tests the tools of a chat turn: which turns get them, what a gate allows for an owner or a
 * member, and which files reach a project, a card or a mail. Most tests take a gate, complete it
 * with `located` or set its fields by hand, and then call what the daemon would call during a
 * turn. No model runs. Instead, `tasks.officeTools` and `apps.gatewayTools` are replaced by
 * functions that keep what they are given, and the tests call those callbacks directly. The
 * replacement therefore has to be in place before `workTools` or `appsTools` is called.
 */
import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Preview } from '@norv/shared/records/approval';
import type { Attachment } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { McpEndpoint } from '#base/mcp/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { testProject, testRound, testTask } from '#db/store/testing.ts';
import type { RunLocation } from '#engine/types.ts';
import { approvalFilesKey, withMailFiles } from '#services/approval/policy/planned-files.ts';
import type { GatewayCheck, GatewayContext } from '#services/apps/gateway/types.ts';
import { upload } from '#services/files/attachments/testing.ts';
import type { OfficeRun } from '#services/tasks/types.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { attachmentFiles } from './apps.ts';
import { type ChatGate, PAUSE } from './gate.ts';
import type { TurnOrigin } from './index.ts';
import { type WorkingChat, workingChat } from './testing.ts';

// Nulls and an empty chain still count as direct, since `on` looks at truthiness and at the
// chain's length. `call: {}` and `external: { tasks: 0 }` count as indirect because an object is
// truthy whatever it holds.
test.each<[TurnOrigin, boolean]>([
  [{}, true],
  [{ chain: [], group: null, external: null }, true],
  [{ chain: ['agt_1'] }, false],
  [{ wakeCall: { kind: 'heartbeat' } }, false],
  [{ external: { tasks: 0 } }, false],
  [{ artifactId: 'art_1' }, false],
  [{ call: {} }, false],
])('a turn that comes about like %o has tools: %s', (origin, on) => {
  const { chatRun } = workingChat().engine;
  expect(chatRun.on({ harness: 'claude' }, origin)).toBe(on);
  // Holds for each row, including those where Claude gets tools, so the harness alone is enough to
  // refuse.
  expect(chatRun.on({ harness: 'codex' }, origin)).toBe(false);
});

/**
 * Leaves out `execution`, so `completeGate` treats the run as outside a container unless a test
 * passes one.
 */
const place = (values: Partial<RunLocation>): RunLocation => ({
  norvUrl: 'http://127.0.0.1:1',
  free: () => {},
  browser: false,
  withoutComputer: null,
  computerKey: '',
  ...values,
});
/**
 * `start` fails the test, which shows that completing a gate and describing its tools only read
 * the container's fields and never start it.
 */
const container = { location: 'container', start: () => expect.fail() } as const;

/** Returns the context and the check that the apps' tools get in a chat. The check runs before each call. */
function gatewayOf(engine: WorkingChat['engine'], gate: ChatGate) {
  let gateway: { context: GatewayContext; ask: GatewayCheck } | undefined;
  // `appsTools` hands over the context and the check while it builds the tools, so this has to be
  // set first. The empty list is enough, because the tests call the check themselves.
  engine.apps.gatewayTools = (context, ask) => {
    gateway = { context, ask };
    return [];
  };
  engine.chatRun.appsTools(gate);
  // Fails here if `appsTools` never asked for the gateway's tools, rather than later on an
  // undefined context.
  return gateway ?? expect.fail();
}

test("only the owner's containers have a shell, and all containers create PDFs, also on a laptop", () => {
  const owners = workingChat();
  const { chatRun, store } = owners.engine;
  const mia = store.addUser('Mia');
  const members = chatRun.gate(owners.agent, store.newChat(owners.agent.id, null, mia), () => null);
  const stands = (gate: WorkingChat['gate'], location: Partial<RunLocation>) => {
    chatRun.located(gate, place(location));
    const { shell, noShellAnywhere, pdf } = chatRun.promptInfo(gate, false);
    return { bash: chatRun.builtin(gate).includes('Bash'), shell, noShellAnywhere, pdf };
  };
  const inside = { bash: true, shell: true, noShellAnywhere: false, pdf: true };
  expect(stands(owners.gate, { execution: container })).toEqual(inside);
  // `completionAfterEnd` makes `completeGate` treat the container as one on a node, which gets no
  // Mac folders. Shell and PDFs don't depend on it, so the result equals that of a local
  // container.
  const onNode = { ...container, completionAfterEnd: true };
  expect(stands(owners.gate, { execution: onNode })).toEqual(inside);
  // `noShellAnywhere` stays false although the member has no Bash: it follows `inContainer`, while
  // `shell` and Bash also need an owner's key.
  expect(stands(members, { execution: container })).toEqual({ ...inside, bash: false, shell: false });
  // Completes the same gate a third time. Nothing may linger from the container runs before, so
  // `completeGate` has to overwrite its fields even when there is no execution.
  expect(stands(owners.gate, {})).toEqual({ bash: false, shell: false, noShellAnywhere: true, pdf: false });
});

test('only the owner gets the account connectors', () => {
  const { engine, agent, gate } = workingChat();
  // Works although the gate already exists, because `attach` loads the agent from the store by its
  // id and does not keep the record.
  engine.store.updateAgent(agent.id, { connectors: ['Mail'] });
  const mia = engine.store.addUser('Mia');
  const members = engine.chatRun.gate(agent, engine.store.newChat(agent.id, null, mia), () => null);
  const connectors = [gate, members].map((each) => engine.chatRun.attach(each, place({}), []));
  // Undefined and not false, since `attach` leaves the key out when there are no connectors.
  expect(connectors.map(({ accountConnectors }) => accountConnectors)).toEqual([true, undefined]);
});

test('apps have an MCP server of their own until the run ends', async () => {
  const { engine, gate } = workingChat();
  expect(engine.mcp).toBeInstanceOf(McpEndpoint);
  const tool = { name: 'notion__search', description: '', inputSchema: {}, handler: async () => '' };
  // The URL exists only because the list has a tool; with an empty list `attach` registers nothing
  // and returns no `appsMcpUrl`.
  const { appsMcpUrl, release } = engine.chatRun.attach(gate, place({}), [tool]);
  expect(appsMcpUrl).toMatch(/^http:\/\/127\.0\.0\.1:1\/mcp\/[\w-]{24}$/);
  release();
});

test("reading the Mac's folders affects only the same turn", () => {
  const { engine, gate, nextTurn } = workingChat({}, { with: { computer: new FakeComputers() } });
  // The wildcard cuts the folder's name short. It still has to count, because `noteTool` searches
  // the whole input as JSON and a shell command rarely spells out the path.
  const read = () => engine.chatRun.noteTool(gate, { command: 'ls ~/Mac-Dok*' });
  read();
  // Without any Mac folder on the gate, `noteTool` returns before it looks at the input.
  expect(gate.downloads).toBe(false);
  gate.macFolders = [{ id: 'documents', label: 'Dokumente', mount: '/home/norv/Mac-Dokumente' }];
  read();
  expect(gate.downloads).toBe(true);
  nextTurn();
  // The new turn alone changes nothing on the gate. This call resets it, because `refresh` runs
  // first and finds another run key; its own path lies in the chat folder and does not set the
  // flag again.
  engine.chatRun.noteTool(gate, { file_path: join(gate.folder, 'a') });
  expect(gate.downloads).toBe(false);
});

test('after a turn, a project gets what its agent has written, and all changes only from a shell', async () => {
  const { engine, agent, chat } = workingChat();
  const { store, projects, chatRun } = engine;
  const project = testProject(store, 'prj_a', { path: 'a' });
  const person = store.chatOwner(chat.id) ?? '';
  const gate = chatRun.gate(agent, store.newChat(agent.id, project, person), () => null);
  const commit = vi.spyOn(projects, 'commit').mockResolvedValue(null);
  // Notes the same calls each time, since `commitProject` empties `gate.written` before it
  // commits. Of the four paths, the relative `c.md` counts as inside the project, while the one
  // outside and the one that was only read drop out.
  const committed = async () => {
    const note = (name: string, path: string) => chatRun.noteTool(gate, { file_path: path }, name);
    note('Write', join(projects.root, 'a/b.md'));
    note('Write', 'c.md');
    note('Write', '/elsewhere');
    note('Read', join(projects.root, 'a/read.md'));
    await chatRun.commitProject(gate);
    return commit.mock.lastCall?.[3];
  };
  expect(await committed()).toEqual(['b.md', 'c.md']);
  expect(commit.mock.lastCall?.[4]).toEqual({ requestedBy: person });
  gate.containerShell = true;
  // No list of paths means all changes. A shell can change files that no tool call names, so the
  // noted paths would be incomplete.
  expect(await committed()).toBeUndefined();
  // While a task is busy in the project, even a turn with a shell commits only its noted paths,
  // which keeps the task's unfinished changes out of this commit.
  vi.spyOn(projects, 'hasBusyTask').mockReturnValue(true);
  expect(await committed()).toEqual(['b.md', 'c.md']);
});

test('an app call sends the files that its card showed, even if it was approved late', async () => {
  // The wait ends after a millisecond, so the check answers with `PAUSE` while its card is still
  // undecided.
  const chat = workingChat({}, { daemonOptions: { waitMs: 1 } });
  const { engine, gate, card, nextTurn } = chat;
  const { context, ask } = gatewayOf(engine, gate);
  const file = {
    path: '/a',
    name: 'a.png',
    mime: 'image/png',
    size: 1,
    sha256: 'ab',
    field: 'image',
    value: 'a.png',
  };
  const call: Parameters<GatewayCheck>[0] = {
    tool: 'mcp__apps__bild__edit',
    input: { image: 'a.png' },
    classification: { effect: 'internal', title: 'Bild ändern', preview: { kind: 'fields', fields: [] } },
    rule: 'ask',
    signal: new AbortController().signal,
    files: [file],
  };
  expect(await ask(call)).toEqual({ allowed: false, message: PAUSE });
  // Copies the value, because the context outlives the turn and its `runId` has to follow the
  // current run.
  const before = context.runId;
  const { message } = card('approval');
  engine.tasks.decideApproval(message.id, { decision: 'approve' }, { kind: 'human', userId: 'usr_owner' });

  nextTurn();
  expect(context.runId).not.toBe(before);
  // Tool and input are the same and only the hash differs. The approval must not cover this, as
  // the person saw other content on the card.
  const swapped = { ...call, files: [{ ...file, sha256: 'cd' }] };
  expect(await ask(swapped)).toEqual({ allowed: false, message: PAUSE });
  nextTurn();
  // The approval is still there, so the mismatched call before has not used it up.
  expect(await ask(call)).toEqual({ allowed: true, input: call.input, files: [file] });
});

test('files with one name from two chats with an agent do not replace each other', async () => {
  const { engine, agent, chat, gate } = workingChat();
  const { store, tasks, chatRun } = engine;
  const runs: OfficeRun[] = [];
  tasks.officeTools = (run) => {
    runs.push(run);
    return [];
  };
  // Keeps the project's chat from making real commits, which this test does not need.
  engine.projects.commit = async () => null;
  const other = store.newChat(agent.id, testProject(store, 'prj_1'), OWNER_ID);
  chatRun.workTools(agent, gate);
  chatRun.workTools(
    agent,
    chatRun.gate(agent, other, () => null),
  );
  const paths = await Promise.all(
    runs.map(async ({ chat }, index) => {
      // "anstelle" is the notice that a file was replaced. It must be missing for both chats,
      // although they share the agent and the file name.
      expect(await chat?.save('Angebot.pdf', Buffer.from(`${index}`), 'create_pdf')).not.toContain(
        'anstelle',
      );
      // Takes the path from the sentence that the agent reads, so the test also covers that this
      // sentence names the right file.
      return /Gespeichert als (.*\.pdf)/.exec(chat?.done('Angebot.pdf', '') ?? '')?.[1] ?? '';
    }),
  );
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['0', '1']);
  expect(store.messages(chat.id, 9).flatMap(({ attachments = [] }) => attachments)).toHaveLength(1);

  // In one chat they do, and the agent has to know: the older one may be for another customer.
  const again = await runs[0]?.chat?.save('Angebot.pdf', Buffer.from('neu'), 'create_pdf');
  expect(again).toMatch(/^, anstelle der bisherigen Datei dieses Namens\. War die für jemand anderen, /);
});

test("two people's files of one name in a project only replace each other on purpose", async () => {
  const { engine, agent } = workingChat();
  const { store, tasks, chatRun, projects } = engine;
  const project = projects.create({ name: 'Kurse' });
  // Opens a new chat per call, so the two savers for the owner are one person in two chats. Each
  // keeps its own `office`, since the function is replaced again for every saver.
  const saver = (person: string) => {
    let office: OfficeRun | undefined;
    tasks.officeTools = (run) => {
      office = run;
      return [];
    };
    const chat = store.newChat(agent.id, project.id, person);
    chatRun.workTools(
      agent,
      chatRun.gate(agent, chat, () => null),
    );
    return (text: string) => office?.chat?.save('Kursplan.docx', Buffer.from(text), 'create_document');
  };
  const inProject = () => readFileSync(join(projects.folder(project), 'results/Kursplan.docx'), 'utf8');
  const [owner, sameOwner, mia] = [OWNER_ID, OWNER_ID, store.addUser('Mia')].map(saver);

  await owner?.('Yoga');
  expect(await sameOwner?.('Yoga um 18 Uhr')).toContain('anstelle der bisherigen Datei');
  // The first save over another person's file leaves it in place and says so. Saving again after
  // this notice counts as on purpose, so the next call replaces it.
  expect(await mia?.('Babymassage')).toContain('Sie ist geblieben');
  expect(inProject()).toBe('Yoga um 18 Uhr');
  expect(await mia?.('Yoga um 19 Uhr')).toContain('anstelle der bisherigen Datei');
  expect(inProject()).toBe('Yoga um 19 Uhr');
  // The owner's chat has saved such a file before, but not since Mia's.
  expect(await owner?.('Yoga um 20 Uhr')).toContain('Sie ist geblieben');
  expect(inProject()).toBe('Yoga um 19 Uhr');
  // Packing the history still uses the folder.
  await projects.repositories.log(project.path, 1);
});

test("a mail from a project takes the project's file, and not the agent's older copy of it", async () => {
  const { engine, agent, gate: other } = workingChat();
  const { store, tasks, chatRun, projects } = engine;
  projects.commit = async () => null;
  const chat = store.newChat(agent.id, testProject(store, 'prj_1'), OWNER_ID);
  const gate = chatRun.gate(agent, chat, () => null);
  let office: OfficeRun | undefined;
  tasks.officeTools = (run) => {
    office = run;
    return [];
  };
  chatRun.workTools(agent, gate);
  const { context, ask } = gatewayOf(engine, gate);
  // Follows the path of a real app call: find the file, mark it if a newer one exists, then check.
  // Returns the content that would be sent, or the refusal. The rule is `allow`, so a refusal can
  // only come from the file.
  const send = async (path: string) => {
    const found = context.urlFile?.(path);
    if (!found || 'error' in found) return expect.fail(found?.error);
    const planned = [{ ...found.file, field: 'file', value: path }];
    const answer = await ask({
      tool: 'mcp__apps__post__send_mail',
      input: { file: path },
      classification: { effect: 'internal', title: 'Mail', preview: { kind: 'fields', fields: [] } },
      rule: 'allow',
      signal: new AbortController().signal,
      files: context.withNewer?.(planned, {}) ?? planned,
    });
    return answer.allowed ? Buffer.from(found.data).toString() : answer.message;
  };

  expect(await office?.chat?.save('Plakat.pdf', Buffer.from('5 Euro'), 'create_pdf')).toBe(
    ' und unter results/Plakat.pdf',
  );
  // A chat in a project keeps its own copy in a subfolder named after the chat, besides the one in
  // the project's `results`.
  const copy = join(gate.folder, 'outputs', chat.id, 'Plakat.pdf');
  expect(await send(copy)).toBe('5 Euro');
  // A colleague corrects it in another chat.
  const current = join(projects.root, 'prj_1/results/Plakat.pdf');
  writeFileSync(current, '6 Euro');
  // Moves the time a minute ahead, as both files are written almost at once and might otherwise
  // not differ in age.
  utimesSync(current, new Date(), new Date(Date.now() + 60_000));
  expect(await send(copy)).toContain(`eine neuere Datei dieses Namens (${current})`);
  const [tool, input] = ['mcp__apps__post__send_mail', { file: copy }];
  const call = { runId: null, taskId: null, agentId: agent.id, chatId: chat.id, tool, input } as const;
  const approval = store.createApproval({ ...call, effect: 'internal' });
  store.setApprovalMessage(approval, store.addMessage({ chatId: chat.id, author: 'agent' }).id);
  // Ties the approval to the older content by its hash. Together with the same tool and input,
  // this lets the older copy through despite the newer file.
  store.writeSetting(approvalFilesKey(approval), JSON.stringify([{ sha256: sha256Hex('5 Euro') }]));
  store.decideApproval(approval, 'approved');
  expect(await send(copy), 'the person has approved the older one').toBe('5 Euro');
  // Uses the approval up, so the sends below have to pass without it.
  store.approvalConsumed(approval);
  expect(await send(current)).toBe('6 Euro');
  expect(await send('results/Plakat.pdf')).toBe('6 Euro');
  const attached = { files: [{ data: Buffer.from('6 Euro').toString('base64') }] };
  expect(attachmentFiles(engine, gate, ['results/Plakat.pdf'])).toMatchObject(attached);
  // The other chat has no project, so the same relative path leads to no file there.
  expect(attachmentFiles(engine, other, ['results/Plakat.pdf'])).toHaveProperty('error');
});

test('the card of a mail says if somebody has a newer version of its attachment', async () => {
  const chat = workingChat();
  const { engine, agent, gate } = chat;
  const { context, ask } = gatewayOf(engine, gate);
  const file = {
    ...{ path: '/a', name: 'Angebot.txt', mime: 'text/plain', size: 3, sha256: sha256Hex('alt') },
    ...{ field: 'attachments', value: 'Angebot.txt', modified: '2026-01-07T10:00:00.000Z' },
  };
  const corrected = await upload(engine, chat.chat.id, file.name, 'neu');
  const { store, attachments } = engine;
  // Binds the upload to a message of the agent, which is how the card can name the agent as the
  // source of the newer version.
  attachments.bind(
    [corrected],
    store.addMessage({ chatId: chat.chat.id, author: 'agent', agentId: agent.id }).id,
  );
  const files = context.withNewer?.([file], {}) ?? [];
  const mail: Preview = { kind: 'mail', to: ['bo@weber.example'], subject: 'Angebot', text: 'Anbei' };
  // Not awaited, because nobody decides on this card. The card is already there when the call
  // returns its promise, so the next statement can read it.
  void ask({
    tool: 'mcp__apps__post__send_mail',
    input: { attachments: [file.value] },
    classification: { effect: 'communicate', title: 'Mail', preview: withMailFiles(mail, files) },
    rule: 'ask',
    signal: new AbortController().signal,
    files,
  });
  expect(chat.card('approval').card).toMatchObject({
    title: 'mit älterer Datei · Mail',
    preview: { files: [{ name: file.name, newer: { by: agent.name, attachmentId: corrected.id } }] },
  });
});

test("a mail takes a finished task's file by the name in the news, and not the chat's file of that name", () => {
  const { engine, agent, chat, gate } = workingChat();
  const { store, tasks } = engine;
  const taskId = testTask(store, agent.id, chat.id);
  tasks.writeIn(agent.id, join(gate.folder, 'outputs'), 'Inventar.xlsx', 'Petersen', 'test');
  tasks.writeIn(agent.id, join(tasks.folder(agent.id, taskId), 'outputs'), 'Inventar.xlsx', 'Albers', 'test');
  // Both spellings have to reach the task's folder: the bare id, and the id relative to the chat
  // folder.
  for (const folder of [taskId, `../${taskId}`]) {
    expect(attachmentFiles(engine, gate, [`${folder}/outputs/Inventar.xlsx`])).toMatchObject({
      files: [{ name: 'Inventar.xlsx', data: Buffer.from('Albers').toString('base64') }],
    });
  }
  // A task of somebody else is as closed as by its full path.
  const mia = store.addUser('Mia');
  const foreign = testTask(store, agent.id, store.newChat(agent.id, null, mia).id);
  tasks.writeIn(agent.id, join(tasks.folder(agent.id, foreign), 'outputs'), 'a.pdf', 'Mias', 'test');
  expect(attachmentFiles(engine, gate, [`${foreign}/outputs/a.pdf`])).toHaveProperty('error');
  // The news also name the results of rounds, which lie in the round's own folder.
  const rounds = [testRound(store, OWNER_ID, [mia], [agent.id]), testRound(store, mia, [], [agent.id])];
  // The owner belongs to the first round but not to the second, which is Mia's alone, so only the
  // first round's file may be found.
  const found = rounds.map((round) => {
    const shared = testTask(store, agent.id, round);
    tasks.writeIn(agent.id, join(tasks.folder(agent.id, shared), 'outputs'), 'a.pdf', 'alle', 'test');
    return 'files' in attachmentFiles(engine, gate, [`${shared}/outputs/a.pdf`]);
  });
  expect(found).toEqual([true, false]);
});

test("office files are shown at once, and created at the run's current location", async () => {
  const { engine, agent, gate } = workingChat();
  let run: OfficeRun | undefined;
  engine.tasks.officeTools = (given) => {
    run = given;
    return [];
  };
  const written: string[] = [];
  // Records the path and writes nothing. `push` returns the new length, so the result is true, as
  // for a successful write.
  engine.tasks.writeIn = (_agent, folder, name) => written.push(join(folder, name)) > 0;
  engine.chatRun.workTools(agent, gate);
  engine.chatRun.located(gate, place({ execution: container }));
  // The tools were built before the location was known, so `execution` has to be read from the
  // gate at the time of use and not copied when the run is created.
  expect(run?.execution).toBe(container);

  const path = join(gate.folder, 'outputs/Plan.docx');
  expect(await run?.chat?.save('Plan.docx', new Uint8Array(), 'create_document')).toBe('');
  expect(written).toEqual([path]);
  const done = () => run?.chat?.done('Plan.docx', '');
  // The stub above wrote no file, so showing it fails and the agent is told to use `show` itself.
  expect(done()).toMatch(/^Gespeichert als .* ließ sich nicht anlegen — zeig die Datei mit show\.$/);
  // Now the file counts as already seen in this version, with no new attachment. The sentence then
  // tells the agent not to show it a second time.
  engine.media.showFiles = () => ({ attachments: [], seen: [{} as Attachment], dropped: [] });
  expect(done()).toBe(
    `Gespeichert als ${path}. Der Nutzer hat genau diese Fassung schon gesehen — zeig sie nur mit show, wenn er sie noch einmal sehen will.`,
  );
});

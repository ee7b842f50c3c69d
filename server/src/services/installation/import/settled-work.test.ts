/*
 * Builds pairs of temporary folders, one for the restored package's database and one for the
 * replaced installation's, and checks what `keepSettledWork` carries from the second into the
 * first. In each case both databases start from the same records and only the replaced one moves
 * on, so ids match while states differ. The first two cases go through the store and try two
 * replaced folders in turn; the last fills an older schema with plain SQL. The cases close their
 * own connections before the call, because `keepSettledWork` opens the database file itself.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { putMessage, testAgent, testTask } from '#db/store/testing.ts';
import { writeOldDb } from '#db/testing.ts';
import { insertMission, insertSteps, readMission, setMission, setStep } from '#services/missions/rows.ts';
import { keepSettledWork } from './settled-work.ts';

const open = (path: string, name = 'norv.db') => new Store(openDb(join(path, name)));

/** The folders of the new and of the replaced data. */
function folders(): { data: string; archive: string } {
  const folder = mkdtempSync(join(tmpdir(), 'norv-settled-'));
  // Runs after a failed expectation too, and also removes `before-import-2`, which the tests
  // create in the same parent. Vitest needs a running test for this, so `folders` can't be called
  // at module level.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [data, archive] = [join(folder, 'data'), join(folder, 'before-import-1')];
  for (const path of [data, archive]) mkdirSync(path);
  return { data, archive };
}

test('promises, decisions and tasks that were settled since the backup are not open again', () => {
  const { data, archive } = folders();

  const store = open(archive);
  const { workspace } = store.bootstrap();
  const { agent, chat } = testAgent(store);
  const tasks = [1, 2].map(() => testTask(store, agent.id, chat.id, { status: 'running' }));
  const [promises, approvals] = [
    [1, 2, 3].map(() => {
      const values = {
        workspaceId: workspace.id,
        agentId: agent.id,
        chatId: chat.id,
        trigger: 'time',
      } as const;
      return store.createCommitment({ ...values, text: 'Rechnung schicken', due: '2026-01-05T08:00:00Z' }).id;
    }),
    tasks.map((taskId) => {
      const values = { runId: null, taskId, agentId: agent.id, tool: 'pay', input: {} };
      const id = store.createApproval({ ...values, effect: 'money' });
      const card = { type: 'approval', approvalId: id, status: 'open' };
      const message = putMessage(store, chat.id, { card });
      // `settledRecords` finds the card through the approval's `message_id`. Without this link the
      // approval would be settled, but its card would stay open.
      store.setApprovalMessage(id, message);
      return { id, message };
    }),
  ];
  const payment = { runId: null, taskId: tasks[0] ?? null, agentId: agent.id, tool: 'pay', input: {} };
  // Approved but not yet consumed still counts as open in the package. This approval has no
  // message, so its row must be taken over even though the join finds no card.
  const unused = store.createApproval({ ...payment, effect: 'money' });
  store.decideApproval(unused, 'approved');
  const plan = { requestedBy: 'usr_owner', goal: 'Umzug', criteria: [], assumptions: [] };
  const missions = [1, 2].map(() => {
    const where = { workspaceId: workspace.id, chatId: chat.id, rationale: null, deadline: null };
    const id = insertMission(store, { ...where, ...plan });
    setMission(store, id, { status: 'waiting' });
    const step = { brief: '', agentId: agent.id, agentName: agent.name, after: [], checkpoint: false };
    insertSteps(
      store,
      id,
      ['Kündigen', 'Packen'].map((title) => ({ ...step, key: title, title })),
    );
    const check = { type: 'mission-check', missionId: id, status: 'open' };
    return { id, question: putMessage(store, chat.id, { card: check }) };
  });
  const backup = join(data, 'backup.db');
  // `VACUUM INTO` writes one complete file while the connection stays open. Whatever happens above
  // this line is in the package; what follows is known only to the replaced data.
  store.db.prepare('VACUUM INTO ?').run(backup);

  setMission(store, missions[0]?.id ?? '', { status: 'done' });
  for (const { id } of missions) {
    // The first step is finished in both missions, but only the first mission is done as well.
    // That separates a finished plan from one that goes on.
    setStep(store, readMission(store, id)?.steps[0]?.id ?? '', { status: 'done' });
  }
  store.approvalConsumed(unused);
  const [paid] = approvals;
  store.updateCommitment(promises[0] ?? '', { status: 'fulfilled' });
  // Deleting a chat or an agent does this. People restore a backup to undo it.
  store.updateCommitment(promises[1] ?? '', { status: 'cancelled', hint: 'Chat wurde gelöscht.' });
  store.updateCommitment(promises[2] ?? '', { status: 'cancelled' });
  // `expired` is neither approved nor rejected, so it doesn't count as settled and the approval
  // must be open after the restore.
  store.decideApproval(approvals[1]?.id ?? '', 'expired');
  store.decideApproval(paid?.id ?? '', 'approved', { decidedBy: 'usr_owner' });
  store.updateMessage(paid?.message ?? '', {
    card: { type: 'approval', approvalId: paid?.id, status: 'approved' } as never,
  });
  // `changedTasks` compares `updated` as text, and '9999' sorts after a timestamp of the present.
  // The other task keeps its time and must go on running.
  store.db.prepare("UPDATE tasks SET status = 'done', updated = '9999' WHERE id = ?").run(tasks[0]);
  store.db.close();

  // An older backup that somebody has tried first does not know these records.
  const tooOld = join(data, '../before-import-2');
  mkdirSync(tooOld);
  open(tooOld).db.close();
  // The second pass names a folder whose database has none of the records, yet expects the same
  // result. The settled states must therefore still be found in `before-import-1` beside it. Each
  // pass starts from a fresh copy of the package, so nothing carries over from the first.
  for (const replaced of [archive, tooOld]) {
    copyFileSync(backup, join(data, 'norv.db'));
    keepSettledWork(data, replaced);
    const restored = open(data);
    // The second promise was cancelled with a hint, which marks the end of its chat, so it is open
    // again. The third has no hint and stays cancelled.
    expect(promises.map((id) => restored.commitment(id)?.status)).toEqual(['fulfilled', 'open', 'cancelled']);
    expect(approvals.map(({ id }) => restored.approval(id)?.status)).toEqual(['approved', 'open']);
    expect(restored.approval(unused)?.consumed).toBe(true);
    expect(approvals.map(({ message }) => restored.message(message)?.card)).toMatchObject([
      { status: 'approved' },
      { status: 'open' },
    ]);
    // The first task is paused rather than done: a later `updated` only shows that something
    // happened, and a person has to look.
    expect(tasks.map((id) => restored.task(id)?.status)).toEqual(['paused', 'running']);
    expect(missions.map(({ id }) => readMission(restored, id)?.status)).toEqual(['done', 'waiting']);
    // A plan that goes on asks before it repeats a step.
    const steps = missions.map(({ id }) => readMission(restored, id)?.steps.map(({ status }) => status));
    // Settled missions are written before begun steps. The first mission is then already done, so
    // its steps are left alone; in the second, the begun step becomes `failed`.
    expect(steps).toEqual([
      ['pending', 'pending'],
      ['failed', 'pending'],
    ]);
    expect(missions.map(({ question }) => restored.message(question)?.card)).toMatchObject([
      { status: 'outdated' },
      { status: 'open' },
    ]);
    // Must be closed before the next pass copies the package over this file.
    restored.db.close();
  }
});

test('a restore repeats nothing that was done since the backup, and keeps what still waits', () => {
  const { data, archive } = folders();

  const store = open(archive);
  store.bootstrap();
  const { agent, chat } = testAgent(store);
  // `ref` is a message id here, because messages are among the causes by which `knownTurns`
  // recognises a turn.
  const wait = (of: Store, ref: string) =>
    of.addWaitingTurn({ cause: 'card', ref, agentId: agent.id, chatId: chat.id, created: '' }).nr;
  const [done, waits] = [putMessage(store, chat.id), putMessage(store, chat.id)];
  const sent = wait(store, done);
  wait(store, waits);
  /** Books costs of a new run, and returns this month's sum. */
  const spend = (eur: number) => {
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    store.bookCosts({ runId, agentId: agent.id, model: 'm', tokensIn: 1, tokensOut: 1, usd: eur, eur });
    return store.monthSpentEur();
  };
  spend(1);
  const file = join(data, 'backup.db');
  store.db.prepare('VACUUM INTO ?').run(file);
  store.removeWaitingTurn(sent);
  const spent = spend(2);
  store.db.close();
  const backup = open(data, 'backup.db');
  // Neither replaced database has a message with this id, so the turn counts as another
  // installation's and must survive.
  wait(backup, 'msg_elsewhere');
  backup.db.close();

  // A backup that somebody has tried first may be too old to contain any of these records.
  const tooOld = join(data, '../before-import-2');
  mkdirSync(tooOld);
  open(tooOld).db.close();
  for (const replaced of [archive, tooOld]) {
    copyFileSync(file, join(data, 'norv.db'));
    keepSettledWork(data, replaced);
    const restored = open(data);
    expect(restored.waitingTurns().map(({ ref }) => ref)).toEqual([waits, 'msg_elsewhere']);
    // The package holds the booking of 1 and the replaced data add the later one of 2, which gives
    // 3. The first value confirms that sum before the restore.
    expect([spent, restored.monthSpentEur()]).toEqual([3, 3]);
    restored.db.close();
  }
});

test('a backup from before the update to waiting turns opens nothing again that was settled since', () => {
  const { data, archive } = folders();
  writeOldDb(join(data, 'norv.db'), 75, (db) =>
    db.exec(`
      INSERT INTO agents (id, workspace_id, name, role, color, created) VALUES ('agt_1', 'ws_1', 'A', '', '', '');
      INSERT INTO chats (id, workspace_id, type, title, created, updated) VALUES ('cht_1', 'ws_1', 'direct', '', '', '');
      INSERT INTO messages (id, chat_id, author, text, card, created)
        VALUES ('msg_1', 'cht_1', 'agent', '', '{"type":"approval","status":"open"}', '');
      INSERT INTO runs (id, agent_id, chat_id, kind, runtime, status, start)
        VALUES ('run_1', 'agt_1', 'cht_1', 'short', 'mock', 'done', '');
      INSERT INTO costs (id, run_id, eur, created) VALUES ('cst_1', 'run_1', 1, '');
      INSERT INTO approvals (id, message_id, tool, input, effect, created)
        VALUES ('apr_1', 'msg_1', 'pay', '{}', 'money', '');
      INSERT INTO commitments (id, workspace_id, agent_id, chat_id, text, trigger, created)
        VALUES ('cmt_1', 'ws_1', 'agt_1', 'cht_1', '', 'time', '');
      INSERT INTO tasks (id, workspace_id, chat_id, agent_id, title, status, created, updated)
        VALUES ('tsk_1', 'ws_1', 'cht_1', 'agt_1', '', 'running', '', '2026');`),
  );
  // Copied before either side changes, so both have the same ids and `cst_1` as a common booking.
  // Costs after that one count as later.
  copyFileSync(join(data, 'norv.db'), join(archive, 'norv.db'));
  const updated = openDb(join(archive, 'norv.db'));
  updated.exec(`
    UPDATE approvals SET status = 'approved', consumed = 1, decided = '2027';
    UPDATE messages SET card = '{"type":"approval","status":"approved"}';
    UPDATE commitments SET status = 'fulfilled';
    UPDATE tasks SET status = 'done', updated = '2027';
    INSERT INTO costs (id, run_id, eur, created) VALUES ('cst_2', 'run_1', 2, '');`);
  updated.close();

  // The package still has its old schema at this point, since `openDb` has so far opened only the
  // archive's copy. The settled states must be written without any waiting turns to compare.
  keepSettledWork(data, archive);
  const restored = openDb(join(data, 'norv.db'));
  const value = (sql: string) => restored.prepare(sql).pluck().get();
  // One row per table is enough, as `pluck().get()` reads a single value. The task is paused
  // because '2027' sorts after '2026', and the costs are 1 + 2 = 3.
  expect([
    value('SELECT status FROM approvals'),
    value("SELECT card ->> 'status' FROM messages"),
    value('SELECT status FROM commitments'),
    value('SELECT status FROM tasks'),
    value('SELECT sum(eur) FROM costs'),
  ]).toEqual(['approved', 'approved', 'fulfilled', 'paused', 3]);
  restored.close();
});

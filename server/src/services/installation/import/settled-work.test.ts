import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { putMessage, testAgent, testTask } from '#db/store/testing.ts';
import { keepSettledWork } from './settled-work.ts';

const open = (path: string, name = 'norv.db') => new Store(openDb(join(path, name)));

/** The folders of the new and of the replaced data. */
function folders(): { data: string; archive: string } {
  const folder = mkdtempSync(join(tmpdir(), 'norv-settled-'));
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
    [1, 2].map(() => {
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
      store.setApprovalMessage(id, message);
      return { id, message };
    }),
  ];
  const backup = join(data, 'backup.db');
  store.db.prepare('VACUUM INTO ?').run(backup);

  const [paid] = approvals;
  store.updateCommitment(promises[0] ?? '', { status: 'fulfilled' });
  // Deleting a chat or an agent does this. People restore a backup to undo it.
  store.updateCommitment(promises[1] ?? '', { status: 'cancelled' });
  store.decideApproval(approvals[1]?.id ?? '', 'expired');
  store.decideApproval(paid?.id ?? '', 'approved', { decidedBy: 'usr_owner' });
  store.updateMessage(paid?.message ?? '', {
    card: { type: 'approval', approvalId: paid?.id, status: 'approved' } as never,
  });
  store.db.prepare("UPDATE tasks SET status = 'done', updated = '9999' WHERE id = ?").run(tasks[0]);
  store.db.close();

  // An older backup that somebody has tried first does not know these records.
  const tooOld = join(data, '../before-import-2');
  mkdirSync(tooOld);
  open(tooOld).db.close();
  for (const replaced of [archive, tooOld]) {
    copyFileSync(backup, join(data, 'norv.db'));
    keepSettledWork(data, replaced);
    const restored = open(data);
    expect(promises.map((id) => restored.commitment(id)?.status)).toEqual(['fulfilled', 'open']);
    expect(approvals.map(({ id }) => restored.approval(id)?.status)).toEqual(['approved', 'open']);
    expect(approvals.map(({ message }) => restored.message(message)?.card)).toMatchObject([
      { status: 'approved' },
      { status: 'open' },
    ]);
    expect(tasks.map((id) => restored.task(id)?.status)).toEqual(['paused', 'running']);
    restored.db.close();
  }
});

test('a restore repeats nothing that was done since the backup, and keeps what still waits', () => {
  const { data, archive } = folders();

  const store = open(archive);
  store.bootstrap();
  const { agent, chat } = testAgent(store);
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
    expect([spent, restored.monthSpentEur()]).toEqual([3, 3]);
    restored.db.close();
  }
});

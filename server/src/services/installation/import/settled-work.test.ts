import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { putMessage, testAgent, testTask } from '#db/store/testing.ts';
import { keepSettledWork } from './settled-work.ts';

test('promises, decisions and tasks that were settled since the backup are not open again', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-settled-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [data, archive] = [join(folder, 'data'), join(folder, 'archive')];
  for (const path of [data, archive]) mkdirSync(path);
  const open = (path: string) => new Store(openDb(join(path, 'norv.db')));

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
  store.db.prepare('VACUUM INTO ?').run(join(data, 'norv.db'));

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

  keepSettledWork(data, archive);
  const restored = open(data);
  expect(promises.map((id) => restored.commitment(id)?.status)).toEqual(['fulfilled', 'open']);
  expect(approvals.map(({ id }) => restored.approval(id)?.status)).toEqual(['approved', 'open']);
  expect(approvals.map(({ message }) => restored.message(message)?.card)).toMatchObject([
    { status: 'approved' },
    { status: 'open' },
  ]);
  expect(tasks.map((id) => restored.task(id)?.status)).toEqual(['paused', 'running']);
  restored.db.close();
});

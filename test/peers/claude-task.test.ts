import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { describe, expect, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import type { ModelReply } from '../fakes/services/model.ts';
import { hasSandbox, startSandbox } from './sandbox.ts';

const own = (name: string, input: object): ModelReply => ({ tool: { name: `mcp__norv__${name}`, input } });

describe.runIf(hasSandbox())('the real Claude command line in a task', () => {
  test('gets the tools and the answer to its question, and delivers a file', async () => {
    const sandbox = await startSandbox();
    const daemon = await sandbox.startDaemon();
    const asker = await hire(daemon, 'Ada');
    const worker = await hire(daemon, 'Ben');

    // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
    const order = { agent: 'Ben', title: 'Hotels', brief: 'Drei Hotels', then: 'Ich sage Bescheid.' };
    const inChat = [own('ask_colleague', order)];
    const inTask = [
      own('ask_question', { question: 'Welche Stadt?' }),
      { tool: { name: 'Write', input: { file_path: 'outputs/hotels.csv', content: 'Zum Löwen\n' } } },
      own('report_result', { title: 'Hotels', content: 'Anbei.', files: ['outputs/hotels.csv'] }),
    ];
    const taskRequests: string[] = [];
    sandbox.script = ({ body }) => {
      const isTask = JSON.stringify(body.system).includes('(Arbeitslauf)');
      if (isTask) taskRequests.push(JSON.stringify(body));
      return (isTask ? inTask : inChat).shift() ?? { text: 'Fertig.' };
    };
    await daemon.api('POST', `/api/chats/${asker.chat.id}/messages`, { text: 'Such Hotels' });

    const question = async () =>
      (await daemon.api<Message[]>('GET', `/api/chats/${worker.chat.id}/messages`)).body.find(
        ({ card }) => card?.type === 'question',
      );
    await expect.poll(question).toBeDefined();
    await daemon.api('POST', `/api/messages/${(await question())?.id}/answer`, { answer: 'Wien' });
    const task = async () => (await daemon.api<Task[]>('GET', '/api/tasks')).body[0];
    await expect.poll(task).toMatchObject({ status: 'done' });

    expect(taskRequests[0]).toContain('mcp__norv__create_presentation');
    expect(taskRequests[0]).toContain('Werkzeuge von Norvd: Aufträge');
    expect(taskRequests[1]).toContain('Der Nutzer antwortet: Wien');
    const file = await fetch(`${daemon.url}/api/tasks/${(await task())?.id}/file?name=outputs/hotels.csv`);
    expect(await file.text()).toBe('Zum Löwen\n');
  });

  test('goes on after its own spending cap, and stops once when the month is used up', async () => {
    const sandbox = await startSandbox();
    const daemon = await sandbox.startDaemon();
    const asker = await hire(daemon, 'Ada');
    const worker = await hire(daemon, 'Ben');
    await daemon.api('PUT', '/api/budget-settings', { monthlyEur: 0.05 });

    // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
    const order = { agent: 'Ben', title: 'Hotels', brief: 'Alle Hotels', then: 'Ich sage Bescheid.' };
    const inChat = [own('ask_colleague', order)];
    const budgets: unknown[] = [];
    sandbox.script = ({ body }) => {
      const text = JSON.stringify(body);
      if (!text.includes('(Arbeitslauf)')) return inChat.shift() ?? { text: 'Gern.' };
      budgets.push(/USD budget: \$0\/\$[\d.]+/.exec(text)?.[0]);
      return { ...own('report_step', { text: `Hotel ${budgets.length}` }), inputTokens: 10_000 };
    };
    await daemon.api('POST', `/api/chats/${asker.chat.id}/messages`, { text: 'Such alle Hotels' });

    const task = async () => (await daemon.api<Task[]>('GET', '/api/tasks')).body[0];
    await expect.poll(task).toMatchObject({
      status: 'blocked',
      hint: expect.stringMatching(/^Die Kostengrenze für .+ ist erreicht\. Erhöhe/),
    });
    // The first reply has already cost more than the first cap, after which the month still had money.
    expect(budgets.length).toBeGreaterThan(1);
    expect(budgets[0]).toBe('USD budget: $0/$0.03125');
    const { body: messages } = await daemon.api<Message[]>('GET', `/api/chats/${worker.chat.id}/messages`);
    expect(messages.filter(({ text }) => text.includes('hängen geblieben'))).toHaveLength(1);
  });
});

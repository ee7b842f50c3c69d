/** Agents at work on a live page, on a running daemon. */

import { mkdirSync } from 'node:fs';
import type { ServerEvent } from '@norv/shared/events';
import type { LiveActivity, LiveDataset, LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { answered, Installation, script } from './installation.ts';
import { ok } from './requests.ts';

/** Creates a data folder with Ada's live page `art_1`, and returns the id of her chat with the owner. */
function withPage(installation: Installation, schema: LiveSchema): string {
  mkdirSync(installation.dataDir);
  const store = new Store(openDb(installation.database));
  store.bootstrap();
  const { agent } = testAgent(store, { name: 'Ada' });
  const chatId = store.chatForAgent(agent.id, OWNER_ID)?.id ?? '';
  const values = { id: 'art_1', agentId: agent.id, chatId, title: 'Brett', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  store.setArtifactLive('art_1', schema);
  store.db.close();
  return chatId;
}

const writeStep = (name: string, value: unknown) =>
  ownToolStep('artifact_data', { id: 'art_1', name, value });

test('the viewer shows what an agent does for an instruction, and when it has finished', async () => {
  const installation = new Installation();
  const chatId = withPage(installation, { datasets: { preise: {} } });
  const daemon = await installation.start();
  const socket = await daemon.socket();
  const activity = async (state: string, label?: string): Promise<LiveActivity> => {
    const event = await socket.next<ServerEvent>(
      (message) =>
        message.type === 'artifact.activity' &&
        message.activity.state === state &&
        (!label || message.activity.label === label),
    );
    if (event.type !== 'artifact.activity') throw new Error('unreachable');
    return event.activity;
  };
  const instruct = (...steps: string[]) => {
    const { text } = script('Neue Preise', ...steps);
    return ok(daemon, 'POST', '/api/artifacts/art_1/instruct', { text });
  };

  await instruct(writeStep('preise', [1, 2]), '#say Erledigt');
  await activity('working', 'liest das Artefakt');
  await activity('working', 'aktualisiert preise');
  expect(await activity('idle')).toMatchObject({ agentName: 'Ada', reply: 'Erledigt' });
  expect(await ok<LiveDataset>(daemon, 'GET', '/api/artifacts/art_1/data/preise')).toMatchObject({
    value: [1, 2],
    origin: 'agent',
  });

  await instruct('#hang');
  await activity('working', 'liest das Artefakt');
  await ok(daemon, 'POST', `/api/chats/${chatId}/stop`);
  expect(await activity('idle')).toMatchObject({ reply: null });
  await instruct('#fail crash');
  await activity('working', 'liest das Artefakt');
  await activity('idle');
  expect(await ok(daemon, 'GET', '/api/artifacts/art_1/live')).toMatchObject({ activities: [] });
});

test("an edit wakes the agent, which answers in the page's data, and the page's rate limit survives a kill", async () => {
  const installation = new Installation();
  const { text: instruction } = script('Rechne', writeStep('summe', 42), '#say Die Summe ist neu');
  const chatId = withPage(installation, {
    datasets: { zahlen: { writable: 'user' }, summe: {} },
    actions: { los: { instruction: 'Nichts' } },
    triggers: { summe: { when: { dataset: 'zahlen', changed: true }, instruction } },
  });
  const daemon = await installation.start();
  await ok(daemon, 'PUT', '/api/artifacts/art_1/data/zahlen', { value: [20, 22] });
  await answered(daemon, chatId, 'Die Summe ist neu');
  expect(await ok(daemon, 'GET', '/api/artifacts/art_1/data/summe')).toMatchObject({ value: 42 });

  const start = (caller: typeof daemon) => caller.api('POST', '/api/artifacts/art_1/actions/los');
  for (let count = 0; count < 6; count++) expect((await start(daemon)).status).toBe(200);
  await daemon.kill('SIGKILL');
  expect(await start(await installation.start())).toMatchObject({
    status: 429,
    body: { error: 'Zu viele Anstöße in kurzer Zeit — warte eine Minute.' },
  });
});

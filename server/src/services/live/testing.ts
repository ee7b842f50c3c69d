import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { onTestFinished, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { testEngine } from '#engine/testing.ts';
import type { SaveInput } from '#services/artifacts/types.ts';
import { userWrite, writeDataset } from './datasets/write.ts';
import { normalizeSchema } from './schema.ts';

/** A page that shows all of its datasets. */
const PAGE = "<p>Seite</p><script>norv.subscribe('*', console.log)</script>";

/** Saves a live page with its file, in the name of an agent of the owner. Returns the artifact. */
export async function saveLivePage(
  engine: Engine,
  schema: object,
  { content = PAGE, title = 'Brett', artifactId }: Partial<SaveInput> = {},
): Promise<Artifact> {
  const { store } = engine;
  const agentId = store.agents()[0]?.id ?? testAgent(store).agent.id;
  const location = { chatId: store.chatForAgent(agentId, OWNER_ID)?.id ?? '', taskId: null };
  const page = { content, title, artifactId, kind: 'html', live: true } as const;
  const saved = await engine.artifacts.save(agentId, location, { ...page, schema: normalizeSchema(schema) });
  return saved.artifact;
}

/** An engine with the agent Ada and her HTML artifact `art_1`. It is live if a schema is given. */
export function liveScene(schema?: LiveSchema) {
  const test = testEngine();
  const { engine } = test;
  const { store, live } = engine;
  const { agent, chat } = testAgent(store);
  const values = { id: 'art_1', agentId: agent.id, chatId: chat.id, title: 'Brett', path: '/1', bytes: 1 };
  store.createArtifact({ ...values, kind: 'html' });
  if (schema) live.enable('art_1', schema);
  return {
    ...test,
    ...{ store, live, chat, ada: agent.id },
    addAgent: (name: string) => testAgent(store, { name }).agent.id,
    /** Writes as Ada. */
    write: (name: string, value: unknown, op: 'set' | 'merge' | 'append' = 'set') =>
      writeDataset(live, 'art_1', name, op, value, { origin: 'agent', actor: agent.id }),
    passSeconds(seconds: number) {
      test.clock.now = new Date(test.clock.now.getTime() + seconds * 1000);
    },
  };
}

/** Like `liveScene`, but wake-ups of agents are only recorded. `pass` moves the clock and all timers. */
export function wakeScene(schema: LiveSchema) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const scene = liveScene(schema);
  const { engine } = scene;
  const woken: { agentId: string; text: string; chain?: string[] | undefined }[] = [];
  engine.wake = (agentId, cause, { take, onEnd } = {}) => {
    const reason = take ? take() : cause;
    if (reason?.kind === 'artifact') woken.push({ agentId, text: reason.trigger, chain: reason.chain });
    onEnd?.({ kind: 'ok' });
  };
  const busy = new Set<string>();
  let quarters = 0;
  engine.agentBusy = (agentId) => busy.has(agentId);
  return {
    ...scene,
    woken,
    busy,
    /** Writes as the person in the viewer. */
    edit: (name: string, value: unknown) => userWrite(scene.live, 'art_1', name, value, { origin: 'user' }),
    pass(seconds: number) {
      for (let step = 0; step < seconds * 4; step++) {
        scene.passSeconds(0.25);
        vi.advanceTimersByTime(250);
        quarters++;
        // The heartbeat does this each minute.
        if (quarters % 240 === 0 && engine.store.db.open) engine.waiting.offer();
      }
    },
  };
}

import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { CallServerMessage } from '@norv/shared/call/protocol';
import type { AppState } from '@norv/shared/records/state';
import { WebSocket } from 'ws';
import type { TestDaemon } from '../test/daemon/start.ts';
import { startSpeech, tone } from '../test/fakes/services/speech.ts';
import { alternate, type Benchmark, type Reading } from './benchmark.ts';
import { startBaseline, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';
import { deferred } from './people.ts';

const TIMES = 200;
const HANDS_FREE_TIMES = 20;
const THINK_PAUSE_MS = 1200;

/**
 * Measures the time from the end of a person's utterance in a call to the first sound of the answer. Recognition,
 * model and voice answer at once, so this is the daemon's own share. In a hands-free call, the pause that ends an
 * utterance comes on top.
 */
export const firstSound: Benchmark = {
  name: 'first sound',
  async measure() {
    const speech = await startSpeech();
    speech.sound = () => tone('').subarray(0, 480);
    const env = {
      NORV_RUNTIME: 'claude-cli',
      NORV_CLAUDE_BIN: fileURLToPath(new URL('fake-claude.mjs', import.meta.url)),
      CLAUDE_CODE_OAUTH_TOKEN: 'token',
      NORV_OPENAI_URL: speech.url,
    };
    try {
      const { dataDir } = await filledFolder();
      const own = await startBuilt({ dataDir, env });
      await own.api('PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
      const { body } = await own.api<AppState>('GET', '/api/state');
      const [agent] = body.agents;
      const ownCall = await openCall(own, `/api/agents/${agent?.id}/call`);
      const baselineCall = await openCall(await startBaseline({ dataDir, env }), '/');
      const say = { type: 'speech-end', durationMs: 1000 };
      const held = await alternate(
        TIMES,
        () => ownCall({ ...say, manual: true }),
        () => baselineCall(say),
      );
      const handsFree: number[] = [];
      for (let i = 0; i < HANDS_FREE_TIMES; i++) handsFree.push((await ownCall(say)) - THINK_PAUSE_MS);
      return [
        { name: 'call: words to first sound', unit: 'ms', ...held, under: { median: 10, p99: 30 } },
        { name: 'call: think pause to first sound', unit: 'ms', values: handsFree, under: { max: 30 } },
      ] satisfies Reading[];
    } finally {
      speech.close();
    }
  },
};

/** Returns a function that plays one utterance and gives the milliseconds from its end to the first sound. */
async function openCall(daemon: TestDaemon, path: string): Promise<(end: object) => Promise<number>> {
  const socket = new WebSocket(daemon.url.replace('http', 'ws') + path);
  const isBaseline = path === '/';
  let sound = deferred<number>();
  let turnEnd = deferred<void>();
  socket.on('message', (data: Buffer, isBinary) => {
    if (isBinary) sound.resolve(performance.now());
    const isEnd = !isBinary && (JSON.parse(data.toString()) as CallServerMessage).type === 'turn-end';
    if (isEnd || isBaseline) turnEnd.resolve();
  });
  await once(socket, 'open');
  // Wait until the agent's greeting has ended.
  if (!isBaseline) await turnEnd.value;
  return async (end) => {
    [sound, turnEnd] = [deferred<number>(), deferred<void>()];
    socket.send(JSON.stringify({ type: 'speech-start' }));
    socket.send(Buffer.alloc(4800));
    const begun = performance.now();
    socket.send(JSON.stringify(end));
    const firstSoundMs = (await sound.value) - begun;
    await turnEnd.value;
    return firstSoundMs;
  };
}

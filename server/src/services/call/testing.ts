import { onTestFinished } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import type { MockScript } from '#runtime/mock/script.ts';
import { openCall } from '../../../../test/daemon/call.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { startSpeech, tone } from '../../../../test/fakes/services/speech.ts';

export interface CallTestOptions {
  /** The mock runtime's answers to the person. */
  script?: MockScript;
  thinkPauseMs?: number;
  /** Milliseconds of sound per character. */
  msPerCharacter?: number;
  /** Start without any speech service. */
  withoutSpeech?: boolean;
  toolUseIds?: boolean;
}

/** Starts a server with an agent to call. A local stand-in replaces the provider of recognition and voices. */
export async function callServer(options: CallTestOptions = {}) {
  const { script, thinkPauseMs = 40, msPerCharacter = 1, withoutSpeech = false, toolUseIds = true } = options;
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  speech.sound = (text) => Buffer.alloc(text.length * msPerCharacter * 48, tone(''));
  const runtime = new MockAdapter(0, script);
  runtime.toolUseIds = toolUseIds;
  const server = await startWithPeople({
    runtime,
    daemonOptions: {
      callThinkPauseMs: thinkPauseMs,
      openAi: { url: speech.url, ...(!withoutSpeech && { key: 'sk-test' }) },
    },
  });
  const { agent, chat } = testAgent(server.engine.store, { name: 'Ada' });
  const call = (query = '') => {
    const opened = openCall(server.url, agent.id, speech, { query });
    onTestFinished(() => opened.close());
    return opened;
  };
  return { ...server, speech, runtime, agent, chat, call };
}

/*
 * Runs `Detection` over a real WebSocket against a local speech service that each test can make
 * silent, refuse or hang up. `calling` builds the detection for one test and collects its
 * subtitles, its warnings and the files that it hands over for transcription. A result of the form
 * `Datei 1` therefore shows that an utterance fell back to its file, while other texts came from
 * the stream. Most tests speak `SHORT` first, so that the connection is open before the part that
 * matters.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type FakeSpeech, startSpeech, tone } from '../../../../test/fakes/services/speech.ts';
import { readWav } from './audio/wav.ts';
import { Detection } from './detection.ts';
import type { Speech } from './speech.ts';

const KEY = 'sk-geheim';
/** Three utterances that differ in their length. */
const [SHORT, MIDDLE, LONG] = ['', 'Guten Tag', 'Guten Tag zusammen'].map(tone) as [Buffer, Buffer, Buffer];

let service: FakeSpeech;
beforeEach(async () => {
  service = await startSpeech();
  return () => service.close();
});

function calling({ key = KEY as string | null } = {}) {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const subtitles: string[] = [];
  const files: { seconds: number | undefined; language: string | undefined; key: unknown }[] = [];
  // Numbers its replies, so a result also tells in which order the files were handed over.
  const speech: Pick<Speech, 'openAiKey' | 'transcript' | 'realtime'> = {
    openAiKey: vi.fn(() => key),
    realtime: { url: service.url.replace('http', 'ws'), model: 'hört-mit' },
    async transcript(data, _name, _mime, language, heldKey) {
      // Counts samples of two bytes each, hence the expected `sound.length / 2`.
      files.push({ seconds: readWav(data)?.samples.length, language, key: heldKey });
      return { status: 'ok', text: `Datei ${files.length}` };
    },
  };
  const detection = new Detection(speech, (text) => subtitles.push(text), { language: () => 'fr' });
  onTestFinished(() => {
    detection.close();
    warnings.mockRestore();
  });
  /** Speaks in pieces of a tenth of a second, and returns before the recognition is done. */
  const say = (sound: Buffer) => {
    const utterance = detection.begin();
    for (let start = 0; start < sound.length; start += 4_800) {
      utterance.append(sound.subarray(start, start + 4_800));
    }
    // On an open connection `finish` sends the commit before it returns its promise, so two calls
    // in one `Promise.all` are both waiting for the service.
    return utterance.finish();
  };
  return { detection, say, subtitles, files, speech, warnings };
}

const heard = (text: string) => ({ status: 'ok', text });

describe('an utterance', () => {
  it('that begins before the connection is open is sent whole, and later ones are streamed', async () => {
    const { say, subtitles, speech } = calling();
    service.transcripts = ['Guten Tag zusammen', 'Eins', 'Zwei'];
    expect(await say(LONG)).toEqual(heard('Guten Tag zusammen'));
    expect(subtitles).toEqual(['Guten ', 'Guten Tag ', 'Guten Tag zusammen']);
    // Emptying the list here lets the check for `clear` below see only the streamed utterances.
    const [update, ...first] = service.messages.splice(0);
    expect([update, ...first.map(verb)]).toEqual(['session.update', 'clear', 'append', 'commit']);

    // The next utterance begins in the same tick, so the first commit must already be on its way.
    expect(await Promise.all([say(MIDDLE), say(SHORT)])).toEqual([heard('Eins'), heard('Zwei')]);
    expect(service.utterances).toEqual([LONG, MIDDLE, SHORT]);
    expect(service.messages.map(verb)).not.toContain('clear');
    // The key is kept after the first lookup, so later utterances do not ask for it again.
    expect(speech.openAiKey).toHaveBeenCalledOnce();
  });

  it('that was only a noise leaves no sound in the stream', async () => {
    const { detection, say } = calling();
    // Opens the connection, without which the cough would never be streamed and there would be
    // nothing to clear.
    await say(SHORT);
    const cough = detection.begin();
    cough.append(SHORT);
    cough.discard();
    // Sound that arrives after `discard` must be ignored, or it would become the start of the next
    // utterance.
    cough.append(SHORT);
    await say(MIDDLE);
    expect(service.utterances).toEqual([SHORT, MIDDLE]);
  });

  it('of silence has no text and leaves the stream usable', async () => {
    const { say, files } = calling();
    await say(SHORT);
    service.hearsSilence = true;
    expect(await say(MIDDLE)).toEqual(heard(''));
    service.hearsSilence = false;
    expect(await say(MIDDLE)).toEqual(heard('Hallo'));
    expect(files).toEqual([]);
  });

  it('opens a new connection if the service has closed the old one', async () => {
    const { say, files } = calling();
    await say(SHORT);
    // A connection lost between utterances costs nothing: the next `begin` opens another. Lost
    // during a commit, it ends streaming for the rest of the call.
    await service.closeSockets();
    expect(await say(MIDDLE)).toEqual(heard('Hallo'));
    expect(service.requests).toHaveLength(2);
    service.closesAtCommit = true;
    expect(await say(MIDDLE)).toEqual(heard('Datei 1'));
    expect(files).toHaveLength(1);
  });
});

describe('without a usable stream', () => {
  it('utterances that wait for a silent service are transcribed from their files, in order', async () => {
    const { say, files, warnings } = calling();
    await say(SHORT);
    service.stalled.add('realtime');
    // No fake timers here, so this takes the 4 seconds of `COMMIT_TIMEOUT_MS`. The first timeout
    // rejects both waiting utterances.
    expect(await Promise.all([say(MIDDLE), say(LONG)])).toEqual([heard('Datei 1'), heard('Datei 2')]);
    service.stalled.clear();
    // The service answers again, but the stream stays unused once it has failed.
    await say(SHORT);
    const file = (sound: Buffer) => ({ seconds: sound.length / 2, language: 'fr', key: KEY });
    expect(files).toEqual([MIDDLE, LONG, SHORT].map(file));
    expect(warnings.mock.calls).toEqual([
      [expect.stringContaining('weiter per Abschrift — Zeitüberschreitung der Erkennung')],
    ]);
  });

  it('a refusal is logged without the key', async () => {
    const { say, warnings } = calling();
    service.refusesFrom = { realtime: 1 };
    expect(await say(MIDDLE)).toEqual(heard('Datei 1'));
    expect(warnings.mock.calls).toEqual([[expect.stringContaining('provided: Bearer •••')]]);
  });

  it('no connection is opened without a key', async () => {
    const { say } = calling({ key: null });
    expect(await say(MIDDLE)).toEqual(heard('Datei 1'));
    expect(service.requests).toEqual([]);
  });

  it('an utterance that waits at the end of the call is transcribed', async () => {
    const { say, detection } = calling();
    await say(SHORT);
    service.stalled.add('realtime');
    const last = say(MIDDLE);
    // The closing socket rejects the waiting commit, which leads to the file.
    detection.close();
    expect(await last).toEqual(heard('Datei 1'));
  });
});

it('an endless utterance is kept only up to the size of a voice memo', async () => {
  const { detection, files } = calling({ key: null });
  const utterance = detection.begin();
  const minute = Buffer.alloc(2 * 24_000 * 60);
  for (let i = 0; i < 20; i++) utterance.append(minute);
  await utterance.finish();
  // Nine of the 20 minutes remain: 9 × 2,880,000 bytes / 2 = 12,960,000 samples.
  expect(files[0]?.seconds).toBe((9 * minute.length) / 2);
});

/**
 * The part after the last dot: `input_audio_buffer.commit` becomes `commit`.
 */
function verb(type: string): string | undefined {
  return type.split('.').at(-1);
}

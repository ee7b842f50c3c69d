/*
 * Runs a `TtsSession` on a fake synthesis and compares the exact order of its events. A helper
 * attaches the listeners before anything is sent and flattens each event into a string, so one
 * array shows sound, sentence ends, failures and the end in sequence. The words of a sentence
 * control the fake: it can yield, fail or hang until the session is cancelled.
 */
import { expect, it } from 'vitest';
import { type Synthesis, TtsSession } from './tts-session.ts';

const OPTIONS = { voice: 'anna', language: 'de' };

/** A synthesis that yields each word as one piece. "…" waits until the session is cancelled, and "!" fails. */
const speakWords: Synthesis = async function* (text, _options, signal) {
  for (const word of text.split(' ')) {
    if (word === '!') throw new Error('Kontingent aufgebraucht');
    // The abort rejects this promise, so the generator throws inside the session. As the signal is
    // aborted by then, no `failed` event may follow.
    if (word === '…') await new Promise((_, reject) => signal.addEventListener('abort', reject));
    yield Buffer.from(word);
  }
};

function recorded(fromNr?: number) {
  const session = new TtsSession(speakWords, OPTIONS, fromNr);
  const events: string[] = [];
  session.on('audio', (sentence, pcm) => events.push(`${sentence} ${pcm}`));
  session.on('sentence-end', (sentence) => events.push(`${sentence} end`));
  session.on('failed', ({ message }) => events.push(message));
  const ended = new Promise<void>((resolve) => {
    session.on('end', () => {
      events.push('end');
      resolve();
    });
  });
  return { session, events, ended };
}

it('speaks sentences one after another and then ends', async () => {
  const { session, events, ended } = recorded(4);
  // The two spaces make `split` yield an empty word between "Guten" and "Tag". Its empty buffer
  // must not appear as an `audio` event.
  expect([session.send('Guten  Tag'), session.send('Ja')]).toEqual([5, 6]);
  session.close();
  expect(session.send('zu spät')).toBe(7);
  await ended;
  expect(events).toEqual(['5 Guten', '5 Tag', '5 end', '6 Ja', '6 end', 'end']);
});

it('ends at once when there is nothing to say', () => {
  const { session, events } = recorded();
  session.close();
  // `close` has already emitted `end` synchronously, so this call must not emit a second one.
  session.cancel();
  expect(events).toEqual(['end']);
});

it('drops the rest when a sentence fails, and can go on afterwards', async () => {
  const { session, events, ended } = recorded();
  // "Drei" takes number 3 although it is dropped, which is why "Vier" is spoken as 4.
  for (const text of ['Eins', 'Zwei ! mehr', 'Drei']) session.send(text);
  await new Promise((resolve) => session.once('failed', resolve));
  session.send('Vier');
  session.close();
  await ended;
  const expected = ['1 Eins', '1 end', '2 Zwei', 'Kontingent aufgebraucht', '4 Vier', '4 end', 'end'];
  expect(events).toEqual(expected);
});

it('reports nothing after it was cancelled', async () => {
  const { session, events } = recorded();
  session.send('Moment …');
  session.send('nie');
  await new Promise((resolve) => session.once('audio', resolve));
  session.cancel();
  session.cancel();
  expect(events).toEqual(['1 Moment', 'end']);
  // Gives the rejected generator time to unwind, so a late event would show up in the count.
  await new Promise(setImmediate);
  expect(events).toHaveLength(2);
});

/*
 * Checks the text helpers behind a spoken German conversation: cutting a streamed answer into
 * pieces, sorting short utterances, and wording what was heard or broken off. The tests are mostly
 * tables of an input and its exact result. Where a loop walks such a table, the input text often
 * stands on both sides of the comparison, so that a failure shows which row broke. The tests share
 * no state.
 */
import { expect, it } from 'vitest';
import { SentenceChunker, speakable } from './chunker.ts';
import {
  isBackchannel,
  isFarewell,
  isStop,
  isThinkingSound,
  soundsUnfinished,
  withoutFarewell,
  yesNo,
} from './rules.ts';
import { atWordBoundary, interruptedMarker, transcriptText, unheardActionsMarker } from './texts.ts';

// The periods in "3.5", "3. Mai" and "z. B." end no piece. The comma after the sixth of fourteen
// words does cut, whereas sixteen words without punctuation stay whole. Bold marks go but the
// asterisk in "3*250" stays, and a line that holds just a link leaves no piece.
it.each<[text: string, pieces: string[]]>([
  [
    'Das sind 3.5 Meter. Am 3. Mai, z. B. abends! Gut',
    ['Das sind 3.5 Meter.', 'Am 3. Mai, z. B. abends!', 'Gut'],
  ],
  [
    'Ja. Das ist gut. Schön. Sagte er „Nein!“ Dann',
    ['Ja.', 'Das ist gut. Schön.', 'Sagte er „Nein!“', 'Dann'],
  ],
  [
    'eins zwei drei vier fünf sechs, sieben acht neun zehn elf zwölf dreizehn vierzehn',
    ['eins zwei drei vier fünf sechs,', 'sieben acht neun zehn elf zwölf dreizehn vierzehn'],
  ],
  ['a-b c d e f g h i j k l m n o p q', ['a-b c d e f g h i j k l m n o p q']],
  ['Wann? 12. Mai passt.\n- 20. Mai: Probe\n', ['Wann?', '12. Mai passt.', '20. Mai: Probe']],
  ['- **Rechnung**: [hier](https://x.example/a)\nhttps://x.example\n', ['Rechnung: hier']],
  [
    'Angebot_Maier_2026.pdf an a_b_c@x.example: **3*250 €** und 2*100 €',
    ['Angebot_Maier_2026.pdf an a_b_c@x.example: 3*250 € und 2*100 €'],
  ],
])('cuts a streamed answer into sentences: %s', (text, pieces) => {
  const chunker = new SentenceChunker();
  // Spreading the string pushes one character at a time, so a decision that depends on the next
  // letter has to wait for a later push.
  const streamed = [...text].flatMap((letter) => chunker.push(letter));
  // `flush` hands over the text that no push has released; the filter drops an empty remainder.
  expect([...streamed, chunker.flush()].filter(Boolean)).toEqual(pieces);
});

it('takes linear time for long texts', () => {
  const started = process.cpuUsage();
  // Openers such as `[a](` repeated without a closing part would make a backtracking pattern take
  // quadratic time.
  for (const text of ['.', '![', '`', '*', '\n ', 'a', '[a](']) speakable(text.repeat(50_000));
  const chunker = new SentenceChunker();
  chunker.push('.'.repeat(100_000));
  // These pushes add 120,000 characters without a break. Scanning all of them again on every push
  // would visit about 1.2 billion characters.
  for (let i = 0; i < 20_000; i++) chunker.push('abcdef');
  // `cpuUsage` counts microseconds, so the limit is two seconds of computing time. Time spent
  // waiting for other processes does not count.
  expect(process.cpuUsage(started).user).toBeLessThan(2_000_000);
});

it('recognises acknowledgements, hesitations, decisions and unfinished sentences', () => {
  // The columns are independent: "hm" is true in three of them. In the last one, null means that
  // no decision was heard, which differs from a no: "ja klar" acknowledges without deciding.
  const cases: [
    text: string,
    backchannel: boolean,
    thinking: boolean,
    unfinished: boolean,
    yes: boolean | null,
  ][] = [
    ['', true, false, false, null],
    ['Mhm, okay.', true, false, false, null],
    ['ja ja ja ja', false, false, false, null],
    ['ach so genau', false, false, false, null],
    ['Ähm.', false, true, false, null],
    ['hm', true, true, true, null],
    ['Ich möchte, dass', false, false, true, null],
    ['Ich meine –', false, false, true, null],
    ['Also, das wars.', false, false, false, null],
    ['Komm zur Grund', false, false, false, null],
    ['Ja, mach das.', false, false, false, true],
    ['Okay bitte', false, false, false, true],
    ['Nein danke', false, false, false, false],
    ['nee, lass mal', false, false, false, null],
    ['ja klar', true, false, false, null],
  ];
  for (const [text, ...expected] of cases) {
    // The comparison goes by position, so this order must match the columns of `cases`.
    const understood = [isBackchannel(text), isThinkingSound(text), soundsUnfinished(text), yesNo(text)];
    expect([text, ...understood]).toEqual([text, ...expected]);
  }
});

it('tells plain stops and goodbyes from all words that only the agent can understand', () => {
  // Each key is the one meaning its texts must have, and `other` stands for neither. A stop wins
  // over a goodbye in the same sentence, as in "Danke stopp tschüss".
  const cases = {
    farewell: [
      'Danke, tschüß!',
      'Danke schön, Ada, ich muss los, tschüss!',
      'Vielen lieben Dank, bis dann!',
      "Mach's gut, ciao, schönen Abend noch!",
    ],
    stop: ['Halt!', 'Nein, stopp!', 'Danke stopp tschüss', 'Ada, stopp bitte, tschüss!'],
    other: [
      '',
      'Ada!',
      'Super, danke, tschüss!',
      'Bis Freitag, danke!',
      'Okay.',
      'Nein!',
      'Nein danke, tschüss!',
      'Warte, stopp!',
      'Halt, noch was: mit Skonto.',
      'Halt mir den Freitag frei.',
      'Sag Otto danke.',
    ],
  };
  for (const [meaning, texts] of Object.entries(cases)) {
    for (const text of texts) {
      // Both rules are asked about every text, so one that matches both gives two entries and
      // fails.
      const known = [isFarewell(text, 'Ada') && 'farewell', isStop(text, 'Ada') && 'stop'].filter(Boolean);
      expect([text, ...known]).toEqual([text, ...(meaning === 'other' ? [] : [meaning])]);
    }
  }
  expect(yesNo(withoutFarewell('Ja, danke, Ada, tschüss!', 'Ada'))).toBe(true);
});

it('cuts what was heard back to whole words', () => {
  const said = "Hallo Welt, wie geht's";
  // "Hallo We" ends inside "Welt" and falls back to "Hallo", while "Hal" holds no whole word at
  // all. " anders " does not occur in `said` and is just trimmed.
  const cases = [
    ['Hallo We', 'Hallo'],
    ['Hallo Welt,', 'Hallo Welt,'],
    ['Hal', ''],
    ['  ', ''],
    [said, said],
    [' anders ', 'anders'],
  ] as const;
  for (const [heard, expected] of cases) expect(atWordBoundary(said, heard)).toBe(expected);
});

it('tells the agent which part was heard, and names its tools without other text', () => {
  const tools = ['mcp__norv__create_task', 'mcp__norv__create_task', 'remember', 'mcp__apps__gmail__send'];
  // Of the 200 characters heard, the last 140 are quoted behind an ellipsis.
  expect(interruptedMarker(`${'x'.repeat(60)}${'y'.repeat(140)}`)).toContain(`„…${'y'.repeat(140)}“`);
  // The part up to the last double underscore is dropped, and the repeated tool is named once. A
  // name with unexpected characters, as in the next check, becomes "unbekannt".
  expect(interruptedMarker('', tools)).toContain(
    '(Werkzeuge: create_task, remember, send). Was davon wirklich lief',
  );
  expect(unheardActionsMarker(['<ä>'])).toContain('(Werkzeuge: unbekannt)');
});

it('writes a transcript with a line per speaker', () => {
  const time = '2026-01-01T00:00:00.000Z';
  expect(transcriptText([], 'Ada', '0:07')).toBe('Anruf · 0:07');
  // The last two arguments replace the default heading "Anruf" and name the human speaker. The
  // unheard rest follows the interruption mark on the same line.
  expect(
    transcriptText(
      [
        { role: 'human', text: 'Wie spät?', time },
        { role: 'agent', text: 'Es ist', interrupted: true, unheard: 'acht.', time },
      ],
      'Ada',
      '1:00',
      'Zuruf',
      'Olga',
    ),
  ).toBe('Zuruf · 1:00\nOlga: Wie spät?\nAda: Es ist [unterbrochen] acht.');
});

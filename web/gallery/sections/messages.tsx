/*
 * Tries out the message scroller with made-up messages that can grow at both ends. `Messages`
 * holds the range of numbers and a growing answer, and its buttons add older messages, a new one
 * or more text. `Message` derives its look and its words from its number alone.
 */
import { useState } from 'react';
import { Button } from '../../src/ui/controls/button.tsx';
import { MessageScroller, ScrollerItem } from '../../src/ui/layout/scroller.tsx';
import { numbers, Sample } from '../sample.tsx';

const WORDS =
  'Die Belege vom Oktober sind vollständig und ich habe sie den Buchungen zugeordnet Zwei Rechnungen fehlen noch'.split(
    ' ',
  );

/**
 * Gives the same words for the same seed, so a message keeps its text across renders. The length
 * is 6 to 45 words: seed 4 gives 52 % 40 = 12, so 18 words from `WORDS[4]` on, wrapping at the
 * end. The seed must not be negative, or the index would miss the list; hence `Math.abs` in
 * `Message`.
 */
function sentence(seed: number): string {
  return Array.from(
    { length: 6 + ((seed * 13) % 40) },
    (_, index) => WORDS[(seed + index) % WORDS.length],
  ).join(' ');
}

export function Messages() {
  // Falls by 100 at a time and so turns negative. Keys are the numbers themselves, so rows already
  // shown keep their state when older ones come in front.
  const [first, setFirst] = useState(0);
  const [last, setLast] = useState(30);
  // Its length is the next seed: empty text gives 0 and so six words. While empty, no item is
  // drawn.
  const [answer, setAnswer] = useState('');
  return (
    <Sample name="Beginnt am Ende, folgt dort dem Neuen und hält sonst die Zeile, die man liest" wide>
      <div className="flex h-96 max-w-2xl flex-col rounded-card border border-line">
        <MessageScroller label="Nachrichten">
          <div className="flex flex-col gap-4 p-4">
            {numbers(first, last).map((number) => (
              <Message key={number} number={number} />
            ))}
            {answer && <ScrollerItem id="answer">{answer}</ScrollerItem>}
          </div>
        </MessageScroller>
      </div>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button size="sm" onClick={() => setFirst(first - 100)}>
          100 ältere
        </Button>
        <Button size="sm" onClick={() => setLast(last + 1)}>
          Eine neue
        </Button>
        <Button size="sm" onClick={() => setAnswer(`${answer} ${sentence(answer.length)}.`)}>
          Antwort wächst
        </Button>
      </div>
    </Sample>
  );
}

function Message({ number }: { number: number }) {
  const [open, setOpen] = useState(false);
  // Also holds below zero: -4 % 4 is -0, which equals 0.
  const own = number % 4 === 0;
  return (
    <ScrollerItem
      id={`m-${number}`}
      anchor={own}
      className={own ? 'ml-auto max-w-[80%] rounded-bubble bg-quiet px-3.5 py-2' : undefined}
    >
      <p>
        {number}: {sentence(Math.abs(number))}.
      </p>
      {!own && (
        <Button variant="link" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Weniger anzeigen' : 'Alles anzeigen'}
        </Button>
      )}
      {open && <p className="mt-2 h-80 rounded-card bg-quiet p-3 text-ui">Einzelheiten</p>}
    </ScrollerItem>
  );
}

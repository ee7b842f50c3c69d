/** A chat that has gone on for months, for the browser tests and the bench. */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import type { Card } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../../server/src/db/open.ts';
import { id } from '../../server/src/db/store/core.ts';
import { Store } from '../../server/src/db/store/index.ts';

/**
 * Messages are dated backwards from the moment of writing, so 2,000 of them at two-hour steps
 * reach back 4,000 hours, or about 166 days.
 */
const LENGTH = 2000;
const HOURS_APART = 2;

/** The environment of a daemon whose agents use the stand-in that can write an endless answer. */
export const RECITING = {
  NORV_RUNTIME: 'claude',
  NORV_CLAUDE_BIN: join(import.meta.dirname, 'claude.mjs'),
  CLAUDE_CODE_OAUTH_TOKEN: 'token',
};

export interface LongChat {
  chatId: string;
  /** Oldest first. */
  messageIds: string[];
  /** A message that the agent answers with Markdown of all kinds, until it is stopped. */
  askForEndlessAnswer: string;
}

/**
 * Questions and answers are picked by the same turn number but from lists of five and seven, so a
 * pair of texts recurs only after 35 turns. Adding or removing an entry shifts which texts meet.
 */
const QUESTIONS = [
  'Wie steht es um die offenen Rechnungen?',
  'Danke!',
  'Kannst du die drei Angebote vergleichen? Mir ist wichtig, dass die Dämmung enthalten ist und dass die Arbeiten vor Ostern fertig werden.',
  'Gut, dann machen wir das so.\nSag bitte auch Jonas Bescheid.',
  'Was bedeutet das für den Termin am Donnerstag?',
];

const ANSWERS = [
  'Erledigt. Die Belege liegen im Ordner für den März.',
  `Drei Rechnungen sind noch offen, zusammen **4.310 €**. Die älteste ist die von Weber Metallbau; sie war vor neun Tagen fällig.

Ich würde heute freundlich erinnern und in einer Woche anrufen. Die Einzelheiten stehen in [der Übersicht](https://example.org/uebersicht).`,
  `### Die Angebote

| Anbieter | Preis | Dämmung | Beginn | Gewährleistung |
|---|---:|---|---|---|
| Lohmann Dachbau | 18.400 € | ja | März | fünf Jahre |
| Kranz & Söhne | 17.900 € | nein | sofort | vier Jahre |
| Dachwerk Nord | 21.250 € | ja | Mai | zehn Jahre |

Lohmann ist das günstigste, das *alles* enthält.`,
  'Der Termin bleibt, nur der Raum ist ein anderer. Ich habe allen geschrieben, die zugesagt hatten.',
  `Die Summen je Monat bekommst du mit \`summen.py\`:

\`\`\`python
def summen(buchungen):
    monate = defaultdict(Decimal)
    for buchung in buchungen:
        monate[buchung.datum.strftime("%Y-%m")] += buchung.betrag  # Gutschriften haben ein Minus vor dem Betrag
    return dict(sorted(monate.items()))
\`\`\``,
  `So würde ich vorgehen:

1. **Belege sammeln**
   - aus dem Postfach
   - von der Kreditkarte
2. Beträge mit den Kontoauszügen abgleichen
3. Fehlendes bei den Lieferanten anfordern

> Die Frist für die Voranmeldung endet am Zehnten.`,
  'Gern. Sag Bescheid, wenn noch etwas fehlt.',
];

const MAIL = { to: ['weber@example.org'], subject: 'Kleine Erinnerung', text: 'Guten Tag Frau Weber, …' };

/**
 * Both are already settled, one answered and one approved, so the history holds no card that waits
 * for the owner.
 */
const CARDS: Card[] = [
  {
    type: 'question',
    taskId: null,
    question: 'Auf welche Kostenstelle soll ich die Bahntickets buchen?',
    options: ['Reisen', 'Messe', 'Privat'],
    freeText: true,
    status: 'answered',
    answer: 'Messe',
  },
  {
    type: 'approval',
    approvalId: 'apr_reminder',
    taskId: null,
    effect: 'communicate',
    title: 'Zahlungserinnerung an Weber Metallbau senden',
    tool: 'mcp__apps__gmail__send',
    input: MAIL,
    preview: { kind: 'mail', ...MAIL },
    reason: 'Alles, was an Menschen geht, fragt dich.',
    status: 'approved',
  },
];

/**
 * Landscape, portrait and a small strip, so that attachments differ in shape as well as in size.
 */
const PICTURES = [
  { width: 1200, height: 800 },
  { width: 600, height: 900 },
  { width: 240, height: 90 },
];

/** Gives the owner a new agent and 2,000 messages with it, in a folder on which no daemon runs. */
export function writeLongChat(dataDir: string): LongChat {
  const folder = join(dataDir, 'long-chat');
  mkdirSync(folder, { recursive: true });
  // Only three files are written. The attachments made further down point to these paths again and
  // again, so the folder must stay in place as long as the chat is used.
  const pictures = PICTURES.map((size, index) => {
    const path = join(folder, `${index}.png`);
    const data = png(size);
    writeFileSync(path, data);
    return { name: `Baustelle ${index + 1}.png`, path, size: data.length };
  });
  // Holds all the answers in one file, whose path goes into the returned request. The blank line
  // at the end keeps the last paragraph apart from text that follows it.
  const recital = join(folder, 'answer.md');
  writeFileSync(recital, `${ANSWERS.join('\n\n')}\n\n`);

  const store = new Store(openDb(join(dataDir, 'norv.db')));
  const { agent, chat } = store.createAgent(store.bootstrap().workspace.id, {
    name: 'Paula',
    role: 'Buchhaltung',
    description: 'Kümmert sich um Rechnungen und Belege.',
    level: 'L1',
    monthlyBudgetEur: 0,
  });
  const chatId = chat.id;
  // Overwrites the creation time after each insert, since the messages are added without one.
  const backdate = store.db.prepare('UPDATE messages SET created = ? WHERE id = ?');
  const now = Date.now();

  // Even indexes are the owner's and odd ones the agent's, and two neighbours share a turn: 8 and
  // 9 both give turn 4. In every ninth turn, from turn 4 on, the agent's text gives way to a card.
  // Turn 4 takes the question, turn 13 the approval, and so on in alternation.
  const write = (index: number): string => {
    const turn = Math.floor(index / 2);
    const content = turn % 9 === 4 ? { card: at(CARDS, turn) } : { text: at(ANSWERS, turn) };
    const message = store.addMessage(
      index % 2 === 0
        ? { chatId, author: 'human', text: at(QUESTIONS, turn) }
        : { chatId, author: 'agent', agentId: agent.id, ...content },
    );
    // Index 0 lands 4,000 hours before `now` and index 1999 two hours before it. The order of the
    // times thus matches that of the returned ids.
    backdate.run(new Date(now - (LENGTH - index) * HOURS_APART * 3_600_000).toISOString(), message.id);
    // As 31 is odd, the pictures fall on both authors in turn: index 9 is the agent's, 40 the
    // owner's. The indexes 9, 40 and 71 also go through all three sizes. Each attachment gets its
    // own id although the files are shared.
    if (index % 31 === 9) {
      const picture = { ...at(pictures, index), id: id('att'), mime: 'image/png', kind: 'image' } as const;
      store.bindAttachment(store.addAttachment({ ...picture, chatId }).id, message.id);
    }
    // As 46 is even, this hits only odd indexes, such as 1, 47 and 93, so the owner reacts to the
    // agent's messages alone.
    if (index % 46 === 1) store.toggleReaction(message.id, OWNER_ID, '👍');
    return message.id;
  };
  // One transaction around all the writes spares a commit for each statement.
  const messageIds = store.transaction(() => Array.from({ length: LENGTH }, (_, index) => write(index)));
  store.db.close();
  return { chatId, messageIds, askForEndlessAnswer: `Erzähl mir alles.\n#recite ${recital}` };
}

/**
 * Wraps around, so any index from 0 up is valid: index 9 in a list of three gives the first entry.
 * With an empty list the remainder is NaN, which ends in the error.
 */
function at<T>(list: readonly T[], index: number): T {
  const item = list[index % list.length];
  if (item === undefined) throw new Error('The list is empty');
  return item;
}

/** Creates a grey PNG that gets lighter towards the bottom. */
function png({ width, height }: { width: number; height: number }): Buffer {
  // Four bytes, the highest first, as PNG stores its integers: 1200 becomes 00 00 04 b0.
  const number = (value: number) => Buffer.from(value.toString(16).padStart(8, '0'), 'hex');
  // The length counts the data alone, whereas the checksum also covers the four letters of the
  // type.
  const chunk = (type: string, ...parts: Buffer[]) => {
    const body = Buffer.concat([Buffer.from(type), ...parts]);
    return Buffer.concat([number(body.length - type.length), body, number(crc32(body))]);
  };
  // Each line of a PNG begins with the number of its filter.
  const lines = Array.from({ length: height }, (_, y) =>
    Buffer.alloc(1 + width, 80 + (120 * y) / height).fill(0, 0, 1),
  );
  // The signature and the header must come first and IEND last. The header's five single bytes
  // stand for eight bits per pixel, plain greyscale, and the default compression, filtering and no
  // interlacing.
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', number(width), number(height), Buffer.from([8, 0, 0, 0, 0])),
    chunk('IDAT', deflateSync(Buffer.concat(lines))),
    chunk('IEND'),
  ]);
}

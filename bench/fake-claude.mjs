#!/usr/bin/env node
/**
 * Stands in for the Claude CLI where the pace matters. To "WORDS Wörter, alle GAP ms, ab TIME" it answers with that
 * many words, each of which tells its number and when it was said: "17:123456.789 ". Anything else it answers at once,
 * with one whole sentence.
 */
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';

/** @param {object} line */
function print(line) {
  process.stdout.write(`${JSON.stringify(line)}\n`);
}

/** @param {string} text */
function say(text) {
  print({
    type: 'stream_event',
    event: { type: 'content_block_delta', delta: { type: 'text_delta', text } },
  });
}

if (process.argv.includes('--version')) process.exit(0);

for await (const line of createInterface({ input: process.stdin })) {
  const order = /(\d+) Wörter, alle (\d+) ms, ab (\d+)/.exec(line);
  const [words = 0, gap = 0, wished = 0] = order?.slice(1).map(Number) ?? [];
  if (!order) say('Das ist die ganze Antwort. ');
  const begin = Math.max(wished, Date.now());
  for (let word = 0; word < words; word++) {
    const early = begin + word * gap - Date.now();
    if (early > 0) await sleep(early);
    // All processes of a machine share this clock.
    say(`${word}:${(Number(process.hrtime.bigint()) / 1e6).toFixed(3)} `);
  }
  print({ type: 'result', subtype: 'success', total_cost_usd: 0.01 });
}

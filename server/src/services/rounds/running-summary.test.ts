/*
 * Follows a round through two summaries, with a scripted summary run that can be held up while
 * people go on writing. It checks which messages each run reads and that an agent with a reset
 * session gets the latest summary.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { putMessage } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { roundScene } from './testing.ts';

it('summarises a resting round after twelve messages, and includes the previous summary in the next one', async () => {
  const { engine, store, chatId, write, runtime, prompts, said } = roundScene();
  const written: string[] = [];
  let hold: Promise<unknown> = Promise.resolve();
  const { structured } = runtime;
  runtime.structured = (input) => {
    if (!input.prompt.includes('<conversation>')) return structured?.(input);
    written.push(input.prompt);
    return { summary: `- Stand ${written.length}` };
  };
  const { helperRun } = engine.harnessOrder;
  // Delays only summary runs, so agents can still answer meanwhile.
  engine.harnessOrder.helperRun = async (run) => {
    if (run.prompt.toString().includes('<conversation>')) await hold;
    return helperRun.call(engine.harnessOrder, run);
  };
  const fill = (count: number) => {
    for (let i = 0; i < count; i++) putMessage(store, chatId, { text: `Zeile ${i}`, userId: OWNER_ID });
  };

  // Nine lines, one question and Paula's answer make eleven messages, one too few.
  fill(9);
  write('@Paula eins');
  await whenIdle(engine);
  expect(written).toEqual([]);

  let release = () => {};
  hold = new Promise<void>((resolve) => {
    release = resolve;
  });
  // This question and its answer bring the count to 13, the number stored as `posts`.
  write('@Paula zwei');
  await expect.poll(() => engine.groups.passes.summarizing.has(chatId)).toBe(true);
  // The summary is still being written.
  write('@Emil drei');
  await expect.poll(() => said().at(-1)).toBe('Emil: Emil hier');
  release();
  await whenIdle(engine);
  expect(written).toHaveLength(1);
  expect(written[0]).toMatch(/Verlauf:\n<conversation>\n\[.*\d\d:\d\d\] Olga: Zeile 0\n/);
  expect(written[0]).toContain('Olga: @Paula zwei');
  // Emil's exchange came after the messages were read, so it has to open the second summary.
  expect(written[0]).not.toContain('drei');
  const card = store.lastGroupSummary(chatId)?.card;
  expect(card).toMatchObject({ text: '- Stand 1', posts: 13 });

  fill(9);
  write('@Paula vier');
  await whenIdle(engine);
  expect(written[1]).toContain('<summary>\n- Stand 1\n</summary>');
  expect(written[1]).toMatch(/<conversation>\n\[.*\d\d:\d\d\] Olga: @Emil drei\n/);

  // Without a session, Emil is given the summary like a newcomer.
  store.resetGroupSessions(chatId);
  write('@Emil fünf');
  await whenIdle(engine);
  expect(prompts('Emil').at(-1)).toMatch(
    /Zusammenfassung der Runde \(Stand \S+ \d\d\.\d\d\.\d\d, \d\d:\d\d\):\n- Stand 2\n/,
  );
});

/*
 * Runs a daemon on a clock that the tests set by hand, and moves it back and ahead while work is
 * under way. The first test holds a scripted answer at two pauses, jumps between them, and then
 * restarts the daemon on the same installation to see the chat continue in order. The second goes
 * through a series of times and counts the heartbeat turns of two agents after each jump. The
 * counts are running totals, so its steps depend on their order.
 */
import { describe, expect, test } from 'vitest';
import {
  answered,
  expectAnswer,
  expectVersionedEdit,
  Installation,
  messagesOf,
  promiseStep,
  script,
} from '../installation.ts';
import { type HiredAgent, hire, ok } from '../requests.ts';
import type { TestDaemon } from '../start.ts';

/** Returns a time in Berlin on a day of January 2031. */
const at = (day: number, time: string) => new Date(`2031-01-${day}T${time}:00+01:00`);

describe('a clock that jumps', () => {
  test.each([
    ['back', at(10, '09:00'), 'Die Uhr ist zurückgesprungen'],
    ['ahead', at(30, '09:00'), 'Die Uhr ist vorgesprungen'],
  ])('%s in the middle of an answer keeps the chat in order and its words saved', async (_, time, line) => {
    const installation = new Installation();
    const clock = installation.clock(at(20, '09:00'));
    const daemon = await installation.start(clock.options);
    const ada = await hire(daemon, 'Ada', { level: 'L0' });
    // The first pause holds the answer while the clock jumps. The second keeps it in status
    // 'streaming' after the next words, because `growing` reads no other messages.
    const [jumped, saved] = [installation.pause('gesprungen'), installation.pause('gesichert')];
    const message = script('Erzähl', '#say Anfang', jumped.step, '#say Mitte', saved.step, '#say Ende');
    await ok(daemon, 'POST', `/api/chats/${ada.chat.id}/messages`, message);
    const growing = () => installation.column("SELECT text FROM messages WHERE status = 'streaming'").join();
    await expect.poll(growing).toBe('Anfang');

    clock.set(time);
    // Wait until the daemon has noticed the jump. Otherwise 'Mitte' could still be handled under
    // the old time.
    await expect.poll(daemon.log).toContain(line);
    jumped.release();
    await expect.poll(growing).toMatch(/^Anfang\s/);
    saved.release();
    await answered(daemon, ada.chat.id, 'Anfang\nMitte\nEnde');
    await expectAnswer(daemon, ada.chat.id, 'Zweite');
    await daemon.kill();

    const second = await installation.start(clock.options);
    await expectAnswer(second, ada.chat.id, 'Dritte');
    // Each word is expected twice, for a message and its answer.
    const lastWords = (await messagesOf(second, ada.chat.id)).map(({ text }) => text.split(/\s/).at(-1));
    expect(lastWords).toEqual(['Ende', 'Ende', 'Zweite', 'Zweite', 'Dritte', 'Dritte']);
    await expectVersionedEdit(second, ada, 'Rechnet');
    installation.expectUndamaged();
  });

  test("neither repeats nor suppresses an agent's check-ins", async () => {
    const installation = new Installation();
    const clock = installation.clock(at(20, '07:30'));
    const daemon = await installation.start(clock.options);
    const fixed = await withHeartbeat(daemon, 'Ada', 'täglich 08:00, 09:00');
    const hourly = await withHeartbeat(daemon, 'Ben', 'alle 4h');
    // Cleo has no heartbeat. She only makes the promises, so her turns leave both counts alone.
    const { chat } = await hire(daemon, 'Cleo', { level: 'L0' });
    const turnsOf = ({ agent }: HiredAgent) =>
      installation.column(
        "SELECT id FROM audit WHERE action LIKE 'heartbeat%' AND action <> 'heartbeat.run' AND object = ?",
        agent.id,
      ).length;
    let promises = 0;
    /**
     * Sets the clock, and waits until a commitment is fulfilled. That shows that a whole heartbeat has seen the new
     * time.
     */
    const jumpTo = async (time: Date) => {
      clock.set(time);
      await expectAnswer(daemon, chat.id, `Zusage ${++promises}`, promiseStep('Ich melde mich', time));
      await expect
        .poll(() => installation.column("SELECT id FROM commitments WHERE status = 'fulfilled'"))
        .toHaveLength(promises);
      await installation.expectAtRest();
      return [turnsOf(fixed), turnsOf(hourly)];
    };

    expect(await jumpTo(at(20, '07:30'))).toEqual([0, 0]);
    expect(await jumpTo(at(20, '08:01'))).toEqual([1, 0]);
    expect(await jumpTo(at(20, '09:01'))).toEqual([2, 0]);
    expect(await jumpTo(at(20, '08:01')), 'the same hour again').toEqual([2, 0]);
    expect(await jumpTo(at(20, '09:30')), 'the same hour again').toEqual([2, 0]);
    // Twenty fixed times and almost sixty intervals have passed, but each agent gets a single
    // turn.
    expect(await jumpTo(at(30, '09:01')), 'once for ten days').toEqual([3, 1]);
    expect(await jumpTo(at(21, '07:30')), 'put right').toEqual([3, 1]);
    expect(await jumpTo(at(21, '08:01')), 'the next fixed time').toEqual([4, 1]);
    // Four hours from 07:30, the time that was put right, end at 11:30. The 09:00 between these
    // two jumps adds no turn: the first count stays at 4.
    expect(await jumpTo(at(21, '11:40')), 'the next interval').toEqual([4, 2]);
    // One row per jump, nine in all: passing the same hour twice fulfils no commitment twice.
    expect(installation.column("SELECT id FROM audit WHERE action = 'commitment.fulfilled'")).toHaveLength(
      promises,
    );
  });
});

/**
 * The result is what `hire` returned, from before the heartbeat was set.
 */
async function withHeartbeat(daemon: TestDaemon, name: string, heartbeat: string): Promise<HiredAgent> {
  const hired = await hire(daemon, name, { level: 'L0' });
  await ok(daemon, 'PATCH', `/api/agents/${hired.agent.id}`, { heartbeat });
  return hired;
}

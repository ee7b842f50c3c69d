/*
 * Starts further daemons on a data folder that is in use or was left by a kill, and expects all
 * but one to be refused. The first test keeps an answer paused meanwhile, to show that the refused
 * starts leave it alone.
 */
import { expect, test } from 'vitest';
import { answered, expectAnswer, Installation, script, WEDNESDAY_NOON } from '../installation.ts';
import { hire, ok } from '../requests.ts';

/**
 * Either refusal will do: a daemon is already running, or one is just starting. The `s` flag lets
 * `.*` cross line breaks.
 */
const REFUSED = /\(exit code 1\).*\[norvd\] Für (diesen Datenordner läuft schon|den .* startet gerade) ein/s;

test.runIf(process.platform === 'linux')(
  'a second daemon is refused, also after the clock was changed',
  async () => {
    const installation = new Installation();
    const clock = installation.clock(new Date(WEDNESDAY_NOON));
    const first = await installation.start(clock.options);
    const { chat } = await hire(first, 'Ada', { level: 'L0' });
    const pause = installation.pause('weiter');
    await ok(
      first,
      'POST',
      `/api/chats/${chat.id}/messages`,
      script('Erzähl', '#say Anfang', pause.step, '#say Ende'),
    );
    await expect.poll(() => installation.unfinished()).toHaveLength(2);

    for (const hours of [0, 3, -3]) {
      clock.set(new Date(WEDNESDAY_NOON + hours * 3_600_000));
      // A start that succeeds yields a text such as `in at 3 hours`, which doesn't match, so the
      // failure names the clock change.
      expect(await installation.start(clock.options).then(() => `in at ${hours} hours`, String)).toMatch(
        REFUSED,
      );
      expect(installation.unfinished()).toHaveLength(2);
    }
    pause.release();
    await answered(first, chat.id, 'Anfang\nEnde');

    await first.kill();
    // Once the first daemon has ended, the same folder has to accept a new one.
    await expectAnswer(await installation.start(clock.options), chat.id, 'Jetzt ich');
  },
);

test('when several daemons start at once after a kill, exactly one keeps running', async () => {
  const installation = new Installation();
  const first = await installation.start();
  const { chat } = await hire(first, 'Ada', { level: 'L0' });
  await first.kill('SIGKILL');

  // Without `catch`, the first refusal would reject `Promise.all` and hide the other results.
  // Refused starts become strings, which tells them apart from daemons below.
  const starts = await Promise.all([1, 2, 3].map(() => installation.start().catch(String)));
  const refusals = starts.filter((start) => typeof start === 'string');
  expect(refusals).toEqual([expect.stringMatching(REFUSED), expect.stringMatching(REFUSED)]);
  for (const start of starts) if (typeof start !== 'string') await expectAnswer(start, chat.id, 'Nur ich');
  installation.expectUndamaged();
});

import type { Engine } from '#engine/index.ts';

const LOGIN_IN_PROGRESS =
  'Norvd meldet sich gerade an (Web-Login) — der Browser ist kurz gesperrt. Warte auf das Ergebnis von login und versuch es dann noch einmal.';

/**
 * Prepares a computer's browser for an agent's call, in a chat or a task. Returns the reason if the agent cannot use
 * it now. While a person controls the screen, `waitForScreen` decides.
 */
export async function browserObstacle(
  { computer, webLogins }: Pick<Engine, 'computer' | 'webLogins'>,
  key: string,
  waitForScreen: () => Promise<string | null>,
): Promise<string | null> {
  if (webLogins.busy(key)) return LOGIN_IN_PROGRESS;
  if (!computer) return null;
  if (computer.info(key).control === 'agent') {
    await computer.browserReady(key);
  } else {
    const obstacle = await waitForScreen();
    if (obstacle !== null) return obstacle;
  }
  await webLogins.flushWipes(key);
  return null;
}

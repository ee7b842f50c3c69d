import type { DesktopBridge, QuickCallBridge } from '@norv/shared/installation/desktop-bridge';
import type { Page } from 'playwright-core';

type Answer = (...args: never[]) => unknown;

/** The members that a test answers: functions, or fixed values such as `oauthFrame`. */
export type PlayedMembers = {
  [Name in keyof Omit<DesktopBridge, 'quickCall'>]?: Answer | string | boolean | null;
} & {
  quickCall?: { [Name in keyof QuickCallBridge]?: Answer };
};

export interface PlayedDesktop {
  /** Each call with its arguments, in order, such as `['showInFolder', '/tmp/a.tar.gz']`. */
  readonly calls: readonly [name: string, ...args: unknown[]][];
  /** Calls the listeners of a subscription such as `onDataProgress`. */
  emit(subscription: string, value: unknown): Promise<void>;
  /** Changes answers while the page is open. Members that the page has not had from the beginning are not added. */
  answer(members: PlayedMembers): void;
}

/**
 * Puts the desktop app's bridge on a page: call it before the page goes to the daemon. Functions run in the test and
 * may take their time; an error that they throw reaches the page with the platform's wrapper around its message.
 * Members whose name begins with `on` are subscriptions and need no answer of their own: give `true`.
 */
export async function playDesktop(page: Page, members: PlayedMembers = {}): Promise<PlayedDesktop> {
  const answers = new Map<string, unknown>();
  const put = ({ quickCall, ...own }: PlayedMembers) => {
    for (const [name, answer] of Object.entries(own)) answers.set(name, answer);
    for (const [name, answer] of Object.entries(quickCall ?? {})) answers.set(`quickCall.${name}`, answer);
  };
  put(members);

  const calls: [string, ...unknown[]][] = [];
  await page.exposeFunction('playedDesktopCall', async (name: string, args: unknown[]) => {
    calls.push([name, ...args]);
    try {
      const answer = answers.get(name);
      return { value: typeof answer === 'function' ? await answer(...args) : answer };
    } catch (error) {
      return { error: `Error invoking remote method 'norv:${name}': ${error}` };
    }
  });
  const values = [...answers].map(([name, answer]) => [
    name,
    typeof answer === 'function' ? null : { answer },
  ]);
  await page.addInitScript(installBridge, values as [string, { answer: unknown } | null][]);

  return {
    calls,
    answer: put,
    emit: (subscription, value) =>
      page.evaluate(([name, detail]) => void dispatchEvent(new CustomEvent(`played:${name}`, { detail })), [
        subscription,
        value,
      ] as const),
  };
}

/** Runs in the page, and so uses nothing from outside. */
function installBridge(members: [string, { answer: unknown } | null][]): void {
  // Frames inside the page, and the pages of agents, have no bridge.
  if (window !== window.top || /^\/(api|file|computer)\//.test(location.pathname)) return;
  const call = Reflect.get(window, 'playedDesktopCall') as (
    name: string,
    args: unknown[],
  ) => Promise<{ value?: unknown; error?: string }>;
  const bridge: Record<string, unknown> = { quickCall: {} };
  for (const [path, fixed] of members) {
    const name = path.replace('quickCall.', '');
    const target = path === name ? bridge : (bridge.quickCall as Record<string, unknown>);
    if (/^on[A-Z]/.test(name)) {
      target[name] = (listener: (value: unknown) => void) => {
        const receive = (event: Event) => listener((event as CustomEvent).detail);
        addEventListener(`played:${path}`, receive);
        return () => removeEventListener(`played:${path}`, receive);
      };
    } else if (fixed) {
      target[name] = fixed.answer;
    } else {
      target[name] = async (...args: unknown[]) => {
        const { value, error } = await call(path, args);
        if (error !== undefined) throw new Error(error);
        return value;
      };
    }
  }
  Reflect.set(window, 'norvDesktop', bridge);
}

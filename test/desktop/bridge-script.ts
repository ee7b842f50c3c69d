/** The app's bridge script with the second platform's way to the main process. Runs in every document of the browser. */
import type { DesktopBridge } from '@norv/shared/installation/desktop-bridge';
import { type ChannelClient, installBridge } from '../../desktop/src/channels/bridge.ts';

declare global {
  /** Defined only on pages that have the bridge. */
  var norvDesktop: Required<DesktopBridge>;
  interface Window {
    /** Calls the test's process, which also learns which frame has called. */
    playedChannel(kind: 'request' | 'message', channel: string, args: unknown[]): Promise<PlayedAnswer>;
  }
}

export interface PlayedAnswer {
  value?: unknown;
  error?: string;
}

const client: ChannelClient = {
  async request(channel, ...args) {
    const { value, error } = await window.playedChannel('request', channel, args);
    if (error !== undefined) throw new Error(error);
    return value;
  },
  // Use `prompt`, the only call that blocks the page until another process answers.
  synchronous: (channel) => JSON.parse(prompt(channel) ?? 'null'),
  send: (channel, ...args) => void window.playedChannel('message', channel, args),
  subscribe(channel, listener) {
    const receive = (event: Event) => listener((event as CustomEvent).detail);
    addEventListener(`played:${channel}`, receive);
    return () => removeEventListener(`played:${channel}`, receive);
  },
};

if (
  window === window.top &&
  /^(https?|file):/.test(location.protocol) &&
  client.synchronous('played:has-bridge')
)
  installBridge(client, (name, bridge) => Reflect.set(window, name, bridge));

import { api } from '../api/index.ts';
import { answers } from '../http.ts';
import { loadAppState, loadedChats, loadMessages, loadScreens, loadTask } from '../loaders.ts';
import { currentRoute } from '../router.ts';
import { getAppState, setAppState } from '../store.ts';
import { dispatchServerEvent } from './dispatch.ts';
import { screensTarget } from './side.ts';

const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 10_000;

/** How the daemon closes the socket of a device that was removed. */
const REVOKED = 4001;

/** Loads under way at once after a reconnect, beside the snapshot and the open chat. */
const RELOADS = 4;

/** Opens the event socket and keeps it open for as long as the page lives. */
export function connectEventStream(): void {
  let attempts = 0;
  let failures = 0;
  let reload = new AbortController();
  let retry: ReturnType<typeof setTimeout> | undefined;

  const connect = () => {
    clearTimeout(retry);
    retry = undefined;
    attempts += 1;
    const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/ws`);
    socket.onopen = () => {
      failures = 0;
      setAppState(({ reconnects }) => ({
        connected: true,
        reconnects: attempts > 1 ? reconnects + 1 : reconnects,
        // Views prefer these records to what they load, and newer ones may have been missed.
        artifacts: {},
        mirrors: {},
      }));
      reload = new AbortController();
      void loadAppState();
      void reloadLists(reload.signal);
    };
    socket.onmessage = ({ data }) => dispatchServerEvent(JSON.parse(String(data)));
    socket.onclose = ({ code }) => {
      // A socket that is refused doesn't tell why. A request does, and takes a removed browser to the pairing screen.
      if (code === REVOKED || failures > 0) api.currentDevice().catch(() => {});
      reload.abort();
      setAppState({ connected: false });
      retry = setTimeout(connect, Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** failures));
      failures += 1;
    };
  };
  connect();

  // The person doesn't sit out the pause: not when what they did has reached the daemon, and its events would be
  // missed, nor when they come back to the page.
  const hurry = () => retry !== undefined && connect();
  answers.addEventListener('changed', hurry);
  for (const name of ['focus', 'online']) window.addEventListener(name, hurry);
}

/**
 * Nothing is replayed after a reconnect: whatever screens have loaded is loaded again, first the chat that
 * the person is looking at.
 */
async function reloadLists(signal: AbortSignal): Promise<void> {
  const { section, id: open } = currentRoute();
  const { steps, screens } = getAppState();
  const chats = loadedChats();
  if (section === 'chats' && open) await loadMessages(open).catch(() => {});

  const waiting = [
    ...chats.flatMap((id) => (id === open ? [] : () => loadMessages(id))),
    ...Object.keys(steps).map((id) => () => loadTask(id)),
    ...Object.keys(screens).map((key) => () => loadScreens(screensTarget(key))),
  ];
  const work = async () => {
    for (let next = waiting.shift(); next && !signal.aborted; next = waiting.shift()) {
      // A chat or task that is gone answers with a refusal.
      await next().catch(() => {});
    }
  };
  await Promise.all(Array.from({ length: RELOADS }, work));
}

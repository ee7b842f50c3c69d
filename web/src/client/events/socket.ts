import { api } from '../api/index.ts';
import { changeEvents } from '../http.ts';
import { loadAppState, loadedChats, loadMessages, loadScreens, loadTask } from '../loading/loaders.ts';
import { currentRoute } from '../router.ts';
import { getAppState, setAppState } from '../store.ts';
import { dispatchServerEvent } from './dispatch.ts';
import { screensTarget } from './on-demand-state.ts';

const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 10_000;
/**
 * The page requests its data before the socket is open, so everything is loaded again for the events in between. This
 * pause keeps that from delaying the first screen.
 */
const FIRST_RELOAD_MS = 1000;

/** The code with which the daemon closes the socket of a removed device. */
const REVOKED = 4001;

/** The number of parallel requests after a reconnect, in addition to the snapshot and the open chat. */
const RELOADS = 4;

/** Opens the event socket and keeps it open for as long as the page lives. */
export function connectEventStream(): void {
  let attempts = 0;
  let failures = 0;
  let reload = new AbortController();
  let retry: ReturnType<typeof setTimeout> | undefined;
  let firstReload: ReturnType<typeof setTimeout> | undefined;

  const loadAgain = () => {
    void loadAppState();
    void reloadLists(reload.signal);
  };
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
        // Views prefer these records to the ones they load, but newer versions may have been missed.
        artifacts: {},
        mirrors: {},
      }));
      reload = new AbortController();
      if (attempts === 1) firstReload = setTimeout(loadAgain, FIRST_RELOAD_MS);
      else loadAgain();
    };
    socket.onmessage = ({ data }) => dispatchServerEvent(JSON.parse(String(data)));
    socket.onclose = ({ code }) => {
      // The browser doesn't tell why a socket was refused. A normal request does, and leads a removed browser to the
      // pairing screen.
      if (code === REVOKED || failures > 0) api.currentDevice().catch(() => {});
      reload.abort();
      clearTimeout(firstReload);
      setAppState({ connected: false });
      retry = setTimeout(connect, Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** failures));
      failures += 1;
    };
  };
  connect();

  // Reconnects without waiting when the person returns to the page, or when a change of theirs has reached the daemon
  // and its events would be missed.
  const hurry = () => retry !== undefined && connect();
  changeEvents.addEventListener('changed', hurry);
  for (const name of ['focus', 'online']) window.addEventListener(name, hurry);
}

/**
 * Loads all data again that screens have loaded, because the daemon doesn't repeat missed events. The open chat comes
 * first.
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
      // A deleted chat or task answers with an error, which can be ignored.
      await next().catch(() => {});
    }
  };
  await Promise.all(Array.from({ length: RELOADS }, work));
}

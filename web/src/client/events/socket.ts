import { api } from '../api/index.ts';
import { dropDeadConnections } from '../dead-connections.ts';
import { changeEvents } from '../http.ts';
import { loadAppState, loadedChats, loadMessages, loadScreens, loadTask } from '../loading/loaders.ts';
import { currentRoute } from '../router.ts';
import { getAppState, setAppState } from '../store.ts';
import { isMissingAnswer } from '../wishes/repeat.ts';
import { dispatchServerEvent } from './dispatch.ts';
import { screensTarget } from './on-demand-state.ts';
import { SocketCheck } from './socket-check.ts';

const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 10_000;
/**
 * The page requests its data before the socket is open, so everything is loaded again for the events in between. This
 * pause keeps that from delaying the first screen.
 */
const FIRST_RELOAD_MS = 1000;

/** The code with which the daemon closes the socket of a removed device. */
const REVOKED = 4001;

/** How long a socket may take to open before the next sign of the person replaces it. */
const OPEN_MS = 5000;
const ASK_EVERY_MS = 30_000;

/** The number of parallel requests after a reconnect, in addition to the snapshot and the open chat. */
const RELOADS = 4;
/** The pause before a failed load is repeated. */
const LOAD_RETRY_MS = 3000;

/**
 * Opens the event socket and keeps it open for as long as the page lives. A socket that is dead without having closed
 * is replaced.
 */
export function connectEventStream(): void {
  let attempts = 0;
  let failures = 0;
  let reload = new AbortController();
  let retry: ReturnType<typeof setTimeout> | undefined;
  let firstReload: ReturnType<typeof setTimeout> | undefined;
  let current: WebSocket | undefined;
  let openedAt = 0;
  /** Resolves when requests can be sent again. */
  let ready: Promise<unknown> = Promise.resolve();

  const loadAgain = () => {
    void untilLoaded(loadAppState, reload.signal);
    void reloadLists(reload.signal);
  };
  /** Connects again without waiting for the old socket, whose end may be reported only after minutes. */
  const replace = () => {
    const old = current;
    if (old) {
      old.onopen = old.onmessage = old.onclose = null;
      old.close();
    }
    lose();
    ready = dropDeadConnections();
    connect();
  };
  const check = new SocketCheck(replace);
  const lose = () => {
    check.stop();
    reload.abort();
    clearTimeout(firstReload);
    setAppState({ connected: false });
  };
  const connect = () => {
    clearTimeout(retry);
    retry = undefined;
    attempts += 1;
    const socket = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/ws`);
    current = socket;
    openedAt = Date.now();
    socket.onopen = () => {
      failures = 0;
      check.opened(socket);
      setAppState(({ reconnects }) => ({
        connected: true,
        reconnects: attempts > 1 ? reconnects + 1 : reconnects,
        // Views prefer these records to the ones they load, but newer versions may have been missed.
        artifacts: {},
        mirrors: {},
      }));
      reload = new AbortController();
      if (attempts === 1) firstReload = setTimeout(loadAgain, FIRST_RELOAD_MS);
      else void ready.then(loadAgain);
    };
    socket.onmessage = ({ data }) => {
      const event = JSON.parse(String(data));
      check.heard(event);
      if (event.type !== 'pong') dispatchServerEvent(event);
    };
    socket.onclose = ({ code }) => {
      // The browser doesn't tell why a socket was refused. A normal request does, and leads a removed browser to the
      // pairing screen.
      if (code === REVOKED || failures > 0) api.currentDevice().catch(() => {});
      lose();
      retry = setTimeout(connect, Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** failures));
      failures += 1;
    };
  };
  connect();

  // The person is here, or a change of theirs has reached the daemon, whose events they would miss with a dead socket.
  const ask = () => {
    if (retry !== undefined) connect();
    else if (current?.readyState === WebSocket.OPEN) check.ask(current);
    else if (Date.now() - openedAt > OPEN_MS) replace();
  };
  changeEvents.addEventListener('changed', ask);
  for (const name of ['focus', 'online']) window.addEventListener(name, ask);
  const askIfVisible = () => {
    if (!document.hidden) ask();
  };
  window.addEventListener('visibilitychange', askIfVisible);
  setInterval(askIfVisible, ASK_EVERY_MS);
}

/** Repeats a load until it succeeds or the socket closes, because the daemon doesn't repeat missed events. */
async function untilLoaded(load: () => Promise<boolean>, signal: AbortSignal): Promise<void> {
  while (!signal.aborted && !(await load())) {
    await new Promise((resolve) => setTimeout(resolve, LOAD_RETRY_MS));
  }
}

/** Resolves to whether the daemon has answered. A deleted chat or task answers with an error, which can be ignored. */
function hasAnswer(load: Promise<unknown>): Promise<boolean> {
  return load.then(
    () => true,
    (error: unknown) => !isMissingAnswer(error),
  );
}

/** Loads all data again that screens have loaded. The open chat comes first. */
async function reloadLists(signal: AbortSignal): Promise<void> {
  const { section, id: open } = currentRoute();
  const { steps, screens } = getAppState();
  const chats = loadedChats();
  if (section === 'chats' && open) await untilLoaded(() => hasAnswer(loadMessages(open)), signal);

  const waiting = [
    ...chats.flatMap((id) => (id === open ? [] : () => loadMessages(id))),
    ...Object.keys(steps).map((id) => () => loadTask(id)),
    ...Object.keys(screens).map((key) => () => loadScreens(screensTarget(key))),
  ];
  const work = async () => {
    for (let next = waiting.shift(); next && !signal.aborted; next = waiting.shift()) {
      const load = next;
      await untilLoaded(() => hasAnswer(load()), signal);
    }
  };
  await Promise.all(Array.from({ length: RELOADS }, work));
}

/**
 * The bridge objects that pages get. This code runs in the page's process, before the page's own code and apart from it,
 * so it imports nothing of the platform.
 */
import type { DesktopBridge, QuickCallBridge, Unsubscribe } from '@norv/shared/installation/desktop-bridge';
import { isStartPage, isTrustedPath } from './guards.ts';
import type {
  MessageChannel,
  PhoneInvitation,
  PushValues,
  RequestAnswers,
  StartDone,
  StartInfo,
  SynchronousAnswers,
} from './table.ts';

/** Sends to the channels from a page. */
export interface ChannelClient {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  /**
   * Returns the answer itself and not a promise, for values that must be known while the bridge is
   * being built.
   */
  synchronous(channel: string): unknown;
  send(channel: string, ...args: unknown[]): void;
  /**
   * Calls the listener with each pushed value until the returned function is called.
   */
  subscribe(channel: string, listener: (value: unknown) => void): Unsubscribe;
}

/** The object that the start page gets as `norvStart`. */
export interface StartBridge {
  info(): Promise<StartInfo | null>;
  pair(input: string, address: string): Promise<void>;
  local(): Promise<void>;
  guide(): Promise<void>;
  phone(): Promise<PhoneInvitation | null>;
  phoneStop(): Promise<void>;
  open(): Promise<void>;
  /**
   * The four listeners of this bridge return nothing, so the start page can't unsubscribe them.
   */
  onStatus(listener: (text: string) => void): void;
  onError(listener: (text: string) => void): void;
  onInvitation(listener: (link: string) => void): void;
  onDone(listener: (done: StartDone) => void): void;
}

/**
 * Gives a page its bridge objects. Call this only in the main frame. Pages whose content agents can create get none.
 */
export function installBridge(client: ChannelClient, expose: (name: string, value: object) => void): void {
  const { href, protocol } = location;
  // Leaves before anything is exposed. An address that can't be parsed counts as not trusted, so
  // such a page gets no bridge either.
  if (!isTrustedPath(href)) return;
  // The protocol is checked first, so the start page, which is a file, never sends the synchronous
  // request. Any answer other than `true` adds no strip.
  if (/^https?:$/.test(protocol) && client.synchronous('norv:title-bar-inset') === true) addTitleBar();
  expose('norvDesktop', desktopBridge(client));
  // The start page gets this object in addition to `norvDesktop`.
  if (isStartPage(href)) expose('norvStart', startBridge(client));
}

/** Adds the strip by which people move a window without a title bar. The app's own style sheet positions it. */
function addTitleBar(): void {
  // This code runs before the page's own, when there is no body yet to add the strip to.
  document.addEventListener('DOMContentLoaded', () => {
    const bar = document.createElement('div');
    bar.id = 'norv-title-bar';
    bar.setAttribute('aria-hidden', 'true');
    document.body.prepend(bar);
  });
}

/**
 * This version of the bridge has every member. They are optional in the shared type, because the interface also runs
 * in browsers and older apps.
 */
type WholeBridge = Required<DesktopBridge>;

/**
 * Builds the object behind `norvDesktop`. Arguments are mostly converted to plain text or booleans
 * before they are sent, because the types don't bind a page at run time. `oauthFrame` is asked for
 * once, while the object is built, so the page keeps that value until it loads again.
 */
function desktopBridge(client: ChannelClient): WholeBridge {
  const { request, synchronous, on } = typed(client);
  return {
    chooseFolder: (options) => request('norv:choose-folder', options ?? {}),
    // Sends a new object with just the known field, so nothing else that the page put into its
    // options gets through. A call without options sends `retry: false`.
    updateStatus: (options) => request('norv:update-status', { retry: Boolean(options?.retry) }),
    onUpdate: (listener) => on('norv:update-event', listener),
    updateInstall: () => request('norv:update-install'),
    oauthLoopback: true,
    oauthFrame: synchronous('norv:oauth-frame'),
    oauthClose: () => request('norv:oauth-close'),
    keyboardCapture: (isOn) => request('norv:keyboard-capture', Boolean(isOn)),
    onCapturedKey: (listener) => on('norv:captured-key', listener),
    clipboardWrite: (text) => request('norv:clipboard-write', toText(text)),
    clipboardWriteImage: (image) => request('norv:clipboard-write-image', toText(image)),
    switchConnection: () => request('norv:connection-switch'),
    claudeMcpAvailable: () => request('norv:claude-mcp-available'),
    claudeMcpConfig: () => request('norv:claude-mcp-config'),
    profileKind: () => request('norv:profile-kind'),
    dataInfo: () => request('norv:data-info'),
    resetLocal: (options) => request('norv:local-reset', { forgetServers: Boolean(options?.forgetServers) }),
    showInFolder: (path) => request('norv:show-in-folder', toText(path)),
    // The pushed value is converted as well, so the listener gets a string even if nothing was
    // sent along.
    onDataProgress: (listener) => on('norv:data-progress', (text) => listener(toText(text))),
    onDataNotice: (listener) => on('norv:data-notice', (text) => listener(toText(text))),
    migrationPair: (input, address) => request('norv:migration-pair', toText(input), toText(address)),
    migrationCancel: (id) => request('norv:migration-cancel', toText(id)),
    migrationCheck: (id) => request('norv:migration-check', toText(id)),
    // A missing or empty code is sent as null, not as an empty text. `confirmReplace` is false
    // unless the page sets it.
    migrationRun: (id, option, options) =>
      request('norv:migration-run', toText(id), toText(option), {
        code: options?.code ? toText(options.code) : null,
        confirmReplace: Boolean(options?.confirmReplace),
      }),
    migrationOpen: (id) => request('norv:migration-open', toText(id)),
    quickCall: quickCallBridge(client),
  };
}

/**
 * Builds the `quickCall` part of the desktop bridge. Members that use `request` return a promise
 * with the answer; those that use `send` report something and return no answer.
 */
function quickCallBridge(client: ChannelClient): QuickCallBridge {
  const { request, send, on } = typed(client);
  return {
    settings: () => request('norv:quick-call-settings'),
    // Copies the changes into a new object. Null, an array or a simple value becomes an empty
    // object, which names no change.
    updateSettings: (changes) =>
      request('norv:quick-call-update-settings', isObject(changes) ? { ...changes } : {}),
    onOpen: (listener) =>
      on('norv:quick-call-open', (opened) => {
        // The push may come without a value. The listener still gets both fields: the agent is
        // null unless it is a string, and any `via` other than `wakeword` counts as `shortcut`.
        const { agentId, via } = opened ?? {};
        listener({
          agentId: typeof agentId === 'string' ? agentId : null,
          via: via === 'wakeword' ? 'wakeword' : 'shortcut',
        });
      }),
    // Drops the pushed value, since the request to close carries nothing for the page.
    onCloseRequest: (listener) => on('norv:quick-call-close-request', () => listener()),
    onState: (listener) => on('norv:quick-call-state', listener),
    holdListening: (key, isOn) => send('norv:quick-call-hold-listening', toText(key), Boolean(isOn)),
    voskModel: () => request('norv:quick-call-vosk-model') as ReturnType<QuickCallBridge['voskModel']>,
    // Sends at most the first five entries, and an empty list if the page passes something other
    // than an array.
    saveRecordings: (files) =>
      request('norv:quick-call-save-recordings', Array.isArray(files) ? files.slice(0, 5) : []),
    wakeword: () => send('norv:quick-call-wakeword'),
    close: () => request('norv:quick-call-close'),
    setInteractive: (isOn) => send('norv:quick-call-interactive', Boolean(isOn)),
    openInMain: (route) => request('norv:quick-call-open-main', toText(route)),
    rememberAgent: (agentId) => send('norv:quick-call-remember', toText(agentId)),
  };
}

function startBridge(client: ChannelClient): StartBridge {
  const { request, on } = typed(client);
  return {
    info: () => request('norv:start-info'),
    pair: (input, address) => request('norv:start-pair', toText(input), toText(address)),
    local: () => request('norv:start-local'),
    guide: () => request('norv:start-guide'),
    phone: () => request('norv:start-phone'),
    phoneStop: () => request('norv:start-phone-stop'),
    open: () => request('norv:start-open'),
    // `void` discards the function that unsubscribes, here and in the three members below, so
    // these listeners stay for as long as the page does.
    onStatus: (listener) => void on('norv:start-status', (text) => listener(toText(text))),
    onError: (listener) => void on('norv:start-error', (text) => listener(toText(text))),
    onInvitation: (listener) => void on('norv:start-invitation', (link) => listener(toText(link))),
    // Fills in what is missing: without a value the name is empty, and any kind other than `local`
    // is passed on as `server`.
    onDone: (listener) =>
      void on('norv:start-done', (done) =>
        listener({ name: toText(done?.name), kind: done?.kind === 'local' ? 'local' : 'server' }),
      ),
  };
}

/** Adds the types of the channel table to a client. */
function typed(client: ChannelClient) {
  return {
    // The channel's name selects the type of its answer. This is a cast and checks nothing at run
    // time, so the types are right only while the handlers keep to the table.
    request: <Name extends keyof RequestAnswers>(name: Name, ...args: unknown[]) =>
      client.request(name, ...args) as Promise<RequestAnswers[Name]>,
    synchronous: <Name extends keyof SynchronousAnswers>(name: Name) =>
      client.synchronous(name) as SynchronousAnswers[Name],
    send: (name: MessageChannel, ...args: unknown[]) => client.send(name, ...args),
    // The pushed value is cast in the same way, which is why several listeners above still convert
    // what they get.
    on: <Name extends keyof PushValues>(name: Name, listener: (value: PushValues[Name]) => void) =>
      client.subscribe(name, (value) => listener(value as PushValues[Name])),
  };
}

function isObject(value: unknown): boolean {
  // `typeof` also gives `object` for null and for arrays, so both are ruled out separately.
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Converts an argument to text. Pages can pass values of any type. */
function toText(value: unknown): string {
  // Only undefined and null become empty, so they don't arrive as the words "undefined" and
  // "null". Other falsy values keep their text: 0 becomes "0" and false becomes "false".
  return value === undefined || value === null ? '' : String(value);
}

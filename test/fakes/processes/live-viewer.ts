/**
 * A minimal viewer around the host side of the page bridge. Tests bundle it and run it in a page of the daemon.
 * `?id=` names the artifact.
 */
import type { ServerEvent } from '@norv/shared/events';
import { sandboxFor } from '@norv/shared/sandbox';
import { api } from '../../../web/src/client/api/index.ts';
import { BridgeHost } from '../../../web/src/work/live/bridge-host.ts';

/**
 * The array itself goes onto `window` together with the host, so messages pushed later can be read
 * there too.
 */
const problems: string[] = [];
const host = new BridgeHost((message) => problems.push(message));
Object.assign(window, { host, problems });

let shown: string | undefined;
host.subscribe(() => {
  const { frame, disconnected } = host.getState();
  document.title = disconnected ? 'getrennt' : 'verbunden';
  // The title is set before this check, so it follows the connection even when the frame stays. An
  // unchanged key keeps the iframe, which would otherwise load its page again.
  if (!frame || frame.key === shown) return;
  shown = frame.key;
  host.attach(null);
  document.querySelector('iframe')?.remove();
  const element = document.createElement('iframe');
  // The sandbox must be set before the element enters the document, because its flags apply only
  // from the next navigation.
  element.setAttribute('sandbox', sandboxFor(frame.sealed));
  element.referrerPolicy = 'no-referrer';
  element.src = frame.src;
  // Attaching comes before appending, since the page starts to load once the iframe is in the
  // document.
  host.attach(element);
  document.body.append(element);
});

async function show(): Promise<void> {
  const { artifact } = await api.artifact(new URLSearchParams(location.search).get('id') ?? '');
  host.show({ artifact, version: artifact.version, latest: artifact.version, theme: 'dark', kiosk: false });
}

const socket = new WebSocket(`ws://${location.host}/ws`);
socket.onopen = () => void show();
socket.onmessage = ({ data }) => {
  const event: ServerEvent = JSON.parse(String(data));
  host.onServerEvent(event);
  // An update of any artifact fetches the one from `?id=` again, after the host has seen the
  // event.
  if (event.type === 'artifact.updated') void show();
};

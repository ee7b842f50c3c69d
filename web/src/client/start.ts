import { connectEventStream } from './events/socket.ts';
import { loadAppState } from './loaders.ts';

/** Begins to follow the daemon; once per page, when the browser may talk to it. */
export function startClient(): void {
  void loadAppState();
  connectEventStream();
}

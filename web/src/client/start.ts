import { connectEventStream } from './events/socket.ts';
import { loadAppState } from './loading/loaders.ts';
import { handOverMarkers } from './seen.ts';

/** Loads the state and connects to the events. Call it once per page, after the browser has been paired. */
export function startClient(): void {
  void loadAppState().then(handOverMarkers);
  connectEventStream();
}

import type { ServerEvent } from '@norv/shared/events';
import { currentRoute } from '../client/router.ts';
import { loadWithRetry } from './lazy-view.tsx';

/** A listener for `onServerEvent`: shows the notice of a person's own push rule about a live page. */
export function showPushNotice(event: ServerEvent): void {
  if (event.type !== 'artifact.push') return;
  // Not on wall displays, which are public, and not in the quick call, which lies above other programs.
  const { section } = currentRoute();
  if (section === 'kiosk' || section === 'quick-call') return;
  loadWithRetry(() => import('../work/live/push-toast.tsx')).then(
    ({ showPushToast }) => showPushToast(event),
    () => {},
  );
}

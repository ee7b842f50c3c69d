/*
 * Turns a push event of an artifact into a toast with the event's title and text. It stays for 12
 * seconds, and its button opens the artifact in the viewer.
 */
import type { ServerEventOf } from '@norv/shared/events';
import { openViewer } from '../../client/loading/loaders.ts';
import { BellIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';

const SHOWN_MS = 12_000;

export function showPushToast({ artifactId, title, text }: ServerEventOf<'artifact.push'>): void {
  toast(title, {
    description: text,
    icon: <BellIcon aria-hidden />,
    duration: SHOWN_MS,
    action: { label: 'Öffnen', onClick: () => openViewer({ type: 'artifact', id: artifactId }) },
  });
}

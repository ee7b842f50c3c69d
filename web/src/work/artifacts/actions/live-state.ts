import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { openArtifactDialog } from './open-dialog.ts';

export async function setArtifactLive(artifactId: string, title: string, live: boolean): Promise<void> {
  try {
    await api.setArtifactLive(artifactId, live);
    toast.success(
      live
        ? `„${title}“ ist wieder live`
        : `„${title}“ ist wieder eine gewöhnliche Seite, die Einträge bleiben gespeichert`,
    );
  } catch (error) {
    toastError(error);
  }
}

/** Ends the live state of a page. Asks first if the page has a read-only link or a webhook. */
export async function endLive(artifactId: string, title: string): Promise<void> {
  try {
    const access = await accessFromOutside(artifactId);
    if (access.links > 0 || access.hasWebhook) {
      openArtifactDialog({ type: 'live-off', artifactId, title, ...access });
    } else await setArtifactLive(artifactId, title, false);
  } catch (error) {
    toastError(error);
  }
}

/** Asks before a page is deleted. The question names the read-only links and the webhook that end. */
export async function askToDelete(artifactId: string, title: string, live: boolean): Promise<void> {
  const access = live ? await accessFromOutside(artifactId).catch(() => ({})) : {};
  openArtifactDialog({ type: 'delete', artifactId, title, ...access });
}

async function accessFromOutside(artifactId: string): Promise<{ links: number; hasWebhook: boolean }> {
  const [{ links }, hook] = await Promise.all([api.artifactLinks(artifactId), api.artifactHook(artifactId)]);
  return { links: links.length, hasWebhook: hook !== null };
}

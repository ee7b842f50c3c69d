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

/** Ends the live state of a page. Asks first if that ends read-only links, which cannot be restored. */
export async function endLive(artifactId: string, title: string): Promise<void> {
  try {
    const { links } = await api.artifactLinks(artifactId);
    if (links.length > 0) openArtifactDialog({ type: 'live-off', artifactId, title, links: links.length });
    else await setArtifactLive(artifactId, title, false);
  } catch (error) {
    toastError(error);
  }
}

/** Asks before a page is deleted. The question names the read-only links that end. */
export async function askToDelete(artifactId: string, title: string, live: boolean): Promise<void> {
  const links = live ? await api.artifactLinks(artifactId).catch(() => null) : null;
  openArtifactDialog({ type: 'delete', artifactId, title, links: links?.links.length });
}

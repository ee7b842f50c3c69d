import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { type LiveUses, openArtifactDialog } from './open-dialog.ts';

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

/** Ends the live state of a page. Asks first if the page has a read-only link, a webhook or a trigger. */
export async function endLive(artifactId: string, title: string): Promise<void> {
  try {
    const uses = await usesOf(artifactId);
    if (uses.links > 0 || uses.hasWebhook || uses.triggers.length > 0) {
      openArtifactDialog({ type: 'live-off', artifactId, title, ...uses });
    } else await setArtifactLive(artifactId, title, false);
  } catch (error) {
    toastError(error);
  }
}

/** Asks before a page is deleted. The question names the read-only links, the webhook and the triggers that end. */
export async function askToDelete(artifactId: string, title: string, live: boolean): Promise<void> {
  const uses = live ? await usesOf(artifactId).catch(() => ({})) : {};
  openArtifactDialog({ type: 'delete', artifactId, title, ...uses });
}

/** Finds out what works only while the page is live: the ways in from outside, and the triggers that wake agents. */
async function usesOf(artifactId: string): Promise<Required<LiveUses>> {
  const [{ links }, hook, { triggers }] = await Promise.all([
    api.artifactLinks(artifactId),
    api.artifactHook(artifactId),
    api.live(artifactId),
  ]);
  const active = triggers.filter(({ paused, needsApproval }) => !paused && !needsApproval);
  return { links: links.length, hasWebhook: hook !== null, triggers: active.map(({ label }) => label) };
}

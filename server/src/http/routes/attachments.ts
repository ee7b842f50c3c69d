/*
 * Serves the preview and the record of an attachment, and deletes attachments that are still
 * drafts.
 */
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import type { Route } from '../router.ts';

/** The routes for attachments, except for the files themselves, which `raw-files.ts` receives and sends. */
export function register(route: Route, engine: Engine): void {
  const { store, attachments, previews } = engine;

  route('GET', '/api/attachments/:id/preview', ({ params }) => previews.get(params.id));

  route('GET', '/api/attachments/:id/meta', ({ params }) => attachments.path(params.id).attachment);

  route('DELETE', '/api/attachments/:id', ({ params }) => {
    const attachment = store.attachment(params.id);
    if (!attachment) throw new HttpError(404, 'Anhang nicht gefunden');
    // Once an attachment belongs to a message it is part of the conversation, so only one without
    // a message may be deleted. The others give 409.
    if (attachment.messageId) throw new HttpError(409, 'Schon verschickt');
    attachments.removeDraft(attachment.id);
    return { ok: true };
  });
}

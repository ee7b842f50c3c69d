/** The tool with which the CEO stores the name of the person it talks to. */

import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { Engine } from '#engine/index.ts';
import { validUserName } from '#services/people/names.ts';
import { userName } from '#services/people/profile.ts';
import { asText, normalizedName } from '#services/text.ts';
import { type CeoRunContext, FROM_NORVD, unaskedNow } from '../index.ts';

/**
 * Builds the tool that writes a user's name through `updateUser`, behind checks that answer the
 * model with a German sentence instead of a change. The handler turns away an unasked run first,
 * then an empty name, then, in a call, a name that would meet a stored one. What passes goes to
 * `storeName`, which validates the name against the store and writes it. The order matters,
 * because nothing after the write could take it back.
 */
type Host = Pick<Engine, 'store' | 'updateUser'>;

export function rememberNameTool(engine: Host, chat: Chat, context: CeoRunContext): McpToolDef {
  return {
    name: 'remember_name',
    description:
      'Merkt sich, wie der Mensch in diesem Gespräch heißt, damit ihn ab jetzt alle Agenten so ansprechen (Einstellungen › Über dich). Nur mit dem Namen, den er selbst genannt hat.',
    inputSchema: schema({ name: text('Der Vorname oder wie der Mensch angesprochen werden will.') }),
    handler: async (args) => {
      if (unaskedNow(context)) return FROM_NORVD;
      // A chat without a user id counts as the owner's, so the name goes into the owner's profile.
      const userId = chat.userId ?? OWNER_ID;
      const name = asText(args.name).trim();
      if (!name) return 'Kein Name angegeben — nichts geändert.';
      const stored = userName(engine.store, userId)?.trim();
      // In a call, a stored name wins in both branches, and the normalized comparison only picks
      // the answer. Outside a call, the new name replaces the stored one.
      if (context.call && stored) {
        return normalizedName(stored) === normalizedName(name)
          ? `Schon gespeichert: ${stored} — nichts geändert.`
          : `Im Anruf überschreibst du keinen gespeicherten Namen (gespeichert: ${stored}) — die Spracherkennung kann sich verhören. Ändern kann der Nutzer ihn unter Einstellungen › Über dich.`;
      }
      try {
        return storeName(engine, userId, name);
      } catch (error) {
        // The model gets the reason of an `HttpError` as an answer it can pass on. Other errors go
        // up to the caller.
        if (error instanceof HttpError) return `Nicht gespeichert: ${error.message}`;
        throw error;
      }
    },
  };
}

function storeName(engine: Host, userId: string, name: string): string {
  // A name that is empty after cleaning would delete the stored one.
  if (validUserName(engine.store, name) === null) return 'Kein Name gespeichert.';
  // The answer quotes the record that comes back, so the agent uses the name as it was stored, not
  // as it was passed in.
  const owner = engine.updateUser(userId, { name });
  return `Gemerkt: ${owner.name}. Sprich ihn ab jetzt so an.`;
}

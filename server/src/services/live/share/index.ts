/**
 * Access to a live artifact from outside: a webhook that writes into one of its datasets (`hook.ts`), and read-only
 * links that show the page to people without access (`links.ts` for the share dialog, `serve.ts` for the visitors).
 *
 * Both are secret addresses. Their tokens are stored as a hash, and encrypted to show the address again. Whatever is
 * wrong with an address, it is answered like one that never existed.
 *
 * App data never leave through a link. `shown.ts` alone decides what a link carries.
 */

import type { ArtifactHookInfo, ArtifactShareLink } from '@norv/shared/records/artifact';
import type { Engine } from '#engine/index.ts';
import * as hook from './hook.ts';
import { CallTimes } from './limits.ts';
import * as links from './links.ts';
import { ShareServer } from './serve.ts';
import type { ShareReply } from './types.ts';

export class ArtifactShare {
  readonly engine: Pick<Engine, 'artifacts' | 'bus' | 'live' | 'now' | 'rules' | 'store' | 'vault'>;
  /** When the webhooks were called within the last minute, by artifact. */
  readonly hookCalls = new CallTimes();
  readonly server: ShareServer;

  constructor(engine: ArtifactShare['engine']) {
    this.engine = engine;
    this.server = new ShareServer(engine);
    engine.bus.on('event', (event) => {
      if (event.type !== 'artifact.removed') return;
      this.hookCalls.forget(event.artifactId);
      this.server.forgetArtifact(event.artifactId);
    });
  }

  // The webhook.

  /** Creates the webhook, or changes where it writes. Its address stays. */
  configure(artifactId: string, target: hook.HookTarget, userId: string): void {
    hook.configure(this, artifactId, target, userId);
  }

  /** Replaces the token and returns the new one. The old address ends at once. */
  rotate(artifactId: string, userId: string): string {
    return hook.rotate(this, artifactId, userId);
  }

  remove(artifactId: string, userId: string): void {
    hook.remove(this, artifactId, userId);
  }

  /** The webhook's path with its token; null without one. */
  path(artifactId: string): string | null {
    return hook.path(this, artifactId);
  }

  status(
    artifactId: string,
    now = this.engine.now(),
  ): Pick<ArtifactHookInfo, 'dataset' | 'mode' | 'today' | 'maxPerDay' | 'lastCall'> | null {
    return hook.status(this, artifactId, now);
  }

  tokenMatches(artifactId: string, token: string): boolean {
    return hook.tokenMatches(this, artifactId, token);
  }

  /** Takes a call of the webhook. */
  receive(
    artifactId: string,
    token: string,
    call: hook.HookCall,
    now = this.engine.now(),
  ): { status: number; body: object } {
    return hook.receive(this, artifactId, token, call, now);
  }

  // Links, for the share dialog.

  /** `base` is the address under which the person uses Norvd. */
  links(artifactId: string, base: string): ArtifactShareLink[] {
    return links.list(this, artifactId, base);
  }

  /** Returns the link's id. */
  createLink(artifactId: string, name: string, userId: string): string {
    return links.create(this, artifactId, name, userId);
  }

  /** Releases datasets that were added later, or whose source has changed since. */
  shareDatasets(artifactId: string, linkId: string, names: string[], userId: string): void {
    links.share(this, artifactId, linkId, names, userId);
  }

  revokeLink(artifactId: string, linkId: string, userId: string): void {
    links.revoke(this, artifactId, linkId, userId);
  }

  /** Called whenever live is switched off. */
  revokeAll(artifactId: string): void {
    links.revokeAll(this, artifactId);
  }

  // Links, for their visitors. `visitor` tells one from another, for the limits.

  /** The page that a link opens. `host` is the host and port of the request, and `head` a request without a body. */
  frame(artifactId: string, token: string, visitor: string, host: string, head: boolean): ShareReply {
    return this.server.frame(artifactId, token, visitor, host, head);
  }

  /** The artifact's page inside the frame. A ticket works once. */
  page(ticket: string, visitor: string): ShareReply {
    return this.server.page(ticket, visitor);
  }

  /** The shown data, which an open frame page asks for again and again. `etag` is that of its last answer. */
  data(artifactId: string, token: string, visitor: string, etag: string | null): ShareReply {
    return this.server.data(artifactId, token, visitor, etag);
  }
}

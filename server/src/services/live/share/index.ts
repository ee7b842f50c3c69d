/**
 * Access to a live artifact from outside: a webhook that writes to one of its datasets (`hook.ts`), and read-only links
 * that show the page to people without an account (`links.ts` for the share dialog, `serve.ts` for visitors).
 *
 * Both are secret addresses. Their tokens are stored as a hash for checking, and encrypted so that the address can be
 * shown again. All invalid addresses get the same answer, so that nobody can find out which ones existed.
 *
 * Links never show app data. Only `shown.ts` decides which data a link shows.
 *
 * Keep in mind:
 * - Whatever `share.data` throws ends an open page for good, so it writes nothing, and for an unchanged page it reads
 *   no values either.
 * - Tests get a page with its file from `saveLivePage` (`services/live/testing.ts`).
 */

import type { HookTarget } from '@norv/shared/api/live-artifacts';
import type { ArtifactHookInfo, ArtifactShareLink } from '@norv/shared/records/artifact';
import type { Engine } from '#engine/index.ts';
import * as hook from './hook.ts';
import { CallTimes } from './limits.ts';
import * as links from './links.ts';
import { ShareServer } from './serve.ts';
import type { ShareReply } from './types.ts';

export class ArtifactShare {
  readonly engine: Pick<Engine, 'artifacts' | 'bus' | 'live' | 'now' | 'rules' | 'store' | 'vault'>;
  /** The times of the webhook calls within the last minute, by artifact id. */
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

  // The webhook

  /** Creates the webhook, or changes where it writes. An existing address is kept. */
  configure(artifactId: string, target: HookTarget, userId: string): void {
    hook.configureHook(this, artifactId, target, userId);
  }

  /** Replaces the token and returns the new one. The old address stops working immediately. */
  rotate(artifactId: string, userId: string): string {
    return hook.rotateHook(this, artifactId, userId);
  }

  remove(artifactId: string, userId: string): void {
    hook.removeHook(this, artifactId, userId);
  }

  /** Returns the webhook's path with its token, or null if there is no webhook. */
  path(artifactId: string): string | null {
    return hook.hookPath(this, artifactId);
  }

  status(
    artifactId: string,
    now?: Date,
  ): Pick<ArtifactHookInfo, 'dataset' | 'mode' | 'today' | 'maxPerDay' | 'lastCall'> | null {
    return hook.hookStatus(this, artifactId, now);
  }

  tokenMatches(artifactId: string, token: string): boolean {
    return hook.tokenMatches(this, artifactId, token);
  }

  /**
   * Handles a call of the webhook. An accepted call counts towards the limits even if its value is refused by the
   * dataset.
   */
  receive(
    artifactId: string,
    token: string,
    call: hook.HookCall,
    now = this.engine.now(),
  ): { status: number; body: object } {
    return hook.receive(this, artifactId, token, call, now);
  }

  // Links in the share dialog

  /** Returns the links. `base` is the address under which the person uses Norvd. */
  links(artifactId: string, base: string): ArtifactShareLink[] {
    return links.listLinks(this, artifactId, base);
  }

  createLink(artifactId: string, name: string, userId: string): string {
    return links.createLink(this, artifactId, name, userId);
  }

  /** Allows a link to show datasets that were added after its creation, or whose source has changed since. */
  shareDatasets(artifactId: string, linkId: string, names: string[], userId: string): void {
    links.shareDatasets(this, artifactId, linkId, names, userId);
  }

  revokeLink(artifactId: string, linkId: string, userId: string): void {
    links.revokeLink(this, artifactId, linkId, userId);
  }

  /**
   * Revokes the links that a removed person had created. They stopped working with the removal. Returns their number.
   */
  revokeLinksOf(artifactId: string, person: string): number {
    return links.revokeLinksOf(this, artifactId, person);
  }

  revokeAll(artifactId: string): void {
    links.revokeAllLinks(this, artifactId);
  }

  // Links for visitors. `visitor` identifies a visitor for the limits.

  /**
   * Returns the page that a link opens. `host` is the host and port of the request. `head` means a request without a
   * body.
   */
  frame(artifactId: string, token: string, visitor: string, host: string, head: boolean): ShareReply {
    return this.server.frame(artifactId, token, visitor, host, head);
  }

  /** Returns the artifact's page for the frame. Each ticket works only once. */
  page(ticket: string, visitor: string): ShareReply {
    return this.server.page(ticket, visitor);
  }

  /** Returns the data, which an open frame page requests regularly. `etag` is from the last answer. */
  data(artifactId: string, token: string, visitor: string, etag: string | null): ShareReply {
    return this.server.data(artifactId, token, visitor, etag);
  }
}

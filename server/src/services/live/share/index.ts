import type { Engine } from '#engine/index.ts';
import { CallTimes } from './limits.ts';
import * as links from './links.ts';
import { ShareServer } from './serve.ts';
import type { ShareReply } from './types.ts';

export class ArtifactShare {
  readonly engine: Pick<
    Engine,
    'artifacts' | 'bus' | 'emitMessage' | 'live' | 'now' | 'push' | 'rules' | 'store' | 'vault'
  >;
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

  /**
   * Revokes the links that a removed person had created. They stopped working with the removal. Returns their number.
   */
  revokeLinksOf(artifactId: string, person: string): number {
    return links.revokeLinksOf(this, artifactId, person);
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
  page(ticket: string): ShareReply {
    return this.server.page(ticket);
  }

  /** Returns the data, which an open frame page requests regularly. `etag` is from the last answer. */
  data(artifactId: string, token: string, visitor: string, etag: string | null): ShareReply {
    return this.server.data(artifactId, token, visitor, etag);
  }
}

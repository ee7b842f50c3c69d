/**
 * Serves read-only links to visitors without a login.
 *
 * A link opens the daemon's frame page, which shows the artifact's page in a sandboxed frame and regularly requests new
 * data. The frame loads the artifact's page with a ticket that works only once, so that the agent's page never learns
 * the link's token. Everything here is synchronous, and only the number of openings is stored.
 */

import { createHash, randomBytes } from 'node:crypto';
import { namesInPage, pageMeta } from '@norv/shared/live/rules';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { hookTokenMatches } from '#base/webhook-intake.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import { renderWithKit } from '#services/artifacts/kit/index.ts';
import { bridgeBoot } from '../bridge/boot.ts';
import { injectBridge } from '../bridge/inject.ts';
import { hasOlder } from '../datasets/older.ts';
import type { LiveArtifact } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { stateKey } from '../summary.ts';
import { type DataDocument, DataDocuments } from './documents.ts';
import { framePage, framePolicy } from './frame-page.ts';
import { LinkLimits } from './limits.ts';
import { pageDatasets } from './page-datasets.ts';
import { type LinkRecord, readLinks, saveLinks } from './records.ts';
import { releasedDatasets, shownDatasets } from './shown.ts';
import { ARTIFACT_LINK_LIMITS, type ShareReply } from './types.ts';

const TICKETS_MAX = 1000;
const LAST_DATA_MAX = 1000;
const GONE: ShareReply = { status: 404 };
const TOO_MANY: ShareReply = { status: 429 };

interface Ticket {
  artifactId: string;
  linkId: string;
  version: number;
  /** The time at which the ticket expires, in epoch milliseconds. */
  expires: number;
}

interface OpenLink {
  artifact: LiveArtifact;
  link: LinkRecord;
}

export class ShareServer {
  readonly #engine: Pick<Engine, 'artifacts' | 'live' | 'now' | 'store'>;
  /** The tickets by id, the oldest first. */
  readonly #tickets = new Map<string, Ticket>();
  readonly #limits = new LinkLimits();
  /** When an open page last requested data, by link id. */
  readonly #lastData = new Map<string, Timestamp>();
  readonly #documents = new DataDocuments();

  constructor(engine: Pick<Engine, 'artifacts' | 'live' | 'now' | 'store'>) {
    this.#engine = engine;
  }

  frame(artifactId: string, token: string, visitor: string, host: string, head: boolean): ShareReply {
    const open = this.#findByToken(artifactId, token);
    if (!open) return GONE;
    if (!this.#allow(open, 'pages', visitor)) return TOO_MANY;
    if (!head) skipDuringOutage(() => this.#countOpening(open));

    const { live, store } = this.#engine;
    const { artifact, link } = open;
    const nonce = randomBytes(16).toString('base64url');
    const ticketPath = `/share-page/${this.#issueTicket(artifact, link.id)}`;
    const body = framePage({
      nonce,
      title: artifact.title,
      author: store.agent(pageAuthor(live.engine.store, artifact))?.name ?? 'einem Agenten',
      pagePath: ticketPath,
      dataPath: `/share/${artifactId}/${token}/data`,
      version: artifact.version,
      isPartial: this.#isPartial(artifact, link),
    });
    return { status: 200, body, csp: framePolicy(nonce, host, ticketPath) };
  }

  page(ticketId: string): ShareReply {
    const { artifacts, live, now } = this.#engine;
    const ticket = this.#tickets.get(ticketId);
    this.#tickets.delete(ticketId);
    if (!ticket || ticket.expires <= now().getTime()) return GONE;
    const open = this.#find(ticket.artifactId, (links) => links.find(({ id }) => id === ticket.linkId));
    // The limits have counted the frame page that brought the ticket. A refusal here would stay in its frame.
    if (open?.artifact.version !== ticket.version) return GONE;

    const { artifact, link } = open;
    const { content } = artifacts.read(artifact.id, artifact.version);
    const datasets = shownDatasets(live, artifact, this.#shownNames(artifact, link));
    const boot = bridgeBoot(artifact.id, artifact.schema, datasets, null, now());
    const body = injectBridge(renderWithKit(content), { ...boot, writable: [], actions: [], shared: true });
    return { status: 200, body };
  }

  data(artifactId: string, token: string, visitor: string, knownEtag: string | null): ShareReply {
    const open = this.#findByToken(artifactId, token);
    if (!open) return GONE;
    if (!this.#allow(open, 'data', visitor)) return TOO_MANY;
    const { live, now } = this.#engine;
    const { artifact, link } = open;
    this.#lastData.delete(link.id);
    this.#lastData.set(link.id, now().toISOString());
    dropOldest(this.#lastData, LAST_DATA_MAX);

    const names = this.#shownNames(artifact, link);
    const fingerprint = stateKey(live, artifact, names);
    const { body, etag } = this.#documents.get(artifactId, names, fingerprint, () =>
      this.#createDocument(artifact, link, names),
    );
    return etag === knownEtag ? { status: 304, etag } : { status: 200, body, etag };
  }

  /** Returns when a page last requested data. Null if none has since the daemon's start. */
  lastData(linkId: string): Timestamp | null {
    return this.#lastData.get(linkId) ?? null;
  }

  /** Removes everything that is stored in memory for revoked links. */
  forgetLinks(artifactId: string, linkIds: readonly string[]): void {
    for (const linkId of linkIds) {
      this.#lastData.delete(linkId);
      this.#limits.forget(artifactId, linkId);
    }
    for (const [id, { linkId }] of this.#tickets) if (linkIds.includes(linkId)) this.#tickets.delete(id);
    this.#documents.forget(artifactId);
  }

  forgetArtifact(artifactId: string): void {
    for (const [id, ticket] of this.#tickets) if (ticket.artifactId === artifactId) this.#tickets.delete(id);
    this.#limits.forget(artifactId);
    this.#documents.forget(artifactId);
  }

  #findByToken(artifactId: string, token: string): OpenLink | null {
    return this.#find(artifactId, (links) => {
      // Compare all tokens, so that the response time does not reveal which one matched.
      const matching = links.filter(({ hash }) => hookTokenMatches(hash, token));
      return matching[0];
    });
  }

  /** Finds a link. Returns null if its creator can no longer see the artifact. */
  #find(
    artifactId: string,
    choose: (links: readonly LinkRecord[]) => LinkRecord | undefined,
  ): OpenLink | null {
    const { live, store } = this.#engine;
    const artifact = live.findLive(artifactId);
    const link = artifact?.kind === 'html' ? choose(readLinks(store, artifactId)) : undefined;
    if (!artifact || !link) return null;
    const isCreatorThere = store.user(link.by) !== null && store.seesArtifact(artifactId, link.by);
    return isCreatorThere ? { artifact, link } : null;
  }

  #allow({ artifact, link }: OpenLink, kind: 'pages' | 'data', visitor: string): boolean {
    const { pagesPerMinute, linkPagesPerMinute, dataPerMinute, linkDataPerMinute } = ARTIFACT_LINK_LIMITS;
    const limits =
      kind === 'pages'
        ? { visitor: pagesPerMinute, link: linkPagesPerMinute }
        : { visitor: dataPerMinute, link: linkDataPerMinute };
    const request = { artifactId: artifact.id, linkId: link.id, kind, visitor };
    return this.#limits.take(request, limits, this.#engine.now().getTime());
  }

  /** Counts an opening, but only once in a while, because some screens reload the page all the time. */
  #countOpening({ artifact, link }: OpenLink): void {
    const { store, now } = this.#engine;
    const time = now();
    const last = link.lastOpened === null ? Number.NaN : Date.parse(link.lastOpened);
    if (Math.abs(time.getTime() - last) < ARTIFACT_LINK_LIMITS.openGapMs) return;
    const opened = { lastOpened: time.toISOString(), opens: link.opens + 1 };
    const links = readLinks(store, artifact.id);
    saveLinks(
      store,
      artifact.id,
      links.map((other) => (other.id === link.id ? { ...other, ...opened } : other)),
    );
  }

  #issueTicket({ id, version }: LiveArtifact, linkId: string): string {
    const now = this.#engine.now().getTime();
    for (const [ticketId, { expires }] of this.#tickets) if (expires <= now) this.#tickets.delete(ticketId);
    dropOldest(this.#tickets, TICKETS_MAX - 1);
    const ticketId = randomBytes(24).toString('base64url');
    const expires = now + ARTIFACT_LINK_LIMITS.ticketMs;
    this.#tickets.set(ticketId, { artifactId: id, linkId, version, expires });
    return ticketId;
  }

  #shownNames(artifact: LiveArtifact, { datasets }: LinkRecord): string[] {
    return releasedDatasets(this.#engine.store, artifact, datasets);
  }

  /** Whether visitors miss something: data that this link must not show, or a list's oldest entries. */
  #isPartial(artifact: LiveArtifact, link: LinkRecord): boolean {
    const released = this.#shownNames(artifact, link);
    if (released.some((name) => hasOlder(this.#engine.store, artifact.id, name))) return true;
    const others = Object.keys(artifact.schema.datasets).filter((name) => !released.includes(name));
    if (others.length === 0) return false;
    const onPage = pageDatasets(this.#engine, artifact);
    return others.some((name) => onPage.includes(name));
  }

  #createDocument(
    artifact: LiveArtifact,
    link: LinkRecord,
    names: readonly string[],
  ): Omit<DataDocument, 'fingerprint'> {
    const { schema, version } = artifact;
    const datasets = shownDatasets(this.#engine.live, artifact, names);
    const formerNames = (name: string) => namesInPage(schema, version, name).filter((used) => used !== name);
    const body = JSON.stringify({
      version,
      former: Object.fromEntries(datasets.map(({ name }) => [name, formerNames(name)])),
      partial: this.#isPartial(artifact, link),
      data: Object.fromEntries(datasets.map(({ name, value }) => [name, value])),
      meta: Object.fromEntries(datasets.map((dataset) => [dataset.name, pageMeta(dataset)])),
    });
    const hash = createHash('sha256').update(body).digest('base64url').slice(0, 32);
    return { body, etag: `"${hash}"`, bytes: Buffer.byteLength(body) };
  }
}

function dropOldest(entries: Map<string, unknown>, max: number): void {
  for (const key of entries.keys()) {
    if (entries.size <= max) return;
    entries.delete(key);
  }
}

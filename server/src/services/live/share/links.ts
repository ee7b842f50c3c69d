/** Read-only links in the share dialog: creating links, releasing datasets and revoking links. */

import type { ArtifactShareLink, ShareableDataset } from '@norv/shared/records/artifact';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { newHookToken, openHookToken } from '#base/webhook-intake.ts';
import { id as newId } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { tellPagePeople } from '../news.ts';
import { ownEntry } from '../schema.ts';
import { quoted } from '../text.ts';
import type { ArtifactShare } from './index.ts';
import { pageDatasets } from './page-datasets.ts';
import { type LinkRecord, readLinks, saveLinks } from './records.ts';
import { type Release, releasedDatasets, shareableDatasets, sourceOfSpec } from './shown.ts';
import { ARTIFACT_LINK_LIMITS } from './types.ts';

/**
 * Applies to the trimmed name. Longer names are shortened and not refused.
 */
const NAME_MAX_CHARS = 60;
const NO_LINK = 'Diesen Link gibt es nicht.';

/** Returns the links. `base` is the address under which the person uses Norvd. */
export function listLinks(share: ArtifactShare, artifactId: string, base: string): ArtifactShareLink[] {
  const { live, store, vault } = share.engine;
  const artifact = live.artifact(artifactId);
  const links = readLinks(store, artifactId);
  // Worked out once for all links, and not at all if there are none.
  const onPage = links.length > 0 ? pageDatasets(share.engine, artifact) : [];
  return links.map((link) => {
    const { id, name, sealed, by, created, lastOpened, opens } = link;
    // The record holds the token only in sealed form, so it is opened for each listing. If that
    // yields nothing, `url` takes over this empty result and no broken address is built.
    const token = openHookToken(vault.key, sealed);
    return {
      ...{ id, name, by, created, lastOpened, opens },
      url: token && `${base}/share/${artifactId}/${token}`,
      lastData: share.server.lastData(id),
      datasets: releasedDatasets(store, artifact, link.datasets),
      unshared: unsharedBy(share, artifact, link, onPage),
    };
  });
}

/** Returns the datasets that at least one link shows. */
export function linkedDatasets(store: Store, artifact: LiveArtifact): string[] {
  // The stored release is not the answer by itself: `releasedDatasets` compares it with the
  // present artifact, since a source may have changed. Several links can show the same dataset,
  // hence the set.
  const links = readLinks(store, artifact.id);
  return [...new Set(links.flatMap(({ datasets }) => releasedDatasets(store, artifact, datasets)))];
}

/** Returns the datasets that the page shows and at least one link does not, except if a person has chosen that. */
export function unsharedDatasets(share: ArtifactShare, artifact: LiveArtifact): string[] {
  const links = readLinks(share.engine.store, artifact.id);
  if (links.length === 0) return [];
  const onPage = pageDatasets(share.engine, artifact);
  return [...new Set(links.flatMap((link) => unsharedBy(share, artifact, link, onPage)))];
}

/**
 * Example: the page shows `a` and `neu`, and the link has released `b` and declined `a`. Only
 * `neu` is returned, because `a` was left out on purpose and `b` is not on the page.
 */
function unsharedBy(
  { engine: { store } }: ArtifactShare,
  artifact: LiveArtifact,
  { datasets, declined }: LinkRecord,
  onPage: readonly string[],
): string[] {
  // A dataset whose source has changed is no longer in `released`, although its name is still in
  // the record. It is therefore reported again until a person shares it with its new source.
  const released = releasedDatasets(store, artifact, datasets);
  return shareableDatasets(store, artifact).filter(
    (name) => onPage.includes(name) && !released.includes(name) && !declined.includes(name),
  );
}

/** Returns the datasets that a new link can give out, and for each whether the page shows it. */
export function newLinkDatasets(share: ArtifactShare, artifactId: string): ShareableDataset[] {
  const { live, store } = share.engine;
  const artifact = live.artifact(artifactId);
  const onPage = pageDatasets(share.engine, artifact);
  return shareableDatasets(store, artifact).map((name) => ({ name, onPage: onPage.includes(name) }));
}

/**
 * Creates a link and returns its id. The link shows the chosen datasets, or without a choice those that the page shows.
 */
export function createLink(
  share: ArtifactShare,
  artifactId: string,
  name: string,
  userId: string,
  chosen?: readonly string[],
): string {
  const { live, store, vault, now } = share.engine;
  const artifact = live.artifact(artifactId);
  const links = readLinks(store, artifactId);
  const { perArtifact } = ARTIFACT_LINK_LIMITS;
  // Checked before a token is made or anything is written, so a refused attempt leaves no trace.
  if (links.length >= perArtifact) {
    const message = `Höchstens ${perArtifact} Links pro Artefakt — widerruf einen, den keiner mehr braucht.`;
    throw new HttpError(400, message);
  }
  // What the page shows and a link may give out. It is the default choice and also the base for
  // `declined` below.
  const offered = newLinkDatasets(share, artifactId).flatMap((dataset) =>
    dataset.onPage ? [dataset.name] : [],
  );
  // An empty list is a choice as well: the link then shows nothing and declines everything on
  // offer. Only undefined leads to the default.
  const released = chosen ?? offered;
  assertShareable(store, artifact, released);
  // The open token is left out of the record. `listLinks` gets it back from the sealed form.
  const { token: _token, ...secret } = newHookToken(vault.key);
  // A name that is empty after trimming becomes a number: with two links present, the new one is
  // called `Link 3`. `declined` holds what was offered but not chosen, so that `unsharedBy` does
  // not report it later.
  const link: LinkRecord = {
    id: newId('lnk'),
    name: cut(name.trim(), NAME_MAX_CHARS) || `Link ${links.length + 1}`,
    ...secret,
    by: userId,
    created: now().toISOString(),
    ...{ lastOpened: null, opens: 0 },
    datasets: releaseOf(artifact, released),
    declined: offered.filter((dataset) => !released.includes(dataset)),
  };
  // The link, its audit entry and the message to the round belong together, so that no link is
  // stored without a record of who created it.
  store.transaction(() => {
    saveLinks(store, artifactId, [...links, link]);
    const { id, name: linkName, datasets } = link;
    store.audit('human', 'artifact.link_created', artifactId, {
      ...{ link: id, name: linkName, datasets, user: userId },
    });
    tellRound(share, artifact, released);
  });
  return link.id;
}

/** Tells the people of a round what strangers can read from now on, because all of them write on the page. */
function tellRound({ engine }: ArtifactShare, artifact: LiveArtifact, datasets: readonly string[]): void {
  // Without datasets there is nothing to read, and outside of a shared round there are no other
  // people to tell.
  if (datasets.length === 0 || !engine.store.sharedRound(artifact.chatId)) return;
  const names = quoted(datasets);
  const text =
    `„${artifact.title}“ ist jetzt mit einem Link geteilt. Wer ihn hat, liest ohne Anmeldung alles in ${names}, auch was ` +
    'noch dazukommt.';
  tellPagePeople(engine, artifact, text);
}

/** Releases datasets with the sources that they have now. */
function releaseOf({ schema }: LiveArtifact, names: readonly string[]): Release {
  // The source is stored next to the name, because a name alone would also cover data that come
  // from elsewhere later. Callers run `assertShareable` first, so the names are in the schema.
  return Object.fromEntries(names.map((name) => [name, sourceOfSpec(ownEntry(schema.datasets, name) ?? {})]));
}

/** Allows a link to show datasets that were added after its creation, or whose source has changed since. */
export function shareDatasets(
  share: ArtifactShare,
  artifactId: string,
  linkId: string,
  given: readonly string[],
  userId: string,
): void {
  const { live, store } = share.engine;
  const artifact = live.artifact(artifactId);
  const links = readLinks(store, artifactId);
  const link = links.find(({ id }) => id === linkId);
  if (!link) throw new HttpError(404, NO_LINK);
  // Without this, a name that is given twice would also appear twice in the message to the round.
  const names = [...new Set(given)];
  if (names.length === 0) throw new HttpError(400, 'Welche Datensätze sollen mit geteilt werden?');
  assertShareable(store, artifact, names);

  const added = releaseOf(artifact, names);
  store.transaction(() => {
    // The new entries come last and replace older ones of the same name. Sharing a dataset again
    // thus renews the release with its present source. The other fields, such as `declined`, stay
    // as they are.
    const changed = { ...link, datasets: { ...link.datasets, ...added } };
    saveLinks(
      store,
      artifactId,
      links.map((other) => (other === link ? changed : other)),
    );
    // Records only the datasets released by this call, each with its source, and not the whole
    // release.
    store.audit('human', 'artifact.link_datasets', artifactId, { link: linkId, added, user: userId });
    tellRound(share, artifact, names);
  });
}

/**
 * Throws for the first name that a link cannot show, and accepts an empty list. Callers run it
 * before their transaction, so one bad name prevents the whole change.
 */
function assertShareable(store: Store, artifact: LiveArtifact, names: readonly string[]): void {
  // Comes first, because an unknown name is not shareable either and would otherwise get the
  // message about app sources.
  const missing = names.find((name) => !ownEntry(artifact.schema.datasets, name));
  if (missing !== undefined) throw new HttpError(400, `„${missing}“ steht nicht im Schema.`);
  const shareable = shareableDatasets(store, artifact);
  const refused = names.find((name) => !shareable.includes(name));
  if (refused === undefined) return;
  const message = `„${refused}“ kommt aus einer App-Quelle oder gehört zu einer Seite mit App-Quelle (Daten aus deinen Verbindungen) — die teilt ein Nur-lesen-Link nie.`;
  throw new HttpError(400, message);
}

/** Revokes a link. Also possible while the artifact is not live. */
export function revokeLink(
  { engine: { store }, server }: ArtifactShare,
  artifactId: string,
  linkId: string,
  userId: string,
): void {
  if (!store.artifact(artifactId)) throw new HttpError(404, 'Artefakt nicht gefunden');
  const links = readLinks(store, artifactId);
  const link = links.find(({ id }) => id === linkId);
  if (!link) throw new HttpError(404, NO_LINK);
  store.transaction(() => {
    saveLinks(
      store,
      artifactId,
      links.filter((other) => other !== link),
    );
    const data = { link: linkId, name: link.name, user: userId };
    store.audit('human', 'artifact.link_revoked', artifactId, data);
  });
  // Runs after the transaction, so the server drops what it keeps in memory for the link only once
  // the revocation is stored.
  server.forgetLinks(artifactId, [linkId]);
}

/**
 * Goes by the creator in `by` and keeps the links of others. If the person has none, nothing is
 * written or audited. Otherwise a single audit entry covers all of them with their number.
 */
export function revokeLinksOf(
  { engine: { store }, server }: ArtifactShare,
  artifactId: string,
  person: string,
): number {
  const links = readLinks(store, artifactId);
  const [own, others] = [links.filter(({ by }) => by === person), links.filter(({ by }) => by !== person)];
  if (own.length === 0) return 0;
  store.transaction(() => {
    saveLinks(store, artifactId, others);
    const data = { count: own.length, reason: 'user_removed', user: person };
    store.audit('norv', 'artifact.links_revoked', artifactId, data);
  });
  server.forgetLinks(
    artifactId,
    own.map(({ id }) => id),
  );
  return own.length;
}

/** Revokes all links for good. Switching live on again does not restore them. */
export function revokeAllLinks({ engine: { store }, server }: ArtifactShare, artifactId: string): void {
  const links = readLinks(store, artifactId);
  // Avoids an audit entry with the count 0 when live is switched off on a page that was never
  // shared.
  if (links.length === 0) return;
  store.transaction(() => {
    saveLinks(store, artifactId, []);
    const data = { count: links.length, reason: 'live_off' };
    store.audit('norv', 'artifact.links_revoked', artifactId, data);
  });
  // Uses the list that was read before the deletion, since the store no longer has the ids.
  server.forgetLinks(
    artifactId,
    links.map(({ id }) => id),
  );
}

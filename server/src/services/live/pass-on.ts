/** Gives a live page to another person. Its webhook and its read-only links go on under the same addresses. */

import type { Artifact } from '@norv/shared/records/artifact';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { removeDataset } from './datasets/write.ts';
import type { LiveArtifact, LiveArtifacts } from './index.ts';
import { readRules, saveRules } from './rules/stored.ts';
import { readHook, saveHook } from './share/hook-record.ts';
import { type LinkRecord, readLinks, saveLinks } from './share/records.ts';
import { removeLostSources } from './sources/lost.ts';

/** Names the ways in which customers and other systems reach the page. Empty if they don't. */
export function outsideAccess(store: Store, { id }: Artifact): string[] {
  return [
    ...(readHook(store, id) ? ['ihren Webhook'] : []),
    ...(readLinks(store, id).length > 0 ? ['ihre Nur-lesen-Links'] : []),
  ];
}

export interface NewPlace {
  /** The chat to which the page belongs from now on. Its people see the page. */
  chatId: string;
  /** The former person, whose webhook, links and rules become those of the new one. */
  from: string;
  to: string;
}

/**
 * Moves the page. Data from sources are removed, because they show what only the former person could see: figures are
 * computed anew, and the new person has to confirm each app. All triggers pause: from now on, agents work with the new
 * person's apps, and the former one may have written the instructions and still know the webhook and the links.
 *
 * Returns the datasets that lose their source because the new person does not have its app. Nobody could confirm such a
 * source, and the page would hide for good what people and the webhook enter.
 */
export function passOn(live: LiveArtifacts, page: LiveArtifact, { chatId, from, to }: NewPlace): string[] {
  const { store, now, waiting } = live.engine;
  const ofNew = <T extends { by?: string }>(one: T): T => (one.by === from ? { ...one, by: to } : one);
  return live.quietly(page.id, () =>
    store.transaction(() => {
      for (const { name, paused } of live.triggerStates(page)) {
        if (!paused) live.setTriggerPaused(page.id, name, true);
      }
      // Turns that still wait end here: an agent would do the former person's orders with the new person's apps.
      waiting.drop(waiting.of({ ref: page.id }));
      store.moveArtifact(page.id, chatId);
      for (const [name, { source }] of Object.entries(page.schema.datasets)) {
        if (source) removeDataset(live, page.id, name);
      }
      statement(store.db, 'DELETE FROM artifact_sources WHERE artifact_id = ?').run(page.id);
      const lost = removeLostSources(live, live.artifact(page.id));

      const hook = readHook(store, page.id);
      if (hook) saveHook(store, page.id, ofNew(hook));
      saveLinks(store, page.id, readLinks(store, page.id).map(ofNew).map(withoutFigures));
      const rules = [...readRules(store, page.id)].map(([name, rule]) => [name, ofNew(rule)] as const);
      saveRules(store, page.id, new Map(rules), now().toISOString());
      return lost;
    }),
  );
}

/** Hides the daemon's own figures from a link, because from now on they are those of the new person. */
function withoutFigures(link: LinkRecord): LinkRecord {
  const entered = Object.entries(link.datasets).filter(([, source]) => source === null);
  return { ...link, datasets: Object.fromEntries(entered) };
}

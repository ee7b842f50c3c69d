/** Gives a live page to another person. Its webhook and its read-only links go on under the same addresses. */

import type { Artifact } from '@norv/shared/records/artifact';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { removeDataset } from './datasets/write.ts';
import type { LiveArtifact, LiveArtifacts } from './index.ts';
import { readRules, saveRules } from './rules/stored.ts';
import { readHook, saveHook } from './share/hook-record.ts';
import { readLinks, saveLinks } from './share/records.ts';
import { appSourcesChanged } from './sources/sync.ts';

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
  /** Whose webhook, links and rules become those of the new person. */
  from: string;
  to: string;
}

/**
 * Moves the page. Data from sources are removed, because they show what only the former person could see: figures are
 * computed anew, and the new person has to confirm each app. All triggers pause: from now on, agents work with the new
 * person's apps, and the former one may have written the instructions and still know the webhook and the links.
 */
export function passOn(live: LiveArtifacts, page: LiveArtifact, { chatId, from, to }: NewPlace): void {
  const { store, now } = live.engine;
  const ofNew = <T extends { by?: string }>(one: T): T => (one.by === from ? { ...one, by: to } : one);
  live.quietly(page.id, () =>
    store.transaction(() => {
      for (const { name, paused } of live.triggerStates(page)) {
        if (!paused) live.setTriggerPaused(page.id, name, true);
      }
      store.moveArtifact(page.id, chatId);
      const moved = live.artifact(page.id);
      for (const [name, { source }] of Object.entries(page.schema.datasets)) {
        if (source) removeDataset(live, page.id, name);
      }
      statement(store.db, 'DELETE FROM artifact_sources WHERE artifact_id = ?').run(page.id);
      const changes = live.syncSources(page.id, page.schema);

      const hook = readHook(store, page.id);
      if (hook) saveHook(store, page.id, ofNew(hook));
      saveLinks(store, page.id, readLinks(store, page.id).map(ofNew));
      const rules = [...readRules(store, page.id)].map(([name, rule]) => [name, ofNew(rule)] as const);
      saveRules(store, page.id, new Map(rules), now().toISOString());

      live.afterCommit(page.id, () => {
        live.engine.emit({ type: 'artifact.updated', artifact: moved });
        live.emitSummary(page.id);
        live.emitTriggers(page.id);
        appSourcesChanged(live, moved, changes);
      });
    }),
  );
}

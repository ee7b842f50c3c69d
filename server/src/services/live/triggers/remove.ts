/*
 * Takes a rule off a page on a person's order. A person's own rule goes to `removeRule`. A trigger
 * of the schema is cut out of the schema, while its row in `artifact_triggers` stays as the mark
 * of the deletion.
 */
import { isUserRule } from '@norv/shared/live/limits';
import type { LiveTriggerState } from '@norv/shared/records/live';
import { statement } from '#db/statements.ts';
import type { LiveArtifacts } from '../index.ts';
import { removeRule } from '../rules/triggers.ts';
import { ownEntry } from '../schema.ts';
import { noTrigger } from './rules.ts';

/** Deletes a trigger and stores that a person did so. If the maintainer adds it again, it starts paused. */
export function removeTrigger(live: LiveArtifacts, artifactId: string, name: string): LiveTriggerState[] {
  const { rules, store } = live.engine;
  if (isUserRule(name)) return removeRule(rules, artifactId, name);
  const { schema } = live.artifact(artifactId);
  const removed = ownEntry(schema.triggers, name);
  if (!removed) throw noTrigger(name);

  store.transaction(() => {
    const { triggers = {}, ...rest } = schema;
    const others = Object.entries(triggers).filter(([other]) => other !== name);
    live.enable(artifactId, {
      ...rest,
      ...(others.length > 0 && { triggers: Object.fromEntries(others) }),
    });
    // In one transaction with `live.enable`, so that schema and mark change together or not at
    // all. The upsert also covers a trigger without a row. Clearing `approved_rule` keeps an
    // earlier approval from counting if the name comes back.
    statement(
      store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, paused, removed) VALUES (?, ?, 1, ?)
       ON CONFLICT (artifact_id, name) DO UPDATE SET paused = 1, removed = excluded.removed, approved_rule = NULL`,
    ).run(artifactId, name, live.engine.now().toISOString());
    store.audit('human', 'artifact.trigger_removed', artifactId, { name, instruction: removed.instruction });
  });
  return live.triggerStates(live.artifact(artifactId));
}

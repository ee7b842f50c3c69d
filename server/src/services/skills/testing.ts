/*
 * Sets up skill tests: a service over a test store, temporary folders, and files to put in them.
 * Removal is registered with `onTestFinished`, so the folders must be created while a test is
 * running.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { testStore } from '#db/store/testing.ts';
import { type SkillOptions, Skills } from './index.ts';

/** Creates a skills service with an in-memory store and its own empty folders. */
export function testSkills(options: SkillOptions = {}) {
  // The three paths below are only named here, and a test creates what it needs with `put`.
  // `options` comes last, so it can replace any of them.
  const root = testFolder();
  const store = testStore();
  const skills = new Skills(
    store.db,
    store.bootstrap().workspace.id,
    (actor, action, object, data) => store.audit(actor, action, object, data),
    {
      claudeSkillsDir: join(root, 'claude'),
      catalogDir: join(root, 'catalog'),
      cloneRoot: join(root, 'clones'),
      ...options,
    },
  );
  return { skills, store, root };
}

export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'norv-skill-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * Creates missing parent folders. `mode` takes effect only when the file is new, so overwriting
 * does not change its permissions.
 */
export function put(path: string, content: string | Buffer, mode?: number): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode });
}

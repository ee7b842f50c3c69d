/*
 * Builds the setup for tests of the mirror: a fake device whose folder holds the project's files,
 * and an engine that keeps its own copy of them. The device joins the fake computers before the
 * engine is created, and its record and the project's are stored before the project is looked up.
 * Tests then change either folder, call `sync`, and compare both sides through the returned
 * helpers.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { testDevice, testProject } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { type DeviceFolders, writeFiles } from '#services/node/project-folders/testing.ts';
import { FakeComputers } from '../../../../../test/fakes/computers.ts';
import { FakeDevice } from '../../../../../test/fakes/device.ts';

export const PROJECT_ID = 'prj_app';

/** Creates a project on a connected device. `busy` holds the tasks that are running or queued in it. */
export function mirroredProject(folders: DeviceFolders, files: Record<string, string> = {}) {
  const app = join(folders.code, 'app');
  // Not recursive, so `folders.code` must exist, and a second call with the same folders throws.
  mkdirSync(app);
  writeFiles(app, files);
  const device = new FakeDevice(folders.rootsFile);
  const computer = new FakeComputers();
  computer.nodes.push(device as unknown as NodeConnection);
  const test = testEngine({ with: { computer } });
  const { engine } = test;
  testDevice(engine.store, device.deviceId);
  testProject(engine.store, PROJECT_ID, { location: 'external', deviceId: device.deviceId, path: app });
  const project = engine.projects.mustProject(PROJECT_ID);
  const inMirror = engine.projects.folder(project);
  const busy = new Set<string>();
  // Both replacements read the set at each call, so a test can add or delete an id between syncs.
  engine.store.taskIdsInProject = () => [...busy];
  engine.tasks.busy = (id) => busy.has(id);
  const read = (folder: string, path: string) => readFileSync(join(folder, path), 'utf8');
  return {
    ...test,
    app,
    device,
    busy,
    inMirror,
    stateFile: join(engine.projects.deviceRoot, PROJECT_ID, 'mirror.json'),
    mirror: engine.mirror,
    onDevice: (path: string) => read(app, path),
    mirrorHas: (path: string) => read(inMirror, path),
    /** Syncs, and expects success. */
    async sync(options = {}) {
      const result = await engine.mirror.sync(PROJECT_ID, 'full', options);
      expect(result.error).toBeNull();
      return result;
    },
    /** Returns the differences that `diff` finds between both folders. */
    differences(): string {
      try {
        // Empty when both folders match, since `diff` then exits with 0 and prints nothing.
        return execFileSync('diff', ['-r', '--exclude=.git', app, inMirror], { encoding: 'utf8' });
      } catch (error) {
        // `diff` exits with 1 when it finds differences, which makes `execFileSync` throw; the
        // listing is then on the error.
        return String((error as { stdout?: unknown }).stdout);
      }
    },
  };
}

import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { testProject } from '#db/store/testing.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { metaFolder } from './paths.ts';
import { type ProjectHeader, serializeProjectMd } from './project-file.ts';

/** A test engine with helpers for its project folders. Relative paths start at the projects folder. */
export function testProjects(options: TestEngineOptions = {}) {
  const test = testEngine(options);
  const { store, projects, ownFolders } = test.engine;
  const idle = async () => {
    await projects.repositories.idle();
    await ownFolders.idle();
  };
  // Nothing must write into the data folder while the test's end removes it.
  onTestFinished(idle);

  const path = (...parts: string[]) => join(projects.root, ...parts);
  const write = (file: string, text: string | Buffer) => {
    mkdirSync(dirname(path(file)), { recursive: true });
    writeFileSync(path(file), text);
  };
  const read = (file: string) => readFileSync(path(file), 'utf8');

  return {
    ...test,
    store,
    projects,
    idle,
    path,
    write,
    read,
    edit: (file: string, change: (text: string) => string) => write(file, change(read(file))),

    /** Creates a project in the data folder, and returns its id: `prj_a-b` for the folder `a/b`. Commits nothing. */
    add(folder: string, header: Partial<ProjectHeader> = {}, briefing = ''): string {
      const { id = `prj_${folder.replaceAll('/', '-')}`, name = folder.toUpperCase() } = header;
      write(`${folder}/PROJECT.md`, serializeProjectMd({ ...header, id, name }, briefing));
      projects.sync({ commitAs: null });
      return id;
    },

    /** Creates a project on an own folder, or with `deviceId` on a device. Both lie inside the test's data folder. */
    addExternal(id: string, deviceId: string | null = null) {
      const folder = deviceId ? '/Users/olga/Code' : join(projects.dataDir, 'own', id);
      const project = projects.mustProject(
        testProject(store, id, { location: 'external', deviceId, path: folder }),
      );
      const meta = metaFolder(projects, project);
      mkdirSync(meta, { recursive: true });
      writeFileSync(join(meta, 'PROJECT.md'), serializeProjectMd({ id, name: 'Code' }, 'Eigenes Briefing'));
      projects.sync({ commitAs: null });
      return { id, folder: projects.folder(project), meta };
    },
  };
}

/** Runs the real git in a folder, without the settings of whoever runs the tests. */
export function git(folder: string, ...args: string[]): string {
  const env = { PATH: process.env.PATH, GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' };
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.invalid'];
  return execFileSync('git', [...identity, ...args], {
    cwd: folder,
    env,
    encoding: 'utf8',
    stdio: 'pipe',
  }).trim();
}

/** The commits of a repository as "author: subject", newest first. */
export function commits(folder: string): string[] {
  return git(folder, 'log', '--format=%an: %s').split('\n');
}

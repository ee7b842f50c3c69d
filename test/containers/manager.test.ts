/*
 * Drives a `ComputerManager` directly, without a daemon, against real docker containers and
 * volumes. `setUp` gives a test its own instance, a temporary folder tree and a manager that asks
 * for names and folders through callbacks. The tests call `ensure` and then look from inside the
 * container, or at what docker still lists, to see which mounts, names and files resulted. Two of
 * them first build the state of an older layout by hand and check how its files move into the
 * present volumes.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, onTestFinished, test } from 'vitest';
import { grantContainerAccess } from '../../server/src/base/files/container-access.ts';
import { MountSourceError } from '../../server/src/services/computers/errors.ts';
import { legacyVolumeName, volumeName } from '../../server/src/services/computers/keys.ts';
import { holdComputer } from '../../server/src/services/computers/manager/idle.ts';
import { ComputerManager } from '../../server/src/services/computers/manager/index.ts';
import { migrateProfileVolume } from '../../server/src/services/computers/manager/migrate.ts';
import {
  DOCKER_BIN,
  docker,
  hasContainers,
  removeInstances,
  STAND_INS_IMAGE,
  testInstance,
  withoutDesktop,
} from './containers.ts';

const NO_BROWSER = { browser: false };

async function setUp() {
  const instance = testInstance();
  const root = mkdtempSync(join(tmpdir(), 'norv-manager-'));
  const runDir = join(root, 'outside', 'ada', 'tasks', 'one');
  const project = join(root, 'projects', 'one');
  // The callbacks below read this object anew, so a test can change the name or the folders
  // between two calls of `ensure`.
  const facts = { name: 'Ada', folders: [join(root, 'extra')] };
  const manager = new ComputerManager(
    {
      dockerBin: DOCKER_BIN,
      imageDir: root,
      image: STAND_INS_IMAGE,
      idleMs: 3_600_000,
      extraArgs: withoutDesktop(),
      instance: instance.id,
      identity: () => facts,
      workDir: (key) => join(root, 'work', key),
      sharedReadFolder: () => join(root, 'work'),
      projectsFolder: join(root, 'projects'),
      extraFolders: () => facts.folders,
      outsideRunDirs: () => [runDir],
      outsideProjects: () => [project],
      outsideAnchors: () => [join(root, 'outside'), join(root, 'projects')],
      prepareFolders: grantContainerAccess,
    },
    () => {},
  );
  // The manager is shut down before the folders it works with are deleted.
  onTestFinished(() => {
    manager.shutdown();
    rmSync(root, { recursive: true, force: true, maxRetries: 10 });
  });
  await manager.init();
  return { instance, manager, root, runDir, project, facts };
}

/** Runs a shell script as root in a throwaway container that has the volume at `/volume`. */
function inVolume(volume: string, script: string): Promise<string> {
  const options = [
    '--rm',
    '--user',
    'root',
    '-v',
    `${volume}:/volume`,
    '-w',
    '/volume',
    '--entrypoint',
    'sh',
  ];
  return docker('run', ...options, STAND_INS_IMAGE, '-c', script);
}

describe.runIf(hasContainers())('the manager with real containers', () => {
  afterEach(removeInstances);

  test('an outside computer sees only its run folder and its project, and leaves nothing', async () => {
    const { instance, manager, root, runDir, project } = await setUp();
    const key = 'ada.outside';
    // The `-other` folders share the beginning of their path with the permitted ones, so a mount
    // or a comparison that is too wide would show up in the file list.
    for (const folder of [runDir, project, `${runDir}-other`, `${project}-other`, join(root, 'work')]) {
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'file'), '');
    }
    await manager.ensure(key, NO_BROWSER);
    // The hold keeps the computer while the test looks into it. Its release is what lets the
    // container and its four volumes go.
    const release = holdComputer(manager, key);
    await instance.sh(key, 'touch "$1/result"', runDir);
    await expect(instance.sh(key, 'LC_ALL=C touch "$1/result"', project)).rejects.toThrow('Read-only');
    const files = await instance.sh(key, 'find "$1" -type f | sort', root);
    expect(files.split('\n')).toEqual([`${runDir}/file`, `${runDir}/result`, `${project}/file`]);
    expect(await instance.volumes()).toHaveLength(4);

    release();
    const left = async () => [...(await instance.containers()), ...(await instance.volumes())];
    await expect.poll(left).toEqual([]);

    rmSync(project, { recursive: true });
    // The project path now leads to the whole root, which a mount would open to the computer.
    // `ensure` must refuse before it creates a container or a volume.
    symlinkSync(root, project);
    await expect(manager.ensure(key)).rejects.toThrow(MountSourceError);
    expect(await left()).toEqual([]);
  });

  test('while a person has control, a new name waits and a lost folder does not', async () => {
    const { instance, manager, facts } = await setUp();
    const nameAfterEnsure = async () => {
      await manager.ensure('ada', NO_BROWSER);
      return instance.sh('ada', 'echo $NORV_AGENT_NAME');
    };
    await nameAfterEnsure();
    manager.setInfo('ada', { control: 'human' });
    facts.name = 'Adele';
    // The container still carries the old name, since a rename alone does not replace it under the
    // person's hands.
    expect(await nameAfterEnsure()).toBe('Ada');
    // A withdrawn folder is reason enough to replace the container at once, and the waiting name
    // comes along with it.
    facts.folders = [];
    expect(await nameAfterEnsure()).toBe('Adele');
    expect(manager.info('ada').hint).toContain('Ordner oder Zugänge behalten');
  });

  test('an old container without volumes and a legacy profile both arrive with their files', async () => {
    const { instance, manager } = await setUp();
    // The script runs as root, so the files are handed to the user under whom the computer works.
    await inVolume(legacyVolumeName('ada', instance.id), 'echo login > old; chown -R norv:norv .');
    const name = instance.containerName('ada');
    const script = 'echo invoice > ~/Downloads/old; echo note > ~/Schreibtisch/old';
    // The container has the name the manager will look for but no mounts, so its two files exist
    // only in its own layer and would be lost with it.
    await docker('run', '--name', name, '--entrypoint', 'sh', STAND_INS_IMAGE, '-c', script);

    expect(await manager.ensure('ada', NO_BROWSER)).toMatchObject({ status: 'running', hint: null });
    const files = 'profile/old Downloads/old Schreibtisch/old';
    // `touch` comes first to show that the files can be changed and not just read. `cat` then
    // prints them in the order of the list.
    expect(await instance.sh('ada', `cd; touch ${files} && cat ${files}`)).toBe('login\ninvoice\nnote');
    expect(manager.legacyProfile.size).toBe(0);
    // The move may use an image whose name contains these 12 hex digits, and none may be left
    // over.
    const snapshot = createHash('sha256').update(`${instance.id}/ada`).digest('hex').slice(0, 12);
    expect(await docker('images', '--format', '{{.Repository}}')).not.toContain(snapshot);
  });

  // In the first case the volume's own file wins and `old` is not copied. In the second
  // `.norv-migrating` marks an unfinished copy, so `half` is dropped and the copy is made afresh.
  // Both end with the `.norv-migrated` marker.
  test.each([
    ['is in use', 'touch mine', '.norv-migrated mine'],
    ['holds an interrupted copy', 'touch half .norv-migrating', '.norv-migrated old'],
  ])('the profile move into a volume that %s', async (_, before, after) => {
    const { instance, manager } = await setUp();
    const profile = volumeName('ada', instance.id);
    await Promise.all([
      inVolume(legacyVolumeName('ada', instance.id), 'touch old'),
      inVolume(profile, before),
    ]);
    await migrateProfileVolume(manager, 'ada');
    // Sorted here and not by `ls`, so the order does not depend on the language settings of the
    // container: the dot comes before letters.
    expect((await inVolume(profile, 'ls -A')).split('\n').sort().join(' ')).toBe(after);
  });
});

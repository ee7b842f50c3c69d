import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import {
  checkStartMounts,
  type DockerChannel,
  ensureWorkFolder,
  foreignMounts,
  guardDocker,
  mirrorBind,
  mirrorDir,
  mirrorReach,
  norvPortsFrom,
  startEnv,
  volumeBindDevice,
} from './index.ts';

/**
 * The tag matters: `image rm` accepts `norv/norv-computer:0`, which has the same repository, but
 * refuses exactly this name because it is the announced image.
 */
const IMAGE = 'norv/norv-computer:1';
/**
 * Has the twelve hex digits and the tag `latest` that the pattern for snapshots requires. So
 * `commit` may write it, and `run` may start it although it differs from the announced image.
 */
const SNAPSHOT = 'norv-files-migration-0123456789ab:latest';
const DATA = '/srv/hub';

/**
 * The returned folder does not exist yet, only its parent does. So the functions under test have
 * to cope with a mirror that is still to be created, and a test can put other folders beside it.
 */
function mirrorFolder(): string {
  // The temporary folder of some systems is itself reached through a link. Without the resolved
  // path, comparisons with resolved paths could fail there.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-guard-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return join(folder, 'mirror');
}

/**
 * This `bind` refuses nothing: `/srv/hub/work/a` becomes `/mirror/srv/hub/work/a`. The rules for
 * folders have their own test below.
 */
function guard(channel: DockerChannel, args: readonly string[]) {
  const bind = (folder: string) => `/mirror${folder}`;
  return guardDocker(channel, args, { image: IMAGE, bind });
}

function refusal(channel: DockerChannel, args: readonly string[]): string {
  try {
    // If the call is accepted by mistake, the failed comparison shows the arguments that got
    // through.
    return `passed as ${guard(channel, args).args.join(' ')}`;
  } catch (error) {
    // `Denied` sets no name of its own, so its text begins with `Error:`. Giving the class a name
    // would leave this prefix in place and fail the expected reasons. Errors of other kinds keep
    // their full text and so match no reason.
    return String(error).replace('Error: vom Knoten abgelehnt: ', '');
  }
}

const RUN = ['run', '--name', 'norv-a'];
const COMPUTER = ['run', '-d', '--name', 'norv-a', '--label', 'norv.agent=a'];
/**
 * The same limits as `MAX_MEMORY.text` and `MAX_CPUS`. The last row of the table below expects
 * them before the image of a background start that names no limits.
 */
const LIMITS = ['--memory', '2g', '--cpus', '2'];

// Given arguments, then the form docker gets. Joined forms are split and renamed to the first form
// of their option row: `-id` becomes `-i -d`, and `--time=3` after the container becomes `-t 3`
// before it. For `exec`, what follows the container belongs to the inner command, so
// `--privileged` stays untouched there. `2048m` is 2048 × 1024² = 2147483648 bytes, exactly the
// limit, which is still allowed. `PATH=/x` passes because a variable with a value does not read
// docker's own environment.
test.each<[DockerChannel, string[], string[]]>([
  ['docker', ['exec', '-id', 'norv-a', 'sh'], ['exec', '-i', '-d', 'norv-a', 'sh']],
  ['docker', ['exec', 'norv-a', '--privileged', '-v', ''], ['exec', 'norv-a', '--privileged', '-v', '']],
  ['docker', ['exec', '--', 'norv-a', '-x'], ['exec', 'norv-a', '-x']],
  ['docker', ['stop', '-t3', 'norv-a'], ['stop', '-t', '3', 'norv-a']],
  ['docker', ['stop', 'norv-a', '--time=3'], ['stop', '-t', '3', 'norv-a']],
  [
    'docker',
    ['ps', '-a', '--filter', 'label=norv.helper=1'],
    ['ps', '-a', '--filter', 'label=norv.helper=1'],
  ],
  ['docker', ['commit', 'norv-a', SNAPSHOT], ['commit', 'norv-a', SNAPSHOT]],
  ['docker', ['image', 'rm', 'norv/norv-computer:0'], ['image', 'rm', 'norv/norv-computer:0']],
  [
    'docker',
    [...RUN, '--rm', '--shm-size=1g', '--entrypoint', '', '-m=2048m', '--cpus', '0.5', SNAPSHOT, '-c', 'x'],
    [
      ...[...RUN, '--rm', '--shm-size', '1g', '--entrypoint', '', '--memory', '2048m', '--cpus', '0.5'],
      ...[SNAPSHOT, '-c', 'x'],
    ],
  ],
  [
    'start',
    [...COMPUTER, '-v/srv/hub/work/a:/w:ro', '-v', 'norv-p:/p', '-e', 'PATH=/x\ny', IMAGE],
    [
      ...[...COMPUTER, '-v', '/mirror/srv/hub/work/a:/w:ro', '-v', 'norv-p:/p', '-e', 'PATH=/x\ny'],
      ...[...LIMITS, IMAGE],
    ],
  ],
])('over %s, %j passes', (channel, args, expected) => {
  expect(guard(channel, args).args).toEqual(expected);
});

test('an allowed start reports the containers, volumes and folders that have to be checked as well', () => {
  const volumes = ['-v', 'norv-p:/p', '-v', 'norv-p:/q:ro', '-v', '/srv/hub/projects:/x'];
  // The volume is mounted twice but reported once, the folder is reported as its mirror path, and
  // `TOKEN` is reported because it has no value of its own.
  expect(guard('start', [...COMPUTER, ...volumes, '-e', 'TOKEN', IMAGE])).toMatchObject({
    ...{ starts: true, targets: ['norv-a'], volumes: ['norv-p'], folders: ['/mirror/srv/hub/projects'] },
    envNames: ['TOKEN'],
  });
  expect(guard('docker', ['start', 'norv-a'])).toMatchObject({ starts: true, targets: ['norv-a'] });
  // A run in the foreground counts as a start too, but reports no target, although it has a name.
  expect(guard('docker', [...RUN, IMAGE])).toMatchObject({ starts: true, targets: [] });
});

// Expected reason, channel, arguments. `constructor` would be found on a plain object through its
// prototype, which a `Map` avoids. `image inspect` as a single argument is refused although the
// allow list has a key with that text. `0.5` bytes of memory round down to 0, which docker reads
// as no limit, and `norv-a` with a line break fails because `$` without the `m` flag matches just
// the very end.
test.each<[string, DockerChannel, string[]]>([
  ['Argumente fehlen', 'docker', []],
  ['NUL in den Argumenten', 'docker', ['exec', 'norv-a', 'a\0b']],
  ['Befehl nicht erlaubt: docker constructor', 'docker', ['constructor']],
  ['Befehl nicht erlaubt: docker image', 'docker', ['image', 'ls']],
  ['Befehl nicht erlaubt: docker image inspect', 'docker', ['image inspect', IMAGE]],
  ['Befehl nicht erlaubt: docker -H', 'docker', ['-H', 'tcp://x', 'ps']],
  ['Befehl nicht erlaubt über start: docker start', 'start', ['start', 'norv-a']],
  ['Option nicht erlaubt: docker run --privileged', 'start', [...COMPUTER, '--privileged', IMAGE]],
  ['Option nicht erlaubt: docker run --network', 'start', [...COMPUTER, '--network=host', IMAGE]],
  ['Option nicht erlaubt: docker run -i', 'start', [...COMPUTER, '-i', IMAGE]],
  ['Option nicht erlaubt: docker exec -u', 'start', ['exec', '-iu', 'root', 'norv-a']],
  ['Option nicht erlaubt: docker run --constructor', 'start', [...COMPUTER, '--constructor', IMAGE]],
  ['Option ohne Wert: --rm', 'docker', [...RUN, '--rm=true', IMAGE]],
  ['Option ohne Wert: -d', 'start', ['run', '-d=1', IMAGE]],
  ['Wert fehlt: --name', 'docker', ['run', '--name']],
  ['fremdes Image: alpine', 'start', [...COMPUTER, 'alpine']],
  ['fremdes Image: ', 'start', COMPUTER],
  ['fremdes Image: alpine', 'docker', ['pull', 'alpine']],
  ['fremdes Image: alpine', 'docker', ['images', 'alpine']],
  ['fremdes Image: alpine:3', 'docker', ['image', 'rm', 'alpine:3']],
  [`fremdes Image: ${IMAGE}`, 'docker', ['image', 'rm', IMAGE]],
  ['Option nicht erlaubt: docker image rm -f', 'docker', ['image', 'rm', '-f', 'norv/norv-computer:0']],
  ['Container nicht erlaubt: backup', 'docker', ['rm', '-f', 'norv-a', 'backup']],
  ['Container nicht erlaubt: norv-a\n', 'docker', ['rm', 'norv-a\n']],
  ['Container fehlt', 'docker', ['exec', '-i']],
  ['docker start nur mit genau einem Container', 'docker', ['start', 'norv-a', 'norv-b']],
  ['Filter nicht erlaubt: status=running', 'docker', ['ps', '--filter', 'status=running']],
  ['Speicher nicht erlaubt (mehr als 0, höchstens 2g): 3g', 'docker', [...RUN, '--memory', '3g', IMAGE]],
  ['Speicher nicht erlaubt (mehr als 0, höchstens 2g): 0.5', 'docker', [...RUN, '-m', '0.5', IMAGE]],
  ['CPUs nicht erlaubt (mehr als 0, höchstens 2): 0', 'docker', [...RUN, '--cpus=0', IMAGE]],
  ['Variable des Knotens nicht erlaubt: LD_PRELOAD', 'start', ['exec', '-e', 'LD_PRELOAD', 'norv-a']],
  ['Variable nicht erlaubt: 1X', 'start', ['exec', '-e', '1X', 'norv-a']],
  ['Port nicht erlaubt: 6080:6080', 'start', [...COMPUTER, '-p', '6080:6080', IMAGE]],
  ['Label nicht erlaubt: com.x=1', 'start', [...COMPUTER, '--label', 'com.x=1', IMAGE]],
  ['Mount-Quelle nicht erlaubt: other', 'docker', [...RUN, '-v', 'other:/x', IMAGE]],
  ['Mount-Quelle nicht erlaubt: ', 'docker', [...RUN, '-v', ':/x', IMAGE]],
  ['Mount-Option nicht erlaubt: rw', 'docker', [...RUN, '-v', 'norv-p:/x:rw', IMAGE]],
  ['Container im Hintergrund und Ordner nur über start', 'docker', [...COMPUTER, IMAGE]],
  ['Container nur mit --name norv-…', 'docker', ['run', IMAGE]],
  [
    'Ordner nur für Container im Hintergrund (run -d --name)',
    'start',
    [...RUN, '-v', '/srv/hub/projects:/x', IMAGE],
  ],
  ['Container im Hintergrund nur mit Label norv.agent', 'start', ['run', '-d', '--name', 'norv-a', IMAGE]],
])('refuses with "%s"', (reason, channel, args) => {
  expect(refusal(channel, args)).toBe(reason);
});

test("accepts only folders in the hub's data folder, and maps them into the mirror", () => {
  const folder = mirrorFolder();
  const mirror = { folder, dataDir: DATA };
  // Takes `unknown`, since the path may be something other than a string, such as null below.
  const bind = (path: unknown) => {
    try {
      return mirrorBind(mirror, path);
    } catch (error) {
      return String(error).replace('Error: vom Knoten abgelehnt: ', '');
    }
  };
  // The `..` is resolved before the path is checked and mapped. This call also creates the parent
  // folders in the mirror, which the link below needs.
  expect(bind('/srv/hub/work/../work/a1')).toBe(join(folder, 'srv/hub/work/a1'));
  expect(bind('/srv/hub/work')).toBe('kein Ordner, den der Hub einhängt: /srv/hub/work');
  expect(bind('/srv/hub/work/a1/sub')).toContain('kein Ordner, den der Hub einhängt');
  // Begins with the same text as the data folder but is a sibling of it, so comparing prefixes of
  // the text would not be enough.
  expect(bind('/srv/hubs/work/a1')).toContain('außerhalb des Datenordners');
  expect(bind('/')).toContain('außerhalb des Datenordners');
  expect(bind('work/a1')).toContain('kein absoluter Pfad');
  expect(bind(null)).toContain('kein absoluter Pfad');
  // The link points to nothing. A check that follows links would take it for an absent folder, so
  // the link itself has to be detected.
  symlinkSync('/nonexistent', join(folder, 'srv/hub/work/link'));
  expect(bind('/srv/hub/work/link')).toBe('Verknüpfung im Weg: /srv/hub/work/link');
  const enter = (path: string) => ensureWorkFolder(mirror, path);
  enter('/srv/hub/work/a1/runs/r1');
  enter('/srv/hub/projects');
  enter('/srv/hub/work');
  // A path outside the data folder is no error here, unlike in `mirrorBind`.
  enter('/home/norv');
  // The complete listing shows that nothing else was created in the data folder. Sorting makes it
  // independent of the order on disk.
  expect(readdirSync(join(folder, 'srv/hub'), { recursive: true }).sort()).toEqual([
    ...['projects', 'work', 'work/a1', 'work/a1/runs', 'work/a1/runs/r1', 'work/link'],
  ]);
  expect(() => enter('/srv/hub/work/link/x')).toThrow('Verknüpfung im Weg: /srv/hub/work/link/x');
  expect(mirrorDir(mirror, DATA)).toEqual({ anchor: folder, rel: ['srv', 'hub'] });
  // Null means that the data folder is not known yet, so no path can be mapped.
  expect(() => mirrorDir({ folder, dataDir: null }, DATA)).toThrow('noch nicht angemeldet');
  expect(() => mirrorDir({ folder, dataDir: '/' }, '/')).toThrow('der ganze Spiegel');
});

test('accepts only those mounts of a container that the hub may request', () => {
  const folder = mirrorFolder();
  const mirror = { folder, dataDir: DATA };
  // The source of a volume lies outside the mirror, yet it is accepted, because a volume is judged
  // by its name.
  const own = { Type: 'volume', Name: 'norv-p', Source: '/var/lib/docker/volumes/norv-p/_data' };
  const work = { Type: 'bind', Source: join(folder, 'srv/hub/work/a1') };
  const json = JSON.stringify([own, work]);
  expect(checkStartMounts(json, mirror)).toEqual({ volumes: ['norv-p'], folders: [work.Source] });
  expect(foreignMounts(json, folder)).toEqual([]);

  const foreign = [
    { Type: 'tmpfs', Source: '' },
    { Type: 'bind', Source: '/' },
    { Type: 'bind', Source: folder },
    { Type: 'volume', Name: 'backup', Source: '' },
  ];
  // One mount at a time, since a joint list would throw at the first and leave the others
  // untested.
  for (const mount of foreign) {
    expect(() => checkStartMounts(JSON.stringify([mount]), mirror)).toThrow('fremde Einhängung');
  }
  expect(foreignMounts(JSON.stringify(foreign), folder)).toEqual([
    ...['tmpfs:', 'bind:/', `bind:${folder}`, 'volume:backup'],
  ]);
  // Lies inside the mirror, but would expose the work folders of all agents at once.
  const wide = JSON.stringify([{ Type: 'bind', Source: join(folder, 'srv/hub/work') }]);
  expect(() => checkStartMounts(wide, mirror)).toThrow('kein Ordner, den der Hub einhängt');
  expect(() => checkStartMounts('{}', mirror)).toThrow('nicht lesbar');
  // Null means unreadable and must not be confused with the empty list, which means that no mount
  // is foreign.
  expect(foreignMounts('', folder)).toBeNull();
});

// Three results: null for options that bind no folder, a path for a bind, and undefined for
// unreadable input. A bind without a device counts as `/`, the widest folder possible.
test.each([
  ['null', null],
  ['{}', null],
  ['{"o":"addr=1.2.3.4"}', null],
  ['{"type":"none","o":"ro, bind","device":"/home"}', '/home'],
  ['{"o":"rbind"}', '/'],
  ['[]', undefined],
  ['', undefined],
])('the options %s mean the folder %s', (json, device) => {
  expect(volumeBindDevice(json)).toBe(device);
});

test('detects folders that contain the mirror, are in it, or link to it', () => {
  const folder = mirrorFolder();
  const top = join(folder, '..');
  mkdirSync(join(folder, 'srv'), { recursive: true });
  mkdirSync(join(top, 'other'));
  symlinkSync(folder, join(top, 'link'));
  const reaches = mirrorReach(folder);
  const reaching = ['/', top, folder, join(folder, 'srv'), join(folder, 'missing/x'), join(top, 'link')];
  // Filtering for the paths that fail makes the message name them.
  expect(reaching.filter((path) => !reaches(path))).toEqual([]);
  expect([join(top, 'other'), join(top, 'missing'), '/missing/x'].filter(reaches)).toEqual([]);
});

test('lets only the ports and variables of the system pass', () => {
  const lines =
    '127.0.0.1:4100->6080/tcp, 127.0.0.1:4101->9223/tcp\n0.0.0.0:4102->6080/tcp\n127.0.0.1:0->6080/tcp';
  // Port 4102 is dropped because it listens on all interfaces, 0 because it is no usable port, and
  // 5432 because it leads to another container port.
  expect([...norvPortsFrom(`${lines}\n127.0.0.1:5432->5432/tcp`)]).toEqual([4100, 4101]);
  const given = JSON.parse('{"TOKEN":"a","lower":"b","DOCKER_HOST":"c","OTHER":"d","LIST":[]}');
  const names = ['TOKEN', 'lower', 'DOCKER_HOST', 'LIST', 'MISSING', '__proto__', 'constructor'];
  // `lower`, the blocked `DOCKER_HOST` and the list, which is no string, drop out, `OTHER` was not
  // asked for, and the last two names must not yield inherited members.
  expect({ ...startEnv(names, given) }).toEqual({ TOKEN: 'a' });
});

/** The allow list: the docker commands that a hub may run on a node, with their options and arguments. */

import { cut } from '@norv/shared/text';
import { CONTAINER_HOST } from '#services/computers/host-gateway.ts';
import { ownRepository } from '#services/computers/image-names.ts';
import { Denied } from './denied.ts';

/** Names of the containers and volumes that a hub may use. */
export const NORV_NAME = /^norv-[\w.-]+$/;
/** A snapshot of an old container, from which the hub copies files into volumes. */
const MIGRATION_IMAGE = /^norv-files-migration-[0-9a-f]{12}:latest$/;

export const MAX_MEMORY = { bytes: 2 * 1024 ** 3, text: '2g' } as const;
export const MAX_CPUS = 2;
/** Docker's own minimum. A smaller value may be rounded to 0, which means "no limit". */
const MIN_CPUS = 0.01;

export interface GuardContext {
  /** The image that the node has announced. The hub can pull and start no other image. */
  image: string;
  /** Maps a folder of the hub to the folder in the node's mirror that is mounted for it. Throws `Denied`. */
  bind(hubFolder: string): string;
}

/** Checks an option's value and returns the value for docker. Throws `Denied`. */
type ValueCheck = (value: string, context: GuardContext) => string;

interface Option {
  /** The form in which docker gets the option. */
  name: string;
  /** Null for a flag. */
  check: ValueCheck | null;
}

export interface Command {
  /** The allowed options by each of their forms. */
  options: ReadonlyMap<string, Option>;
  /** Whether the first argument that is no option begins a command for the container. */
  runsCommand: boolean;
  /** Whether the command may also run as a process with streams. */
  streams: boolean;
  checkArguments(given: readonly string[], context: GuardContext): void;
}

type OptionRow = readonly [forms: string, check?: ValueCheck];

const anyText: ValueCheck = (value) => value;
const FORMAT: OptionRow = ['--format -f', anyText];
const DETACH: OptionRow = ['-d --detach'];
const FORCE: OptionRow = ['-f --force'];
const VARIABLE: OptionRow = ['-e --env', checkVariable];

const SIZE = /^(\d{1,20}(?:\.\d{1,20})?)([bkmg]?)$/i;
const SIZE_UNITS: Readonly<Record<string, number>> = { '': 1, b: 1, k: 1024, m: 1024 ** 2, g: 1024 ** 3 };
const CPUS = /^\d{1,20}(?:\.\d{1,20})?$/;

export const COMMANDS: ReadonlyMap<string, Command> = new Map<string, Command>([
  ['version', command([FORMAT], noArguments)],
  [
    'ps',
    command(
      [
        ['-a --all'],
        ['--filter', matching(/^label=norv\.[a-z]+(?:=.*)?$/s, 'Filter nicht erlaubt')],
        ['--format', anyText],
      ],
      noArguments,
    ),
  ],
  ['image inspect', command([FORMAT], ownImage)],
  ['images', command([FORMAT], imageName)],
  // Without an option for force, so that nothing is removed that another program uses.
  ['image rm', command([], olderImage)],
  ['pull', command([], ownImage)],
  ['inspect', command([FORMAT], names('Container', NORV_NAME))],
  ['start', command([], oneContainer)],
  [
    'stop',
    command([['-t --time', matching(/^\d+$/, 'Wartezeit nicht erlaubt')]], names('Container', NORV_NAME)),
  ],
  ['rm', command([FORCE], names('Container', NORV_NAME))],
  ['volume inspect', command([FORMAT], names('Volume', NORV_NAME))],
  ['volume rm', command([FORCE], names('Volume', NORV_NAME))],
  ['commit', command([], containerAndSnapshot)],
  ['rmi', command([FORCE], names('Image', MIGRATION_IMAGE))],
  [
    'run',
    {
      ...command(
        [
          DETACH,
          ['--rm'],
          ['--name', matching(NORV_NAME, 'Container-Name nicht erlaubt')],
          ['--user -u', matching(/^root$/, 'Nutzer nicht erlaubt')],
          ['-v --volume', checkMount],
          // The live view and the browser, on any free port of the loopback interface.
          ['-p --publish', matching(/^127\.0\.0\.1::(?:6080|9223)$/, 'Port nicht erlaubt')],
          VARIABLE,
          ['--label -l', matching(/^norv\.(?:agent|config|instance)=/, 'Label nicht erlaubt')],
          ['--add-host', hostGateway],
          ['--shm-size', matching(SIZE, 'Größe nicht erlaubt')],
          ['--memory -m', checkMemory],
          ['--cpus', checkCpus],
          ['--restart', matching(/^no$/, 'Neustart-Regel nicht erlaubt')],
          ['--entrypoint', matching(/^[\w./-]{0,64}$/, 'Einstieg nicht erlaubt')],
        ],
        startableImage,
      ),
      runsCommand: true,
      streams: true,
    },
  ],
  [
    'exec',
    {
      ...command(
        [
          ['-i --interactive'],
          DETACH,
          ['-w --workdir', matching(/^\//, 'Arbeitsordner nicht erlaubt')],
          VARIABLE,
        ],
        ([container]) => names('Container', NORV_NAME)(container === undefined ? [] : [container]),
      ),
      runsCommand: true,
      streams: true,
    },
  ],
]);

const ENV_NAME = /^[A-Za-z_]\w*$/;
/** Variables that control docker itself, the dynamic loader, a script runtime, a shell, or proxies and certificates. */
const BLOCKED_ENV =
  /^(?:PATH|HOME|(?:DOCKER|DYLD|LD|NODE|XDG)_.*|(?:BASH_)?ENV|SHELLOPTS|BASHOPTS|PS4|IFS|CDPATH|TMPDIR|(?:HTTPS?|ALL|NO|FTP)_PROXY|SSL_CERT_(?:FILE|DIR))$/;

/** Whether a variable must not be passed from docker's own environment to a container. */
export function isBlockedVariable(name: string): boolean {
  return BLOCKED_ENV.test(name);
}

function command(rows: readonly OptionRow[], checkArguments: Command['checkArguments']): Command {
  const options = new Map<string, Option>();
  for (const [forms, check = null] of rows) {
    const all = forms.split(' ');
    for (const form of all) options.set(form, { name: all[0] ?? form, check });
  }
  return { options, runsCommand: false, streams: false, checkArguments };
}

function matching(pattern: RegExp, reason: string): ValueCheck {
  return (value) => {
    if (!pattern.test(value)) throw new Denied(`${reason}: ${cut(value, 120)}`);
    return value;
  };
}

function noArguments([first]: readonly string[]): void {
  if (first !== undefined) throw new Denied(`unerwartetes Argument: ${cut(first, 120)}`);
}

function ownImage(given: readonly string[], { image }: GuardContext): void {
  if (given.length !== 1 || given[0] !== image)
    throw new Denied(`fremdes Image: ${cut(given[0] ?? '', 120)}`);
}

/** Accepts the name of the node's image without its tag, to list the versions. */
function imageName(given: readonly string[], { image }: GuardContext): void {
  if (given.length !== 1 || given[0] !== ownRepository(image)) {
    throw new Denied(`fremdes Image: ${cut(given[0] ?? '', 120)}`);
  }
}

function olderImage(given: readonly string[], { image }: GuardContext): void {
  const [older = ''] = given;
  const repository = ownRepository(older);
  if (given.length !== 1 || older === image || !repository || repository !== ownRepository(image)) {
    throw new Denied(`fremdes Image: ${cut(older, 120)}`);
  }
}

function startableImage([image = '']: readonly string[], context: GuardContext): void {
  if (image !== context.image && !MIGRATION_IMAGE.test(image)) {
    throw new Denied(`fremdes Image: ${cut(image, 120)}`);
  }
}

function names(kind: string, pattern: RegExp): (given: readonly string[]) => void {
  return (given) => {
    if (given.length === 0) throw new Denied(`${kind} fehlt`);
    const foreign = given.find((name) => !pattern.test(name));
    if (foreign !== undefined) throw new Denied(`${kind} nicht erlaubt: ${cut(foreign, 120)}`);
  };
}

function oneContainer(given: readonly string[]): void {
  if (given.length !== 1) throw new Denied('docker start nur mit genau einem Container');
  names('Container', NORV_NAME)(given);
}

function containerAndSnapshot(given: readonly string[]): void {
  const [container = '', snapshot = ''] = given;
  if (given.length !== 2 || !NORV_NAME.test(container) || !MIGRATION_IMAGE.test(snapshot)) {
    throw new Denied(`commit nicht erlaubt: ${cut(given.join(' '), 200)}`);
  }
}

/**
 * Checks a variable. With a value, it is set only in the container. Without one, docker reads it from its own
 * environment.
 */
function checkVariable(value: string): string {
  const end = value.indexOf('=');
  const name = end < 0 ? value : value.slice(0, end);
  if (!ENV_NAME.test(name)) throw new Denied(`Variable nicht erlaubt: ${cut(value, 120)}`);
  if (end < 0 && isBlockedVariable(name)) {
    throw new Denied(`Variable des Knotens nicht erlaubt: ${cut(name, 60)}`);
  }
  return value;
}

function hostGateway(value: string): string {
  if (value !== `${CONTAINER_HOST}:host-gateway`) {
    throw new Denied(`Host-Eintrag nicht erlaubt: ${cut(value, 120)}`);
  }
  return value;
}

/** Checks a memory limit. Docker ignores fractions of a byte, and reads 0 as "no limit". */
function checkMemory(value: string): string {
  const [, count = '', unit = ''] = SIZE.exec(value) ?? [];
  const bytes = Math.floor(Number(count) * (SIZE_UNITS[unit.toLowerCase()] ?? 0));
  if (!(bytes > 0 && bytes <= MAX_MEMORY.bytes)) {
    throw new Denied(`Speicher nicht erlaubt (mehr als 0, höchstens ${MAX_MEMORY.text}): ${cut(value, 40)}`);
  }
  return value;
}

function checkCpus(value: string): string {
  const count = CPUS.test(value) ? Number(value) : 0;
  if (!(count >= MIN_CPUS && count <= MAX_CPUS)) {
    throw new Denied(`CPUs nicht erlaubt (mehr als 0, höchstens ${MAX_CPUS}): ${cut(value, 40)}`);
  }
  return value;
}

/**
 * Checks a mount. Volumes of the system stay unchanged, and a folder of the hub is replaced with its folder in the
 * mirror.
 */
function checkMount(value: string, { bind }: GuardContext): string {
  const [source = '', target, mode, ...more] = value.split(':');
  if (target === undefined || more.length > 0) throw new Denied(`Mount nicht erlaubt: ${cut(value, 200)}`);
  if (!target.startsWith('/')) throw new Denied(`Mount-Ziel nicht erlaubt: ${cut(value, 200)}`);
  if (mode !== undefined && mode !== 'ro') throw new Denied(`Mount-Option nicht erlaubt: ${cut(mode, 40)}`);
  const isFolder = source.startsWith('/');
  if (!isFolder && !NORV_NAME.test(source)) {
    throw new Denied(`Mount-Quelle nicht erlaubt: ${cut(source, 200)}`);
  }
  return [isFolder ? bind(source) : source, target, ...(mode === undefined ? [] : [mode])].join(':');
}

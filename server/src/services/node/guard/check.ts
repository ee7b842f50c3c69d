/** Checks the arguments of a docker call, and rebuilds them so that docker reads exactly what was checked. */

import { cut } from '@norv/shared/text';
import { COMMANDS, type Command, type GuardContext, MAX_CPUS, MAX_MEMORY } from './commands.ts';
import { Denied } from './denied.ts';

/** How the hub wants to run a call: `docker` returns the output at the end, and `start` is a process with streams. */
export type DockerChannel = 'docker' | 'start';

/** A call that passed the check. */
export interface Guarded {
  /**
   * The arguments for docker, which replace those that the hub sent: command, options, arguments and the container's
   * command.
   */
  args: string[];
  /** The first word or words of `args`. */
  command: string;
  /** The names of the variables that docker passes on from its own environment. */
  envNames: string[];
  /** Whether the call starts a container. */
  starts: boolean;
  /** The containers that keep running after the call. */
  targets: string[];
  /** The named volumes that a new container gets. */
  volumes: string[];
  /** The folders of the mirror that a new container gets. */
  folders: string[];
  /** The working folder of an `exec` in the container. */
  workdir: string | null;
}

/** The given options in their order, each as [name, value]. A flag has no value. */
type GivenOption = readonly [name: string] | readonly [name: string, value: string];

interface ReadArguments {
  options: GivenOption[];
  positionals: string[];
  /** The command that runs in the container. Docker does not interpret it. */
  inner: string[];
}

/** Checks a docker call. Throws `Denied` for everything that the allow list does not contain. */
export function guardDocker(channel: DockerChannel, args: readonly string[], context: GuardContext): Guarded {
  const [first] = args;
  if (first === undefined) throw new Denied('Argumente fehlen');
  if (args.some((arg) => arg.includes('\0'))) throw new Denied('NUL in den Argumenten');
  const words = commandWords(args);
  const name = words.join(' ');
  const command = COMMANDS.get(name);
  if (!command) throw new Denied(`Befehl nicht erlaubt: docker ${cut(first, 60)}`);
  if (channel === 'start' && !command.streams) {
    throw new Denied(`Befehl nicht erlaubt über start: docker ${name}`);
  }

  const read = new ArgumentReader(name, command, context).read(args.slice(words.length));
  command.checkArguments(read.positionals, context);
  const values = (option: string) =>
    read.options.flatMap(([given, value]) => (given === option && value !== undefined ? [value] : []));
  if (name === 'run') checkRun(channel, read.options, values);

  const sources = values('-v').map((mount) => mount.slice(0, mount.indexOf(':')));
  const isDetached = read.options.some(([option]) => option === '-d');
  return {
    args: [...words, ...read.options.flat(), ...read.positionals, ...read.inner],
    command: name,
    envNames: values('-e').filter((variable) => !variable.includes('=')),
    starts: name === 'run' || name === 'start',
    targets:
      name === 'start' ? read.positionals : name === 'run' && isDetached ? values('--name').slice(-1) : [],
    volumes: [...new Set(sources.filter((source) => !source.startsWith('/')))],
    folders: [...new Set(sources.filter((source) => source.startsWith('/')))],
    workdir: values('-w').at(-1) ?? null,
  };
}

function commandWords(args: readonly string[]): string[] {
  const two = args.slice(0, 2);
  const isPair = two.every((word) => !word.includes(' ')) && COMMANDS.has(two.join(' '));
  return isPair ? two : args[0]?.includes(' ') ? [] : args.slice(0, 1);
}

/** Reads arguments by the same rules as docker's own parser. */
class ArgumentReader {
  readonly #name: string;
  readonly #command: Command;
  readonly #context: GuardContext;
  readonly #options: GivenOption[] = [];

  constructor(name: string, command: Command, context: GuardContext) {
    this.#name = name;
    this.#command = command;
    this.#context = context;
  }

  read(args: readonly string[]): ReadArguments {
    const positionals: string[] = [];
    const left = [...args];
    for (let arg = left.shift(); arg !== undefined; arg = left.shift()) {
      const isOption = arg.startsWith('-') && arg !== '-' && arg !== '--';
      if (isOption) {
        if (arg.startsWith('--')) this.#long(arg, left);
        else this.#short(arg, left);
        continue;
      }
      const found = arg === '--' ? left.splice(0) : [arg];
      if (!this.#command.runsCommand) {
        positionals.push(...found);
        continue;
      }
      const [subject, ...inner] = [...found, ...left];
      return { options: this.#options, positionals: subject === undefined ? [] : [subject], inner };
    }
    return { options: this.#options, positionals, inner: [] };
  }

  #long(arg: string, left: string[]): void {
    const end = arg.indexOf('=');
    if (end < 0) this.#take(arg, undefined, left);
    else this.#take(arg.slice(0, end), arg.slice(end + 1), left);
  }

  /** Reads short options letter by letter: `-id` are two flags, and `-t3` is an option with a value. */
  #short(arg: string, left: string[]): void {
    for (let at = 1; at < arg.length; at++) {
      const flag = `-${arg[at]}`;
      const rest = arg.slice(at + 1);
      if (this.#find(flag).check) {
        const value = rest.length > 1 && rest.startsWith('=') ? rest.slice(1) : rest;
        this.#take(flag, value === '' ? undefined : value, left);
        return;
      }
      if (rest.startsWith('=')) throw new Denied(`Option ohne Wert: ${flag}`);
      this.#take(flag, undefined, left);
    }
  }

  /** Adds an option. If it has no value of its own, the next argument is its value, even if that is empty. */
  #take(flag: string, inline: string | undefined, left: string[]): void {
    const { name, check } = this.#find(flag);
    if (!check) {
      if (inline !== undefined) throw new Denied(`Option ohne Wert: ${flag}`);
      this.#options.push([name]);
      return;
    }
    const value = inline ?? left.shift();
    if (value === undefined) throw new Denied(`Wert fehlt: ${flag}`);
    this.#options.push([name, check(value, this.#context)]);
  }

  #find(flag: string) {
    const option = this.#command.options.get(flag);
    if (!option) throw new Denied(`Option nicht erlaubt: docker ${this.#name} ${cut(flag, 60)}`);
    return option;
  }
}

/** Checks the rules that concern several options of `docker run`, and adds missing limits. */
function checkRun(
  channel: DockerChannel,
  options: GivenOption[],
  values: (option: string) => string[],
): void {
  const isDetached = options.some(([option]) => option === '-d');
  const hasFolders = values('-v').some((mount) => mount.startsWith('/'));
  if (channel === 'docker' && (isDetached || hasFolders)) {
    throw new Denied('Container im Hintergrund und Ordner nur über start');
  }
  if (values('--memory').length === 0) options.push(['--memory', MAX_MEMORY.text]);
  if (values('--cpus').length === 0) options.push(['--cpus', String(MAX_CPUS)]);
  if (values('--name').length === 0) throw new Denied('Container nur mit --name norv-…');
  // The folders that docker has really mounted can be checked only for containers in the background.
  if (hasFolders && !isDetached) {
    throw new Denied('Ordner nur für Container im Hintergrund (run -d --name)');
  }
  if (isDetached && !values('--label').some((label) => label.startsWith('norv.agent='))) {
    throw new Denied('Container im Hintergrund nur mit Label norv.agent');
  }
}

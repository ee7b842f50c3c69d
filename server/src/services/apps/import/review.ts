/** Decides which parts of a local server's command the owner should review before importing it. Nothing here throws. */
import { visible } from '@norv/shared/text';
import { CONTAINER, ENV_COMMAND, ENV_WRAPPERS } from './env-rules.ts';
import { knownForm, PACKAGE_WRAPPERS, uvRunsProgram } from './launch-forms.ts';
import { fileName, nameList } from './names.ts';

type Args = readonly string[];

/** A program, and the options that make it run an argument as a command or as code. */
interface Runner {
  isProgram(name: string): boolean;
  isTextOption(option: string): boolean;
}

const OUTSIDE_FORMS =
  'Befehl außerhalb der bekannten Formen (npx, uvx, node, python, docker …) — bitte ansehen.';
const UV_RUN_PROGRAM =
  'uv run startet einen Programmnamen — welches Programm, entscheidet erst der Suchpfad, bitte ansehen.';

const SHELLS = ['sh', 'ash', 'bash', 'zsh', 'dash', 'ksh', 'mksh', 'csh', 'tcsh', 'fish', 'busybox'];
const POWERSHELLS = ['pwsh', 'pwsh.exe', 'powershell', 'powershell.exe'];
const NODE_FAMILY = ['node', 'bun', 'deno'];
const NPM_FAMILY = ['npx', 'npm', 'pnpm', 'yarn'];
const UV_FAMILY = ['uvx', 'uv', 'pip', 'pip3', 'pipx'];

/** Programs that start or wrap other code, and therefore never count as the owner's own program. */
const RUNNERS_AND_WRAPPERS = [
  ...[...ENV_COMMAND, ...ENV_WRAPPERS, ...PACKAGE_WRAPPERS, ...CONTAINER],
  ...[...SHELLS, ...POWERSHELLS, 'nu', 'xonsh', 'elvish', 'cmd', 'cmd.exe'],
  ...['perl', 'ruby', 'php', 'lua', 'tclsh', 'python', 'pypy', 'pip'].map(versioned),
  ...['osascript', 'luajit', 'java', 'kotlin', 'scala', 'groovy', 'jshell', 'r', 'rscript', 'julia', 'swift'],
  ...['awk', 'gawk', 'nawk', 'mawk', 'wish', 'expect'],
  ...[...NODE_FAMILY, ...NPM_FAMILY, ...UV_FAMILY, 'nodejs', 'bunx', 'tsx', 'ts-node', 'pnpx'],
  ...['launchctl', 'open', 'screen', 'tmux', 'watch', 'ssh', 'scp', 'sftp', 'rsync'],
  ...['go', 'cargo', 'rustc', 'make', 'gmake', 'cmake', 'ninja', 'rake', 'bundle', 'gem'],
  ...['dotnet', 'mvn', 'gradle', 'ant'],
  ...['kubectl', 'helm', 'terraform', 'aws', 'gcloud', 'az', 'ansible', 'ansible-playbook'],
  ...['git', 'vim', 'nvim', 'vi', 'emacs', 'sqlite3', 'dc', 'bc', 'find', 'curl', 'wget'],
  ...['conda', 'mise', 'poetry', 'pixi', 'volta', 'direnv', 'nix', 'just', 'asdf', 'rtx', 'xcrun'],
];

/** The folders of the system and of package managers, which hold tools that can start any code. */
const SYSTEM_DIRS = ['/bin', '/sbin', '/usr', '/system', '/library', '/nix', '/opt/homebrew', '/opt/local'];
const LAUNCH_SUBCOMMANDS = ['run', 'exec', 'shell', 'x'];

const NODE_LOADERS = [
  ...['--require', '--import', '--loader', '--experimental-loader', '--preload'],
  ...['--env-file', '--env-file-if-exists'],
  ...['--config-file', '--experimental-config-file', '--experimental-default-config-file'],
  ...['--inspect', '--inspect-brk', '--inspect-wait'],
];

const NPM_RISKY = [
  ...['registry', 'node-options', 'userconfig', 'globalconfig', 'prefix'],
  ...['proxy', 'https-proxy', 'http-proxy', 'ca', 'cafile', 'strict-ssl'],
  ...['script-shell', 'cache', 'git', 'node-gyp', 'replace-registry-host', 'call', 'c', 'shell'],
];
const NPM_SHORT_RISKY = /[cC]/;
const NPX_SWITCHES = [
  ...['yes', 'y', 'quiet', 'q', 'version', 'v', 'help', 'h', 'no-install', 'ignore-existing', 'force'],
  ...['legacy-peer-deps', 'prefer-offline', 'prefer-online', 'offline', 'silent'],
];
const NPX_VALUE_OPTS = ['package', 'p', 'cache', 'userconfig', 'call', 'c', 'shell'];

const UV_LOADERS = [
  ...['--index-url', '--extra-index-url', '--default-index', '--index', '--find-links', '--from'],
  ...['--with', '--with-editable', '--with-requirements', '--python', '--config-file', '--env-file'],
];
const UV_SHORT = /^-[A-Za-z]*?[ifwp]/;

/** PowerShell accepts every abbreviation of a parameter. */
const PWSH_COMMAND = ['commandwithargs', 'encodedcommand', 'ec', 'cwa'];

export const SHELL_RUNNERS: readonly Runner[] = [
  runner(SHELLS, /^(?:-(?=[A-Za-z]+$).*[cC]|--(?:init-)?command(?:=|$))/),
  {
    isProgram: nameList(POWERSHELLS),
    isTextOption(option) {
      const name = /^--?([a-z]+)$/i.exec(option)?.[1]?.toLowerCase();
      return name !== undefined && PWSH_COMMAND.some((parameter) => parameter.startsWith(name));
    },
  },
];

export const CODE_RUNNERS: readonly Runner[] = [
  runner([versioned('python'), versioned('pypy')], /^-[A-Za-z]*c/),
  runner(NODE_FAMILY, /^(?:-(?=[A-Za-z]+$).*[ep]|--(?:eval|print)(?:=|$))/),
  runner([versioned('perl')], /^-[A-Za-z0-9]*[eE]/),
  runner([versioned('ruby')], /^-[A-Za-z0-9]*e/),
  runner([versioned('php')], /^-r/),
  runner(['osascript'], /^-e$/),
];

const isRunnerOrWrapper = nameList(RUNNERS_AND_WRAPPERS);
const isInSystemDir = nameList(SYSTEM_DIRS.flatMap((folder) => [folder, `${folder}/*`]));
const isLaunchSubcommand = nameList(LAUNCH_SUBCOMMANDS);

/**
 * Returns a note that asks the owner to review the command, or null if it can be imported with one click. `command` is
 * the full path that will start. `resolved` is the desktop shell's answer: an own program needs its confirmation that
 * exactly this path is trusted.
 */
export function formReview(command: string, args: Args, resolved: unknown): string | null {
  const { family, payload } = knownForm(command, args);
  if (family && payload >= 0) return null;
  if (family) return uvRunsProgram(command, args) ? UV_RUN_PROGRAM : OUTSIDE_FORMS;
  if (resolved !== command || isRunnerOrWrapper(fileName(command))) return OUTSIDE_FORMS;

  const [first = ''] = args;
  const notes: string[] = [];
  if (isInSystemDir(command)) notes.push('Programm aus einem System- oder Homebrew-Ordner — bitte ansehen.');
  if (isLaunchSubcommand(first))
    notes.push(`„${visible(first)}“ startet einen weiteren Befehl — bitte ansehen.`);
  return notes.join(' ') || null;
}

/** The options that load code or packages from another source, without their values, which could hold a password. */
export function loaderArgs(command: string, args: Args): string[] {
  const flags = loaderFlags(fileName(command).toLowerCase(), args);
  return [...new Set(flags.filter((flag) => flag !== undefined))];
}

/**
 * Whether one of the words is a runner, such as a shell, that gets a command or code as text. Runners behind a wrapper
 * count, too. Only the options directly after the runner are checked, because later ones belong to its script.
 */
export function runsText(words: Args, runners: readonly Runner[]): boolean {
  return words.some((word, index) => {
    const found = runners.find(({ isProgram }) => isProgram(fileName(word)));
    if (!found) return false;
    for (const option of words.slice(index + 1)) {
      if (!option.startsWith('-')) break;
      if (found.isTextOption(option)) return true;
    }
    return false;
  });
}

function versioned(program: string): RegExp {
  return new RegExp(`${program}[\\d.]*`);
}

function runner(programs: readonly (string | RegExp)[], options: RegExp): Runner {
  return { isProgram: nameList(programs), isTextOption: (option) => options.test(option) };
}

function loaderFlags(program: string, args: Args): (string | undefined)[] {
  if (NODE_FAMILY.includes(program)) return args.map((arg) => (arg === '-r' ? arg : nodeLoader(arg)));
  if (NPM_FAMILY.includes(program))
    return [...npmOptions(program, args).map(npmLoader), ...args.map(nodeLoader)];
  if (UV_FAMILY.includes(program))
    return args.map((arg) => UV_LOADERS.find((flag) => flag === longFlag(arg)) ?? UV_SHORT.exec(arg)?.[0]);
  return [];
}

function writtenLongFlag(arg: string): string | undefined {
  return /^--[^=\s]+/.exec(arg)?.[0];
}

/** Returns the name of a long option with `-` in place of `_`, because these programs treat both alike. */
function longFlag(arg: string): string | undefined {
  return writtenLongFlag(arg)?.replaceAll('_', '-');
}

function nodeLoader(arg: string): string | undefined {
  const flag = longFlag(arg);
  return NODE_LOADERS.find((loader) => loader === flag);
}

/** The arguments that the package manager reads itself. `npx` passes on everything after the package. */
function npmOptions(program: string, args: Args): Args {
  const own = args.includes('--') ? args.slice(0, args.indexOf('--')) : args;
  if (program !== 'npx') return own;

  const options: string[] = [];
  for (let index = 0; own[index]?.startsWith('-'); index++) {
    const [option = '', next] = own.slice(index);
    options.push(option);
    const name = option.replace(/^-+/, '');
    if (option.includes('=') || NPX_SWITCHES.includes(name) || next === undefined) continue;
    if (NPX_VALUE_OPTS.includes(name) || !next.startsWith('-')) index++;
  }
  return options;
}

function npmLoader(option: string): string | undefined {
  const short = /^-[A-Za-z]+(?==|$)/.exec(option)?.[0];
  if (short) return NPM_SHORT_RISKY.test(short) ? short : undefined;

  const key = longFlag(option)?.replace(/^-+/, '').toLowerCase().replace(/^no-/, '');
  if (key === undefined) return undefined;
  // npm accepts any unambiguous abbreviation.
  const isRisky =
    /^@[^:]+:registry$/.test(key) ||
    NPM_RISKY.some((risky) => (key.length >= 3 ? risky.startsWith(key) : risky === key));
  return isRisky ? writtenLongFlag(option) : undefined;
}

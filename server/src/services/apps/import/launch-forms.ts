/**
 * The forms in which a known launcher starts a published package, a local script or a container image, and nothing
 * else. Only these forms are imported with one click, so each of them is an allow list.
 */
import { INLINE_CONTAINER_VARIABLE } from './env-rules.ts';
import { fileName, nameList, withoutVersion } from './names.ts';

export interface FormResult {
  /** Whether the command is one of the known launchers. */
  family: boolean;
  /** The index of the first argument after the package, tool, script or image, or -1 outside the known forms. */
  payload: number;
}

type Args = readonly string[];

const BROKEN = -1;

/** A package's name with an optional scope, without anchors. */
export const PACKAGE_NAME = /(?:@[A-Za-z0-9][\w.-]*\/)?[A-Za-z0-9][\w.-]*/;
const REGISTRY_PACKAGE = new RegExp(`^${PACKAGE_NAME.source}(?:@[^\\s/:.][^\\s/:]*)?$`);
const PACKAGE_ARCHIVE = /\.(?:tgz|tar|tar\.gz|tar\.bz2|tar\.xz)$/i;
const PACKAGE_SWITCHES = ['-y', '--yes', '-q', '--quiet'];

/** Packages that set variables and then start another command. */
export const PACKAGE_WRAPPERS = [
  ...['cross-env', 'cross-env-shell', 'env-cmd'],
  ...['dotenv', 'dotenv-cli', 'dotenvx', '@dotenvx/dotenvx'],
];

const INDEX_TOOL = /^[a-z0-9][\w.-]*(?:\[[\w.,-]+\])?(?:(?:@|==)[\w.+!*-]+)?$/i;
const TOOL_ARCHIVE = /\.(?:whl|zip|tgz|tar|tar\.gz|tar\.bz2)$/i;

const URL_SCHEME = /^[a-z][\w+.-]+:/i;
const JS_SCRIPT = /\.(?:js|mjs|cjs|ts|mts)$/i;
const DENO_SCRIPT = /\.(?:js|mjs|cjs|ts|mts|jsx|tsx)$/i;
const PYTHON_SCRIPT = /\.py$/i;
const DENO_PERMISSION = /^(?:-A$|--allow-[a-z-]+(?:=|$))/;

/** Modules that install packages, run code from their arguments or start a server. */
const PYTHON_TOOL_MODULES = [
  ...['pip', 'runpy', 'ensurepip', 'venv', 'pydoc', 'http.server'],
  ...['timeit', 'pdb', 'cprofile', 'profile', 'trace', 'idlelib'],
];

const CONTAINER_SWITCHES = /^(?:-[it]+|--rm|--init|--interactive|--tty)$/;
const NETWORK_OPTIONS = ['--network', '--net'];
const CONTAINER_VALUES = ['-e', '--env', '--name', '--pull', '--platform', ...NETWORK_OPTIONS];

/** Each launcher by its file name, with the function that finds its payload. */
const LAUNCHERS: readonly [isLauncher: (name: string) => boolean, payload: (args: Args) => number][] = [
  [nameList(['npx', 'bunx']), (args) => packageForm(args, 0)],
  [nameList(['pnpm']), (args) => (args[0] === 'dlx' ? packageForm(args, 1) : BROKEN)],
  [nameList(['uvx']), (args) => payloadAfter(args, 0, indexTool)],
  [nameList(['uv']), uvForm],
  [nameList(['node']), (args) => payloadAfter(args, 0, isJsScript)],
  [nameList(['bun']), (args) => payloadAfter(args, args[0] === 'run' ? 1 : 0, isJsScript)],
  [nameList(['deno']), denoForm],
  [nameList(['python', 'python3', /python3\.\d+/]), pythonForm],
  [nameList(['docker', 'podman']), containerForm],
];

const isPackageWrapper = nameList(PACKAGE_WRAPPERS);
const isToolModule = nameList(PYTHON_TOOL_MODULES.flatMap((module) => [module, `${module}.*`]));

export function knownForm(command: string, args: Args): FormResult {
  const name = fileName(command);
  const form = LAUNCHERS.find(([isLauncher]) => isLauncher(name))?.[1];
  return { family: form !== undefined, payload: form?.(args) ?? BROKEN };
}

/** Whether `uv run` gets a program's name, which it looks up on the search path, so that any tool could start. */
export function uvRunsProgram(command: string, args: Args): boolean {
  if (fileName(command).toLowerCase() !== 'uv') return false;
  const target = args[uvRunTarget(args)];
  return !!target && isLocalWord(target) && !PYTHON_SCRIPT.test(target);
}

/** The index after the argument at `index`, if that argument exists and is allowed. */
function payloadAfter(args: Args, index: number, isAllowed: (arg: string) => boolean): number {
  const arg = args[index];
  return arg !== undefined && isAllowed(arg) ? index + 1 : BROKEN;
}

/** The index of the first argument from `from` on that is not skipped, or -1. */
function skip(args: Args, from: number, isSkipped: (arg: string) => boolean): number {
  return args.findIndex((arg, index) => index >= from && !isSkipped(arg));
}

function isLocalWord(word: string): boolean {
  return !word.startsWith('-') && !URL_SCHEME.test(word);
}

function isJsScript(word: string): boolean {
  return isLocalWord(word) && JS_SCRIPT.test(word);
}

function registryPackage(word: string): boolean {
  return REGISTRY_PACKAGE.test(word) && !PACKAGE_ARCHIVE.test(word);
}

function indexTool(word: string): boolean {
  return INDEX_TOOL.test(word) && !TOOL_ARCHIVE.test(word);
}

function packageForm(args: Args, from: number): number {
  const index = skip(args, from, (arg) => PACKAGE_SWITCHES.includes(arg));
  return payloadAfter(args, index, (arg) => registryPackage(arg) && !isPackageWrapper(withoutVersion(arg)));
}

function uvForm(args: Args): number {
  const start = skipDirectory(args, 0);
  if (args[start] === 'tool' && args[start + 1] === 'run') return payloadAfter(args, start + 2, indexTool);
  return payloadAfter(args, uvRunTarget(args), (target) => isLocalWord(target) && PYTHON_SCRIPT.test(target));
}

function skipDirectory(args: Args, index: number): number {
  const [option = '', value] = args.slice(index);
  if (option === '--directory' && value !== undefined && !value.startsWith('-')) return index + 2;
  return /^--directory=./s.test(option) ? index + 1 : index;
}

/** The index of what `uv run` starts, or -1 for another subcommand. */
function uvRunTarget(args: Args): number {
  const start = skipDirectory(args, 0);
  return args[start] === 'run' ? skipDirectory(args, start + 1) : BROKEN;
}

function denoForm(args: Args): number {
  if (args[0] !== 'run') return BROKEN;
  const index = skip(args, 1, (arg) => DENO_PERMISSION.test(arg));
  return payloadAfter(args, index, (target) =>
    /^(?:jsr|npm):/i.test(target)
      ? registryPackage(target.slice('npm:'.length))
      : isLocalWord(target) && DENO_SCRIPT.test(target),
  );
}

function pythonForm(args: Args): number {
  const index = skip(args, 0, (arg) => arg === '-u' || arg === '-B');
  if (args[index] === '-m')
    return payloadAfter(args, index + 1, (module) => /^[^-]/.test(module) && !isToolModule(module));
  return payloadAfter(args, index, (script) => !script.startsWith('-') && PYTHON_SCRIPT.test(script));
}

/**
 * Finds the payload of a container command. Any option that is not listed, such as a volume, a port or a privilege,
 * makes the form unknown.
 */
function containerForm(args: Args): number {
  if (args[0] !== 'run') return BROKEN;
  for (let index = 1; index < args.length; index++) {
    const arg = args[index] ?? '';
    if (!arg.startsWith('-')) return index + 1;
    if (CONTAINER_SWITCHES.test(arg) || INLINE_CONTAINER_VARIABLE.test(arg)) continue;

    const [, option = arg, joinedValue] = /^(--[a-z]+)=(.*)$/s.exec(arg) ?? [];
    const value = joinedValue ?? args[++index];
    if (!CONTAINER_VALUES.includes(option) || value === undefined) return BROKEN;
    if (NETWORK_OPTIONS.includes(option) && /:|^host$/i.test(value)) return BROKEN;
  }
  return BROKEN;
}

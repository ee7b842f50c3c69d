/**
 * Decides which environment variables a local tool server may get, and finds arguments that would set variables without
 * this check.
 */
import { HttpError } from '#base/http-error.ts';
import { fileName, nameList } from './names.ts';

export const ENV_NAME = /^[A-Za-z_]\w{0,99}$/;

/** Variables that would load other code, packages, certificates or another home folder into the process. */
const ENV_BLOCKED = {
  nativeLoaders: ['LD_*', 'DYLD_*'],
  runtimes: [
    ...['NODE_OPTIONS', 'NODE_PATH', 'NODE_EXTRA_CA_CERTS', 'ELECTRON_RUN_AS_NODE'],
    ...['PYTHONSTARTUP', 'PYTHONPATH', 'PYTHONHOME', 'PYTHONUSERBASE', 'PYTHONEXECUTABLE'],
    ...['PYTHONPLATLIBDIR', 'PYTHONPYCACHEPREFIX'],
    ...['PERLOPT', 'PERL5OPT', 'PERLLIB', 'PERL5LIB', 'RUBYOPT', 'RUBYLIB'],
    ...['JAVA_OPTIONS', '_JAVA_OPTIONS', 'JAVA_TOOL_OPTIONS', '_JAVA_TOOL_OPTIONS', 'JDK_JAVA_OPTIONS'],
  ],
  shell: [
    'BASH_ENV',
    'ENV',
    'ZDOTDIR',
    'PATH',
    'HOME',
    'SHELLOPTS',
    'BASHOPTS',
    'PS4',
    'PROMPT_COMMAND',
    'IFS',
  ],
  packageSources: [
    ...['NPM_CONFIG_*', 'UV_*', 'PIP_*'],
    ...['GOFLAGS', 'GOPROXY', 'GOSUMDB', 'GONOSUMDB', 'GONOSUMCHECK', 'GOINSECURE', 'GOTOOLCHAIN'],
    ...['GOAUTH', 'GOCACHEPROG'],
  ],
  toolWrappers: ['RUSTC_WRAPPER', 'ESBUILD_BINARY_PATH'],
  startScripts: ['LUA_INIT', /LUA_INIT_5_\d/, 'DOTNET_STARTUP_HOOKS', 'PHPRC'],
  tlsAndProxy: [
    ...['OPENSSL_CONF', 'OPENSSL_ENGINES', 'OPENSSL_MODULES', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
    ...['REQUESTS_CA_BUNDLE', 'CURL_CA_BUNDLE', 'HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'],
  ],
  git: ['GIT_SSH_COMMAND', 'GIT_SSH', 'GIT_EXEC_PATH', 'GIT_ASKPASS', 'GIT_CONFIG_*'],
};

/** Words that name a system variable, alone or followed by `_` and anything. */
const SYSTEM_WORDS = [
  ...['NODE', 'NPM', 'NPX', 'YARN', 'PNPM', 'BUN', 'DENO', 'COREPACK'],
  ...['PIP', 'UV', 'CONDA', 'VIRTUAL_ENV', 'POETRY', 'GEM', 'BUNDLE', 'RUBY'],
  ...['JAVA', 'JDK', 'MAVEN', 'GRADLE', 'CLASSPATH', 'GO', 'CARGO', 'GIT', 'SSH', 'GPG'],
  ...['XDG', 'TMP', 'TEMP', 'TMPDIR', 'SHELL', 'EDITOR', 'VISUAL', 'PAGER', 'TERM', 'LANG', 'LC'],
  ...['USER', 'LOGNAME', 'LD', 'DYLD', 'DOCKER', 'KUBE', 'KUBECONFIG'],
  ...['HTTP', 'HTTPS', 'ALL', 'NO', 'SSL', 'CURL', 'REQUESTS', 'OPENSSL'],
  ...['ELECTRON', 'CHROME', 'CHROMIUM', 'PLAYWRIGHT', 'PUPPETEER', 'DISPLAY'],
];

/** Variables that are allowed, but that the owner should look at before importing a server. */
const SYSTEM_ENV = [
  ...SYSTEM_WORDS.flatMap((word) => [word, `${word}_*`]),
  ...['PYTHON*', 'RUST*', 'PERL*', 'PIPX*'],
  ...['GOPATH', 'GOROOT', 'GOBIN', 'GOCACHE', 'GOMODCACHE', 'GOENV', 'GOPRIVATE', 'GONOPROXY', 'GOWORK'],
  ...['BROWSER', 'PREFIX', 'CFFIXED_USER_HOME'],
];
const SYSTEM_ENV_OK = ['PYTHONUNBUFFERED', 'PYTHONIOENCODING', 'PYTHONUTF8', 'PYTHONDONTWRITEBYTECODE'];

export const ENV_COMMAND = ['env', 'genv'];

/** Programs that start their first argument as a command of its own. */
export const ENV_WRAPPERS = [
  ...['nohup', 'arch', 'caffeinate', 'exec', 'xargs', 'time', 'sudo', 'doas'],
  ...['nice', 'timeout', 'gtimeout', 'stdbuf', 'script'],
];

export const CONTAINER = ['docker', 'podman'];

/** A container option that carries its variable in the same argument. */
export const INLINE_CONTAINER_VARIABLE = /^(?:--env=|-e[A-Za-z_])/;

/** Whether the daemon never sets this variable for a local server. */
export const isBlockedEnvName = nameList(Object.values(ENV_BLOCKED).flat());

const isSystemName = nameList(SYSTEM_ENV);
const isHarmlessSystemName = nameList(SYSTEM_ENV_OK);
const isReadInAnyCase = nameList(['npm_config_*', 'http_proxy', 'https_proxy', 'all_proxy', 'no_proxy']);
const isEnvProgram = nameList(ENV_COMMAND);
const isWrapper = nameList(ENV_WRAPPERS);
const isContainerRunner = nameList(CONTAINER);

/** Throws 400 unless a local server may get a variable of this name. */
export function checkEnvName(name: string): void {
  if (!ENV_NAME.test(name)) throw invalidVariable(name);
  if (isBlockedEnvName(name)) throw new HttpError(400, `Umgebungsvariable „${name}“ ist nicht erlaubt.`);
}

export function invalidVariable(name: string): HttpError {
  return new HttpError(400, `Umgebungsvariable „${name}“ ungültig.`);
}

export function isUnusualEnvName(name: string): boolean {
  return !/^[A-Z][A-Z0-9_]*$/.test(name) || (isSystemName(name) && !isHarmlessSystemName(name));
}

/**
 * Whether the command starts `env`, whose variables cannot be checked: `block` if it does, and `review` if it may.
 * `payload` is the index of the first argument that belongs to the started package, script or image, or -1. From there
 * on, `env` may just be a word.
 */
export function envStarts(
  command: string,
  args: readonly string[],
  payload: number,
): 'block' | 'review' | null {
  if (isEnvProgram(fileName(command))) return 'block';
  let answer: 'review' | null = null;
  for (const [index, arg] of args.entries()) {
    if (!isEnvProgram(fileName(arg))) continue;
    if (isWrapper(fileName(args[index - 1] ?? command))) return 'block';
    if (!/^(?:-|[A-Za-z_]\w*=.)/s.test(args[index + 1] ?? '')) continue;
    if (payload === -1 || index < payload) return 'block';
    answer = 'review';
  }
  return answer;
}

/** Every variable name that the arguments could set on this machine, in order and with repeats. */
export function assignedNames(command: string, args: readonly string[]): string[] {
  const isContainer = isContainerRunner(fileName(command));
  return args.flatMap((arg, index) => {
    const previous = args[index - 1];
    const isVariableOption = previous === '-e' || previous === '--env' || INLINE_CONTAINER_VARIABLE.test(arg);
    if (isContainer && isVariableOption) return [];
    return [...namesBeforeEquals(arg), ...namesAfterSwitchLetters(arg)].filter((name) => name !== '');
  });
}

/** Whether assigning this spelling sets the variable. Names are case-sensitive, but some tools read any case. */
export function setsAsWritten(name: string): boolean {
  return !/[a-z]/.test(name) || isReadInAnyCase(name);
}

function namesBeforeEquals(arg: string): string[] {
  return [...arg.matchAll(/([A-Za-z_]\w*)(=?)/g)].flatMap(([, name = '', equals]) => (equals ? [name] : []));
}

/** `env` reads attached switch letters, so `-iSNODE_OPTIONS=…` sets `NODE_OPTIONS`. */
function namesAfterSwitchLetters(arg: string): string[] {
  const word = /^-(\w+)=/.exec(arg)?.[1] ?? '';
  const letters = /^[A-Za-z]*/.exec(word)?.[0] ?? '';
  return [...letters].map((_, index) => word.slice(index + 1));
}

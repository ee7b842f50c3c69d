/** Starts other programs. All commands of the tool use these functions. Values are never passed through a shell. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { childEnv } from '#base/processes/child-env.ts';
import { type ProgramResult, type RunOptions, run } from '#base/processes/run-program.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import { thisMachine } from '#services/installation/machine.ts';
import type { Installation } from '#services/installation/record.ts';
import { CliError } from './output.ts';

/**
 * Runs a program that uses this terminal, or none of it with `silent`. Rejects if the exit code is not 0, or if `signal`
 * was aborted, which ends the program.
 */
export function runInherited(
  command: string,
  args: readonly string[],
  { env = childEnv(), cwd, signal, silent = false }: Omit<RunOptions, 'timeout'> & { silent?: boolean } = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { env, cwd, stdio: silent ? 'ignore' : 'inherit' });
    child.on('error', (error) => reject(new CliError(`${command}: ${error.message}`)));
    child.on('exit', (code, killedBy) => {
      if (signal?.aborted) reject(new CliError(`${command}: abgebrochen`));
      else if (code === 0) resolve();
      else reject(new CliError(`${command} ${args.join(' ')} → Code ${code ?? killedBy}`));
    });
    const stop = () => void child.kill();
    signal?.addEventListener('abort', stop);
    if (signal?.aborted) stop();
  });
}

/** Whether a command exists. Pass only constant names, because the name becomes part of a shell command. */
export async function commandExists(command: string): Promise<boolean> {
  return (await run('sh', ['-c', `command -v ${command}`], { timeout: 5000 })).code === 0;
}

/** The Docker command: the configured one, or OrbStack's on a Mac, or the one in the search path. */
export function dockerBin(env: EnvEntries = process.env): string {
  if (env.NORV_DOCKER_BIN) return env.NORV_DOCKER_BIN;
  const { platform, home } = thisMachine();
  const orbStack = join(home, '.orbstack/bin/docker');
  return platform === 'darwin' && existsSync(orbStack) ? orbStack : 'docker';
}

/** Runs `docker compose` for the installation's stack and shows its output. */
export function compose(
  installation: Installation,
  args: readonly string[],
  options: { silent?: boolean } = {},
): Promise<void> {
  return runInherited(dockerBin(), composeArgs(installation, args), {
    ...composeOptions(installation),
    ...options,
  });
}

export function composeOutput(installation: Installation, args: readonly string[]): Promise<ProgramResult> {
  return run(dockerBin(), composeArgs(installation, args), composeOptions(installation));
}

function composeArgs({ base, configFile }: Installation, args: readonly string[]): string[] {
  const files = ['--project-directory', base, '-f', join(base, 'compose.yml'), '--env-file', configFile];
  return ['compose', ...files, ...args];
}

/**
 * Removes the stack's variables from the environment of Compose. Compose prefers them to those in the environment file,
 * and the stack's default values apply only if a variable is set in neither.
 */
function composeOptions({ base, env: entries }: Installation): Pick<RunOptions, 'cwd' | 'env'> {
  const env = Object.entries(process.env).filter(
    ([key]) => entries[key] === undefined && !/^(NORV|COMPOSE)_/.test(key),
  );
  return { cwd: base, env: Object.fromEntries(env) };
}

/**
 * Installs `setfacl` if it is missing. The daemon uses it to give agents' containers access to their folders. Returns a
 * warning if it can't be installed.
 */
export async function ensureAcl(): Promise<string | null> {
  if (await commandExists('setfacl')) return null;
  const install = 'apt-get update -qq && DEBIAN_FRONTEND=noninteractive apt-get install -y -qq acl';
  const { code, out, err } = await run('sh', ['-c', install], { timeout: 5 * 60_000 });
  if (code === 0 && (await commandExists('setfacl'))) return null;
  const said = (err.trim() || out.trim()).split('\n').at(-1)?.trim().slice(0, 200);
  return `Paket „acl“ ließ sich nicht installieren (${said || `Exit ${code}`}) — ohne setfacl können Agenten in ihren Ordnern nicht schreiben. Abhilfe: sudo apt-get install acl`;
}

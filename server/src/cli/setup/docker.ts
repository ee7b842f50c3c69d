/*
 * Makes Docker usable for the other setups and finds the address under which containers reach the
 * host. `prepareDocker` builds on `installDocker` and then asks the Docker server itself, because
 * an installed program does not prove that its service runs. Failures of the installation or the
 * server become a `CliError` with the code D101.
 */
import { errorText } from '@norv/shared/errors';
import { run } from '#base/processes/run-program.ts';
import { CliError } from '../output.ts';
import { commandExists, dockerBin, runInherited } from '../programs.ts';
import { say, wait } from './dialog.ts';
import { runInstallScript } from './install-script.ts';

const INSTALL_SCRIPT = 'https://get.docker.com';
const DOCKER_MS = 20_000;
const INSTALL_COMPOSE = 'apt-get update -qq && apt-get install -y -qq docker-compose-plugin';
/** The default gateway of Docker's bridge. */
const USUAL_BRIDGE = '172.17.0.1';

/** Installs Docker if it is missing. */
export async function installDocker(): Promise<void> {
  // A path in `NORV_DOCKER_BIN` counts as installed without a check of the file.
  if (process.env.NORV_DOCKER_BIN || (await commandExists('docker'))) return;
  try {
    await wait('Installiere Docker aus dem offiziellen Repository', () => runInstallScript(INSTALL_SCRIPT), {
      done: 'Docker installiert',
      failed: 'Docker-Installation fehlgeschlagen',
    });
  } catch (error) {
    throw new CliError(`Docker: ${errorText(error)}`, 'D101');
  }
}

/** Installs Docker if necessary, and checks that Docker and Compose answer. */
export async function prepareDocker(): Promise<void> {
  await installDocker();
  const docker = (...args: string[]) => run(dockerBin(), args, { timeout: DOCKER_MS });
  // The format asks for the server's version, so the command fails when only the client works.
  const version = await docker('version', '--format', '{{.Server.Version}}');
  if (version.code !== 0) {
    throw new CliError('Docker ist installiert, antwortet aber nicht (systemctl status docker).', 'D101');
  }
  // Compose is a separate plugin, so Docker can answer while this fails.
  if ((await docker('compose', 'version')).code !== 0) {
    await runInherited('sh', ['-c', INSTALL_COMPOSE], { silent: true });
  }
  say.ok(`Docker ${version.out.trim()}`);
}

/** The address at which agents' containers reach the host. */
export async function bridgeAddress(): Promise<string> {
  const format = '{{(index .IPAM.Config 0).Gateway}}';
  const { code, out } = await run(dockerBin(), ['network', 'inspect', 'bridge', '-f', format]);
  // A failed command and empty output both lead to the usual address.
  return (code === 0 && out.trim()) || USUAL_BRIDGE;
}

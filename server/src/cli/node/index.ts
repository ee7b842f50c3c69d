/**
 * Lends this machine to a server. Agents whose workplace is this computer then run here, and the server can access the
 * shared folders. The machine is paired like any other device.
 */
import { existsSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { pair, parseInvitation } from '@norv/nostr/invitation';
import { errorText } from '@norv/shared/errors';
import { type Args, str } from '../args.ts';
import { CliError, gray, info, ok, printText, safeLine, warn } from '../output.ts';
import { nodeDir, pairingKey, readNodeConfig, writeNodeConfig } from './pairing.ts';
import { rootsCommand } from './roots.ts';
import { giveBackFiles, isPaired, nodePlatform, runNode } from './run.ts';
import { installNodeService, removeNodeService } from './service.ts';

export async function nodeCommand(args: Args): Promise<void> {
  // The first position is skipped, because the action comes second: in `node connect
  // <invitation>`, `first` is the invitation.
  const [, action, first, second] = args.pos;
  switch (action) {
    case 'connect':
      return connect(args, first);
    case 'run':
      return runNode();
    case 'roots':
      return rootsCommand(first, second);
    case 'disconnect':
      return disconnect();
    default:
      // Also reached without an action or with an unknown one.
      return status();
  }
}

async function connect(args: Args, invitation: string | undefined): Promise<void> {
  if (!invitation) {
    throw new CliError(
      'norvd node connect <norv://pair#CODE@host oder Link aus dem QR-Code> [--address host]',
    );
  }
  // Without `--name`, a host called `studio.local` becomes `studio (Knoten)`.
  const name = str(args, 'name') || `${hostname().replace(/\.local$/, '')} (Knoten)`;
  const device = { name, platform: nodePlatform() };
  info(
    'Agenten, die hier arbeiten, bringen Kopien aller Projektordner des Teams mit. „norvd node disconnect“ löscht sie wieder.',
  );
  // Throws if pairing fails, so an existing configuration and service stay untouched until the
  // server has accepted this machine.
  const pairing = await pairWith(invitation, str(args, 'address'), device);
  const { address, route, token, sk, deviceId } = pairing;
  // Has to follow the pairing, because it also deletes the stored pairing key, which a failed
  // attempt needs again. It has to precede the service, because `runNode` refuses to start without
  // a configuration.
  writeNodeConfig({ address, route, token, sk, deviceId, name });
  ok(`Als Knoten „${name}“ mit ${address} gekoppelt`);
  await installNodeService();
  printText(
    gray(
      'Agenten mit Arbeitsort „mac“ oder „automatisch“ laufen jetzt auf diesem Rechner (Profil → Arbeitsort).',
    ),
  );
}

async function pairWith(
  invitation: string,
  address: string | undefined,
  device: { name: string; platform: string },
) {
  try {
    const onWaiting = (text: string) => info(safeLine(text));
    // The `await` is needed: without it, a rejected pairing would bypass the `catch` below. The
    // invitation is parsed before `pairingKey()` runs, so a malformed one throws before a key file
    // is created.
    return await pair(parseInvitation(invitation, address), device, onWaiting, pairingKey());
  } catch (error) {
    throw new CliError(safeLine(errorText(error)));
  }
}

async function disconnect(): Promise<void> {
  // The service must end first, because `giveBackFiles` starts a node itself and throws if another
  // one runs here.
  await removeNodeService();
  const config = readNodeConfig();
  const mirror = join(nodeDir(), 'mirror');
  // Remembered now, because giving back the files may remove this folder.
  const hadFiles = existsSync(mirror);
  // Without a configuration there is no server to ask, so this is false. If it throws, `node.json`
  // is still there and the command can be repeated.
  const isGivenBack = config !== null && (await giveBackFiles(config));
  rmSync(join(nodeDir(), 'node.json'), { force: true });
  ok('Knoten getrennt.');
  // Uses the configuration in memory, since its file is gone. Only a definite refusal (false)
  // suppresses the hint; null, when the server doesn't answer, still shows it.
  if (config && !isGivenBack && (await isPaired(config)) !== false) info(stillPaired(config.name));
  if (isGivenBack && hadFiles) info('Die Dateien vom Server sind auf diesem Rechner gelöscht.');
  // What remains depends on the outcome: after a successful return it is work that the server
  // lacks, otherwise the server's copies as well.
  if (existsSync(mirror)) info(isGivenBack ? onlyHere(mirror) : stillHere(mirror));
  if (hadFiles) info(IN_DOCKER);
}

const IN_DOCKER =
  'Browser-Logins, Downloads und Gesprächsverläufe der Agenten liegen noch in Docker auf diesem Rechner, in Volumes, deren Name mit „norv-“ beginnt. Brauchst du sie nicht mehr, lösch sie dort.';
const stillPaired = (name: string) =>
  `Der Server weiß davon noch nichts. Widerrufe „${name}“ dort unter Einstellungen › Geräte, sonst warten Agenten weiter auf diesen Rechner.`;
const onlyHere = (mirror: string) =>
  `Was Agenten hier geschrieben haben und der Server nicht hat, liegt noch in ${mirror}. Koppelst du neu, kommt es zurück, sobald die Agenten hier wieder arbeiten.`;
const stillHere = (mirror: string) =>
  `Die Dateien vom Server liegen noch auf diesem Rechner, denn der Server hat nicht geantwortet. Wenn du sie nicht mehr brauchst, lösch den Ordner ${mirror}.`;

async function status(): Promise<void> {
  const config = readNodeConfig();
  if (!config) {
    info(
      'Dieses Gerät ist kein Knoten. Verbinden: norvd node connect <Einladung aus norvd pair oder der App>',
    );
    return;
  }
  const route = config.route === 'nostr' ? 'verborgen, über /file' : 'direkt';
  const folder = nodeDir();
  const paired = await isPaired(config);
  // Compared with false explicitly, because null means that the server didn't answer, which says
  // nothing about the pairing. That case is reported below as a normal node with an extra line.
  if (paired === false) {
    const mirror = join(folder, 'mirror');
    warn(
      `Der Server ${config.address} hat die Kopplung beendet. Neu verbinden: norvd node connect <Einladung>`,
    );
    if (existsSync(mirror)) info(`Kopien seiner Ordner können noch in ${mirror} liegen.`);
    return;
  }
  ok(`Knoten ${config.name} → ${config.address} (${route})`);
  if (paired === null) info('Der Server antwortet gerade nicht.');
  printText(gray(`Gespiegelte Arbeitsordner: ${join(folder, 'mirror')} · Log: ${join(folder, 'node.log')}`));
}

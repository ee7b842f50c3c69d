/**
 * Sets up a server that runs only a relay and its guard. It is used by a main server with the visibility "invisible".
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { VERSION } from '@norv/shared/version';
import { writeEnv } from '#services/installation/env-file.ts';
import { isRoot } from '#services/installation/machine.ts';
import {
  DEFAULT_PORT,
  findInstallation,
  SERVER_BASE_DIR,
  SERVER_DATA_DIR,
} from '#services/installation/record.ts';
import { type Args, str } from '../args.ts';
import { closePorts } from '../firewall.ts';
import { bold, CliError, gray, print, printText } from '../output.ts';
import { replaceText } from '../places.ts';
import { bringUpStack } from '../stack.ts';
import { caddyfileRelay } from '../templates/caddy.ts';
import { composeRelayYml, REGISTRY_DEFAULT } from '../templates/compose.ts';
import { askText, begin, end, say } from './dialog.ts';
import { waitForDns } from './dns.ts';
import { installDocker } from './docker.ts';
import { domainIn, givenDomain } from './domain.ts';
import {
  keepOtherSettings,
  removeLocalService,
  removeRelayDatabase,
  removeServerStack,
} from './other-services.ts';
import { writeInitialAllowList } from './relay-folder.ts';
import { releaseSource } from './server-settings.ts';

const EXAMPLE_DOMAIN = 'relay.example.org';
/**
 * Accepts lowercase hex only, so a key of the right length in capital letters is refused.
 */
const PUBLIC_KEY = /^[0-9a-f]{64}$/;

/**
 * Settles both answers before it installs or removes anything, so a missing option under `yes`
 * ends the setup while the earlier services still run. A second run takes the keys, passwords and
 * data folder from `previous` instead of making new ones.
 */
export async function relaySetup(args: Args, yes: boolean): Promise<void> {
  if (!isRoot()) throw new CliError('sudo norvd setup --relay-only');
  begin('Relay-Server für einen unsichtbaren Norvd-Server');
  const { kind, env: previous } = findInstallation({});
  const norvdPub = await askPublicKey(str(args, 'norvd-pub') || previous.NORV_NORVD_PUB, yes);
  const domain = await askDomain(givenDomain(args, EXAMPLE_DOMAIN) ?? previous.NORV_DOMAIN, yes);
  await installDocker();
  await waitForDns(domain);

  // The removals have to come before the new files. removeServerStack needs the old compose.yml to
  // take down the containers and then deletes it, so after the write below it would delete the new
  // one.
  await removeLocalService();
  // Without a recorded password, a new one is generated below, and a database volume from an
  // earlier setup would not accept it.
  if (!previous.NORV_RELAY_DB_PASSWORD) await removeRelayDatabase();
  if (kind === 'server') await removeServerStack();
  // Has to run before writeEnv, while the settings of the other kind can still be read and copied.
  keepOtherSettings('relay');
  // The guard's key stays the same over repeated setups, because the main server is told its
  // public key through the command printed at the end.
  const sk = previous.NORV_GUARD_SK || newSecretKey();
  const dataDir = previous.NORV_DATA_DIR || SERVER_DATA_DIR;
  mkdirSync(SERVER_BASE_DIR, { recursive: true });
  // Later keys win over the spread of `previous`, so entries that aren't named here survive.
  writeEnv(join(SERVER_BASE_DIR, 'norv.env'), {
    ...previous,
    ...releaseSource(previous),
    // Remove the mode of a local installation, because it would take precedence over the role.
    NORV_MODE: undefined,
    NORV_ROLE: 'relay',
    NORV_VERSION: str(args, 'version') || VERSION,
    NORV_REGISTRY: previous.NORV_REGISTRY || REGISTRY_DEFAULT,
    NORV_DOMAIN: domain,
    NORV_DATA_DIR: dataDir,
    NORV_NORVD_PUB: norvdPub,
    NORV_GUARD_SK: sk,
    NORV_RELAY_SECRET: previous.NORV_RELAY_SECRET || randomBytes(32).toString('hex'),
    NORV_RELAY_DB_PASSWORD: previous.NORV_RELAY_DB_PASSWORD || randomBytes(18).toString('base64url'),
  });
  replaceText(join(SERVER_BASE_DIR, 'compose.yml'), composeRelayYml());
  replaceText(join(SERVER_BASE_DIR, 'Caddyfile'), caddyfileRelay(domain));
  const address = `wss://${domain}/relay`;
  // Has to happen before the stack starts, so that the relay finds its list at the first start.
  // The guard key is the one just written to norv.env.
  writeInitialAllowList({ relayDir: join(dataDir, 'relay'), relayPublic: address, norvdPub, sk });

  const warning = await closePorts('domain', 'open', DEFAULT_PORT);
  if (warning) say.warn(warning);
  // Looks up the installation again, because the result from the start describes the machine
  // before the new files.
  await bringUpStack(findInstallation({}), { silent: true });
  end(bold('Relay läuft.'));
  print('Auf dem Norvd-Server jetzt:');
  // Not wrapped, so that it can be copied.
  print(bold(`  sudo norvd visibility invisible --relay ${address} --guard ${pubkeyOf(sk)}`));
  printText(
    gray(
      'norvd schickt dem Wächter dann seine Pubkey-Liste; der Relay lässt nur norvd und gekoppelte Geräte schreiben.',
    ),
  );
}

async function askPublicKey(known: string | undefined, yes: boolean): Promise<string> {
  // With `yes` and no known key, this stays undefined and ends in the error below. A known key of
  // the wrong form also ends there and is not asked for again.
  const key =
    known || yes
      ? known
      : await askText({
          message: 'Pubkey von norvd (auf dem Norvd-Server: norvd relay):',
          placeholder: '',
          accepts: PUBLIC_KEY,
          hint: '64 Hex-Zeichen',
        });
  if (key && PUBLIC_KEY.test(key)) return key;
  throw new CliError('--norvd-pub <64 Hex-Zeichen> (auf dem Norvd-Server: norvd relay)');
}

async function askDomain(known: string | undefined, yes: boolean): Promise<string> {
  if (known) return known;
  if (yes) throw new CliError(`--domain ${EXAMPLE_DOMAIN}`);
  const domain = await askText({
    message: 'Domain dieses Relays:',
    placeholder: EXAMPLE_DOMAIN,
    accepts: { test: (text) => domainIn(text) !== null },
    hint: EXAMPLE_DOMAIN,
  });
  // The question accepts only text in which domainIn finds a domain, so the fallback mainly
  // satisfies the type.
  return domainIn(domain) ?? domain;
}

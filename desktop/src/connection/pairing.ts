import { existsSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { addressOf, type PairDevice, type Pairing, pair, parseInvitation } from '@norv/nostr/invitation';
import { fields } from '@norv/shared/json';
import type { Shell } from '../shell.ts';
import type { Profile, ProfileRecord } from './profiles.ts';

const ANSWER_MS = 8000;

/** The name and platform that this computer gives to a server when pairing. */
export function describeDevice(platform: string): PairDevice {
  return { name: hostname().replace(/\.local$/, ''), platform: platform === 'win32' ? 'windows' : 'mac' };
}

export interface PairingRequest {
  /** A link, or a code with or without the server's address. */
  input: string;
  /** The server's address, for an input without one. */
  address: string;
  /** The device's secret key, if the invitation was made for it. */
  sk?: string | undefined;
  onStatus: (text: string) => void;
  /** Called once the server has accepted the pairing. If false, the new connection is stored but not activated. */
  shouldActivate: () => boolean;
}

/** Pairs this computer with a server and stores the connection. Rejects with a German message. */
export async function pairWithServer(
  platform: string,
  store: Profile,
  { input, address, sk, onStatus, shouldActivate }: PairingRequest,
): Promise<ProfileRecord> {
  const invitation = parseInvitation(input, address);
  // A machine's key tells the server whose files lie on the machine. Pairing again with this key ends the earlier
  // connection, so the key is kept only if that connection is not needed any more.
  const replaced = shouldActivate() ? store.withAddress(addressOf(invitation)) : undefined;
  const key = sk ?? (replaced && store.sk(replaced)) ?? undefined;
  const pairing = await pair(invitation, describeDevice(platform), onStatus, key, ({ address, norvdPub }) => {
    const earlier = store.withAddress(address);
    if (earlier && earlier.norvdPub !== norvdPub) {
      throw new Error(
        `Für ${new URL(address).host} gibt es schon eine Verbindung, und dieser Server hat einen anderen Schlüssel. Hast du ihn neu eingerichtet, entferne zuerst die alte Verbindung im Menü „Verbindung“.`,
      );
    }
  });
  return store.create(
    {
      ...pairing,
      name: nameOf(pairing),
      kind: 'server',
      pairedAt: new Date().toISOString(),
    },
    { activate: shouldActivate() },
  );
}

/** The host that the app really talks to. A link can name any server beside the relay of another one. */
function nameOf({ address, route, relay }: Pairing): string {
  return new URL(route === 'nostr' && relay ? relay : address).host;
}

/**
 * Whether a server no longer knows the token of this device, because the device was revoked or a backup from before the
 * pairing was restored. A proxy in front of the server may ask for a login of its own, which doesn't count.
 */
export async function hasPairingEnded(origin: string, token: string): Promise<boolean> {
  try {
    const response = await fetch(`${origin}/api/devices/me`, {
      headers: { authorization: `Bearer ${token}` },
      redirect: 'manual',
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    return response.status === 401 && fields(await response.json()).pair === true;
  } catch {
    return false;
  }
}

/** If this Mac already has an installation, tells the person how to move its data to the server. */
export async function askAboutLocalNorv(shell: Shell, address: string): Promise<void> {
  const { platform, settings } = shell;
  if (platform.name === 'win32' || !existsSync(join(settings.dataDir, 'norv.db'))) return;
  // Leave out the port, because the command connects by SSH.
  const host = new URL(address).hostname;
  const command = `norvd move --to root@${host}`;
  const answer = await shell.ask({
    kind: 'info',
    message: 'Auf diesem Mac ist Norvd schon eingerichtet',
    detail: `Sollen Chats, Agenten, Projekte und Tresor auf ${host} umziehen? Sie ersetzen dort alles, auch die Chats und Dateien anderer Menschen. Sind sie schon einmal umgezogen, nimm den Server-Stand. Der Umzug läuft im Terminal:\n\n  ${command}\n\nDie lokale Installation bleibt dabei unverändert und ist im Menü „Verbindung“ weiter erreichbar.`,
    buttons: ['Befehl kopieren', 'Server-Stand nehmen', 'Später'],
    defaultButton: 0,
    cancelButton: 2,
  });
  if (answer === 0) await platform.clipboard.writeText(command);
}

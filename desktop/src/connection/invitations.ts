/**
 * Receives invitations in three ways: typed on the start page, as a link that the system opens, and from a phone over
 * public relays.
 *
 * A link from the system can come from any web page, and one from a relay from anybody who operates it. Both could
 * connect this computer to a stranger's server, so the app first asks the person in a native dialog, which no page
 * can answer.
 */
import { addressOf, parseInvitation } from '@norv/nostr/invitation';
import { pubkeyOf } from '@norv/nostr/keys';
import { RENDEZVOUS_RELAYS, receiveRendezvous, rendezvousKey, rendezvousLink } from '@norv/nostr/rendezvous';
import { errorText } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import { cleanName, truncate } from '@norv/shared/text';
import { isStartPage } from '../channels/guards.ts';
import { push } from '../channels/index.ts';
import type { PhoneInvitation } from '../channels/table.ts';
import type { Opener } from '../opener.ts';
import type { Page } from '../platform/index.ts';
import type { Shell } from '../shell.ts';
import type { StartPage } from '../start/handlers.ts';
import { askAboutLocalNorv, describeDevice, pairWithServer } from './pairing.ts';
import type { Profile } from './profiles.ts';

/** The other parts of the app that a new connection needs. */
interface InvitationParts {
  opener: Opener;
  startPage: StartPage;
  profiles: () => Profile;
}

/** A running search for a phone, which sends its invitation to this key. */
interface Rendezvous {
  sk: string;
  /** Missing while the relays are being connected. */
  stop?: () => void;
}

const PAIR_LINK = 'norv://pair';
const LINK_MAX = 4000;
const INPUT_MAX = 4000;
const SERVER_NAME_MAX = 80;

export class Invitations {
  readonly #shell: Shell;
  readonly #parts: InvitationParts;
  /** The link with which the app was started. Null once the person has been asked about it. */
  #startLink: string | null;
  #hasStarted = false;
  #isAsking = false;
  #phone: Rendezvous | null = null;

  constructor(shell: Shell, parts: InvitationParts) {
    this.#shell = shell;
    this.#parts = parts;
    const { channels, platform } = shell;
    const { app } = platform;
    channels.handle('norv:start-pair', ({ page }, input, address) =>
      this.#pairAndOpen(page, toText(input), toText(address)),
    );
    channels.handle('norv:start-phone', ({ page }) => this.#listenForPhone(page));
    channels.handle('norv:start-phone-stop', () => this.stopPhone());
    this.#startLink = findLink(app.startArguments);
    app.onOpenLink((link) => void this.receiveInvitation(link));
    app.onSecondStart((startArguments) => {
      const link = findLink(startArguments);
      if (link) void this.receiveInvitation(link);
      else this.#focusWindow();
    });
  }

  /** Call this before the first connection is opened: with an invitation, the app begins with its start page. */
  async acceptStartLink(): Promise<void> {
    const link = this.#startLink;
    this.#startLink = null;
    if (link && (await this.#isWanted(link))) this.#parts.opener.pendingInvitation = link;
    this.#hasStarted = true;
  }

  /** Handles a link from the system. If the person agrees, the start page uses it to pair at once. */
  async receiveInvitation(link: string): Promise<void> {
    if (!isPairLink(link)) return;
    if (!this.#hasStarted) {
      this.#startLink ??= link;
      return;
    }
    this.#focusWindow();
    if (!(await this.#isWanted(link))) return;
    const { opener } = this.#parts;
    opener.pendingInvitation = link;
    await opener.showStart();
    this.#focusWindow();
  }

  /** Stops waiting for a phone. The QR code is invalid afterwards. */
  stopPhone(): void {
    this.#phone?.stop?.();
    this.#phone = null;
  }

  async #pairAndOpen(page: Page, input: string, address: string, sk?: string): Promise<void> {
    const { opener, startPage, profiles } = this.#parts;
    const onStatus = (text: string) => push(page, 'norv:start-status', text);
    // Waiting for another device's approval takes minutes, in which the person may have opened another connection.
    const isShown = () => page.isDestroyed() || isStartPage(page.address());
    const profile = await pairWithServer(this.#shell.platform.name, profiles(), {
      input,
      address,
      sk,
      onStatus,
      shouldActivate: isShown,
    });
    this.stopPhone();
    onStatus(`Verbunden mit ${profile.name}`);
    await askAboutLocalNorv(this.#shell, profile.address);
    opener.buildMenu();
    if (isShown()) startPage.startDone(page, profile);
  }

  /** Starts waiting for a phone. Null if the page has started another search meanwhile. */
  async #listenForPhone(page: Page): Promise<PhoneInvitation | null> {
    this.stopPhone();
    const phone: Rendezvous = { sk: rendezvousKey() };
    this.#phone = phone;
    const relays = rendezvousRelays();
    let isBusy = false;
    const stop = await receiveRendezvous({
      relays,
      sk: phone.sk,
      onMessage: (message) => {
        const { link, server } = fields(message);
        if (isBusy || this.#phone !== phone || !isPairLink(link)) return;
        isBusy = true;
        this.#acceptFromPhone(page, link, server, phone.sk)
          .catch((error) => push(page, 'norv:start-error', errorText(error)))
          .finally(() => {
            isBusy = false;
          });
      },
    });
    if (this.#phone !== phone) {
      stop();
      return null;
    }
    phone.stop = stop;
    const { name, platform } = describeDevice(this.#shell.platform.name);
    const link = rendezvousLink(pubkeyOf(phone.sk), name, platform, relays);
    const { default: QRCode } = await import('qrcode');
    const qrSvg = await QRCode.toString(link, { type: 'svg', margin: 1, errorCorrectionLevel: 'M' });
    return { qrSvg, link };
  }

  async #acceptFromPhone(page: Page, link: string, server: unknown, sk: string): Promise<void> {
    if (!(await this.#isWanted(link))) return;
    const name = truncate(cleanName(toText(server)), SERVER_NAME_MAX) || 'deinem Server';
    push(page, 'norv:start-status', `Einladung vom Handy erhalten — verbinde mit ${name}…`);
    await this.#pairAndOpen(page, link, '', sk);
  }

  /** Asks the person whether to use a link that they haven't typed. Other links that arrive meanwhile are dropped. */
  async #isWanted(link: string): Promise<boolean> {
    if (this.#isAsking || this.#shell.isQuitting) return false;
    this.#isAsking = true;
    try {
      const { host, relayHost } = describeLink(link);
      const isElsewhere = relayHost !== null && relayHost !== host;
      const server = isElsewhere ? `einem Server über ${relayHost}` : (host ?? 'einem Server ohne Adresse');
      const named =
        isElsewhere && host ? `Der Link nennt ihn „${host}“. Das hat Norvd nicht geprüft.\n\n` : '';
      const answer = await this.#shell.ask({
        kind: 'warning',
        message: `Mit ${server} verbinden?`,
        detail: `${named}Ein Link lädt diesen Rechner zu diesem Server ein. Verbinde dich nur, wenn du den Server kennst.`,
        buttons: ['Verbinden', 'Abbrechen'],
        defaultButton: 1,
        cancelButton: 1,
      });
      return answer === 0;
    } finally {
      this.#isAsking = false;
    }
  }

  #focusWindow(): void {
    const { mainWindow } = this.#shell;
    if (!mainWindow || mainWindow.isDestroyed()) return;
    mainWindow.restore();
    mainWindow.focus();
  }
}

/** The relays on which phones and new desktop apps find each other. */
function rendezvousRelays(): readonly string[] {
  const own = (process.env.NORV_RENDEZVOUS_RELAYS ?? '')
    .split(',')
    .map((relay) => relay.trim())
    .filter(Boolean);
  return own.length > 0 ? own : RENDEZVOUS_RELAYS;
}

/**
 * The hosts to which pairing will really connect. They are parsed in the same way as by the pairing, because unusual
 * addresses are valid too, such as "https:evil.example" without slashes.
 */
function describeLink(link: string): { host: string | null; relayHost: string | null } {
  try {
    const invitation = parseInvitation(link);
    // Without the server's key, the relay of the link isn't used.
    const relay = invitation.pub ? invitation.relay : null;
    return { host: hostIn(addressOf(invitation)), relayHost: hostIn(relay ?? '') };
  } catch {
    // An invalid link has no hosts. The start page shows what is wrong with it.
    return { host: null, relayHost: null };
  }
}

function hostIn(address: string): string | null {
  return (URL.canParse(address) && new URL(address).host) || null;
}

function isPairLink(link: unknown): link is string {
  return typeof link === 'string' && link.startsWith(PAIR_LINK) && link.length <= LINK_MAX;
}

function findLink(startArguments: readonly string[]): string | null {
  return startArguments.find(isPairLink) ?? null;
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value.slice(0, INPUT_MAX) : '';
}

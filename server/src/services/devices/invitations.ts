import { normalizeCode } from '@norv/shared/installation/pairing-code';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { safeEqual } from '#base/safe-equal.ts';
import { preciseClockText } from '#base/time/berlin-time.ts';
import { longCode, newSecret, setupSecret, sixDigits } from './codes.ts';

const MINUTE = 60_000;
const VALID_MS = 10 * MINUTE;
const SETUP_MAX_MS = 24 * 60 * MINUTE;
const SETUP_MIN_LENGTH = 12;
const MAX_OPEN = 5;

/** The two forms of an invitation with which a device can be paired. */
export interface Invitation {
  /** Part of the invitation's link. */
  secret: string;
  /** For people to type. */
  code: string;
  expires: Timestamp;
}

export interface OpenInvitation {
  secret: string;
  /** The normalised code. */
  code: string;
  expires: number;
  /** The person to whom the new device will belong. */
  userId: string;
  /** The only relay key that may redeem the invitation; null for any. */
  forPubkey: string | null;
  /** Whether this is the setup code of the installer, for the first device of a server. */
  setup: boolean;
  /** Whether the device can pair without a further confirmation. */
  confirmed: boolean;
  /** The device on which the invitation was created; null for the command line. */
  madeOn: string | null;
}

export type Audit = (action: string, object: string | null, data: object) => void;

/** The open invitations. They are kept in memory only, so a restart ends all except the setup code. */
export class Invitations {
  readonly #longCodes: boolean;
  readonly #audit: Audit;
  readonly #now: () => number;
  readonly #guard = new CodeGuard();
  /** Oldest first. */
  #open: OpenInvitation[] = [];

  constructor(options: { longCodes: boolean; audit: Audit; now: () => number }) {
    this.#longCodes = options.longCodes;
    this.#audit = options.audit;
    this.#now = options.now;
  }

  /** Creates an invitation for a person's next device. With `invited`, the device needs no confirmation. */
  create(userId: string, invited: boolean, madeOn: string | null): Invitation {
    const invitation = this.#add({ userId, forPubkey: null, confirmed: invited, madeOn });
    const ordinary = this.#open.filter(({ setup }) => !setup);
    for (const oldest of ordinary.slice(0, -MAX_OPEN)) this.drop(oldest);
    return invitation;
  }

  /** Creates an invitation for one relay key. A paired device asked for it, so no confirmation is needed. */
  createFor(pubkey: string, userId: string, madeOn: string | null): Invitation {
    return this.#add({ userId, forPubkey: pubkey, confirmed: true, madeOn });
  }

  /** Opens the setup code in place of an earlier one. Returns false when it has expired. */
  openSetup(code: string, since: number): boolean {
    const expires = since + SETUP_MAX_MS;
    if (expires <= this.#now()) return false;
    this.dropSetup();
    this.#open.push({
      secret: setupSecret(code),
      code,
      expires,
      userId: OWNER_ID,
      forPubkey: null,
      setup: true,
      confirmed: true,
      madeOn: null,
    });
    return true;
  }

  all(): readonly OpenInvitation[] {
    const now = this.#now();
    this.#open = this.#open.filter(({ expires }) => expires > now);
    return this.#open;
  }

  /** The codes that may also be used over the relay. Wrong codes are not counted there, so these are only long ones. */
  relayCodes(): string[] {
    const codes = this.#longCodes ? this.all() : this.all().filter(({ setup }) => setup);
    return codes.map(({ code }) => code);
  }

  /**
   * Finds the invitation for a secret or a code, or throws an `HttpError`. When there is a secret, the code is
   * ignored, so secrets also work while codes are locked.
   */
  find({ secret, code }: { secret: string | null; code: string | null }): OpenInvitation {
    const found = secret
      ? this.all().find((invitation) => safeEqual(invitation.secret, secret))
      : code && this.#findByCode(code);
    if (found) return found;
    const onServer = this.#longCodes ? ', dem Besitzer auch der Server mit `sudo norvd pair`' : '';
    throw new HttpError(
      403,
      `Code ungültig oder abgelaufen. Bist du eingeladen, erzeugt der Besitzer einen neuen unter Einstellungen › Menschen › Weiteres Gerät koppeln. Benutzt du Norvd schon, zeigt ihn dein anderes Gerät unter Einstellungen › Geräte${onServer}.`,
    );
  }

  drop(invitation: OpenInvitation): void {
    this.#open = this.#open.filter((open) => open !== invitation);
  }

  dropSetup(): void {
    this.#open = this.#open.filter(({ setup }) => !setup);
  }

  dropOf(userId: string): void {
    this.#open = this.#open.filter((open) => open.setup || open.userId !== userId);
  }

  dropMadeOn(deviceId: string): void {
    this.#open = this.#open.filter(({ madeOn }) => madeOn !== deviceId);
  }

  /** The end of the lock in milliseconds; null while codes are accepted. */
  lockedUntil(): number | null {
    return this.#guard.lockedUntil(this.#now());
  }

  #add(values: Omit<OpenInvitation, 'secret' | 'code' | 'expires' | 'setup'>): Invitation {
    const open = this.all();
    let code: string;
    // Six random digits may repeat those of an open invitation, which could be another person's.
    do code = this.#longCodes ? longCode() : sixDigits();
    while (open.some((other) => other.code === normalizeCode(code)));
    const secret = newSecret();
    const expires = this.#now() + VALID_MS;
    this.#open.push({ ...values, secret, code: normalizeCode(code), expires, setup: false });
    return { secret, code, expires: new Date(expires).toISOString() };
  }

  #findByCode(code: string): OpenInvitation | undefined {
    const locked = this.lockedUntil();
    if (locked) {
      const time = preciseClockText(locked);
      throw new HttpError(429, `Zu viele falsche Codes. Code-Eingabe gesperrt bis ${time}.`);
    }
    const normal = normalizeCode(code);
    const found = this.all().find((invitation) => invitation.code === normal);
    if (found) {
      this.#guard.recordSuccess();
      return found;
    }
    const until = this.#guard.recordFailure(this.#now());
    if (until) this.#audit('device.pairing_blocked', null, { until: new Date(until).toISOString() });
    return undefined;
  }
}

/** Normalises the setup code. Throws when it is too short. */
export function readSetupCode(code: string): string {
  const normal = normalizeCode(code);
  if (normal.length < SETUP_MIN_LENGTH) throw new Error('Einrichtungscode braucht mindestens 12 Zeichen');
  return normal;
}

const LOCK_MS = 15 * MINUTE;
const WRONG_IN_A_ROW = 5;
const WRONG_WINDOW_MS = 10 * MINUTE;
const WRONG_IN_WINDOW = 50;

/**
 * Locks all codes after too many wrong ones, because six digits are quickly guessed. A right code resets the count of
 * consecutive wrong ones. Members can create right codes at will, so a second limit counts all wrong codes of the
 * last minutes, whatever lies between them.
 */
class CodeGuard {
  #inARow = 0;
  /** The times of the latest wrong codes. */
  #wrong: number[] = [];
  #lockedUntil = 0;

  lockedUntil(now: number): number | null {
    return this.#lockedUntil > now ? this.#lockedUntil : null;
  }

  recordSuccess(): void {
    this.#inARow = 0;
  }

  /** Counts a wrong code. Returns the end of the lock if this code caused one. */
  recordFailure(now: number): number | null {
    this.#inARow++;
    this.#wrong = [...this.#wrong.filter((time) => now - time < WRONG_WINDOW_MS), now];
    if (this.#inARow < WRONG_IN_A_ROW && this.#wrong.length < WRONG_IN_WINDOW) return null;
    this.#inARow = 0;
    this.#wrong = [];
    this.#lockedUntil = now + LOCK_MS;
    return this.#lockedUntil;
  }
}

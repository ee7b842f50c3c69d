import type { PairingRequest } from '@norv/shared/records/devices';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { id } from '#db/store/core.ts';
import type { Audit, Invitations, OpenInvitation } from './invitations.ts';

/** The details that a new device gives about itself. */
export interface DeviceDetails {
  name: string;
  platform: string;
  pubkey: string | null;
}

interface Waiting {
  request: PairingRequest;
  invitation: OpenInvitation;
}

/** The requests of new devices that need a confirmation on a paired one. Each lasts as long as its invitation. */
export class PairingRequests {
  readonly #invitations: Invitations;
  readonly #audit: Audit;
  readonly #now: () => number;
  /** Oldest first. */
  #waiting: Waiting[] = [];

  constructor(options: { invitations: Invitations; audit: Audit; now: () => number }) {
    this.#invitations = options.invitations;
    this.#audit = options.audit;
    this.#now = options.now;
  }

  /**
   * Finds the earlier request of a device that asks again: it has the same invitation and the same relay key or,
   * without a key, the same name.
   */
  find(invitation: OpenInvitation, { name, pubkey }: DeviceDetails): PairingRequest | null {
    const found = this.#current().find(
      ({ request, invitation: used }) =>
        used === invitation && request.pubkey === pubkey && (pubkey !== null || request.name === name),
    );
    return found?.request ?? null;
  }

  add(invitation: OpenInvitation, { name, platform, pubkey }: DeviceDetails): PairingRequest {
    const request: PairingRequest = {
      id: id('req'),
      name,
      platform,
      pubkey,
      created: new Date(this.#now()).toISOString(),
      expires: new Date(invitation.expires).toISOString(),
      status: 'open',
      userId: invitation.userId,
    };
    this.#audit('device.request', request.id, { name, platform });
    this.#waiting.push({ request, invitation });
    return request;
  }

  /** The open requests that a person may decide; null is the command line, which may decide all. */
  open(userId: string | null): PairingRequest[] {
    return this.#current()
      .map(({ request }) => request)
      .filter((request) => request.status === 'open' && mayDecide(request, userId));
  }

  /** Decides a request. `changed` is false when it was already decided, which is final. */
  decide(
    requestId: string,
    approve: boolean,
    from: string,
    userId: string | null,
  ): { request: PairingRequest; changed: boolean } {
    const request = this.#current().find(({ request }) => request.id === requestId)?.request;
    if (!request || !mayDecide(request, userId)) {
      throw new HttpError(404, 'Anfrage nicht gefunden oder abgelaufen');
    }
    if (request.status !== 'open') return { request, changed: false };
    const status = approve ? 'approved' : 'rejected';
    this.#audit(`device.request_${status}`, request.id, { name: request.name, from });
    request.status = status;
    return { request, changed: true };
  }

  /** The requests whose invitation is still open. Drops all others. */
  #current(): Waiting[] {
    const invitations = this.#invitations.all();
    this.#waiting = this.#waiting.filter(({ invitation }) => invitations.includes(invitation));
    return this.#waiting;
  }
}

/** The command line and the owner may decide every request, and members those for their own devices. */
function mayDecide(request: PairingRequest, userId: string | null): boolean {
  return userId === null || isOwner(userId) || request.userId === userId;
}

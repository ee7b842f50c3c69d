import { isOwner } from '@norv/shared/people';
import type { PairingRequest } from '@norv/shared/records/devices';
import { HttpError } from '#base/http-error.ts';
import { id } from '#db/store/core.ts';
import type { Audit, Invitations, OpenInvitation } from './invitations.ts';

/** The details that a new device gives about itself. */
export interface Newcomer {
  name: string;
  platform: string;
  pubkey: string | null;
}

interface Waiting {
  request: PairingRequest;
  invitation: OpenInvitation;
}

/** The new devices that wait until somebody lets them in on one that is paired. Each lasts as long as its invitation. */
export class PairingRequests {
  readonly #invitations: Invitations;
  readonly #audit: Audit;
  readonly #now: () => number;
  /** In the order in which they came. */
  #waiting: Waiting[] = [];

  constructor(options: { invitations: Invitations; audit: Audit; now: () => number }) {
    this.#invitations = options.invitations;
    this.#audit = options.audit;
    this.#now = options.now;
  }

  /** The device comes again with the same invitation and the same key or, without one, the same name. */
  find(invitation: OpenInvitation, { name, pubkey }: Newcomer): PairingRequest | null {
    const found = this.#current().find(
      ({ request, invitation: used }) =>
        used === invitation && request.pubkey === pubkey && (pubkey !== null || request.name === name),
    );
    return found?.request ?? null;
  }

  add(invitation: OpenInvitation, { name, platform, pubkey }: Newcomer): PairingRequest {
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

  /** Those that a person may decide; null is the command line, which may decide all. */
  open(userId: string | null): PairingRequest[] {
    return this.#current()
      .map(({ request }) => request)
      .filter((request) => request.status === 'open' && mayDecide(request, userId));
  }

  /** Returns whether that changed anything: what was decided once stays so. */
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

  /** Without those whose invitation was used up, pushed out or is over. */
  #current(): Waiting[] {
    const invitations = this.#invitations.all();
    this.#waiting = this.#waiting.filter(({ invitation }) => invitations.includes(invitation));
    return this.#waiting;
  }
}

/** The owner decides everything, everybody else about devices of their own. */
function mayDecide(request: PairingRequest, userId: string | null): boolean {
  return userId === null || isOwner(userId) || request.userId === userId;
}

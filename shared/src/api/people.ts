import type { PairingCode } from '../records/pairing.ts';
import type { OwnerProfile, User } from '../records/state.ts';
import type { Done } from './answers.ts';
import type { Losses } from './chats.ts';

/** The people who use this installation. */
export interface PeopleRoutes {
  /** The profile of the requesting person. The path dates from the time when only the owner had a profile. */
  'GET /api/owner': { answer: OwnerProfile };
  'PUT /api/owner': { body: OwnerProfile; answer: OwnerProfile };

  /** The names of all people, for lists in which a person is chosen. */
  'GET /api/people': { answer: Pick<User, 'id' | 'name'>[] };

  /** All people with their number of devices and their costs. Only for the owner. */
  'GET /api/users': { answer: User[] };
  /** Adds a person. The code pairs their first device, which should reach the daemon at `directUrl`. */
  'POST /api/users': {
    body: { name: string; directUrl?: string };
    answer: { user: User; code: PairingCode };
  };
  'PATCH /api/users/:id': { body: { name: string }; answer: User };
  'DELETE /api/users/:id': { answer: Done };
  /** Lists the work that would end if the person were removed. */
  'GET /api/users/:id/losses': { answer: Losses };
  /** Creates an invitation for another device of the person. */
  'POST /api/users/:id/pairing-code': { body: { directUrl?: string }; answer: PairingCode };
}

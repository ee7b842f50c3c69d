/*
 * Checks that the advice about a pairing request names the member whose device it is, but
 * addresses the current person as "du".
 */
import type { PairingRequest } from '@norv/shared/records/devices';
import { expect, test } from 'vitest';
import { anAppState } from '../../../../test/fakes/records.ts';
import { approvalAdvice } from './devices.ts';

test('the question about a new device names its person to the owner, who is asked about all devices', () => {
  const app = anAppState({
    users: [{ id: 'usr_mia', name: 'Mia', role: 'member', created: '', devices: 1 }],
  });
  // The cast is enough because the advice reads only `userId` from the request.
  const adviceFor = (userId: string) => approvalAdvice({ userId } as PairingRequest, { app });
  expect(adviceFor('usr_mia')).toContain('wenn Mia das gerade selbst gekoppelt hat');
  expect(adviceFor('usr_owner')).toContain('wenn du das gerade selbst gekoppelt hast');
});

import { expect, it } from 'vitest';
import { testDevice } from '#db/store/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { removeUser } from '../agents/people.ts';
import { testEngine } from '../testing.ts';

it('says whether a machine is there, away or gone for ever', () => {
  const computer = new FakeComputers();
  const { engine } = testEngine({ with: { computer } });
  const { store, devices } = engine;
  const mia = store.addUser('Mia');
  for (const id of ['dev_there', 'dev_away', 'dev_revoked']) testDevice(store, id);
  testDevice(store, 'dev_mia', { userId: mia });
  computer.nodes.push({ deviceId: 'dev_there', closed: false } as NodeConnection);
  const states = () =>
    ['dev_there', 'dev_away', 'dev_revoked', 'dev_mia', 'local', 'dev_unknown'].map((id) =>
      engine.machineState(id),
    );

  expect(states()).toEqual(['there', 'away', 'away', 'away', 'away', 'gone']);
  devices.revoked('dev_revoked');
  removeUser(engine, mia);
  computer.nodes.pop();
  expect(states()).toEqual(['away', 'away', 'gone', 'gone', 'away', 'gone']);
});

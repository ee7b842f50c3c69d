import { expect, it } from 'vitest';
import { testAgent, testDevice } from '#db/store/testing.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { UNKNOWN_MACHINE } from '#services/node/last-machines.ts';
import { noteDocker } from '#services/node/lent-machines.ts';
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

type Machine = 'there' | 'away' | 'without Docker' | 'old' | 'busy elsewhere' | 'revoked';
it.each<['auto' | 'mac' | 'server', last: string | null, Record<Machine, boolean>]>([
  // The files are on the machine.
  ['auto', 'dev_mac', waits('away', 'without Docker', 'busy elsewhere')],
  ['mac', 'dev_mac', waits('away', 'without Docker', 'busy elsewhere')],
  ['server', 'dev_mac', waits()],
  // The files are on the server.
  ['auto', null, waits()],
  ['mac', null, waits('away', 'without Docker', 'busy elsewhere')],
  // Version 0.40 did not store which machine it was.
  ['auto', UNKNOWN_MACHINE, waits('away', 'without Docker', 'busy elsewhere')],
])(
  'a run of an agent for “%s” whose files are on %s waits for the machine if that is away or taken',
  (location, last, expected) => {
    const found = Object.fromEntries(
      Object.keys(expected).map((state) => [state, awaits(state as Machine, location, last)]),
    );
    expect(found).toEqual(expected);
  },
);

function waits(...states: Machine[]): Record<Machine, boolean> {
  const all: Machine[] = ['there', 'away', 'without Docker', 'old', 'busy elsewhere', 'revoked'];
  return Object.fromEntries(all.map((state) => [state, states.includes(state)])) as Record<Machine, boolean>;
}

/** Whether a run waits for the owner's laptop. */
function awaits(state: Machine, location: 'auto' | 'mac' | 'server', last: string | null): boolean {
  const computer = new FakeComputers();
  const { engine } = testEngine({ with: { computer } });
  const { agent } = testAgent(engine.store);
  noteDocker(engine.store, testDevice(engine.store, 'dev_mac'), true);
  if (location === 'mac') computer.location = location;
  const hello = { name: 'MacBook', docker: state !== 'without Docker', modelCalls: state !== 'old' };
  if (state === 'revoked') engine.devices.revoked('dev_mac');
  else if (state !== 'away')
    computer.nodes.push({ deviceId: 'dev_mac', closed: false, hello } as NodeConnection);
  if (state === 'busy elsewhere' || state === 'old') computer.use(agent.id);
  return engine.awaitedMachine({ ...agent, location }, agent.id, last) !== null;
}

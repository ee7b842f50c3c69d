import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testAgent, testDevice, testRound, testTask } from '#db/store/testing.ts';
import type { ComputerUseDevice } from '#services/computer-use/device.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { testEngine } from '../testing.ts';
import { containerShellArmed, ownsDevice } from './ownership.ts';

/** Creates the owner's and a member's chat with one agent, a round of the owner alone and a round with the member. */
function team() {
  const { engine } = testEngine();
  const { store } = engine;
  const member = store.addUser('Mia');
  const { agent, chat } = testAgent(store);
  const memberChat = store.chatForAgent(agent.id, member)!;
  const alone = testRound(store, OWNER_ID);
  const shared = testRound(store, OWNER_ID, [member]);
  return { engine, store, member, agent: agent.id, chat: chat.id, memberChat: memberChat.id, alone, shared };
}

describe('the person a run works for', () => {
  it("is the chat's owner, and nobody in particular in a shared round", () => {
    const { engine, member, agent, chat, memberChat, alone, shared } = team();
    const table = [chat, memberChat, alone, shared, 'chat_unknown', null].map((id) => [
      id === null ? null : engine.maskUserFor(id),
      engine.forOwner(id),
      engine.workPrincipal(id),
      engine.workKey(agent, id),
    ]);
    expect(table).toEqual([
      [OWNER_ID, true, OWNER_ID, agent],
      [member, false, member, `${agent}.${member}`],
      [OWNER_ID, true, OWNER_ID, agent],
      ['', false, shared, `${agent}.round:${shared}`],
      ['', false, OWNER_ID, agent],
      [null, true, OWNER_ID, agent],
    ]);
    expect(engine.forOwner('chat_unknown', OWNER_ID)).toBe(false);
  });

  it("is the person who requested the task, but in a round the round's owner", () => {
    const { engine, store, member, agent, chat, alone, shared } = team();
    const given = (chatId: string) => testTask(store, agent, chatId, { requestedBy: member });
    expect(engine.workKey(agent, chat, given(chat))).toBe(`${agent}.${member}`);
    expect(engine.workKey(agent, alone, given(alone))).toBe(agent);
    expect(engine.workPrincipal(alone, given(alone))).toBe(OWNER_ID);
    expect(engine.workKey(agent, shared, given(shared))).toBe(`${agent}.round:${shared}`);
  });

  it('is known from every kind of computer key', () => {
    const { engine, member, agent, shared } = team();
    const people = [
      agent,
      `${agent}.${member}`,
      `${agent}.${member}.outside`,
      `${agent}.round:${shared}`,
      `${agent}.round:chat_unknown`,
    ].map((key) => engine.keyHuman(key));
    expect(people).toEqual([OWNER_ID, member, member, OWNER_ID, OWNER_ID]);
  });
});

describe('a person’s own computer', () => {
  const device = (running: boolean) =>
    ({ hello: { capabilities: { helper: { running } } } }) as ComputerUseDevice;

  it('can be operated only for that person', () => {
    const { engine, store, member } = team();
    const own = device(true);
    const node = device(true);
    testDevice(store, 'dev_m', { userId: member });
    const computer = new FakeComputers();
    computer.nodes.push({ deviceId: 'dev_m', computerUse: node } as FakeComputers['nodes'][number]);
    Object.assign(engine, { computer, localDevice: own });

    expect(engine.computerUseDevice(OWNER_ID)).toBe(own);
    expect(engine.computerUseDevice(member)).toBe(node);
    engine.localDevice = Object.assign(device(false), { close: () => {}, ready: Promise.resolve() });
    expect(engine.computerUseDevice(OWNER_ID)).toBeNull();
    store.db.prepare("UPDATE devices SET revoked = 'now'").run();
    expect(engine.computerUseDevice(member)).toBeNull();
    expect(ownsDevice(engine, 'local', OWNER_ID)).toBe(true);
  });
});

describe('the check for agents that could write through a shell', () => {
  it('finds a shell in a container', () => {
    const { engine, store } = team();
    expect(containerShellArmed(engine)).toBe(false);
    const computer = new FakeComputers();
    engine.computer = computer;
    // The mock runtime never runs in a container.
    expect(containerShellArmed(engine)).toBe(false);
    const codex = testAgent(store, { name: 'Cody', harness: 'codex' }).agent;
    expect(containerShellArmed(engine)).toBe(true);
    computer.available = false;
    expect(containerShellArmed(engine)).toBe(false);
    computer.available = true;
    store.archiveAgent(codex.id);
    expect(containerShellArmed(engine)).toBe(false);
  });
});

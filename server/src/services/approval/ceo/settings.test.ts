/*
 * Exercises the stored delegation of approvals to the CEO: how damaged settings are read, how
 * effects and grants are written per person, and which cards a grant then covers. The first two
 * tests work on a bare store. The last one posts cards through askingAgent and asks ceoCovers
 * about them, so it ties what settings.ts writes to what cover.ts accepts. Within a test the steps
 * build on each other, so their order matters.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testStore } from '#db/store/testing.ts';
import { ceoCovers, ceoMayHandle } from './cover.ts';
import { addCeoGrant, readCeoApprovals, removeCeoGrant, updateCeoApprovals } from './settings.ts';
import { askingAgent } from './testing.ts';

test('nothing is delegated by default, and invalid stored settings count as nothing', () => {
  const store = testStore();
  const nothing = { effects: [], grants: [] };
  expect(readCeoApprovals(store)).toEqual(nothing);
  // A syntax error, a list and fields of the wrong type must read as empty instead of throwing, so
  // damaged data delegates nothing.
  for (const stored of ['{', '[]', '{"effects":"publish","grants":{}}']) {
    store.writeSetting('approvals:ceo', stored);
    expect(readCeoApprovals(store)).toEqual(nothing);
  }
  // The one valid entry: ' Tool ' is normalised to 'tool', the empty agentId is dropped and the
  // missing created becomes ''. The others fail by type, blank target, effect or id.
  const grant = { id: 'cgr_1', effect: 'publish', target: ' Tool ', agentId: '' };
  const grants = [
    grant,
    null,
    { ...grant, target: ' ' },
    { ...grant, effect: 'delete' },
    { ...grant, id: 1 },
  ];
  const effects = ['publish', 'delete', 'publish'];
  store.writeSetting('approvals:ceo', JSON.stringify({ effects, grants }));
  expect(readCeoApprovals(store)).toEqual({
    effects: ['publish'],
    grants: [{ id: 'cgr_1', effect: 'publish', target: 'tool', created: '' }],
  });
});

test('effects and grants are changed separately, and only for their own person', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  const power = { effect: 'communicate', target: ' Firma.de' } as const;
  const grant = addCeoGrant(store, mia, power);
  expect(grant).toMatchObject({ id: expect.stringMatching(/^cgr_[0-9a-f]{16}$/), target: 'firma.de' });
  // 'FIRMA.de ' normalises to 'firma.de', so the existing grant returns with its old id and no
  // duplicate is stored.
  expect(addCeoGrant(store, mia, { ...power, target: 'FIRMA.de ' })).toEqual(grant);
  // The agent is part of a grant's identity, so this one is stored beside the wider grant.
  const narrower = addCeoGrant(store, mia, { ...power, agentId: 'agt_1' });
  for (const wrong of [{ effect: 'delete', target: 'a' } as const, { ...power, target: ' ' }]) {
    expect(() => addCeoGrant(store, mia, wrong)).toThrow('Eine Vollmacht braucht Wirkung und Ziel.');
  }

  expect(() => updateCeoApprovals(store, mia, {})).toThrow('effects muss eine Liste sein');
  const unknown = ['publish', 'delete', 'x'];
  expect(() => updateCeoApprovals(store, mia, { effects: unknown })).toThrow(
    'Der CEO entscheidet nur communicate, publish, modify-external — nicht „delete“.',
  );
  expect(updateCeoApprovals(store, mia, { effects: ['publish', 'publish'] })).toEqual({
    effects: ['publish'],
    grants: [grant, narrower],
  });
  expect(readCeoApprovals(store, OWNER_ID)).toEqual({ effects: [], grants: [] });
  expect(() => removeCeoGrant(store, OWNER_ID, grant.id)).toThrow('Vollmacht nicht gefunden');
  expect(removeCeoGrant(store, mia, grant.id)).toEqual({ effects: ['publish'], grants: [narrower] });
});

test('a grant covers only its own domain or tool, and only its own agent', () => {
  const { engine, agent, mail, card } = askingAgent();
  const { store } = engine;
  const covers = (...about: Parameters<typeof mail>) =>
    ceoCovers(store, OWNER_ID, card(mail(...about)), agent.id);
  const post = { effect: 'publish', tool: 'mcp__apps__Blog__publish' } as const;
  expect(ceoMayHandle(store, OWNER_ID, 'communicate')).toBe(false);

  const { id } = addCeoGrant(store, OWNER_ID, {
    effect: 'communicate',
    target: 'firma.de',
    agentId: 'agt_ben',
  });
  // Some grant for the effect is enough here, although ceoCovers still refuses the card because
  // the grant names another agent.
  expect(ceoMayHandle(store, OWNER_ID, 'communicate')).toBe(true);
  expect(covers(null, ['a@firma.de'])).toBe(false);
  removeCeoGrant(store, OWNER_ID, id);
  addCeoGrant(store, OWNER_ID, { effect: 'communicate', target: 'firma.de', agentId: agent.id });
  // The address is taken out of the display form and compared without case.
  expect(covers(null, ['Ada <A@firma.de>', 'b@firma.de'])).toBe(true);
  expect(covers(null, [])).toBe(false);
  expect(covers(null, ['a@mail.firma.de'])).toBe(false);
  // One recipient without a readable address is enough to refuse the card.
  expect(covers(null, ['a@firma.de', 'Bo'])).toBe(false);
  // The preview names only firma.de, so the foreign address must be found nested in the input.
  expect(covers(null, ['a@firma.de'], { input: { message: { bcc_list: ['x@fremd.de'] } } })).toBe(false);
  expect(covers(null, ['a@firma.de'], { preview: { kind: 'text', text: '' } })).toBe(false);

  expect(covers(null, [], post)).toBe(false);
  // The target is stored in lower case, yet must match the tool's mixed-case name.
  addCeoGrant(store, OWNER_ID, { effect: 'publish', target: post.tool });
  expect(covers(null, [], post)).toBe(true);
  expect(covers(null, [], { ...post, tool: 'mcp__apps__Blog__post' })).toBe(false);
  updateCeoApprovals(store, OWNER_ID, { effects: ['communicate'] });
  // A delegated effect needs no matching grant, so a foreign domain is covered too.
  expect(covers(null, ['x@fremd.de'])).toBe(true);
});

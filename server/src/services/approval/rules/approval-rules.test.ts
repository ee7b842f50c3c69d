/*
 * Checks which of a person's rules make a call ask or let it pass, and how people manage these
 * rules. Calls run through `verdict`, which returns the rule that asks, the rules that trust and
 * the targets read from the call. The tables vary the input while the rules stay the same, so a
 * wrong result points to how recipients or hosts are read. The expected German sentences and error
 * messages are compared literally, so changing a text in the rules breaks these tests.
 */
import type { MailPreview } from '@norv/shared/records/approval';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { classifyConnector } from '../policy/connector.ts';
import type { Classification } from '../policy/record.ts';
import { canBeTrusted, trustLabel } from '../policy/targets.ts';
import { ApprovalRules } from './approval-rules.ts';

const SEND = 'mcp__claude_ai_Mail__send_message';

/**
 * Every call creates its own store, so rules of one test can't affect another.
 */
function start() {
  const store = testStore();
  const rules = new ApprovalRules(store);
  const { agent } = testAgent(store);
  // `k` is spread last, so a test can replace parts of the connector's classification, such as the
  // preview.
  const mail = (input: unknown, person = OWNER_ID, k: Partial<Classification> = {}) =>
    rules.verdict(person, agent.id, SEND, input, {
      ...classifyConnector('Mail', 'send_message', input),
      ...k,
    });
  const open = (tool: string, url: unknown) =>
    rules.verdict(OWNER_ID, agent.id, tool, { url }, { effect: 'read', preview: { kind: 'text', text: '' } });
  return { store, rules, agent, mail, open, mia: store.addUser('Mia') };
}

const shown = (preview: Partial<MailPreview>): Partial<Classification> => ({
  preview: { kind: 'mail', to: [], subject: '', text: '', ...preview },
});

test.each<[unknown, boolean]>([
  [{ to: 'a@firma.de' }, true],
  [{ to: '"Meier, Ada" <A@Firma.de>; b@firma.de', bcc: 'Cy <c@firma.de>' }, true],
  [{ to: ['Ada <A@Firma.de>', 'b@firma.de'], cc: 'Chef <c@partner.de>', body: 'Grüße, ich@privat.de' }, true],
  [{ to: ['a@firma.de'], cc_recipients: [{ emailAddress: { address: 'b@firma.de', name: 'B' } }] }, true],
  [{ to: ['a@firma.de'], bccAddresses: [{ name: 'B' }] }, false],
  [{ to: ['a@firma.de'], cc: [['b@firma.de', [['c@firma.de']]]] }, false],
  [{ to: ['a@firma.de'], cc: 5 }, false],
  [{ to: ['a@mail.firma.de'] }, false],
  [{ to: ['a@firma.de', 'b@fremd.de'] }, false],
  [{ to: ['a@firma.de'], message: { body: 'Text', bcc_list: ['b@fremd.de'] } }, false],
  [{ to: ['a@firma.de'], copy: ['"b"@fremd.de'] }, false],
  [{ to: ['Ada'] }, false],
  [{ cc: ['a@firma.de'] }, false],
  [{ draft_id: '7' }, false],
])('trust for two domains covers the mail %o: %s', (input, trusted) => {
  const { rules, mail } = start();
  for (const target of ['partner.de', 'firma.de']) rules.create(OWNER_ID, { action: 'trust', target });
  // One recipient without a trust rule is enough to lose trust for the whole mail.
  expect(mail(input).trust !== null).toBe(trusted);
  // A rule that asks also applies to recipients that can't be read.
  rules.create(OWNER_ID, { action: 'ask', target: 'dritte.de' });
  const { ask, targets } = mail(input);
  expect(ask !== null).toBe(targets.unreadable);
});

test('recipients that only the card shows count as well', () => {
  const { rules, mail } = start();
  rules.create(OWNER_ID, { action: 'trust', target: 'firma.de' });
  // The input names nobody, so the recipients come from the preview alone.
  const input = { thread: '7' };
  expect(mail(input, OWNER_ID, shown({ to: ['a@firma.de'] })).trust).not.toBeNull();
  expect(mail(input, OWNER_ID, shown({ to: ['a@firma.de'], bcc: ['b@fremd.de'] })).trust).toBeNull();
});

test("the log lists the trusted targets in the order of the mail's recipients", () => {
  const { rules, mail } = start();
  // The rules are created in the opposite order on purpose. The label follows the recipients, and
  // the third one finds the partner.de rule again, which is listed once.
  for (const target of ['firma.de', 'partner.de']) rules.create(OWNER_ID, { action: 'trust', target });
  const { trust } = mail({ to: ['a@partner.de', 'b@firma.de', 'c@partner.de'] });
  expect(trust && trustLabel(trust)).toBe('partner.de, firma.de');
});

// For pages, trust in firma.de does cover shop.firma.de, unlike for mail addresses. The IPv6 host
// is readable but matches no rule, whereas an address that isn't http or https has no host at all.
test.each([
  ['WebFetch', 'https://Shop.Firma.de./a', 'shop.firma.de', true],
  ['mcp__browser__browser_navigate', 'http://firma.de:8080', 'firma.de', true],
  ['mcp__browser__browser_navigate', 'http://[::1]/', '[::1]', false],
  ['mcp__browser__browser_navigate', 'http://nas/', null, false],
  ['mcp__browser__browser_navigate', 'file:///etc/passwd', null, false],
  ['WebFetch', undefined, null, false],
])('%s of %s opens %s', (tool, url, host, trusted) => {
  const { rules, open } = start();
  rules.create(OWNER_ID, { action: 'trust', target: 'firma.de' });
  // An unreadable target would match this rule, so `ask` stays null below only because the effect
  // is `read`.
  rules.create(OWNER_ID, { action: 'ask', target: 'dritte.de' });
  const { ask, trust, targets } = open(tool, url);
  expect(targets).toEqual({ kind: 'host', targets: host ? [host] : [], unreadable: host === null });
  expect(trust !== null).toBe(trusted);
  // Reading never needs a card.
  expect(ask).toBeNull();
});

// A mail tool that names only a contact has an unknown recipient and therefore asks. An address in
// the text of a chat message is no recipient, so that call has no target and doesn't ask.
test.each<[string, object, boolean]>([
  ['send_email', { message: { toRecipients: [{ email: 'a@firma.de' }] } }, true],
  ['send_email', { contact_id: 7 }, true],
  ['create_event', { attendees: ['a@firma.de'] }, true],
  ['send_message', { channel: 'team', text: 'Frag a@firma.de' }, false],
])('mails to firma.de always ask, so %s with %j asks: %s', (tool, input, asks) => {
  const { rules, agent } = start();
  // A function, because the same call is judged before and after the second rule is added.
  const verdict = () =>
    rules.verdict(OWNER_ID, agent.id, `mcp__Acme__${tool}`, input, classifyConnector('Acme', tool, input));
  rules.create(OWNER_ID, { action: 'trust', target: 'a@firma.de' });
  // Trust in the exact address isn't enough, since a message may reach people whom the input
  // doesn't name.
  expect(verdict()).toMatchObject({ ask: null, trust: null });
  rules.create(OWNER_ID, { action: 'ask', target: 'firma.de' });
  expect(verdict().ask !== null).toBe(asks);
});

test('rules for changes also hold for an appointment that invites people', () => {
  const { rules, agent } = start();
  const input = { attendees: ['a@firma.de'] };
  const event = classifyConnector('Acme', 'create_event', input);
  // The rule names an effect but no target, so it can apply only through the change that the event
  // makes besides inviting people.
  const rule = rules.create(OWNER_ID, { action: 'ask', effect: 'modify-external' });
  expect(rules.verdict(OWNER_ID, agent.id, 'mcp__Acme__create_event', input, event).ask).toEqual(rule);
});

test('a new tab without a page and a shell command name no target, so only rules with their effect cover them', () => {
  const { rules, agent, open } = start();
  const none = { kind: 'none', targets: [], unreadable: false };
  expect(open('mcp__browser__browser_tabs', '').targets).toEqual(none);
  expect(open('mcp__browser__browser_tabs', 'https://firma.de').targets.kind).toBe('host');

  const run = () =>
    rules.verdict(
      OWNER_ID,
      agent.id,
      'Bash',
      { command: 'x' },
      { effect: 'publish', preview: { kind: 'text', text: '' } },
    );
  rules.create(OWNER_ID, { action: 'ask', target: 'firma.de' });
  expect(run()).toEqual({ ask: null, trust: null, targets: none });
  // With the effect named, the same domain does apply: the command doesn't say where it publishes,
  // so it may be there.
  const atFirma = rules.create(OWNER_ID, { action: 'ask', effect: 'publish', target: 'firma.de' });
  expect(run().ask).toEqual(atFirma);
  // The newest rule is found first, so the sentence below belongs to this one and not to the rule
  // for firma.de.
  rules.create(OWNER_ID, { action: 'ask', effect: 'publish' });
  expect(run().ask?.sentence).toBe(
    'Veröffentlichen fragt dich immer, auch im Autopilot. Für alle deine Agenten.',
  );
});

test('a rule that asks overrides trust, and rules apply only to their own person and agent', () => {
  const { store, rules, agent, mail, mia } = start();
  const to = { to: ['a@shop.firma.de'] };
  rules.create(OWNER_ID, { action: 'ask', target: 'firma.de' });
  // This rule is newer, more exact and bound to the agent, yet the older one that asks still wins,
  // because it also covers subdomains.
  rules.create(OWNER_ID, { action: 'trust', target: 'shop.firma.de', agentId: agent.id });
  expect(mail(to)).toMatchObject({ ask: { target: 'firma.de', agentId: null }, trust: null });
  expect(mail(to, mia)).toMatchObject({ ask: null, trust: null, targets: { targets: ['a@shop.firma.de'] } });

  const other = testAgent(store, { name: 'Ben' }).agent.id;
  // The call comes from the first agent, so a rule for Ben's must not count.
  rules.create(mia, { action: 'trust', target: 'shop.firma.de', agentId: other });
  expect(mail(to, mia).trust).toBeNull();
  rules.create(mia, { action: 'trust', target: 'shop.firma.de', agentId: agent.id });
  expect(mail(to, mia).trust?.rules).toMatchObject([{ sentence: expect.stringContaining('Nur für Ada.') }]);
});

// An empty `blocked` still forbids the call, because the check compares with undefined instead of
// testing for a text.
test.each<[Partial<Classification>, boolean]>([
  [{}, true],
  [{ effect: 'delete' }, false],
  [{ uncertain: true }, false],
  [{ onceOnly: true }, false],
  [{ alwaysAsk: 'Grund' }, false],
  [{ blocked: '' }, false],
])('trust may let %o pass: %s', (k, may) => {
  expect(canBeTrusted({ effect: 'communicate', title: '', preview: { kind: 'text', text: '' }, ...k })).toBe(
    may,
  );
});

test('people can change and replace only their own rules', () => {
  const { store, rules, agent, mia } = start();
  const theirs = rules.create(mia, { action: 'ask', target: 'firma.de' });
  const mine = rules.create(OWNER_ID, { action: 'ask', target: 'gmx.de', note: 'Vorsicht' });
  expect(mine).toMatchObject({ note: 'Vorsicht', trustable: false, caveat: expect.any(String) });
  expect(mine).not.toHaveProperty('userId');

  const gone = { status: 404, message: 'Regel nicht gefunden' };
  // Another person's rule and an unknown id fail alike, so the error doesn't reveal that the rule
  // exists.
  for (const id of [theirs.id, 'rul_none']) {
    expect(() => rules.update(OWNER_ID, id, { note: 'x' })).toThrow(expect.objectContaining(gone));
    expect(() => rules.remove(OWNER_ID, id)).toThrow(expect.objectContaining(gone));
  }
  expect(() => rules.update(OWNER_ID, mine.id, { action: 'trust' })).toThrow(
    expect.objectContaining({
      status: 400,
      message: 'Ganz gmx.de zu vertrauen wäre zu weit — nimm eine genaue Adresse.',
    }),
  );
  // The refused change has left no trace: the action is still `ask`.
  expect(rules.update(OWNER_ID, mine.id, { note: 'Neu' })).toMatchObject({ id: mine.id, action: 'ask' });

  const spec = rules.check(OWNER_ID, { action: 'trust', target: 'firma.de' });
  expect(rules.clashes(OWNER_ID, spec)).toEqual([]);
  expect(rules.clashes(mia, spec)).toEqual([theirs]);
  // The ids name the rules to replace. Only the person's own rule disappears; Mia's rule and the
  // unknown id are passed over without an error.
  const next = rules.create(OWNER_ID, spec, [theirs.id, mine.id, 'rul_none']);
  expect(rules.list(OWNER_ID)).toEqual([next]);
  expect(rules.list(mia)).toEqual([theirs]);

  const secret = testAgent(store, { visibility: 'private' }, mia).agent.id;
  for (const agentId of [secret, 'agt_none']) {
    expect(() => rules.create(OWNER_ID, { action: 'ask', target: 'a.de', agentId }, [next.id])).toThrow(
      expect.objectContaining({ status: 404, message: 'Norvd nicht gefunden' }),
    );
  }
  // The failed calls were also meant to replace `next`. It must survive, so nothing may be removed
  // before the agent has been checked.
  expect(rules.list(OWNER_ID)).toEqual([next]);
  expect(rules.sentenceOf({ ...spec, agentId: agent.id })).toContain('Nur für Ada.');
});

/*
 * Checks how a typed target is normalised, which mails and pages it then covers, how a rule reads
 * in German and which rules are refused. The parts build on each other: `checkRuleSpec` normalises
 * the target before it judges whether action, effect and target go together, so a refusal from
 * `normalizeTarget` comes back through it unchanged. Whole sentences are compared, so new wording
 * in the rules has to be repeated here.
 */
import { describe, expect, it, test } from 'vitest';
import { EFFECTS } from '../records/approval.ts';
import {
  canTrust,
  checkRuleSpec,
  normalizeTarget,
  type RuleSpec,
  ruleCaveat,
  ruleSentence,
  targetMatches,
} from './approval-rules.ts';
import { BROAD_DOMAINS } from './broad-domains.ts';

const NO_DOMAIN = 'Das ist keine gültige Adresse oder Domain.';
const NO_ADDRESS = 'Das ist keine gültige Mail-Adresse.';

test.each([
  [' HTTPS://Shop.Firma.de:8443/a?b=c ', 'shop.firma.de'],
  ['*.Firma.de', 'firma.de'],
  ['@firma.de', 'firma.de'],
  ['firma.de..', 'firma.de'],
  ['Müller.de', 'xn--mller-kva.de'],
  ['Ada+Post@Müller.de', 'ada+post@xn--mller-kva.de'],
  [`${'a'.repeat(64)}@firma.de`, `${'a'.repeat(64)}@firma.de`],
])('%s means the target %s', (typed, target) => {
  expect(normalizeTarget(typed)).toEqual({ target });
});

// Without a scheme, a port or path is not cut off but refused, as for "firma.de:443". An "@" in
// the text selects the refusal for mail addresses. The repeated "a." makes a name of 254
// characters, one more than DNS allows.
test.each([
  [' ', 'Das Ziel fehlt.'],
  [5, 'Das Ziel fehlt.'],
  ['https://', 'Das ist keine gültige Adresse.'],
  ['firma.de:443', NO_DOMAIN],
  ['firma.de/a', NO_DOMAIN],
  ['localhost', NO_DOMAIN],
  ['-a.de', NO_DOMAIN],
  ['a..de', NO_DOMAIN],
  [`${'a.'.repeat(126)}de`, NO_DOMAIN],
  ['a@b@firma.de', NO_ADDRESS],
  ['"a b"@firma.de', NO_ADDRESS],
  ['Ada <ada@firma.de>', NO_ADDRESS],
  ['ada:geheim@firma.de', NO_ADDRESS],
  [`${'a'.repeat(65)}@firma.de`, NO_ADDRESS],
])('%s is refused: %s', (typed, refusal) => {
  expect(normalizeTarget(typed)).toEqual({ refusal });
});

test.each([
  ['firma.de', 'firma.de', true, true],
  ['firma.de', 'shop.firma.de', true, true],
  ['firma.de', 'andere-firma.de', false, false],
  ['firma.de', 'ada@firma.de', true, true],
  ['firma.de', 'ada@mail.firma.de', false, true],
  ['firma.de', 'ada@andere-firma.de', false, false],
  ['ada@firma.de', 'ada@firma.de', true, true],
  ['ada@firma.de', 'bo@firma.de', false, false],
  ['ada@firma.de', 'firma.de', false, false],
])('a rule for %s covers %s: %s, with subdomains %s', (target, of, exactly, generously) => {
  expect(targetMatches({ target }, of, { subdomains: false })).toBe(exactly);
  expect(targetMatches({ target }, of, { subdomains: true })).toBe(generously);
});

const rule = (values: Partial<RuleSpec>): RuleSpec => ({
  action: 'ask',
  effect: null,
  target: null,
  agentId: null,
  note: '',
  ...values,
});

const MAIL_ONLY = 'Gilt für Mail-Apps in Norvd, nicht für Mail auf deinem Rechner oder Webmail im Browser.';

// The caveat is null only for the rule without a target. For "trust" the effect changes neither
// sentence nor caveat, so "publish" reads like a rule without an effect.
test.each<[Partial<RuleSpec>, string, string | null]>([
  [
    { action: 'trust', target: 'a@firma.de' },
    'a@firma.de ist vertraut: Mails dorthin laufen ohne Karte.',
    MAIL_ONLY,
  ],
  [
    { action: 'trust', target: 'firma.de', effect: 'publish' },
    'firma.de ist vertraut: Mails dorthin und Seiten dort laufen ohne Karte.',
    MAIL_ONLY,
  ],
  [
    { target: 'firma.de', effect: 'communicate' },
    'Mails an firma.de fragen dich immer, auch im Autopilot.',
    MAIL_ONLY,
  ],
  [
    { target: 'firma.de', effect: 'modify-external' },
    '„Extern ändern“ bei firma.de fragt dich immer, auch im Autopilot.',
    'Apps sagen Norvd nicht, wo sie etwas ändern. Deshalb fragt dich jede solche Aktion.',
  ],
  [{ effect: 'publish' }, 'Veröffentlichen fragt dich immer, auch im Autopilot.', null],
])('%o reads as a sentence', (values, sentence, caveat) => {
  expect(ruleSentence(rule(values), null)).toBe(`${sentence} Für alle deine Agenten.`);
  expect(ruleSentence(rule({ ...values, agentId: 'agt_1' }), 'Ada')).toBe(`${sentence} Nur für Ada.`);
  // The agent's id alone sets the scope. A missing name must not make the rule read as if it were
  // for all agents.
  expect(ruleSentence(rule({ ...values, agentId: 'agt_1' }), null)).toBe(
    `${sentence} Nur für diesen Agenten.`,
  );
  expect(ruleCaveat(rule(values))).toBe(caveat);
});

describe('a rule from outside', () => {
  it('is stored in one form', () => {
    // The note shrinks from 90 times five characters to 90 times four once line breaks and double
    // blanks are gone. The cut at 300 characters then leaves 75 repetitions.
    const raw = {
      action: 'trust',
      effect: '',
      target: ' @Firma.de',
      agentId: ' agt_1 ',
      note: 'a\n b '.repeat(90),
    };
    expect(checkRuleSpec(raw, EFFECTS)).toEqual({
      spec: {
        action: 'trust',
        effect: null,
        target: 'firma.de',
        agentId: 'agt_1',
        note: 'a b '.repeat(75),
      },
    });
    // Blank text counts as absent for target and agent, so this is a valid rule for an effect
    // alone.
    expect(checkRuleSpec({ action: 'ask', effect: 'publish', target: ' ', agentId: ' ' }, EFFECTS)).toEqual({
      spec: rule({ effect: 'publish' }),
    });
  });

  const BROAD = (domain: string) => `Ganz ${domain} zu vertrauen wäre zu weit — nimm eine genaue Adresse.`;

  // The refusals depend on the order of the checks: action, effect, target, then the combination.
  // The object with `toString: 1` would throw if it were converted to text, so effects have to be
  // compared without conversion.
  it.each<[unknown, string]>([
    [null, 'Aktion: ask oder trust.'],
    [{ action: 'allow' }, 'Aktion: ask oder trust.'],
    [{ action: 'trust', effect: 'all' }, 'Diese Wirkung gibt es nicht.'],
    [{ action: 'ask', effect: { toString: 1 } }, 'Diese Wirkung gibt es nicht.'],
    [{ action: 'ask', target: 'firma' }, NO_DOMAIN],
    [{ action: 'ask' }, 'Nenne ein Ziel (Adresse oder Domain) oder eine Wirkung.'],
    [{ action: 'ask', effect: 'read' }, 'Lesen fragt nie — dafür gibt es keine Regel.'],
    [
      { action: 'ask', effect: 'internal', target: 'firma.de' },
      '„Intern“ bleibt in Norvd und hat kein Ziel. Lass es weg.',
    ],
    [{ action: 'trust', effect: 'delete' }, 'Vertrauen braucht ein Ziel (Adresse oder Domain).'],
    [
      { action: 'trust', effect: 'delete', target: 'firma.de' },
      'Bei Löschen, Geld, Rechten, Live-Systemen und Recht fragt Norvd immer.',
    ],
    [{ action: 'trust', target: 'gmx.de' }, BROAD('gmx.de')],
    [{ action: 'trust', target: 'https://pages.dev/a' }, BROAD('pages.dev')],
    [{ action: 'trust', target: 'co.uk' }, BROAD('co.uk')],
  ])('%o is refused: %s', (raw, refusal) => {
    expect(checkRuleSpec(raw, EFFECTS)).toEqual({ refusal });
  });

  it('may trust a single address or page of a provider at which anybody can have one', () => {
    for (const target of ['ada@gmx.de', 'ada.github.io', 'firma.co.uk']) {
      expect(checkRuleSpec({ action: 'trust', target }, EFFECTS)).toMatchObject({ spec: { target } });
      expect(canTrust({ effect: null, target })).toBe(true);
    }
    for (const target of [null, 'gmx.de']) expect(canTrust({ effect: null, target })).toBe(false);
    expect(canTrust({ effect: 'money', target: 'firma.de' })).toBe(false);
    // The count reveals an added or lost entry, but not one that was swapped for another.
    expect(BROAD_DOMAINS.size).toBe(56);
  });
});

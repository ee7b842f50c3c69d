/*
 * Checks that `Redactor` replaces secret values with `MASK` in whole and in streamed texts, in the
 * encodings in which a value may turn up, and for the right people. Most tests use a small fake
 * vault that counts its reads, which makes caching visible. The last group runs a real test engine
 * and looks at what the store returns and what its database contains.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { MASK, NORV_ONLY, Redactor, secretForms } from './redact.ts';

/** Creates a redactor for these values by person; those under '' belong to the workspace. */
function redactor(values: Record<string, string[]>) {
  const vault = {
    generation: 0,
    reads: 0,
    // Null asks for the values of all people. A person gets the workspace's values and their own,
    // and an empty person only those of the workspace.
    plainValues(person: string | null) {
      vault.reads++;
      if (person === null) return Object.values(values).flat();
      return [...(values[''] ?? []), ...(person ? (values[person] ?? []) : [])];
    },
  };
  // `values` is the same object that `plainValues` reads, so a test can change the vault's content
  // after the redactor was created.
  return { redactor: new Redactor(vault), vault, values };
}

describe('a streamed text', () => {
  it('is masked like the whole text, wherever the pieces are cut', () => {
    // One value is the beginning of another, one overlaps the next, and one overlaps itself.
    const { redactor: mask } = redactor({
      '': ['geheimnis', 'geheimnis-lang', 'lang und breit', 'abababab'],
    });
    // Contains a false start (`ge `), two values that share `lang`, a longer value that breaks off
    // after the shorter one is complete, and a value at the very end, which the stream may still
    // hold back until `end`.
    const text = `ge geheimnis-lang und breit, geheimnis-la ababababababab ${btoa('geheimnis')} geheimnis`;
    // Goes from single characters to the whole text in one piece, so each position is a cut at
    // least once.
    for (let size = 1; size <= text.length; size++) {
      const stream = mask.stream(NORV_ONLY);
      let shown = '';
      for (let at = 0; at < text.length; at += size) shown += stream.push(text.slice(at, at + size));
      expect(shown + stream.end(), `pieces of ${size}`).toBe(mask.text(text, NORV_ONLY));
    }
  });

  it('is held back only where a value may have begun', () => {
    // `hallo ` passes at once, because `hallo welt` belongs to Mia and is not masked for
    // `NORV_ONLY`. `gehe` has to wait as a possible `geheimnis`; the next piece rules that out,
    // and then only `gehei` waits until `mnis` completes it.
    const stream = redactor({ '': ['geheimnis'], usr_mia: ['hallo welt'] }).redactor.stream(NORV_ONLY);
    const shown = ['hallo ', 'gehe', 'n wir, gehei', 'mnis'].map((piece) => stream.push(piece));
    expect(shown).toEqual(['hallo ', '', 'gehen wir, ', MASK]);
  });
});

describe('encodings of a value', () => {
  // The quote, space, umlaut, ampersand and angle brackets make the encodings below differ from
  // the plain text.
  const secret = 'pa"ss wörd&<1>';

  // `btoa` alone would encode `ö` as one Latin-1 byte. The detour through `encodeURIComponent` and
  // `unescape` gives it the two UTF-8 bytes.
  it.each([
    ['plain', secret],
    ['JSON', JSON.stringify({ token: secret })],
    ['JSON in JSON', JSON.stringify({ body: JSON.stringify({ token: secret }) })],
    ['an address', `https://x.example/?q=${encodeURIComponent(secret)}`],
    ['an address with plus signs', encodeURIComponent(secret).replaceAll('%20', '+')],
    ['a form', new URLSearchParams({ token: `${secret}!` }).toString()],
    ['HTML', 'pa&quot;ss wörd&amp;&lt;1&gt;'],
    ['base64', `Bearer ${btoa(unescape(encodeURIComponent(secret)))}`],
    ['base64 for addresses', Buffer.from(secret).toString('base64url')],
  ])('masks it in %s', (_case, text) => {
    const masked = redactor({ '': [secret] }).redactor.text(text, NORV_ONLY);
    expect(masked).toContain(MASK);
    // `ss` stays readable in the text encodings, and `c3Mg` is `ss ` in base64, so a value that is
    // masked only in part fails here.
    expect(masked).not.toMatch(/ss|c3Mg/);
  });

  it('does not mask short values', () => {
    // Eight characters are the shortest length that is masked. Digits look the same in JSON,
    // addresses and HTML, so only base64 adds forms, with and without padding.
    expect(secretForms('12345678')).toEqual(['12345678', 'MTIzNDU2Nzg=', 'MTIzNDU2Nzg']);
    const { redactor: mask } = redactor({ '': ['1234567', '12345678'] });
    expect(mask.text('1234567 und 12345678', NORV_ONLY)).toBe(`1234567 und ${MASK}`);
  });

  it('masks the longer value when it contains another one', () => {
    // If the shorter value were replaced first, `-lang` would stay visible behind the mask.
    const { redactor: mask } = redactor({ '': ['geheimnis', 'geheimnis-lang'] });
    expect(mask.text('geheimnis-lang, geheimnis', NORV_ONLY)).toBe(`${MASK}, ${MASK}`);
  });
});

describe('values of different people', () => {
  const text = 'firmenwert miaswert-1 tomswert-1';

  it.each([
    [NORV_ONLY, `${MASK} miaswert-1 tomswert-1`],
    ['usr_mia', `${MASK} ${MASK} tomswert-1`],
    [null, `${MASK} ${MASK} ${MASK}`],
  ])('for %j', (person, masked) => {
    const { redactor: mask } = redactor({
      '': ['firmenwert'],
      usr_mia: ['miaswert-1'],
      usr_tom: ['tomswert-1'],
    });
    expect(mask.text(text, person)).toBe(masked);
  });

  it('masks the Basic authentication header of a web login', () => {
    const { redactor: mask } = redactor({});
    // Basic authentication encodes name and password together, so the base64 form of the password
    // alone would not find it. `extras` supplies the joined text for each person.
    mask.extras = (person) => (person === 'usr_mia' ? ['mia:passwort'] : []);
    const header = `Authorization: Basic ${btoa('mia:passwort')}`;
    expect(mask.text(header, 'usr_mia')).toBe(`Authorization: Basic ${MASK}`);
    expect(mask.text(header, 'usr_tom')).toBe(header);
  });
});

describe('caching', () => {
  it('reads the vault once per person and change, and checks long clean texts once', () => {
    const { redactor: mask, vault, values } = redactor({ '': ['firmenwert'] });
    // Already contains `neuerwert`, which is not a secret yet, so the text first counts as clean.
    const big = `${'x'.repeat(2000)} neuerwert`;
    for (let i = 0; i < 3; i++) expect(mask.text(big, NORV_ONLY)).toBe(big);
    expect(vault.reads).toBe(1);

    values[''] = ['firmenwert', 'neuerwert'];
    // The new generation has to discard both the cached values and the result that `big` is clean.
    // Otherwise the new secret would stay readable.
    vault.generation++;
    expect(mask.text(big, NORV_ONLY)).toBe(`${'x'.repeat(2000)} ${MASK}`);
    expect(vault.reads).toBe(2);
  });

  it('checks a text again for another person', () => {
    const { redactor: mask } = redactor({ '': ['firmenwert'], usr_mia: ['miaswert-1'] });
    const big = `${'x'.repeat(2000)} miaswert-1`;
    // Nothing in the vault changes between the two calls, so a clean result that was remembered
    // for the text alone would let Mia's value through.
    expect(mask.text(big, NORV_ONLY)).toBe(big);
    expect(mask.text(big, 'usr_mia')).toContain(MASK);
  });
});

describe('in the engine', () => {
  const secret = 'pa"ss wort 9';
  const repeated = [
    secret,
    JSON.stringify({ token: secret }),
    encodeURIComponent(secret),
    Buffer.from(secret).toString('base64'),
  ].join(' | ');

  it('masks a value that an agent repeats in chat, steps and database', () => {
    const { engine } = testEngine();
    const { store, vault } = engine;
    vault.create({ key: 'TOKEN', value: secret });
    const { agent, chat } = testAgent(store);
    const taskId = testTask(store, agent.id, chat.id);
    const message = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, text: repeated });
    const runId = store.startRun({
      agentId: agent.id,
      chatId: chat.id,
      taskId,
      kind: 'work',
      runtime: 'mock',
    });
    const step = store.addStep({
      ...{ runId, taskId, tool: 'bash', effect: 'read', decision: 'auto' },
      summary: repeated,
      input: { command: repeated },
    });
    for (const text of [message.text, step.summary]) {
      expect(text).toBe(`${MASK} | {"token":"${MASK}"} | ${MASK} | ${MASK}`);
    }
    // Searches the bytes of the whole database, so a copy in any table would be found, such as the
    // `input` of the step. Finding `MASK` first shows that the masked text was really written.
    const stored = store.db.serialize().toString('utf8');
    expect(stored).toContain(MASK);
    for (const form of secretForms(secret)) expect(stored).not.toContain(form);
  });

  it("masks a member's own value in that member's chats only", () => {
    const { engine } = testEngine();
    const { store, vault } = engine;
    const mia = store.addUser('Mia');
    vault.create({ key: 'TOKEN', value: secret, owner: mia });
    const { agent } = testAgent(store);
    // The first person owns the chat, and the others take part in it.
    const says = (...people: [owner: string, ...others: string[]]) => {
      const chatId = testRound(store, people[0], people.slice(1));
      return store.addMessage({ chatId, author: 'agent', agentId: agent.id, text: secret }).text;
    };
    // Mia's value is masked in the chat she has alone. It stays readable in the owner's chat, and
    // also in her own chat once the owner takes part.
    expect([says(mia), says(OWNER_ID), says(mia, OWNER_ID)]).toEqual([MASK, secret, secret]);
  });
});

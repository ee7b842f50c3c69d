/*
 * Pins the output of the fingerprint, knowledge and update functions to literal values, so that a
 * change in format shows up here. The fingerprints are compared between runs and the other texts
 * reach the model word for word, so a failure means that the change has effects outside the code.
 */
import { expect, test } from 'vitest';
import { EMPTY_CONTEXT, knowledgeText, systemHash, toolHash, withUpdate } from './context.ts';

test('a fingerprint is the beginning of a SHA-256 hash', () => {
  expect(systemHash('')).toBe('e3b0c44298fc1c14');
  expect(systemHash('abc')).toBe('ba7816bf8f01cfea');
  // An empty list is serialized first, so this is the fingerprint of the two characters `[]`.
  expect(toolHash([])).toBe('4f53cda18c2baa0c');
});

test('a fingerprint of tools covers order, descriptions and schemas, but not the handlers', () => {
  const read = { name: 'read', description: 'Liest', inputSchema: { type: 'object' } };
  const show = { name: 'show', description: 'Zeigt', inputSchema: { type: 'object' } };
  const hash = toolHash([read, show]);
  // The spread copies are new objects, so an equal hash proves that only the content of the three
  // serialized fields counts. A handler can change without making a session look outdated.
  expect(toolHash([{ ...read, handler: async () => '' } as typeof read, { ...show }])).toBe(hash);
  expect(toolHash([show, read])).not.toBe(hash);
  expect(toolHash([read, { ...show, description: 'Zeigt.' }])).not.toBe(hash);
  expect(toolHash([read, { ...show, inputSchema: { type: 'object', properties: {} } }])).not.toBe(hash);
});

test('memories are listed in a fixed order, and there is no section without any', () => {
  expect(knowledgeText(EMPTY_CONTEXT)).toBe('');
  // `p` comes before `m` although the object names `memory` first: the order comes from the list
  // in `knowledgeText`. Without an owner, the heading falls back to "den Nutzer".
  expect(knowledgeText({ ...EMPTY_CONTEXT, memory: 'm', personMemory: 'p' })).toBe(
    '\n\nWas Norvd über den Nutzer weiß:\np\n\nDein Gedächtnis:\nm',
  );
});

test('a resumed session gets the whole new prompt before its input', () => {
  expect(withUpdate('Hallo', 'Du bist Mia.')).toBe(
    [
      '<norv_update>',
      'Deine Anweisungen haben sich seit Beginn dieses Gesprächs geändert (z. B. Stellenbeschreibung oder Gedächtnis). Ab jetzt gilt ausschließlich diese Fassung — sie ersetzt die bisherige Systemanweisung:',
      '',
      'Du bist Mia.',
      '</norv_update>',
      '',
      'Hallo',
    ].join('\n'),
  );
  // The dot doesn't match a line break, so this also requires that the block has exactly one line
  // of text when no new prompt is passed.
  expect(withUpdate('Hallo', null)).toMatch(
    /^<norv_update>\n.*deine jetzige Systemanweisung.*\n<\/norv_update>\n\nHallo$/,
  );
});

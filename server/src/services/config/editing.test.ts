/*
 * Exercises edits of whole agent files and of voices through the configuration that `testFolders`
 * builds. Each case creates an agent, writes through `config`, and then looks at the returned
 * agent, the file's text, the latest commit or the thrown error. Cases that look at commits ask
 * for `git: true`.
 */
import { describe, expect, it } from 'vitest';
import { testFolders } from './testing.ts';

/**
 * Passed as the options of a write, it turns on the checks for people who are not the owner.
 * Without it they are skipped.
 */
const MEMBER = { person: 'usr_mia' };

describe("an agent's whole file", () => {
  it("can repair a broken one, keeps the agent's id, and renames the folder after a new name", () => {
    const { config, edit, read, agent } = testFolders({ git: true });
    const ada = agent('Ada');
    // This text has no header, so the id in the repaired file has to come from the stored agent.
    edit('agents/ada/AGENT.md', () => 'kaputt');
    config.sync();
    // Has Windows line ends, no `id` and no final newline. All three are settled in the expected
    // file below.
    const text = '---\r\nname: Eva\r\nrole: Rät\r\nmodel: opus\r\n---\r\nHilft.';
    const { agent: changed } = config.writeFile(ada.id, 'AGENT.md', text, 'human');
    expect(changed).toMatchObject({ id: ada.id, name: 'Eva', slug: 'eva', configError: null });
    expect(read('agents/eva/AGENT.md')).toBe(
      `---\nname: Eva\nrole: Rät\nmodel: opus\nid: ${ada.id}\n---\n\nHilft.\n`,
    );
    // The message has the old name, because the agent was read before the rename.
    expect(config.git?.log(['.'], 1)).toMatchObject([
      { author: 'Mensch', message: 'Ada: AGENT.md bearbeitet' },
    ]);
  });

  it.each([
    ['level: L1', 'level: L5', 400, /^Zeile \d+: level: /],
    [/^id: .*/m, 'id: agt_fremd', 400, /^Die id im Kopf/],
    [/^name: .*/m, 'name: Norvd', 400, /Empfang/],
    ['computer_use_apps: [Mail, Finder]', 'computer_use_apps: [Mail, Finder, Safari]', 403, /^Mein Rechner/],
  ])('is refused with %s as %s', (from, to, status, message) => {
    const { config, read, agent } = testFolders();
    const ada = agent('Ada');
    // Gives the header the `computer_use_apps` line that the last row replaces.
    config.change(ada.id, { computerUseApps: ['Mail', 'Finder'] }, 'human');
    const before = read('agents/ada/AGENT.md');
    const text = before.replace(from, to);
    // `replace` returns the same text if its pattern is not found, so this catches a row that
    // edits nothing.
    expect(text).not.toBe(before);
    expect(() => config.writeFile(ada.id, 'AGENT.md', text, 'human', MEMBER)).toThrow(
      expect.objectContaining({ status, message: expect.stringMatching(message) }),
    );
    // The checks run before the write, so a refusal leaves the file as it was.
    expect(read('agents/ada/AGENT.md')).toBe(before);
  });

  it('can be written by members, even with its lists in another order', () => {
    const { config, read, agent } = testFolders();
    const ada = agent('Ada');
    config.change(ada.id, { computerUseApps: ['Mail', 'Finder'] }, 'human');
    // The new order must not count as a change to the computer fields, while the added text shows
    // that the write went through.
    const text = read('agents/ada/AGENT.md').replace('[Mail, Finder]', '[Finder, Mail]');
    expect(config.writeFile(ada.id, 'AGENT.md', `${text}Neu`, 'human', MEMBER).agent.description).toMatch(
      /Neu$/,
    );
  });

  it('of the CEO cannot be changed by a member where it decides what the CEO does', () => {
    const { config, read, agent } = testFolders();
    // `isCeo` goes by the id, not by the name.
    const ceo = agent('CEO', { id: 'agt_ceo' });
    const text = read('agents/ceo/AGENT.md');
    expect(() => config.writeFile(ceo.id, 'AGENT.md', `${text}Neu`, 'human', MEMBER)).toThrow(
      'Beim CEO ändert nur der Besitzer: Stellenbeschreibung.',
    );
  });

  it('can hold a memory of at most 8000 characters', () => {
    const { config, agent } = testFolders();
    const ada = agent('Ada');
    config.writeFile(ada.id, 'MEMORY.md', 'x'.repeat(8_000), 'human');
    expect(() => config.writeFile(ada.id, 'MEMORY.md', 'x'.repeat(8_001), 'human')).toThrow(
      'Gedächtnis zu lang (8001 Zeichen, max. 8000).',
    );
  });
});

it('changing a voice keeps the stored wish and removes empty values', () => {
  const { config, agent } = testFolders({ git: true });
  const ada = agent('Ada', { voice: { wish: { gender: 'female' }, provider: 'openai', voice: 'alloy' } });
  expect(config.setVoice(ada.id, { provider: 'openai' }, 'system').commit).toBeNull();
  // The empty `voice` removes "alloy", and `wish` stays because the patch does not mention it.
  config.setVoice(ada.id, { provider: 'eleven', voice: '', tempo: 1.1 }, 'system');
  expect(config.voice(ada.id)).toEqual({ wish: { gender: 'female' }, provider: 'eleven', tempo: 1.1 });
  expect(config.git?.log(['.'], 1)).toMatchObject([{ message: 'Ada: Stimme geändert' }]);
  expect(() => config.setVoice(ada.id, { tempo: 3 }, 'human')).toThrow('voice: höchstens 2');
});

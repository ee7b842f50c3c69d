/*
 * Checks the German prompt of the reception and the JSON schemas for its answers. The prompt tests
 * look for exact fragments, so a changed wording, line break or order of sections can fail them.
 * The parsing tests turn the schemas into Zod validators and feed them small answers. MIA and
 * proposal are the samples, which some tests copy with a field or more replaced.
 */
import { describe, expect, test } from 'vitest';
import * as z from 'zod';
import { conciergeSystem, ownerLine } from './reception.ts';
import { AGENT_PROPOSAL_SCHEMA, CONCIERGE_SCHEMA } from './reception-schema.ts';

/**
 * The quotes in the name and the line break in the role matter: the agent list has to keep the
 * former and flatten the latter.
 */
const MIA = {
  id: 'agt_mia',
  name: 'Mia "Turbo"',
  role: 'Schreibt\nAngebote',
  description: 'Du schreibst Angebote.',
  level: 'L1',
  model: 'sonnet',
  harness: 'claude',
  departmentId: null,
  heartbeat: 'off',
} as const;

test('in a round, the names of all people replace that of one person', () => {
  expect(ownerLine('Jonas', 'Jonas und Petra')).toMatch(/^In dieser Runde schreiben Jonas und Petra: /);
  expect(ownerLine('Jonas')).toMatch(/^Der Nutzer heißt Jonas: Du schreibst Jonas per du /);
  expect(ownerLine(null)).toMatch(/^Den Namen des Nutzers kennst du noch nicht: /);
});

test('an empty workforce is mentioned, and missing memories leave no heading', () => {
  const prompt = conciergeSystem([], null, [], { norvInstructions: ' \n', norvMemory: '', personMemory: '' });
  expect(prompt).toContain('Harness): Claude: haiku, sonnet, opus.\n');
  // The final $ proves that no heading follows the agents, although the instructions passed in
  // hold a space and a line break.
  expect(prompt).toMatch(
    /\n\nAbteilungen \(id: Name\):\n\(noch keine\)\n\nBestehende Agenten:\n\(noch keine\)$/,
  );
});

test('only the agents in focus come with their whole job description', () => {
  const agents = [
    MIA,
    { ...MIA, id: 'agt_tom', name: 'Tom', description: 'Du buchst.', harness: 'codex' } as const,
  ];
  const prompt = conciergeSystem(
    agents,
    null,
    [],
    { norvInstructions: '', norvMemory: '', personMemory: 'Tee' },
    ['agt_mia'],
  );
  expect(prompt).toContain('\n- Mia "Turbo": Schreibt Angebote (Stufe L1, Modell sonnet)\n');
  // Double quotes would end the attribute early, so they appear as single ones here.
  expect(prompt).toContain(`<agent name="Mia 'Turbo'">\nDu schreibst Angebote.\n</agent>`);
  expect(prompt).not.toContain('Du buchst.');
  // Tom's own line reads "über Codex)" and doesn't match, so the one hit is the list of models.
  expect(prompt.match(/Codex: /g)).toHaveLength(1);
  expect(prompt).toMatch(/Was Norvd über den Nutzer weiß — .*:\nTee$/);
});

describe('parsing the answer', () => {
  const answer = z.fromJSONSchema(JSON.parse(JSON.stringify(CONCIERGE_SCHEMA)));
  const proposal = { name: 'Tom', role: 'Bucht', description: 'Du buchst.', level: 'L0', first_message: '' };

  // An unknown key such as mood is tolerated, but a single wrong level or a thirteenth proposal
  // fails the whole answer.
  test.each([
    ['only a response', { response: 'Hallo' }, true],
    ['no response', { forward_to: 'Tom' }, false],
    ['a proposal', { response: '', agent_proposals: [{ ...proposal, mood: 'froh' }] }, true],
    ['an unknown level', { response: '', agent_proposals: [{ ...proposal, level: 'L4' }] }, false],
    ['thirteen proposals', { response: '', agent_proposals: Array(13).fill(proposal) }, false],
    ['a change without its agent', { response: '', setting_changes: [{ role: 'Bucht' }] }, false],
  ])('%s', (_what, value, valid) => {
    expect(answer.safeParse(value).success).toBe(valid);
  });

  test('a single proposal of the CEO can be parsed on its own', () => {
    const agent = z.fromJSONSchema(JSON.parse(JSON.stringify(AGENT_PROPOSAL_SCHEMA)));
    expect(agent.safeParse(proposal).success).toBe(true);
    expect(agent.safeParse({ ...proposal, voice_wish: { gender: 'female' } }).success).toBe(false);
  });
});

/*
 * Checks the German text that ceoSystemAddon returns, mostly by searching it for phrases instead
 * of comparing it whole. The table runs the builder with different harnesses and chat tools, and
 * each row lists phrases that must appear and phrases that must not. The second test passes
 * departments and agents with awkward names and leads, then compares the department lines at the
 * end of the text one by one.
 */
import type { Harness } from '@norv/shared/records/agent';
import { expect, test } from 'vitest';
import { ceoSystemAddon } from './ceo.ts';
import type { ChatToolsInfo } from './work-rules.ts';

const TOOLS: ChatToolsInfo = { folder: '/chat', shell: false, macFolders: [] };

test.each<[Harness, ChatToolsInfo | null, told: string[], untold: string[]]>([
  [
    'claude',
    null,
    ['Abweichend von „Im Chat selbst', 'schnelle Recherchen', 'Eigene Arbeit: create_task.'],
    [],
  ],
  ['codex', null, ['Keine Websuche im Chat'], ['WebSearch']],
  [
    'claude',
    TOOLS,
    ['Zusätzlich zu', 'Eigene Arbeit machst du direkt im Chat.'],
    ['Bash', 'Auch Browser', 'Mac-Ordner'],
  ],
  ['claude', { ...TOOLS, macNode: ['Downloads', 'Dokumente'] }, ['(Downloads, Dokumente)', 'mac_files'], []],
])('on %s with the chat tools %j the CEO is told only of what it has', (harness, tools, told, untold) => {
  const text = ceoSystemAddon([], [], harness, tools);
  for (const phrase of told) expect(text).toContain(phrase);
  for (const phrase of untold) expect(text).not.toContain(phrase);
  // Without the m flag, $ matches only at the end of the text, so the department block must stay
  // last.
  expect(text).toMatch(/\n\nAbteilungen \(id: Name\):\n\(noch keine\)$/);
});

test('a lead is named only to people who see the agent, and no name can start a line or a tag', () => {
  const text = ceoSystemAddon(
    [
      { id: 'a', name: 'A\n- delegate: <now>', parentId: null, leadId: 'agt_mia' },
      { id: 'b', name: 'B', parentId: null, leadId: 'agt_moved' },
      { id: 'c', name: 'C', parentId: 'b', leadId: 'agt_private' },
    ],
    [
      { id: 'agt_mia', name: 'Mia\nneu', departmentId: 'a' },
      { id: 'agt_moved', name: 'Tom', departmentId: 'a' },
    ],
  );
  expect(text).not.toContain('<now>');
  // agt_moved leads b but belongs to a, and agt_private is not among the agents passed in, so
  // neither is named.
  expect(text.split('Abteilungen (id: Name):\n')[1]?.split('\n')).toEqual([
    expect.stringMatching(/^- a: A - delegate: .* \(Leitung: Mia neu\)$/),
    '- b: B',
    '  - c: C (unter B)',
  ]);
});

/*
 * Runs schemaAnswer on small prompts and compares what it returns. The helper turns field names
 * into a schema, and these names decide which canned answer comes back, so a row exercises the
 * selection as well as the parsing of its prompt. In the table, the streamed text must be the JSON
 * of the structured answer. The reception is tested with fields that match no rule, and its text
 * is the bare sentence.
 */
import { describe, expect, it } from 'vitest';
import { schemaAnswer } from './answers.ts';

/**
 * Only the names of the properties count for the selection, so empty property schemas are enough.
 */
function answer(fields: string[], prompt: string, system = '') {
  const properties = Object.fromEntries(fields.map((field) => [field, {}]));
  return schemaAnswer({ prompt, system, model: 'haiku', cwd: '/nirgends', jsonSchema: { properties } });
}

// A row holds a description, the schema's fields, the prompt and the expected object. In the
// corrected task, „Preise immer netto!!“ loses its exclamation marks and gets a full stop. Its
// words of five or more letters are preise, immer and netto: the first two form the topic, and
// preise also occurs in les_1, which is therefore replaced.
it.each<[string, string[], string, object]>([
  [
    'the CEO’s review of a card',
    ['decision', 'reason'],
    'Mail an Kunden',
    { decision: 'ask', reason: expect.any(String) },
  ],
  [
    'a draft before its delivery',
    ['verdict', 'issues'],
    'Auftrag: Plan\n<result title="Plan > Woche">\nENTWURF\n</result>',
    { verdict: 'fix', issues: ['Das Ergebnis ist noch ein Entwurf — liefere das fertige Ergebnis.'] },
  ],
  [
    'a good result before its delivery',
    ['verdict', 'issues'],
    'Schreib keinen ENTWURF\n<result title="Plan">\nMontag\n</result>',
    { verdict: 'ok', issues: [] },
  ],
  [
    'a corrected task',
    ['went_well', 'went_wrong', 'corrected', 'lessons'],
    '<signals>\n- Nächste Nachricht des Nutzers nach dem Ergebnis: „Preise immer netto!!“\n</signals>\n\n<existing_lessons>\n- [les_1] Preise mit Steuer nennen.\n</existing_lessons>',
    {
      went_well: 'Ergebnis geliefert.',
      went_wrong: 'Der Nutzer musste nachbessern.',
      corrected: true,
      lessons: [{ text: 'Preise immer netto.', topic: 'preise immer', from_human: true, replaces: 'les_1' }],
    },
  ],
  [
    'a task that the check sent back',
    ['went_well', 'went_wrong', 'corrected', 'lessons'],
    '<signals>\n- Prüfung vor der Abgabe fand: Summe fehlt\n</signals>\n\n<existing_lessons>\n(keine)\n</existing_lessons>',
    {
      went_well: 'Ergebnis geliefert.',
      went_wrong: 'Erst ein Entwurf.',
      corrected: false,
      lessons: [
        { text: 'Vor der Abgabe selbst prüfen: Summe fehlt', topic: 'abgabe selbst', from_human: false },
      ],
    },
  ],
  [
    'tasks that are alike',
    ['name', 'description', 'instructions'],
    '<tasks>\n## Auftrag 1: Angebot für Meier\nErgebnis: x\n\n## Auftrag 2: Angebot für Kunz\n</tasks>',
    {
      name: 'Angebot für',
      description: 'Wenn ein Auftrag wie „Angebot für Meier“ kommt.',
      instructions: '## Ablauf\n\n1. wie bei „Angebot für Meier“\n2. wie bei „Angebot für Kunz“',
    },
  ],
  [
    'the beginning of a chat',
    ['topic'],
    'Chat-Anfang:\nAnna: Umzug nach Köln planen\nMia: Gern',
    { topic: 'Umzug nach Köln' },
  ],
  [
    'sources for the memory',
    ['questions'],
    '[tsk_1] Auftrag „Lieferplan für die Woche 12“: Montag\n[fct_2] Fakt: Anna trinkt Tee\nrest',
    {
      questions: [
        { id: 'tsk_1', question: 'Was weißt du über Lieferplan für die Woche?' },
        { id: 'fct_2', question: 'Was weißt du über Anna trinkt Tee?' },
      ],
    },
  ],
  [
    'a message in a round',
    ['next', 'reason', 'ask_owner'],
    '- Mia (Leitung, plant Termine)\n- Ben (Prüft Rechnungen)\n- Eva (Texte)\n\nLetzte Nachricht von: Mia\nLetzte Nachricht: Mia fragt: stimmen die Rechnungen, Eva?',
    { next: ['Ben', 'Eva'], reason: 'passt zur Rolle', ask_owner: false },
  ],
  [
    'a good step of a mission',
    ['passed', 'summary', 'issues'],
    'Auftrag:\nohne MANGEL\n\nErgebnis: Plan\nMontag',
    { passed: true, summary: 'Erledigt: Plan', issues: [] },
  ],
  [
    'a bad step of a mission',
    ['passed', 'summary', 'issues'],
    'Ergebnis: Plan\nMANGEL',
    { passed: false, summary: 'Noch nicht fertig.', issues: ['Im Ergebnis steht noch ein MANGEL.'] },
  ],
  [
    'a mission that got stuck',
    ['action', 'reason', 'question', 'steps'],
    '- [s1] Daten holen (Mia) — fertig: alles (da)\n- [s2] Neuer Anlauf: Rechnen (Ben) — gescheitert: kein Netz · nach s1\n- [s3] Bericht (kurz) schreiben (Eva) — offen · nach s1, s2',
    {
      action: 'replan',
      reason: 'Anders angehen.',
      question: '',
      steps: [
        {
          key: 'ns2',
          title: 'Neuer Anlauf: Rechnen',
          brief: 'Neuer Anlauf: Rechnen — diesmal anders angehen.',
          agent: 'Ben',
          after: ['s1'],
          checkpoint: false,
        },
        {
          key: 'ns3',
          title: 'Bericht (kurz) schreiben',
          brief: 'Bericht (kurz) schreiben — diesmal anders angehen.',
          agent: 'Eva',
          after: ['s1', 'ns2'],
          checkpoint: false,
        },
      ],
    },
  ],
  [
    'a round that goes on',
    ['summary'],
    '<summary>\nBisher\n</summary>\n\nNeu seitdem:\n<conversation>\nAnna: Eins\nMia: Zwei\n</conversation>',
    { summary: 'Fortgeschrieben. Zusammenfassung von 2 Beiträgen. Zuletzt: Mia: Zwei' },
  ],
])('answers %s', (_what, fields, prompt, expected) => {
  const { text, structured } = answer(fields, prompt);
  expect(structured).toEqual(expected);
  // A row whose fields matched no rule would fail here, because the reception streams a plain
  // sentence instead of JSON.
  expect(JSON.parse(text)).toEqual(expected);
});

// The line with the note in parentheses counts as Anna's. Mia's line is dropped although it
// contains "ab jetzt", and "Danke" is dropped because nothing in it marks a lasting fact.
it('remembers only lasting facts that the person said', () => {
  const prompt = [
    '<conversation>',
    'Anna (Notiz): Merk dir, Berichte kommen freitags',
    'Mia: Ab jetzt freitags',
    'Anna: Danke',
    'Anna: Doch lieber 500€ als Grenze',
    '</conversation>',
    '<existing_facts>',
    '- [fct_1] (preference, norv, 1. Mai) Anna: Grenze ist 300€',
    '</existing_facts>',
  ].join('\n');
  const kept = { kind: 'preference', scope: 'norv', importance: 4, source: 'user' };
  // The system prompt supplies the label Anna. The second fact shares the word grenze with fct_1
  // and supersedes it, while berichte, kommen and freitags occur in no known fact, so the first
  // one is new.
  expect(answer(['facts'], prompt, 'Anna steht im Gespräch als „Anna:“.').structured).toEqual({
    facts: [
      { ...kept, text: 'Anna: Berichte kommen freitags', action: 'new' },
      { ...kept, text: 'Anna: Doch lieber 500€ als Grenze', action: 'supersede', replaces: 'fct_1' },
    ],
  });
});

describe('the reception', () => {
  // Both blocks around the request contain the word Team. If they were not cut out, the requests
  // for a single agent would be answered with a whole team.
  const reception = (request: string) =>
    answer(
      ['response', 'agent_proposals'],
      `<recent_chat note="x">\nAnna: ein Team bitte\n</recent_chat>\n\n${request}\n\n<attachments>\nTeam\n</attachments>`,
    );

  // Steam must not count as the word team. The two requests for an agent lose their opening words.
  // The last request has 110 characters, more than the limit of 80, so its role is cut to 77
  // characters and an ellipsis.
  it.each([
    ['Erstell mir bitte nichts im Steam', 'Erstell mir bitte nichts im Steam'],
    ['Erstell mir einen Agenten, der Rechnungen prüft.', 'Rechnungen prüft'],
    ['Bitte leg eine neue Agentin an: übersetzt Verträge', 'Übersetzt Verträge'],
    [`Prüft ${'sehr '.repeat(20)}viel`, `Prüft ${'sehr '.repeat(20)}`.slice(0, 77).concat('…')],
  ])('takes the role from %j', (request, role) => {
    const { structured, text } = reception(request);
    expect(structured).toMatchObject({ agent_proposal: { role } });
    // The pattern allows a single full stop before the question, so the request's own full stop
    // must have been removed.
    expect(text).toMatch(/^Ich schlage \p{Lu}\p{L}+ vor — .+[^.]\. Passt das\?$/u);
  });

  it('gives the same request the same name, even after a restart', () => {
    const names = ['Rechnungen prüfen', 'Reisen buchen', 'Reisen 😀 buchen'].map((request) => {
      return /schlage (\p{L}+)/u.exec(reception(request).text)?.[1];
    });
    // These fixed values pin the hash and also the order of the name list. The emoji covers a
    // character that takes two UTF-16 units.
    expect(names).toEqual(['Klara', 'Paul', 'Nora']);
  });

  it('proposes the requested level', () => {
    expect(reception('Stell Ada auf L2').structured).toHaveProperty('setting_changes', [
      { agent: 'Ada', rationale: 'hast du gesagt', level: 'L2' },
    ]);
  });

  // The expected objects are partial, but arrays must have the same length: the team row demands
  // exactly two agents and one department. The lower-case l2 must come back as L2.
  it.each<[string, object]>([
    ['Merk dir: Rechnungen immer netto', { remember: [{ fact: 'Rechnungen immer netto' }] }],
    [
      'Stell Lena auf l2',
      {
        response: 'Lena auf L2 — übernommen wird erst mit deinem Klick.',
        setting_changes: [{ level: 'L2' }],
      },
    ],
    [
      'Ich brauche ein Team für den Versand',
      {
        agent_proposals: [{ department: 'team' }, { department: 'team' }],
        departments: [{ key: 'team', name: 'Team' }],
      },
    ],
  ])('answers %j with a proposal, and streams only its sentence', (request, expected) => {
    const { structured, text } = reception(request);
    expect(structured).toMatchObject(expected);
    expect(structured).toMatchObject({ response: text });
  });
});

/*
 * Supplies the cards that propose one new agent or a whole team. One complete proposal is the base
 * for nearly all of them: single cards spread it directly, and team members go through a helper
 * that first clears what should not be repeated. The list adds the accepted and dismissed states.
 */
import type { AgentProposal } from '@norv/shared/records/agent';
import { type CardSample, cardSamples, ida, lukas, researcher } from './workforce.ts';

/**
 * The description is Markdown with headings and lists and is long on purpose for a card, while the
 * variant for Tom swaps in a single sentence.
 */
const LENA: AgentProposal = {
  name: 'Lena',
  role: 'Beantwortet Kundenanfragen und hält das Postfach leer',
  description: `Lena liest jede Anfrage, die über das Formular oder per Mail kommt, und schreibt eine Antwort, die du nur noch freigibst.

## Aufgaben
- Anfragen sortieren: Angebot, Termin, Reklamation
- Antworten entwerfen, freundlich und knapp
- Offene Fragen einmal am Tag gesammelt an dich geben

## So arbeitet sie
Preise nennt sie nur aus der Preisliste. Bei Reklamationen fragt sie immer zuerst dich.

## Was sie nicht tut
Rabatte geben, Termine zusagen, die nicht im Kalender frei sind.`,
  level: 'L1',
  monthlyBudgetEur: 0,
  firstMessage: 'Sieh dir die Anfragen der letzten Woche an und schlag mir drei Antworten vor.',
  department: 'dep_office',
};

const one = cardSamples('agent-proposal', { proposal: LENA, status: 'open' });

/**
 * Clears the first message and the department, since Lena's values would otherwise show up on each
 * member; `fields` comes last and can set them again. The long description and level L1 remain
 * unless overridden.
 */
const member = (fields: Partial<AgentProposal>): AgentProposal => ({
  ...LENA,
  firstMessage: '',
  department: null,
  ...fields,
});

/**
 * A member's `department` is either the key of an entry in `departments`, such as 'new:1', or the
 * id of an existing department, such as 'dep_office'. Those keys must match. 'new:2' has no member
 * and a parent, which shows an empty department below another one.
 */
const team = cardSamples('team-proposal', {
  proposals: [
    member({
      name: 'Mia',
      role: 'Plant Kampagnen und behält die Termine im Blick',
      department: 'new:1',
      leads: true,
      firstMessage: 'Mach mir einen Plan für die Messe im März.',
    }),
    member({ name: 'Ben', role: 'Schreibt Beiträge und Newsletter', department: 'new:1', level: 'L0' }),
    member({ name: 'Ole', role: 'Kümmert sich um Anfragen aus dem Netz', department: 'dep_office' }),
  ],
  departments: [
    { key: 'new:1', name: 'Marketing', parentId: null },
    { key: 'new:2', name: 'Messen', parentId: 'dep_work' },
  ],
  status: 'open',
});

/**
 * Accepted cards carry the ids of the created agents, and in the team sample `agentIds` follows
 * the same order as `proposals`. There, one department has an id and `existing: true`, while the
 * other has neither.
 */
export const people: CardSample[] = [
  one('Neuer Agent'),
  one('Neuer Agent, privat, mit anderem Harness', {
    proposal: {
      ...LENA,
      name: 'Tom',
      role: 'Sucht Wohnungen',
      description: 'Tom sieht jeden Morgen die neuen Anzeigen durch.',
      harness: 'codex',
      visibility: 'private',
      firstMessage: '',
      department: null,
    },
  }),
  one('Agent angelegt', {
    status: 'accepted',
    agentId: ida.id,
    proposal: { ...LENA, name: ida.name, role: ida.role },
  }),
  one('Agent verworfen', { status: 'dismissed', proposal: { ...LENA, incognito: true } }),
  team('Neues Team'),
  team('Team angelegt', {
    status: 'accepted',
    agentIds: [lukas.id, researcher.id],
    proposals: [
      member({ name: lukas.name, role: lukas.role, department: 'new:1', leads: true }),
      member({ name: researcher.name, role: researcher.role, department: 'new:2' }),
    ],
    departments: [
      { key: 'new:1', name: 'Marketing', parentId: null, id: 'dep_office', existing: true },
      { key: 'new:2', name: 'Messen', parentId: 'dep_work' },
    ],
  }),
  team('Team verworfen', { status: 'dismissed', departments: [] }),
];

/*
 * Supplies the mission cards, from a proposed plan to its end, and the check cards that interrupt
 * a mission. One plan with four steps is the base; a half-finished and a long mission are derived
 * from it by spreading, so they share its id, dates and chat. The card factories then wrap these
 * missions, and the list sets the state of the card and of the mission inside it. Edits to the
 * base plan reach nearly all samples here.
 */
import type { MissionStepView, MissionView } from '@norv/shared/records/mission';
import { type CardSample, cardSamples, ceo, ida, lukas, lukasChat, researcher } from './workforce.ts';

/** A step and the agent that does it. `after` has the ids of the steps that come first. */
function step(
  id: string,
  title: string,
  agent: { id: string; name: string },
  fields: Partial<MissionStepView> = {},
): MissionStepView {
  // The defaults describe a step that nobody has started. `fields` is spread last so that it wins,
  // even over the values taken from `agent`: the brochure step passes an agent with an empty id
  // and then sets `agentId: null`, which leaves a name without an agent.
  return {
    id,
    title,
    agentId: agent.id,
    agentName: agent.name,
    dependsOn: [],
    checkpoint: false,
    status: 'pending',
    taskId: null,
    attempts: 0,
    summary: null,
    hint: null,
    costEur: 0,
    ...fields,
  };
}

/**
 * The dependencies form a diamond: s2 and s3 both wait for s1 and can then run side by side, and
 * s4 waits for both. Later samples pick these steps by index and name s3 and s4 by id, so order
 * and ids must stay.
 */
const steps = [
  step('s1', 'Preise und Öffnungszeiten der drei Hallen vergleichen', lukas),
  step('s2', 'Stand und Strom bei der Messe anfragen', researcher, { dependsOn: ['s1'] }),
  step('s3', 'Reise und Hotel für drei Personen buchen', ida, { dependsOn: ['s1'], checkpoint: true }),
  step('s4', 'Prospekt gestalten', { id: '', name: 'Lena' }, { agentId: null, dependsOn: ['s2', 's3'] }),
];

/**
 * Nothing has run yet, so cost and failures are zero, `finished` is null and `updated` equals
 * `created`. The deadline is in UTC: 21:59 is 23:59 in German summer time, so the local date is
 * still 31 March, as in the deadline sample below.
 */
const PLAN: MissionView = {
  id: 'mis_fair',
  chatId: lukasChat.id,
  messageId: null,
  requestedBy: 'usr_owner',
  goal: 'Unser Stand auf der Messe in Hannover ist fertig geplant und gebucht.',
  criteria: ['Halle, Stand und Strom sind bestätigt', 'Alle drei haben ein Zimmer in Laufweite'],
  assumptions: ['Der Stand ist so groß wie letztes Jahr', 'Ihr reist mit der Bahn'],
  budgetEur: 0,
  deadline: '2026-03-31T21:59:00.000Z',
  status: 'proposed',
  costEur: 0,
  failures: 0,
  hint: null,
  rationale: 'Zuerst die Halle, denn von ihr hängen Strom und Hotel ab.',
  steps,
  created: '2026-03-02T09:00:00.000Z',
  updated: '2026-03-02T09:00:00.000Z',
  finished: null,
};

/**
 * Shows many step states at once: done, two running, failed and dropped. The costs are set by hand
 * and not summed. The failed step gets an `agentId` but keeps the name Lena from the base step.
 * The cast is needed where the type checker counts `steps[0]` as possibly undefined, since
 * spreading it then makes the fields optional.
 */
const inProgress: MissionView = {
  ...PLAN,
  status: 'waiting',
  costEur: 2.18,
  steps: [
    {
      ...steps[0],
      status: 'done',
      summary: 'Halle 4 liegt am besten und kostet am wenigsten.',
      costEur: 0.42,
    },
    { ...steps[1], status: 'running', taskId: 'tsk_running', costEur: 0.3 },
    { ...steps[2], status: 'running', taskId: 'tsk_waiting', costEur: 0.2 },
    {
      ...steps[3],
      agentId: researcher.id,
      status: 'failed',
      hint: 'Für den Prospekt fehlen die Fotos.',
      costEur: 0.1,
    },
    step('s0', 'Prospekt vom letzten Jahr suchen', researcher, { status: 'dropped' }),
  ] as MissionStepView[],
};

const TITLES = [
  'Alle Texte der alten Website sammeln und sichten',
  'Mit jeder Abteilung klären, was veraltet ist',
  'Gliederung der neuen Seiten entwerfen',
  'Texte für die Startseite schreiben',
  'Texte für die Produktseiten schreiben, jeweils in kurzer und in langer Fassung',
  'Fotos auswählen und fehlende beim Fotografen bestellen',
  'Entwurf der Seiten in drei Größen',
  'Entwurf in HTML umsetzen',
  'Formulare an das Postfach anschließen',
  'Alle Links und Formulare prüfen',
  'Suchmaschinen und alte Adressen umleiten',
  'Umzug auf den neuen Server',
];
const OWNERS = [lukas, researcher, ida];
/**
 * Owners rotate through the three agents, so index 4 gives 4 % 3 = 1, the researcher. The fallback
 * is for the type checker, as the remainder stays within the array. Steps l0 and l1 have no
 * dependencies, and from l2 on each step waits for the two before it: l5 waits for l4 and l3. The
 * test `index % 4 === 2` puts checkpoints on l2, l6 and l10.
 */
const longPlan: MissionView = {
  ...PLAN,
  goal: 'Die neue Website ist im Netz, und die alte leitet auf sie um.',
  steps: TITLES.map((title, index) =>
    step(`l${index}`, title, OWNERS[index % 3] ?? researcher, {
      dependsOn: index > 1 ? [`l${index - 1}`, `l${index - 2}`] : [],
      checkpoint: index % 4 === 2,
    }),
  ),
};

/**
 * The id comes from the plan, and the other missions spread that plan, so card and mission keep
 * the same id in each variant.
 */
const mission = cardSamples('mission', {
  missionId: PLAN.id,
  agentId: ceo.id,
  mission: PLAN,
  status: 'open',
});

/**
 * The default is a checkpoint after s3, the one step in the base plan with `checkpoint: true`. Its
 * text names that step and the one that follows, so it must change along with the step titles.
 */
const check = cardSamples('mission-check', {
  missionId: PLAN.id,
  kind: 'checkpoint',
  stepId: 's3',
  goal: PLAN.goal,
  title: 'Weiter so?',
  text: '„Reise und Hotel für drei Personen buchen“ von Ida ist fertig. Als Nächstes: „Prospekt gestalten“.',
  summary: 'Drei Zimmer im Hotel am Park, vier Gehminuten zur Messe. Die Bahn ist mit Rückgabe gebucht.',
  status: 'open',
});

/**
 * Shared by the open and the answered variant. `as const` keeps the literal type of `kind`, which
 * would otherwise widen to string outside the call. The empty summary replaces the default one,
 * which speaks of a finished step. The blank line in the text tests a second paragraph.
 */
const stuck = {
  kind: 'stuck' as const,
  stepId: 's4',
  title: 'Wie soll es weitergehen?',
  text: '„Prospekt gestalten“ kommt nicht voran: Es fehlen Fotos vom Stand.\n\nHast du welche vom letzten Jahr?',
  summary: '',
};

/**
 * Card and mission have separate states: an applied card can hold a mission that is waiting, done
 * or stopped, so both are set where they differ from the defaults. The finished mission maps over
 * the base steps and not over those in progress, which leaves out the dropped step and the
 * failure. Budget and deadline checks have `stepId: null` because they concern the mission as a
 * whole.
 */
export const missions: CardSample[] = [
  mission('Plan'),
  mission('Plan neben laufenden Vorhaben', {
    running: [
      { goal: 'Sommerfest', messageId: 'msg_party' },
      { goal: 'Umzug ins neue Büro', messageId: 'msg_move' },
    ],
  }),
  mission('Vorhaben, wartet auf die Person', { status: 'applied', mission: inProgress }),
  mission('Plan mit zwölf Schritten', { mission: longPlan }),
  mission('Vorhaben erreicht', {
    status: 'applied',
    mission: {
      ...inProgress,
      status: 'done',
      steps: steps.map((one) => ({ ...one, status: 'done', costEur: 0.5 })),
    },
  }),
  mission('Plan, Änderung gewünscht', {
    hint: 'Dein Änderungswunsch ist beim CEO — er legt einen neuen Plan vor.',
  }),
  mission('Plan abgelehnt', { status: 'rejected', mission: { ...PLAN, status: 'rejected' } }),
  mission('Plan ersetzt', { status: 'outdated', hint: 'Durch einen neuen Plan ersetzt.' }),
  mission('Vorhaben beendet', { status: 'applied', mission: { ...inProgress, status: 'stopped' } }),
  check('Zwischenstand'),
  check('Kommt nicht voran', stuck),
  check('Kostengrenze', {
    kind: 'budget',
    stepId: null,
    title: 'Kostengrenze erreicht',
    text: 'Die Kostengrenze ist erreicht: 50,00 € von 50,00 € im März. Erhöhe sie unter Einstellungen › Kosten. Laufende Schritte sind angehalten; „Weiter“ geht, sobald wieder Rest da ist. Das Vorhaben hat bisher 12,40 € gekostet.',
    summary: '',
  }),
  check('Frist', {
    kind: 'deadline',
    stepId: null,
    title: 'Frist ist um',
    text: 'Die Frist (31.3.2026) ist vorbei; 2 Schritte sind noch offen. Weitermachen?',
    summary: '',
  }),
  check('Zwischenstand, weiter', { status: 'continued', answer: 'Weiter so' }),
  check('Kommt nicht voran, geändert', {
    ...stuck,
    status: 'changed',
    answer: 'Nimm die Fotos aus dem Ordner Messe.',
  }),
  check('Zwischenstand, beendet', { status: 'stopped', answer: 'Beenden' }),
  check('Zwischenstand, erledigt', { status: 'outdated' }),
];

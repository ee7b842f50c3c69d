/*
 * Supplies the cards for proposals that a person accepts or declines: projects, rounds, skills,
 * voices and standing permissions, plus a card that points to a question in another task. Each
 * kind has a factory with an open card as default. Larger sets of skill overrides are kept as
 * constants, because the open and the closed variants need the same items. The list runs through
 * the states kind by kind.
 */
import { type CardSample, cardSamples, ceo, ida, lukas, researcher, website } from './workforce.ts';

/**
 * The lead is not repeated in `members`. Briefing and kickoff contain line breaks, the first as
 * Markdown with a list and the second as a plain break between two sentences.
 */
const project = cardSamples('project-proposal', {
  agentId: researcher.id,
  name: 'Neuer Webshop',
  goal: 'Ab April kaufen Kunden die zehn wichtigsten Produkte selbst im Netz.',
  parentId: website.id,
  lead: researcher.id,
  members: [lukas.id, ida.id],
  briefing: `## Worum es geht
Der Shop ergänzt die Website. Er nutzt denselben Server und dieselben Texte.

- Zahlung per Rechnung und Karte
- Versand nur in Deutschland`,
  kickoff: 'Lass uns mit den zehn Produkten anfangen.\nWelche sollen es sein?',
  rationale: 'Du hast in dieser Woche dreimal nach dem Shop gefragt.',
  status: 'open',
});

/**
 * Unlike in the project, `members` includes the agent in `leadId`, so the two lists are not built
 * alike.
 */
const round = cardSamples('round-proposal', {
  agentId: lukas.id,
  title: 'Angebot für die Stadtwerke',
  members: [lukas.id, researcher.id, ida.id],
  leadId: lukas.id,
  reason: 'Zahlen, Technik und Termine hängen hier zusammen. In einer Runde klären wir das schneller.',
  kickoff: 'Ich habe die Zahlen vom letzten Jahr. Wie lange braucht ihr für den Aufbau?',
  projectId: website.id,
  status: 'open',
});

/**
 * The entries cover different amounts of detail: a wish with gender and character, one with gender
 * only and an empty one. `applied` holds agent ids, not voices, so its ids must come from these
 * entries; an empty list means that none has been taken over yet.
 */
const voices = cardSamples('voices-proposal', {
  entries: [
    {
      agentId: lukas.id,
      provider: 'elevenlabs',
      voice: 'v1',
      voiceName: 'Annegret — ruhige Erzählerin',
      wish: { gender: 'female', character: ['calm', 'warm'] },
    },
    {
      agentId: researcher.id,
      provider: 'openai-compatible:kokoro',
      voice: 'v2',
      voiceName: 'Bernd',
      wish: { gender: 'male' },
    },
    { agentId: ida.id, provider: 'elevenlabs', voice: 'v3', voiceName: 'Clara', wish: {} },
  ],
  applied: [],
  status: 'open',
});

/**
 * Complete text of a skill file: front matter between two `---` lines, then the instructions. The
 * name in the front matter equals the `ref` of the draft that uses it, so both change together.
 */
const SKILL_MD = `---
name: angebote
description: Wenn jemand ein Angebot möchte.
---

## Ablauf

1. Preise aus der Preisliste nehmen.
2. Lieferzeit beim Recherche-Agenten erfragen.
3. Das Angebot als PDF an den Kunden schicken.`;

/**
 * One item comes with scripts and gives its agent a shell, the other consists of Markdown only and
 * has a link to its source. `teamShell` names the same agent as `agentIds` in the first item. The
 * second description is long to test how the card handles it.
 */
const skills = cardSamples('skill-proposal', {
  agentId: ceo.id,
  items: [
    {
      source: 'catalog',
      ref: 'pdf-forms',
      name: 'PDF-Formulare ausfüllen',
      description: 'Liest Formulare, füllt die Felder aus und prüft, ob etwas fehlt.',
      trust: 'scripts',
      agentIds: [lukas.id],
      givesShell: true,
      teamShell: [lukas.id],
    },
    {
      source: 'skills-sh',
      ref: 'studio/texts/plain-german',
      name: 'Einfaches Deutsch',
      description:
        'Schreibt Texte so um, dass jeder sie versteht: kurze Sätze, bekannte Wörter, keine Abkürzungen. Mit vielen Beispielen aus Briefen, Mails und Formularen von Ämtern.',
      trust: 'markdown_only',
      link: 'https://skills.example/studio/texts/plain-german',
      agentIds: [lukas.id, ida.id],
    },
  ],
  rationale: 'Damit kann Lukas die Anträge selbst ausfüllen, die du ihm sonst zurückgibst.',
  status: 'open',
});

/**
 * A draft is the only item here that brings its own text in `skillMd`, as the others refer to a
 * skill by `ref`. `as const` keeps `source` a literal, which a constant outside the call would
 * widen to string. The empty rationale replaces the default, which speaks of other skills.
 */
const own = {
  items: [
    {
      source: 'draft' as const,
      ref: 'angebote',
      skillMd: SKILL_MD,
      name: 'Angebote schreiben',
      description: 'Aus drei Aufträgen, die beim ersten Versuch fertig waren.',
      agentIds: [lukas.id],
    },
  ],
  rationale: '',
};

/**
 * Changes to installed skills, with additions in `agentIds` and removals in `removeAgentIds`. The
 * first item does both and opens the skill to the team; the second has no agents and only goes
 * back to private, so visibility is shown in both directions.
 */
const changed = {
  change: true,
  rationale: 'Der Recherche-Agent braucht die Anleitung auch, und Ida nutzt sie nicht mehr.',
  items: [
    {
      source: 'installed' as const,
      ref: 'skl_1',
      name: 'Website prüfen',
      description: 'Öffnet jede Seite, klickt alle Links und meldet, was nicht geht.',
      agentIds: [researcher.id],
      removeAgentIds: [ida.id],
      visibility: { from: 'private' as const, to: 'team' as const },
      teamShell: [researcher.id],
    },
    {
      source: 'installed' as const,
      ref: 'skl_2',
      name: 'Urlaubsplan',
      description: 'Trägt Urlaub in den Kalender ein.',
      agentIds: [],
      visibility: { from: 'team' as const, to: 'private' as const },
    },
  ],
};

const trust = cardSamples('trust-suggestion', {
  effect: 'communicate',
  target: 'weber-metallbau.example',
  agentId: lukas.id,
  text: 'Du hast Mails von Lukas an weber-metallbau.example zwölfmal ohne Änderung erlaubt.',
  status: 'open',
});

/**
 * The default reference is the one used by the answered sample; the sample with an open question
 * replaces it with the id of another message.
 */
const news = cardSamples('task-news', {
  forTask: 'tsk_waiting',
  event: 'question',
  refMessageId: 'msg_gone',
});

/**
 * Overrides empty a field in the form its type has: ids become null, lists become [] and texts
 * become ''. Applied skills also have a state for each item, so one card can hold an applied and a
 * skipped entry, the latter with a hint. Its `javascript:` link tests an address that is not a web
 * page. For voices, `applied` alone shows partial progress while the card stays open, and only the
 * sample with all three agents is done.
 */
export const proposals: CardSample[] = [
  project('Projekt'),
  project('Projekt auf dem Mac, Anlass von außen', {
    parentId: null,
    macFolder: '~/Projekte/webshop',
    lead: null,
    members: [],
    briefing: '',
    kickoff: '',
    rationale: '',
    external: true,
  }),
  project('Projekt angelegt', {
    status: 'created',
    projectId: website.id,
    targetChatId: 'cht_round',
    changed: true,
  }),
  project('Projekt abgelehnt', { status: 'rejected' }),
  round('Runde'),
  round('Runde ohne Auftakt, Anlass von außen', {
    kickoff: '',
    leadId: null,
    projectId: null,
    external: true,
  }),
  round('Runde angelegt', { status: 'created', targetChatId: 'cht_round' }),
  round('Runde abgelehnt', { status: 'rejected' }),
  skills('Skills einrichten'),
  skills('Skills ändern', changed),
  skills('Eigener Skill', own),
  skills('Skills eingerichtet, einer übersprungen', {
    status: 'applied',
    shared: true,
    items: [
      {
        source: 'catalog',
        ref: 'pdf-forms',
        name: 'PDF-Formulare ausfüllen',
        description: 'Liest Formulare, füllt die Felder aus und prüft, ob etwas fehlt.',
        trust: 'scripts',
        agentIds: [lukas.id],
        givesShell: true,
        status: 'applied',
      },
      {
        source: 'skills-sh',
        ref: 'studio/texts/plain-german',
        name: 'Einfaches Deutsch',
        description: 'Schreibt Texte so um, dass jeder sie versteht.',
        link: 'javascript:alert(1)',
        agentIds: [lukas.id],
        status: 'skipped',
        hint: 'Der Skill wurde seit dem Vorschlag geändert.',
      },
    ],
  }),
  skills('Skills abgelehnt', { ...own, status: 'rejected' }),
  skills('Skills veraltet', {
    ...changed,
    status: 'outdated',
    hint: 'Veraltet — Details an den Einträgen. Bitte den CEO um einen neuen Vorschlag.',
  }),
  voices('Stimmen, eine übernommen', { applied: [researcher.id] }),
  voices('Stimmen übernommen', { applied: [lukas.id, researcher.id, ida.id], status: 'done' }),
  voices('Stimmen verworfen', { status: 'dismissed' }),
  trust('Vollmacht'),
  trust('Vollmacht angelegt', { status: 'accepted' }),
  trust('Vollmacht abgelehnt', { status: 'dismissed' }),
  news('Frage in einem Auftrag des CEO', { refMessageId: 'msg_task_question' }),
  news('Frage in einem Auftrag, beantwortet'),
];

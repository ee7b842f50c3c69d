/*
 * Produces structured answers without a model, by searching the prompt with patterns and filling
 * fixed German phrases. The names of the schema's fields select a rule, the rule's function cuts
 * the parts it needs out of the prompt, and without a matching rule the reception answers. No
 * state is kept between calls, so the same input gives the same answer. The patterns depend on the
 * exact wording of the prompts: if a heading or tag changes there, the functions do not fail but
 * return their defaults.
 */
import { cut, singleLine, trimTrailing } from '@norv/shared/text';
import type { RunInput } from '../adapter.ts';
import { extractBlocks, phraseWindow } from './prompt.ts';

/**
 * Returns the canned answer to a run that asks for a JSON schema, selected by the fields of the schema. `text` is what
 * the run streams: the answer's JSON, or for the reception only the sentence for the person.
 */
export function schemaAnswer(input: RunInput): { text: string; structured: object } {
  const fields = schemaFields(input.jsonSchema);
  // The order of the rules matters, since a schema may satisfy several. Unless a rule is marked as
  // alone, further fields are allowed: passed, summary and issues select the review of a step,
  // whereas summary without any other field selects the summary of a round.
  const rule = RULES.find(({ has, alone }) => {
    return has.every((field) => fields.includes(field)) && (!alone || fields.length === has.length);
  });
  if (rule) {
    const structured = rule.answer(input);
    return { text: JSON.stringify(structured), structured };
  }
  // A run without a schema also ends here, because its list of fields is empty and each rule
  // requires at least one.
  const structured = mockReception(input.prompt);
  return { text: structured.response, structured };
}

interface Rule {
  has: string[];
  /** Whether the schema must have no other fields. */
  alone?: true;
  answer: (input: RunInput) => object;
}

/** The first matching rule counts. All other schemas get the reception's answer. */
const RULES: Rule[] = [
  { has: ['verdict'], answer: mockCheck },
  { has: ['lessons'], answer: mockRetro },
  { has: ['instructions'], answer: mockSkill },
  { has: ['topic'], answer: mockTopic },
  { has: ['questions'], answer: mockQuestions },
  { has: ['ask_owner'], answer: mockModerator },
  { has: ['facts'], answer: mockHarvest },
  { has: ['passed'], answer: mockReview },
  { has: ['action', 'steps'], answer: mockReplan },
  { has: ['decision', 'reason'], answer: mockCeoReview },
  { has: ['summary'], alone: true, answer: mockSummary },
  { has: ['why'], alone: true, answer: mockWhy },
];

function schemaFields(schema: RunInput['jsonSchema']): string[] {
  return Object.keys(schema?.properties ?? {});
}

/** Checks a result before its delivery. */
function mockCheck({ prompt }: RunInput) {
  const result = block(prompt, 'result') ?? '';
  // Only the text inside the result block is searched, so a task that says "keinen ENTWURF"
  // doesn't fail its result. A missing block counts as empty text and passes, whereas the literal
  // text (leer) is sent back.
  const draft = /ENTWURF|TODO/.test(result) || result.trim() === '(leer)';
  return draft
    ? { verdict: 'fix', issues: ['Das Ergebnis ist noch ein Entwurf — liefere das fertige Ergebnis.'] }
    : { verdict: 'ok', issues: [] };
}

/** The lessons that an agent learns from a finished task. */
function mockRetro({ prompt }: RunInput) {
  const signals = lines(block(prompt, 'signals'));
  const corrected = signals.some((line) =>
    /Nächste Nachricht|nach dem Ergebnis|abgelehnt|geändert/.test(line),
  );
  const said = firstMatch(
    signals.map(phraseWindow),
    /(?:Grund|Antwort des Nutzers|nach dem Ergebnis|gemerkt): „(.*?)“/,
  );
  const finding = firstMatch(signals, /Prüfung vor der Abgabe fand: (.*)/);
  // The person's words take precedence over a finding of the check. Without either there is no
  // lesson, though corrected can still be true.
  if (!said && !finding) return { went_well: 'Lief.', went_wrong: '', corrected, lessons: [] };

  const text = said ? `${trimTrailing(said, '.!')}.` : `Vor der Abgabe selbst prüfen: ${finding}`;
  const words = keyWords(text);
  // The first existing lesson that shares a word of at least five characters is replaced. Lines in
  // another format, such as (keine), are skipped.
  const older = lines(block(prompt, 'existing_lessons'))
    .map((line) => /^- \[([^\]]+)\] (.*)$/.exec(line))
    .find((lesson) => lesson?.[2] && shareWord(words, keyWords(lesson[2])));
  return {
    went_well: 'Ergebnis geliefert.',
    went_wrong: said ? 'Der Nutzer musste nachbessern.' : 'Erst ein Entwurf.',
    corrected,
    lessons: [
      {
        text,
        topic: words.slice(0, 2).join(' ') || 'Allgemein',
        from_human: Boolean(said),
        ...(older && { replaces: older[1] }),
      },
    ],
  };
}

/** A skill that is derived from several similar tasks. */
function mockSkill({ prompt }: RunInput) {
  const titles = Array.from(prompt.matchAll(/^## Auftrag \d+: (.+)$/gm), ([, title = '']) => title.trim());
  const name = firstWords(titles[0] ?? '', 2) || 'Eigener Ablauf';
  return {
    name,
    description: `Wenn ein Auftrag wie „${titles[0] ?? name}“ kommt.`,
    instructions: ['## Ablauf', '', ...titles.map((title, i) => `${i + 1}. wie bei „${title}“`)].join('\n'),
  };
}

/** The topic for a chat. */
function mockTopic({ prompt }: RunInput) {
  // The pattern has no m flag, so the heading must open the prompt. Otherwise the topic is the
  // first three words of the whole prompt.
  const firstText = /^Chat-Anfang:\n[^:\n]+: (.*)/.exec(prompt)?.[1];
  return { topic: firstWords(firstText ?? prompt, 3) };
}

/** Questions with known answers, with which the memory search is measured. */
function mockQuestions({ prompt }: RunInput) {
  // The text ends at a closing quote, a colon or a line break. „Lieferplan für die Woche 12“ is
  // captured without its quotes, and the limit of four words then drops the 12.
  const sources = prompt.matchAll(/^\[(\w+)\] (?:Auftrag „|Fakt: )([^“:\n]*)/gm);
  return {
    questions: Array.from(sources, ([, id, text = '']) => ({
      id,
      question: `Was weißt du über ${firstWords(text, 4)}?`,
    })),
  };
}

/** Selects who speaks next in a round. */
function mockModerator({ prompt }: RunInput) {
  const speaker = /^Letzte Nachricht von: (.*)$/m.exec(prompt)?.[1]?.trim();
  const message = (/^Letzte Nachricht: (.*)$/m.exec(prompt)?.[1] ?? '').toLowerCase();
  // A member fits if the message contains the name or a word of the role with at least five
  // letters. With the role "Prüft Rechnungen", a message about Rechnungen selects Ben although it
  // doesn't name him.
  const fits = (name: string, role: string) =>
    message.includes(name.toLowerCase()) ||
    role
      .toLowerCase()
      .split(/\P{L}+/u)
      .some((word) => word.length >= 5 && message.includes(word));
  // At most two members are selected, in the order of the member list and not of the message. The
  // last speaker is left out.
  const next = Array.from(prompt.matchAll(/^- (.+?) \((?:Leitung, )?(.*)\)$/gm))
    .filter(([, name = '', role = '']) => name !== speaker && fits(name, role))
    .map(([, name]) => name)
    .slice(0, 2);
  return { next, reason: next.length ? 'passt zur Rolle' : 'nichts offen', ask_owner: false };
}

const LASTING = /ab jetzt|künftig|ab sofort|merk dir|doch lieber|doch erst/iu;
/** Words that mark a fact as lasting but do not describe its subject. */
const NO_KEY_WORDS = ['nutzer', 'freigeben', 'künftig', 'sofort', 'immer'];

/** The facts from a conversation that the memory stores. */
function mockHarvest({ prompt, system }: RunInput) {
  const label = /steht im Gespräch als „(.+?):“/.exec(system)?.[1] ?? 'Nutzer';
  // New and known facts may both begin with the person's label. If its words counted as subjects,
  // a name of five or more letters would make unrelated facts supersede each other.
  const ignored = [...NO_KEY_WORDS, ...label.toLowerCase().split(/\s+/)];
  const subjects = (text: string) =>
    (text.toLowerCase().match(/[\p{L}\p{N}€]{5,}/gu) ?? []).filter((word) => !ignored.includes(word));
  const known = lines(block(prompt, 'existing_facts'))
    .map((line) => /^- \[([^\]]+)\] \([^)]*\) (.*)$/.exec(line))
    .filter((fact) => fact !== null);

  const facts = lines(block(prompt, 'conversation')).flatMap((line) => {
    if (!line.startsWith(label)) return [];
    // After the label, only a colon or a note in parentheses may follow. With the label Anna, a
    // line from Annabel leaves "bel: …" and is dropped.
    const said = /^(?: \([^)]*\))?: (.+)$/.exec(line.slice(label.length))?.[1];
    if (!said || !LASTING.test(said)) return [];
    const text = `${label}: ${said.replace(/^merk dir,?\s*/iu, '')}`;
    const older = known.find(([, , fact = '']) => shareWord(subjects(text), subjects(fact)));
    return {
      text,
      kind: 'preference',
      scope: 'norv',
      importance: 4,
      source: 'user',
      ...(older ? { action: 'supersede', replaces: older[1] } : { action: 'new' }),
    };
  });
  return { facts };
}

/** The review of a step of a mission. */
function mockReview({ prompt }: RunInput) {
  // The text before this heading is ignored, so a task that mentions MANGEL can still pass.
  // Without the heading the body is empty and the step passes too.
  const [, title = 'Ergebnis', body = ''] = /^Ergebnis: (.*)$([\s\S]*)/m.exec(prompt) ?? [];
  return body.includes('MANGEL')
    ? { passed: false, summary: 'Noch nicht fertig.', issues: ['Im Ergebnis steht noch ein MANGEL.'] }
    : { passed: true, summary: `Erledigt: ${title}`, issues: [] };
}

/**
 * The agent is the last pair of parentheses before the state: in "Bericht (kurz) schreiben (Eva) —
 * offen", (kurz) stays in the title. Details after the state are skipped up to the optional
 * checkpoint mark and the list of predecessors. The g flag is required by matchAll.
 */
const STEP =
  /^- \[([^\]]+)\] (.+?) \(([^()]*)\) — (fertig|läuft|wartet auf Checkpoint|gescheitert|offen).*?( · checkpoint)?(?: · nach (.+))?$/gm;

/** A new plan for the remaining steps of a mission. */
function mockReplan({ prompt }: RunInput) {
  // Once the prompt contains the client's hint, the question isn't asked again and a new plan
  // follows.
  if (prompt.includes('FRAGEN') && !prompt.includes('Hinweis des Auftraggebers')) {
    return {
      action: 'ask',
      reason: 'Dazu fehlt eine Angabe.',
      question: 'Welche Zahlen soll ich nehmen?',
      steps: [],
    };
  }
  const replaced = Array.from(
    prompt.matchAll(STEP),
    ([, key = '', title = '', agent, state, mark, after]) => {
      return { key, title, agent, state, checkpoint: Boolean(mark), after: after?.split(/, */) ?? [] };
    },
  ).filter(({ state }) => state === 'gescheitert' || state === 'offen');
  // Only failed and open steps get new keys, and the predecessors are renamed by the same rule. If
  // s1 is finished and s2 has failed, a step after s1 and s2 comes after s1 and ns2.
  const newKey = (key: string) => (replaced.some((step) => step.key === key) ? `n${key}` : key);
  const steps = replaced.map(({ key, title, agent, state, checkpoint, after }) => ({
    key: newKey(key),
    title: state === 'gescheitert' ? `Neuer Anlauf: ${title.replace(/^Neuer Anlauf: /, '')}` : title,
    brief: `${title} — diesmal anders angehen.`,
    agent,
    after: after.map(newKey),
    checkpoint,
  }));
  return { action: 'replan', reason: 'Anders angehen.', question: '', steps };
}

/** The summary of a round. */
function mockSummary({ prompt }: RunInput) {
  const said = lines(block(prompt, 'conversation')).filter((line) => line.trim());
  // An empty summary block still counts as a continuation, because only a missing block gives
  // null.
  const continued = block(prompt, 'summary') === null ? '' : 'Fortgeschrieben. ';
  return {
    summary: `${continued}Zusammenfassung von ${said.length} Beiträgen. Zuletzt: ${said.at(-1) ?? '–'}`,
  };
}

/** The CEO's review of an approval card. The mock cannot judge an action, so it leaves the decision to the person. */
function mockCeoReview() {
  return { decision: 'ask', reason: 'Das entscheidest du besser selbst. (Antwort zur Probe)' };
}

/** The reason why an agent asks for an approval. */
function mockWhy({ prompt }: RunInput) {
  const title = /^Titel: (.*)$/m.exec(prompt)?.[1] ?? 'diese Aktion';
  return { why: `Es geht um „${title}“. Das passiert erst, wenn du es erlaubst. (Antwort zur Probe)` };
}

/**
 * The hash selects an index in this list, so adding, removing or reordering names changes which
 * name a request gets.
 */
const NAMES = ['Mia', 'Jonas', 'Lena', 'Emil', 'Klara', 'Paul', 'Nora', 'Felix'];
/** The second alternative matches the start screen's suggestion "Team aufstellen". */
const TEAM = /(?<!\p{L})team(?!\p{L})|mit Agenten aufzustellen/iu;
const CREATE_AGENT =
  /^(?:bitte\s+)?(?:erstell|leg|bau)\p{L}*\s+(?:mir\s+)?(?:ein(?:en?)?\s+)?(?:neuen?\s+)?agent\p{L}*(?:\s+an(?!\p{L}))?[,:]?\s*(?:(?:der|die|das)\s+)?/iu;

/** The reception's answer to a person, with proposals that are shown as cards. */
export function mockReception(prompt: string): { response: string } & Record<string, unknown> {
  // The first match decides, in this order: something to remember, a level, a team. Any other
  // request becomes a proposal for one agent.
  const request = receptionRequest(prompt);
  const fact = /(?<!\p{L})merk dir[,:]?\s+(.+)/iu.exec(request)?.[1];
  if (fact) {
    return {
      response: 'Merke ich mir — schau kurz drüber.',
      remember: [{ fact, rationale: 'hast du gesagt' }],
    };
  }

  const [, agent, asked] =
    /(?<!\p{L})stell\p{L}*\s+(?:bitte\s+)?(.+?)\s+auf\s+(L[0-3])(?![\p{L}\p{N}])/iu.exec(
      singleLine(phraseWindow(request)),
    ) ?? [];
  if (agent && asked) {
    const level = asked.toUpperCase();
    const change = { agent, rationale: 'hast du gesagt', level };
    return {
      response: `${agent} auf ${level} — übernommen wird erst mit deinem Klick.`,
      setting_changes: [change],
    };
  }

  if (TEAM.test(request)) {
    const roles = ['Plant die Abläufe', 'Hält die Kunden auf dem Laufenden'];
    return {
      response: 'Zwei Agenten in einer neuen Abteilung — schau drüber und leg an, was passt.',
      agent_proposals: roles.map((role, i) => ({
        name: nameFor(request, i),
        role,
        description: `Du kümmerst dich um: ${role}`,
        level: 'L1',
        monthly_budget_eur: 10,
        first_message: '',
        department: 'team',
      })),
      departments: [{ key: 'team', name: 'Team' }],
    };
  }

  // If the request consists of nothing but the order to create an agent, the remainder is empty
  // and the whole request serves as the task.
  const task = request.replace(CREATE_AGENT, '') || request;
  const name = nameFor(task);
  // The final punctuation is removed because the sentence below adds its own full stop. The
  // description and the first message keep the uncut task.
  const role = trimTrailing(task.length > 80 ? `${cut(task, 77)}…` : task, '.!');
  return {
    response: `Ich schlage ${name} vor — ${role}. Passt das?`,
    agent_proposal: {
      name,
      role: role.charAt(0).toUpperCase() + role.slice(1),
      description: `Du hilfst dem Nutzer bei: ${task}`,
      level: 'L1',
      monthly_budget_eur: 10,
      first_message: task,
    },
  };
}

function receptionRequest(prompt: string): string {
  const own = extractBlocks(prompt, ['recent_chat', 'attachments']).rest;
  // Only the last line with text counts as the request, even if the person wrote several.
  const last = lines(own).findLast((line) => line.trim()) ?? '';
  return last.trim().replace(/^Was der Agent tun soll: /, '');
}

/** Chooses a name for a proposed agent. The same request always gets the same name. */
function nameFor(request: string, next = 0): string {
  // "| 0" keeps the hash a 32-bit integer, which can be negative, hence Math.abs. For "Ab" the
  // hash is 65 * 31 + 98 = 2113, and 2113 % 8 = 1 gives Jonas; with next = 1 it gives Lena. The
  // second modulo wraps around at the end of the list.
  let hash = 0;
  for (const character of request) hash = (hash * 31 + character.charCodeAt(0)) | 0;
  return NAMES[((Math.abs(hash) % NAMES.length) + next) % NAMES.length] ?? '';
}

/** The text between the lines `<tag …>` and `</tag>`. Null if there is no such block. */
function block(prompt: string, tag: string): string | null {
  // Both tags must begin a line, and the first closing tag ends the block. Attributes may contain
  // ">", as in title="Plan > Woche". The tag is inserted into the pattern unescaped, so pass plain
  // names.
  return new RegExp(`^<${tag}(?: .*)?>\\n([\\s\\S]*?)^</${tag}>$`, 'm').exec(prompt)?.[1] ?? null;
}

function lines(text: string | null): string[] {
  return text?.split('\n') ?? [];
}

/**
 * The order of the texts decides. Pass a pattern without the g flag, since exec would otherwise
 * continue from the position of its last match in another text.
 */
function firstMatch(texts: string[], pattern: RegExp): string | undefined {
  for (const text of texts) {
    const match = pattern.exec(text)?.[1];
    if (match) return match;
  }
  return undefined;
}

function firstWords(text: string, count: number): string {
  return text.trim().split(/\s+/).slice(0, count).join(' ');
}

function keyWords(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]{5,}/gu) ?? [];
}

/**
 * Words must be equal as a whole: "rechnung" and "rechnungen" are not shared.
 */
function shareWord(some: string[], others: string[]): boolean {
  return some.some((word) => others.includes(word));
}

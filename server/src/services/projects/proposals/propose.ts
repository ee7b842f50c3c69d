/** The tool with which an agent proposes a project on a card. Every refusal is an answer to the agent. */

import { listOf } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { ProjectProposalCard } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import { PROJECT_DEPTH_MAX, type Project } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import { isOwner } from '@norv/shared/team/people';
import { cleanName, cut, singleLine, truncate, unescapeNewlines } from '@norv/shared/text';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { peopleOf } from '#db/store/deciders.ts';
import { inertLine } from '#prompts/result-block.ts';
import { sentences } from '#prompts/text.ts';
import { emitMessage } from '#services/announce.ts';
import { proposedDepartment } from '#services/ceo/departments/reference.ts';
import { namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { sanitizeAll } from '#services/settings/sanitize.ts';
import { asText, normalizedName } from '#services/text.ts';
import { agentFrom, ownFolderText } from '../lookup.ts';
import { cleanGoal, PROJECT_NAME_MAX } from '../project-file.ts';
import type { ProposalsEngine } from './index.ts';

/**
 * Builds a tool that is bound to one agent and one chat. `describe` writes its German description
 * from the projects, colleagues and departments that exist when the tool is built, and the handler
 * turns a call into a card message in that chat. The arguments go through `sanitizeAll` and then
 * `checked`, which resolves parent, agents, folder and department and returns either a finished
 * card or a German sentence. A sentence ends the call before anything is stored. A card leads to a
 * stored message, its announcement and an audit entry, in that order. No project is created here:
 * the card is stored with the status `open`.
 */
export const BRIEFING_MAX = 6000;
export const KICKOFF_MAX = 2000;
const RATIONALE_MAX = 300;
const FOLDER_MAX = 300;

/** How much of a given text is cleaned, in characters. The limits above are far lower. */
const TEXT_READ_MAX = 100_000;

/** The most projects that the tool's description names. */
const LISTED_PROJECTS_MAX = 40;

/**
 * The 60 is plain text, while `checked` cuts the name at `PROJECT_NAME_MAX`. A change of that
 * limit has to be carried over here by hand.
 */
const NAME = 'Kurzer Projektname, max. 60 Zeichen, z. B. „Preise Q4“ oder „ostrel-Relaunch“';
const PARENT = 'Optional: Name eines bestehenden Projekts, unter dem das ein Unterprojekt wird';
const LEAD = 'Name des Agenten, der die Leitung übernimmt (Standard: du selbst)';
const BRIEFING =
  'Optional: Briefing in Markdown mit ## Regeln und ## Ergebnis — was jeder Agent vor jedem Lauf lesen soll';
const KICKOFF =
  'Womit es im Projekt-Chat losgeht: die erste Aufgabe an dich (oder die Leitung), 1–3 Sätze, so wie der Nutzer sie schreiben würde. Leer = erst mal nichts tun.';
const FOLDER =
  'Nur wenn der Nutzer es so will: Ordner auf seinem Mac, z. B. „~/Projekte/3D-Druck“ (wird angelegt). Leer = auf dem Server (Standard).';
/**
 * The list "oben" is the sentence with the departments in the tool's description. `describe`
 * writes it under the same condition under which the field is offered: at least one department
 * exists.
 */
const DEPARTMENT =
  'Optional: eine bestehende Abteilung genau wie in der Liste oben, mit Pfad (z. B. „Arbeit › brumkat“), wenn das Projekt nicht in die geerbte gehört. Neue Abteilungen legst du hier nicht an.';

const PROPOSED =
  'Vorschlag liegt dem Nutzer als Karte vor. Angelegt ist das Projekt erst, wenn er auf [Anlegen] tippt — sag in einem Satz, wofür es gut ist, und behaupte nicht, es existiere schon. Danach geht es in einem neuen Chat im Projekt weiter.';

/** An agent as the tool's description lists it. */
export type Colleague = Pick<Agent, 'id' | 'name' | 'role'>;

/**
 * The tool keeps `agent`, `chat` and `external` for its whole life, so it must not be reused for
 * another chat. Without `colleagues`, the description lists those that the store returns for the
 * chat's principal.
 */
export function proposeProjectTool(
  engine: ProposalsEngine,
  agent: Agent,
  chat: Chat,
  external: boolean,
  colleagues: readonly Colleague[] = engine.store.colleaguesFor(engine.store.principalOf(chat.id)),
): McpToolDef {
  // Read once, when the tool is built, like the lists in the description. The handler reads
  // projects, agents and departments again through `checked`, so a call is judged by the state at
  // that moment.
  const hasDepartments = engine.departments.all().length > 0;
  return {
    name: 'propose_project',
    description: describe(engine, agent, chat, colleagues),
    inputSchema: schema(
      {
        name: text(NAME),
        goal: text('Was am Ende rauskommen soll, ein Satz'),
        parent: text(PARENT),
        lead: text(LEAD),
        members: {
          type: 'array',
          items: { type: 'string' },
          description: 'Optional: Namen weiterer Agenten, die mitarbeiten',
        },
        briefing: text(BRIEFING),
        kickoff: text(KICKOFF),
        rationale: text('Warum ein Projekt, ein Halbsatz'),
        folder: text(FOLDER),
        ...(hasDepartments && { department: text(DEPARTMENT) }),
      },
      ['name', 'goal'],
    ),
    handler: async (args) => {
      const card = checked(engine, agent.id, chat, sanitizeAll(args));
      // A refusal is returned as an ordinary result and not thrown, so the agent can read the
      // reason and call again with other arguments.
      if (typeof card === 'string') return card;
      const { store } = engine;
      const message = store.addMessage({
        chatId: chat.id,
        author: 'agent',
        agentId: agent.id,
        card: { ...card, ...(external && { external }) },
      });
      emitMessage(engine, message, true);
      // Comes after `addMessage`, because the entry refers to the id of the stored message.
      store.audit(agent.id, 'project.proposed', message.id, { name: card.name, parent: card.parentId });
      return PROPOSED;
    },
  };
}

function describe(
  { store, departments }: ProposalsEngine,
  agent: Agent,
  chat: Chat,
  agents: readonly Colleague[],
): string {
  const current = chat.projectId && quoted(store.projectName(chat.projectId) ?? '');
  const parents = store.projectNames(PROJECT_DEPTH_MAX).slice(0, LISTED_PROJECTS_MAX).map(quoted);
  const hasColleagues = agents.some(({ id }) => id !== agent.id);
  const known = departments.all();

  // The conditions look at the source lists and not at the three parameters. So `compose('', '',
  // '')` contains the same sentences as the final text, and its length is exactly what the fixed
  // words need.
  const compose = (projects: string, team: string, groups: string) =>
    sentences(
      'Schlägt dem Nutzer ein neues Projekt vor — einen Ordner mit Briefing und Gedächtnis, in dem Agenten gemeinsam an einem Thema arbeiten (Dateien, Aufträge und Chats gebündelt).',
      'Sinnvoll, wenn ein Vorhaben über mehrere Aufträge/Tage geht, Dateien sammelt oder mehrere Agenten braucht — nicht für eine einzelne Frage oder einen einzelnen Auftrag.',
      'Der Nutzer legt es per Karte an (Anlegen/Ändern/Nein) — vorher existiert nichts. Danach geht es in einem neuen Chat im Projekt weiter; was du dort als Erstes tun sollst, steht in `kickoff`.',
      store.hasMembers() &&
        'Alle Menschen im Team sehen Name, Ziel, Briefing und Dateien. Schlag für Persönliches keins vor.',
      current &&
        `Du bist gerade im Projekt ${current} — ein Teilprojekt davon schlägst du mit parent ${current} vor.`,
      parents.length > 0 &&
        `Bestehende Projekte (als parent möglich): ${projects}. Gibt es schon ein passendes, schlag kein neues vor, sondern sag dem Nutzer, dass es dorthin gehört.`,
      hasColleagues && `Agenten: ${team}.`,
      known.length > 0 &&
        `Abteilungen: ${groups}. Ohne Angabe erbt das Projekt die Abteilung des Eltern-Projekts bzw. der Leitung; department nur, wenn es woanders hingehört.`,
    );

  // Harnesses cut long descriptions, and the end would be lost. So the lists share the remaining space, and each one
  // leaves unused space to the next.
  let room = MAX_TOOL_DESCRIPTION - 1 - compose('', '', '').length;
  // Gives a list an equal share of what is left, then subtracts only what it really used. With a
  // room of 900, the departments may take 300. If they use 100, the team may take 800 / 2 = 400,
  // and if it uses all of that, the projects get the remaining 400.
  const fitting = <T>(items: readonly T[], listsLeft: number, textOf: (item: T) => string) => {
    const list = listWithin(items, Math.floor(room / listsLeft), textOf);
    room -= list.length;
    return list;
  };
  // The order of these calls matters, because each one changes `room`. `listsLeft` has to count
  // down 3, 2, 1, so that the last list may use everything that remains.
  const groups = fitting(known, 3, ({ id }) => quoted(departmentPath(id, known)));
  const team = fitting(agents, 2, ({ name, role }) => inertLine(`${name} (${role})`));
  return compose(
    fitting(parents, 1, (name) => name),
    team,
    groups,
  );
}

/**
 * Joins as many items as fit into `max` characters. An ellipsis stands for the others, whose texts are not even built.
 */
function listWithin<T>(items: readonly T[], max: number, textOf: (item: T) => string): string {
  const texts: string[] = [];
  let length = 0;
  for (const item of items) {
    const text = textOf(item);
    texts.push(text);
    // Adds 2 for the separator before every text but the first, so `length` equals the length of
    // the joined string.
    length += text.length + (texts.length > 1 ? 2 : 0);
    if (length > max) return shortened(texts, max);
  }
  return texts.join(', ');
}

/**
 * Keeps texts from the front as long as the text, its separator and the final ellipsis fit, hence
 * the 3. For `abcd`, `efgh`, `ijkl` and a limit of 10, the first needs 7 and stays, the second
 * would need 6 + 4 + 3 = 13, and the result is `abcd, …`. If nothing fits, the ellipsis stands
 * alone.
 */
function shortened(texts: readonly string[], max: number): string {
  let list = '';
  for (const text of texts) {
    if (list.length + text.length + 3 > max) break;
    list += `${text}, `;
  }
  return `${list}…`;
}

/** Returns the card for a proposal, or a German sentence that says why there can be none. */
function checked(
  engine: ProposalsEngine,
  agentId: string,
  chat: Chat,
  args: Record<string, unknown>,
): ProjectProposalCard | string {
  const { store, departments } = engine;
  // The agent is read again by its id, because the record with which the tool was built may be out
  // of date or the agent may be gone.
  const caller = store.agent(agentId);
  if (!caller) return 'Agent nicht gefunden.';
  // A name with invisible characters could not be created, and the person would not see why.
  const name = cut(cleanName(singleLine(asText(args.name))).trim(), PROJECT_NAME_MAX).trimEnd();
  const goal = cleanGoal(cleanName(singleLine(asText(args.goal))));
  // Checked after cleaning and trimming, so a name that consists only of spaces counts as missing.
  if (!name) return 'Name fehlt.';
  if (!goal) return 'Ziel fehlt — ein Satz, was am Ende rauskommen soll.';

  const projects = store.projects();
  const parent = parentFrom(engine, asText(args.parent), projects);
  // A string is a refusal here, while null means that no parent was named and the project goes to
  // the top level.
  if (typeof parent === 'string') return parent;
  const parentId = parent?.id ?? null;
  // Two projects clash only under the same parent, and case is ignored: `Preise Q4` and `preise
  // q4` clash at the top level, but not under different parents. Existing projects and open cards
  // are both compared this way.
  const isSame = (other: { name: string; parentId: string | null }) =>
    other.parentId === parentId && other.name.toLowerCase() === name.toLowerCase();
  const duplicate = projects.find(isSame);
  if (duplicate) {
    return `Das Projekt „${duplicate.name}“ gibt es schon — schlag vor, dort weiterzuarbeiten.`;
  }
  const isPending = store.openCards(null, 'project-proposal').some(
    ({ card, chatId: other }) =>
      card?.type === 'project-proposal' &&
      card.status === 'open' &&
      isSame(card) &&
      // This person doesn't see the cards of other people.
      store.sameContext(other, chat.id),
  );
  if (isPending) return 'Liegt dem Nutzer schon als Vorschlag vor.';

  const agents = store.agentsFor(store.principalOf(chat.id));
  const wantedLead = asText(args.lead);
  const members = listOf(args.members);
  const sameName = [wantedLead, ...members].map((name) => sameNameRefusal(agents, name)).find(Boolean);
  if (sameName) return sameName;
  // Agents also read the names of folders, in the headers of other projects.
  const agentOf = (reference: unknown) =>
    namedAgent(agents, reference) ?? agentFrom(asText(reference), agents);
  // An empty name means the calling agent. A name that matches nobody is refused below and does
  // not fall back to the caller.
  const lead = normalizedName(wantedLead) ? agentOf(wantedLead) : caller;
  if (!lead) {
    const names = agents.map((agent) => agent.name).join(', ');
    return `Agent „${truncate(wantedLead, 200)}“ gibt es nicht. Agenten: ${names}.`;
  }
  // Unlike an unknown lead, an unknown member is dropped without a refusal.
  const found = members.flatMap((member) => agentOf(member) ?? []);
  // Everybody sees a project, so a private agent cannot have a role in it.
  const withRole = [lead, ...found].filter(({ visibility }) => visibility !== 'private');

  const folder = asText(args.folder).trim();
  // An empty folder skips all folder checks, and the card then gets no `macFolder`.
  const folderRefusal = folder && refuseFolder(engine, chat, folder, parent);
  if (folderRefusal) return folderRefusal;
  const briefing = cleanText(args.briefing);
  // Briefing and kickoff are refused when they are too long, so the agent has to shorten them
  // itself. The rationale is simply cut.
  if (briefing.length > BRIEFING_MAX) return `Briefing zu lang (max. ${BRIEFING_MAX} Zeichen).`;
  const kickoff = cleanText(args.kickoff);
  if (kickoff.length > KICKOFF_MAX) return `kickoff ist zu lang (max. ${KICKOFF_MAX} Zeichen).`;
  // This lookup never ends in a refusal. If it yields nothing, the card just has no
  // `departmentId`.
  const departmentId = proposedDepartment(asText(args.department), departments.all());
  return {
    type: 'project-proposal',
    agentId,
    name,
    goal,
    parentId,
    lead: withRole.includes(lead) ? lead.id : null,
    members: [...new Set(withRole.map(({ id }) => id))].filter((id) => id !== lead.id),
    briefing,
    kickoff,
    rationale: cut(cleanText(args.rationale), RATIONALE_MAX),
    ...(folder && { macFolder: cut(folder, FOLDER_MAX) }),
    ...(departmentId && { departmentId }),
    status: 'open',
  };
}

/**
 * Returns the named parent project, null if none was named, or a German sentence that says why it cannot be the parent.
 */
function parentFrom(
  engine: ProposalsEngine,
  given: string,
  projects: readonly Project[],
): Project | string | null {
  const wanted = normalizedName(given);
  if (!wanted) return null;
  // A project can be named by its name, id or path, all compared in normalized form. The first
  // project in the list with a match wins.
  const parent = projects.find(({ name, id, path }) =>
    [name, id, path].some((key) => normalizedName(key) === wanted),
  );
  if (!parent) {
    const names = projects.map(({ name }) => name).join(', ') || 'keine';
    return `Projekt „${truncate(given, 200)}“ gibt es nicht. Bestehende: ${names}.`;
  }
  if (parent.location === 'external') {
    return `${ownFolderText(engine.projects, parent)} — dort gibt es keine Unterprojekte.`;
  }
  // The new project would lie one level below the parent, and that level must stay below the
  // maximum. If the maximum were 3, a parent at depth 1 would be accepted and one at depth 2
  // refused.
  return parent.depth + 1 >= PROJECT_DEPTH_MAX
    ? `Unter „${parent.name}“ geht keine weitere Ebene (max. ${PROJECT_DEPTH_MAX}).`
    : parent;
}

function refuseFolder(
  { projects, store }: ProposalsEngine,
  chat: Chat,
  folder: string,
  parent: Project | null,
): string | null {
  if (!projects.macFolderPossible()) {
    return 'Ordner auf dem Mac gehen nur, wenn Norvd auf dem Mac läuft — schlag das Projekt ohne Ordner vor (auf dem Server).';
  }
  // The folder would lie on the owner's Mac, so a member could never accept the card.
  if (!peopleOf(store, chat.id).some(isOwner)) {
    return 'Der Mac gehört dem Besitzer, und nur er macht aus einem Ordner dort ein Projekt — schlag es ohne Ordner vor.';
  }
  // Accepts `/x` and `~/x`, but neither a relative path such as `Projekte/x` nor the form
  // `~name/x`.
  if (!/^~?\//.test(folder)) return 'Ordner bitte als Pfad, z. B. ~/Projekte/3D-Druck.';
  return parent ? 'Ein Mac-Ordner geht nur als eigenes Projekt, nicht als Unterprojekt.' : null;
}

/**
 * Removes invisible characters from a text with several lines. The person accepts the visible text on the card, and the
 * first message is then sent in their name, so nothing may be hidden in it.
 */
function cleanText(value: unknown): string {
  // Escaped line breaks are resolved before the split, so they become real lines. Each line is
  // cleaned on its own and joined again, which keeps the breaks and turns `\r\n` into `\n`.
  return unescapeNewlines(cut(asText(value), TEXT_READ_MAX))
    .split(/\r?\n/)
    .map((line) => cleanName(line.replaceAll('\t', '  ')))
    .join('\n')
    .trim();
}

function quoted(name: string): string {
  return `„${inertLine(name)}“`;
}

/**
 * Readers: the people who can read a thing. The daemon's access rules and the texts that people read before a decision
 * both ask here.
 *
 * `readersOf` returns the readers of a thing, `canRead` says whether one person is among them, and `readersText`
 * describes them in a sentence.
 */

import type { Agent } from '../records/agent.ts';
import type { Project } from '../records/project.ts';
import { counted } from '../text.ts';
import { agentOwner } from './agent-owner.ts';
import { isOwner, OWNER_ID } from './people.ts';

/** The people of a chat. In rounds there can be others besides the person to whom it belongs. */
export interface ChatPeople {
  owner: string;
  others?: ReadonlySet<string>;
}

export type Readable =
  /** A project: its name, goal, briefing, memory and files. Chats and tasks in it are `chat`. */
  | { type: 'project' }
  /** The name of a department, also of one that has only private agents. */
  | { type: 'department' }
  /** A chat and all that belongs to it: messages, files sent there, tasks, results, pages, and a round's memory. */
  | { type: 'chat'; chat: ChatPeople }
  /** A remembered sentence of a person, or one that nobody in particular owns (`null`): of the team or a shared agent. */
  | { type: 'memory'; person: string | null }
  /** An agent: its job description, its memory file and its history. `privateTo` is the only person who sees it. */
  | { type: 'agent'; privateTo: string | null }
  /** A read-only link to a page, or to a file on the internet. */
  | { type: 'link' };

export type Readers =
  { who: 'person'; person: string } | { who: 'round'; chat: ChatPeople } | { who: 'team' } | { who: 'link' };

const TEAM: Readers = { who: 'team' };
const LINK: Readers = { who: 'link' };

export function readersOf(thing: Readable): Readers {
  switch (thing.type) {
    case 'project':
    case 'department':
      return TEAM;
    case 'chat': {
      const { chat } = thing;
      return chat.others?.size ? { who: 'round', chat } : { who: 'person', person: chat.owner || OWNER_ID };
    }
    case 'memory':
      return thing.person === null ? TEAM : { who: 'person', person: thing.person };
    case 'agent':
      return thing.privateTo === null ? TEAM : { who: 'person', person: thing.privateTo };
    case 'link':
      return LINK;
  }
}

/** The texts of an agent, for `readersOf`. */
export function agentTexts(agent: Pick<Agent, 'visibility' | 'ownerUserId'>): Readable {
  return { type: 'agent', privateTo: agent.visibility === 'private' ? agentOwner(agent) : null };
}

/** Whether a person of the team can read the thing. */
export function canRead(readers: Readers, person: string): boolean {
  switch (readers.who) {
    case 'person':
      return readers.person === person;
    case 'round':
      return readers.chat.owner === person || readers.chat.others?.has(person) === true;
    case 'team':
    case 'link':
      return true;
  }
}

/** Somebody of the team, as texts name them. */
export interface NamedPerson {
  id: string;
  name: string | null;
}

/** The most people whom a text names. */
const NAMED_MAX = 8;

/**
 * Says to a person who else can read a thing, such as "Alle im Team können das lesen: Renate, Jonas, Kevin." Null if there
 * is nobody else in the team, where the question doesn't arise. `team` are all people, with or without the reader.
 */
export function readersText(readers: Readers, me: string, team: readonly NamedPerson[]): string | null {
  if (readers.who === 'link') return 'Wer den Link hat, kann das lesen, auch ohne Anmeldung.';
  const others = team.filter(({ id }) => id !== me);
  if (others.length === 0) return null;
  const reading = others.filter(({ id }) => canRead(readers, id));
  if (reading.length === 0) return 'Nur du kannst das lesen.';
  const who = readers.who === 'team' ? 'Alle im Team' : 'Alle in dieser Runde';
  return `${who} können das lesen: ${peopleNames(reading)}.`;
}

/**
 * Says what a person who is invited will read of what is here already, and that agents change the owner's own folders
 * for them. `name` is empty until it is typed.
 */
export function newcomerText(name: string, projects: readonly Pick<Project, 'name' | 'location'>[]): string {
  const own = projects.filter(({ location }) => location === 'external');
  const shown = own.slice(0, NAMED_MAX).map((project) => `„${project.name}“`);
  const more = own.length - shown.length;
  const folders = `${shown.join(', ')}${more > 0 ? ` und ${more} weitere` : ''}`;
  const also =
    own.length > 0 &&
    `, auch ${counted(own.length, 'eigenen Ordner', 'eigene Ordner')}: ${folders}. Agenten ändern und löschen dort auch für ${name || 'andere'} Dateien`;
  return `${name || 'Wer dazukommt,'} sieht alle Projekte und ihre Dateien${also || ''}. Ebenso das gemeinsame Wissen, alle Anweisungen an die gemeinsamen Agenten, was diese sich für alle gemerkt haben, und ihren Verlauf, in dem auch Gelöschtes steht. Über Agenten auch alles in den Konten von Apps, die „Für alle“ freigegeben sind, etwa jede Mail. Soll ${name || 'jemand'} einen Agenten nicht sehen, klicke auf „Einladen“ und stell ihn in seinem Profil auf „Privat“, bevor du den Code weitergibst.`;
}

function peopleNames(people: readonly NamedPerson[]): string {
  const names = people
    .slice(0, NAMED_MAX)
    .map(({ id, name }) => name || (isOwner(id) ? 'der Besitzer' : 'jemand ohne Namen'));
  const more = people.length - names.length;
  return `${names.join(', ')}${more > 0 ? ` und ${more} weitere` : ''}`;
}

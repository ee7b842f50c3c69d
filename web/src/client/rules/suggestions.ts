/*
 * Turns the current state of the team into short prompts for a chat with the CEO. `offers` yields
 * candidates one at a time, and the order of its yields is the ranking, so moving a block changes
 * the priority. `suggestionChips` pulls from it until enough different labels are found, which
 * leaves the later checks unrun. `stuckTask` and `idleAgent` each pick the one record that a
 * prompt names.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { goesOnByItself, waitsForPerson } from '@norv/shared/tasks';
import { isCeo } from '@norv/shared/team/people';
import { truncateText } from '../format.ts';
import { newestFirst } from '../lookup.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** A suggested first message that a click puts into the composer. */
export interface SuggestionChip {
  label: string;
  text: string;
}

export interface SuggestionInput {
  agents: readonly Agent[];
  /** The number of open decisions. */
  decisions: number;
  tasks: readonly Task[];
  projects: readonly Project[];
  chats: readonly Chat[];
  /** The costs of this month. */
  monthEur: number;
  now?: number;
}

/** Returns suggestions for starting a conversation with the CEO, the most urgent first. */
export function suggestionChips(input: SuggestionInput, max = 3): SuggestionChip[] {
  const chips = new Map<string, SuggestionChip>();
  for (const chip of offers(input)) {
    // The limit is checked after the next offer has been computed, so one extra offer is dropped.
    // A `max` of 0 gives an empty list.
    if (chips.size >= max) break;
    // A repeated label keeps the earlier, more urgent chip and takes up no place.
    if (!chips.has(chip.label)) chips.set(chip.label, chip);
  }
  return [...chips.values()];
}

function* offers(input: SuggestionInput): Generator<SuggestionChip> {
  const { decisions, tasks, projects, chats, monthEur, now = Date.now() } = input;
  // Without the CEO, a team that has nobody else counts as empty, and the CEO is never suggested
  // as idle.
  const agents = input.agents.filter(({ id }) => !isCeo(id));

  if (agents.length === 0) {
    yield {
      label: 'Team aufstellen',
      text: 'Hilf mir, mein Unternehmen mit Agenten aufzustellen.',
    };
  }
  if (decisions > 0) {
    yield {
      label: decisions === 1 ? 'Was wartet auf mich?' : `${decisions} Entscheidungen klären`,
      text: 'Was wartet gerade auf mich — und was davon ist am dringendsten?',
    };
  }
  const stuck = stuckTask(tasks, now);
  if (stuck) {
    yield {
      label: `Warum hängt „${truncateText(stuck.title, 22)}“?`,
      text: `Warum hängt der Auftrag „${stuck.title}“, und wie bekommen wir ihn wieder ins Laufen?`,
    };
  }
  // `filter` makes a new array, so `sort` leaves the caller's list alone.
  const project = projects
    .filter(({ status }) => status === 'active')
    .sort((a, b) => newestFirst(a.lastUsed ?? a.updated, b.lastUsed ?? b.updated))[0];
  if (project) {
    yield {
      label: `Stand von ${truncateText(project.name)}`,
      text: `Wie steht das Projekt „${project.name}“, und was sind die nächsten Schritte?`,
    };
  }
  const idle = idleAgent(agents, chats, now);
  if (idle) {
    yield {
      label: `Aufgabe für ${truncateText(idle.name, 20)}`,
      text: `Was könnte ${idle.name} (${idle.role}) diese Woche für mich übernehmen?`,
    };
  }
  // An empty team is left out because the first offer already covers it.
  if (agents.length > 0 && agents.length < 4) {
    yield {
      label: 'Welche Rolle fehlt noch?',
      text: 'Welche Rolle fehlt meinem Team noch — und was würde sie mir abnehmen?',
    };
  }
  if (monthEur >= 5) {
    yield {
      label: 'Kosten prüfen',
      text: 'Wie verteilen sich die Kosten diesen Monat, und wo kann ich sparen?',
    };
  }
  // The last two offers have no condition, so even a quiet team gets suggestions.
  yield { label: 'Was kann ich automatisieren?', text: 'Was kann ich in meinem Alltag automatisieren?' };
  yield {
    label: 'Team-Stand',
    text: 'Wie steht mein Team gerade da — Kosten, offene Aufträge, wer hängt?',
  };
}

/** Returns the task that has been stuck longest: blocked, waiting for a person, or without an update for a day. */
function stuckTask(tasks: readonly Task[], now: number): Task | undefined {
  const lastSign = ({ updated, created }: Task) => updated || created;
  // Exactly 24 hours is not yet stuck. The swapped arguments of `newestFirst` put the oldest sign
  // of life first, and an empty list gives undefined.
  return tasks
    .filter(
      (task) =>
        task.status === 'blocked' ||
        waitsForPerson(task) ||
        ((task.status === 'running' || goesOnByItself(task)) && now - Date.parse(lastSign(task)) > DAY_MS),
    )
    .sort((a, b) => newestFirst(lastSign(b), lastSign(a)))[0];
}

/** Returns the first agent without a message for two weeks. */
function idleAgent(agents: readonly Agent[], chats: readonly Chat[], now: number): Agent | undefined {
  // Holds the agents whose chats have a last message at most 14 days old. Agents without any chat
  // are missing here and so count as idle.
  const recent = new Set(
    chats.flatMap(({ agentId, lastMessage }) =>
      lastMessage && now - Date.parse(lastMessage.created) <= 14 * DAY_MS ? agentId : [],
    ),
  );
  // The order of the list decides, not who has been idle longest.
  return agents.find(({ id }) => !recent.has(id));
}

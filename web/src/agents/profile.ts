import { type MascotLook, mascotLook } from '@norv/shared/mascots/mascots';
import type { Effort } from '@norv/shared/records/agent';
import type { RoutineRunStatus } from '@norv/shared/records/routine';
import type { Route, Section } from '../client/router.ts';
import { getAppState } from '../client/store.ts';
import { BookOpenIcon, BrainIcon, HistoryIcon, type Icon, LayoutListIcon, WrenchIcon } from '../ui/icons.ts';
import type { StatusInfo } from '../widgets/records/status.tsx';

// Texts, suggestions and small rules for the screens about an agent.

export const PROFILE_TABS = [
  { id: 'overview', label: 'Übersicht', icon: LayoutListIcon },
  { id: 'instructions', label: 'Anweisungen', icon: BookOpenIcon },
  { id: 'tools', label: 'Werkzeuge', icon: WrenchIcon },
  { id: 'memory', label: 'Gedächtnis', icon: BrainIcon },
  { id: 'history', label: 'Verlauf', icon: HistoryIcon },
] as const satisfies readonly { id: string; label: string; icon: Icon }[];

export type ProfileTab = (typeof PROFILE_TABS)[number]['id'];

const PROFILE_BACK_LABELS: Record<Section, string> = {
  chats: 'Zurück zum Chat',
  ceo: 'Zurück zu den Gesprächen',
  'needs-you': 'Zurück zu „Braucht dich“',
  tasks: 'Zurück zum Auftrag',
  agents: 'Alle Agenten',
  computer: 'Zurück zum Computer',
  tools: 'Zurück zu Werkzeugen',
  projects: 'Zurück zum Projekt',
  files: 'Zurück zu Dateien',
  memory: 'Zurück zum Gedächtnis',
  call: 'Zurück zum Anruf',
  'quick-call': 'Zurück',
  artifacts: 'Zurück zu den Artefakten',
  kiosk: 'Zurück',
};

/** The label of the profile's back button, which leads to the previous screen, or else to all agents. */
export function profileBackLabel(previous: Route | undefined): string {
  return PROFILE_BACK_LABELS[previous?.section ?? 'agents'];
}

/** The value for a chat model that follows the model for tasks ("wie Aufträge"). The stored value is then null. */
export const SAME_MODEL_VALUE = '__same__';

export const EFFORT_LEVELS: readonly { id: Effort; label: string }[] = [
  { id: 'low', label: 'niedrig' },
  { id: 'medium', label: 'mittel' },
  { id: 'high', label: 'hoch' },
];

/** Suggestions for how often an agent looks for work by itself. The field takes any schedule. */
export const HEARTBEAT_CHOICES = [
  'off',
  'alle 30min',
  'stündlich',
  'alle 4h',
  'täglich 08:00',
  'werktags 08:00',
  'werktags 08:00, 14:00',
] as const;

/** Converts the text of the heartbeat field to the stored schedule. An empty field means "off". */
export function heartbeatSchedule(text: string): string {
  return text.trim() || 'off';
}

/** Length above which the fact editors show a warning. Nothing is cut. */
export const FACTS_EDITOR_MAX = 4000;

/** The length of a memory file without comments, which agents don't read. */
export function factsLength(text: string): number {
  return text.replace(/<!--[\s\S]*?-->/g, '').trim().length;
}

const CONNECTOR_SUGGESTIONS = [
  'Gmail',
  'Google Calendar',
  'Google Drive',
  'Notion',
  'Linear',
  'Atlassian',
  'HubSpot',
] as const;

/** The connectors to suggest: those that the agent doesn't have yet, or all if it has every one. */
export function connectorSuggestions(connectors: readonly string[]): readonly string[] {
  const own = new Set(connectors.map((name) => name.toLowerCase()));
  const missing = CONNECTOR_SUGGESTIONS.filter((name) => !own.has(name.toLowerCase()));
  return missing.length > 0 ? missing : CONNECTOR_SUGGESTIONS;
}

/** Labels for the results of a routine's runs. */
export const ROUTINE_RUN_STATUS: Record<RoutineRunStatus, StatusInfo> = {
  pending: { label: 'wartet', tone: 'waiting' },
  running: { label: 'läuft', tone: 'working' },
  ok: { label: 'gelaufen', tone: 'done' },
  silent: { label: 'still', tone: 'neutral' },
  error: { label: 'fehlgeschlagen', tone: 'blocked' },
  skipped: { label: 'ausgefallen', tone: 'waiting' },
  missed: { label: 'verpasst', tone: 'waiting' },
};

/** Formats a share such as "3 von 5". */
export function formatOfTotal(count: number, total: number | null | undefined): string {
  return total ? `${count} von ${total}` : '–';
}

/** The looks of all other agents, so that a random look differs from them. */
export function otherAgentLooks(agentId: string): MascotLook[] {
  const agents = getAppState().app?.agents ?? [];
  return agents.filter(({ id }) => id !== agentId).map(mascotLook);
}

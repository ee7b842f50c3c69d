import { type MascotLook, mascotLook } from '@norv/shared/mascots';
import type { Effort } from '@norv/shared/records/agent';
import type { RoutineRunStatus } from '@norv/shared/records/routine';
import type { Route, Section } from '../client/router.ts';
import { getAppState } from '../client/store.ts';
import { BookOpenIcon, BrainIcon, HistoryIcon, type Icon, LayoutListIcon, WrenchIcon } from '../ui/icons.ts';
import type { StatusInfo } from '../widgets/status.tsx';

// What the screens about an agent say and offer.

export const PROFILE_TABS = [
  { id: 'overview', label: 'Übersicht', icon: LayoutListIcon },
  { id: 'instructions', label: 'Anweisungen', icon: BookOpenIcon },
  { id: 'tools', label: 'Werkzeuge', icon: WrenchIcon },
  { id: 'memory', label: 'Gedächtnis', icon: BrainIcon },
  { id: 'history', label: 'Verlauf', icon: HistoryIcon },
] as const satisfies readonly { id: string; label: string; icon: Icon }[];

export type ProfileTab = (typeof PROFILE_TABS)[number]['id'];

export const PROFILE_BACK_LABELS: Record<Section, string> = {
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

/** Where going back from a profile leads: to the screen before it, else to all agents. */
export function profileBackLabel(previous: Route | undefined): string {
  return PROFILE_BACK_LABELS[previous?.section ?? 'agents'];
}

/** Stands for a chat model that is always the one for tasks ("wie Aufträge"); stored is none then. */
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

/** What is stored of the heartbeat field: emptied, it means "off". */
export function heartbeatSchedule(text: string): string {
  return text.trim() || 'off';
}

/** From this length on the editors of facts warn; nothing is cut. */
export const FACTS_EDITOR_MAX = 4000;

/** How long a file of facts is for those who read it: comments don't count. */
export function factsLength(text: string): number {
  return text.replace(/<!--[\s\S]*?-->/g, '').trim().length;
}

export const CONNECTOR_SUGGESTIONS = [
  'Gmail',
  'Google Calendar',
  'Google Drive',
  'Notion',
  'Linear',
  'Atlassian',
  'HubSpot',
] as const;

/** The connectors that an agent doesn't have yet, or all once it has every one. */
export function connectorSuggestions(connectors: readonly string[]): readonly string[] {
  const own = new Set(connectors.map((name) => name.toLowerCase()));
  const missing = CONNECTOR_SUGGESTIONS.filter((name) => !own.has(name.toLowerCase()));
  return missing.length > 0 ? missing : CONNECTOR_SUGGESTIONS;
}

/** How the dates of a routine went. */
export const ROUTINE_RUN_STATUS: Record<RoutineRunStatus, StatusInfo> = {
  pending: { label: 'wartet', tone: 'waiting' },
  running: { label: 'läuft', tone: 'active' },
  ok: { label: 'gelaufen', tone: 'done' },
  silent: { label: 'still', tone: 'neutral' },
  error: { label: 'fehlgeschlagen', tone: 'blocked' },
  skipped: { label: 'ausgefallen', tone: 'waiting' },
  missed: { label: 'verpasst', tone: 'waiting' },
};

/** "3 von 5" */
export function formatOfTotal(count: number, total: number | null | undefined): string {
  return total ? `${count} von ${total}` : '–';
}

/** How all other agents look, so that a rolled look is one of its own. */
export function otherAgentLooks(agentId: string): MascotLook[] {
  const agents = getAppState().app?.agents ?? [];
  return agents.filter(({ id }) => id !== agentId).map(mascotLook);
}

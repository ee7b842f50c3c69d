import { useSyncExternalStore } from 'react';

const SECTIONS = [
  'chats',
  'ceo',
  'needs-you',
  'tasks',
  'projects',
  'agents',
  'computer',
  'tools',
  'files',
  'memory',
  'artifacts',
  'kiosk',
  'call',
  'quick-call',
] as const;

export type Section = (typeof SECTIONS)[number];

/** What the page shows. The id stands in the address exactly as given. */
export interface Route {
  section: Section;
  id?: string | undefined;
}

/** The main navigation, in order. The icon is a name that the shell draws. */
export const navItems = [
  { section: 'chats', label: 'Chats', icon: 'message-circle' },
  { section: 'needs-you', label: 'Braucht dich', icon: 'inbox' },
  { section: 'tasks', label: 'Aufträge', icon: 'list-checks' },
  { section: 'agents', label: 'Agenten', icon: 'users' },
  { section: 'tools', label: 'Werkzeuge', icon: 'blocks' },
  { section: 'files', label: 'Dateien', icon: 'folder' },
  { section: 'memory', label: 'Gedächtnis', icon: 'brain' },
] as const satisfies readonly { section: Section; label: string; icon: string }[];

export type NavItem = (typeof navItems)[number];

/** Tasks and the inbox are sections of their own only while the person has the tasks view on. */
export function visibleNavItems<T extends { section: Section }>(
  items: readonly T[],
  tasksView: boolean,
): T[] {
  return items.filter(({ section }) => tasksView || (section !== 'needs-you' && section !== 'tasks'));
}

/** The route of a hash. A section that doesn't exist leads to the chats. */
export function parseRoute(hash: string = location.hash): Route {
  const [, name, id] = hash.replace(/^#/, '').split('/');
  const section = SECTIONS.find((known) => known === name) ?? 'chats';
  return id ? { section, id } : { section };
}

/** The address of a route within the page, for links. */
export function routeHash({ section, id }: Route): string {
  return id ? `#/${section}/${id}` : `#/${section}`;
}

/** The current route; the view is drawn again when it changes. */
export function useRoute(): Route {
  return useSyncExternalStore(subscribe, currentRoute, currentRoute);
}

export function currentRoute(): Route {
  return current;
}

/**
 * Goes to a route with a new entry in the browser's history; nothing happens when it is shown already. The entry of a call
 * is replaced, because the way back would call again.
 */
export function navigate(route: Route): void {
  if (routeHash(parseRoute()) === routeHash(route)) return;
  if (current.section === 'call') {
    replaceRoute(route);
    return;
  }
  location.hash = routeHash(route);
  follow();
}

/** Back to the previous page of the app, or to the given route when the person entered the app here. */
export function navigateBack(route: Route): void {
  if (index > 0) history.back();
  else replaceRoute(route);
}

/** Shows a route in place of the current one: the way back doesn't lead through what was here. */
export function replaceRoute(route: Route): void {
  history.replaceState({ ...entryState(), norvIdx: index }, '', routeHash(route));
  show();
}

/** Where the way back leads, as far as this page made that entry itself since it was loaded. */
export function previousRoute(): Route | undefined {
  const hash = index > 0 ? hashes.get(index - 1) : undefined;
  return hash === undefined ? undefined : parseRoute(hash);
}

// The browser tells nobody how deep its history is. So each entry carries its own number, and the page
// remembers which address belongs to which.
const hashes = new Map<number, string>();
const subscribers = new Set<() => void>();
let index = 0;
let current: Route = { section: 'chats' };

if (typeof window !== 'undefined') {
  index = entryIndex() ?? 0;
  number();
  show();
  window.addEventListener('hashchange', follow);
}

/** After a change of the address: the browser moved to a numbered entry, or made a new one. */
function follow(): void {
  const known = entryIndex();
  index = known ?? index + 1;
  if (known === undefined) number();
  show();
}

function show(): void {
  hashes.set(index, location.hash);
  const route = parseRoute();
  if (routeHash(route) === routeHash(current)) return;
  current = route;
  for (const notify of [...subscribers]) notify();
}

function number(): void {
  history.replaceState({ ...entryState(), norvIdx: index }, '');
}

function entryIndex(): number | undefined {
  const { norvIdx } = entryState();
  return typeof norvIdx === 'number' ? norvIdx : undefined;
}

function entryState(): { norvIdx?: unknown } {
  const state: unknown = history.state;
  return typeof state === 'object' && state !== null ? state : {};
}

function subscribe(notify: () => void): () => void {
  subscribers.add(notify);
  return () => subscribers.delete(notify);
}

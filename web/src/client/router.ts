import { useSyncExternalStore } from 'react';
import { recording } from './recording.ts';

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

/** A page of the app. The address contains the id unchanged. */
export interface Route {
  section: Section;
  id?: string | undefined;
}

/** The entries of the main navigation, in order. `icon` is the name of an icon that the shell renders. */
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

/** Returns the visible entries. Tasks and the inbox are hidden while the person has switched off the tasks view. */
export function visibleNavItems<T extends { section: Section }>(
  items: readonly T[],
  tasksView: boolean,
): T[] {
  return items.filter(({ section }) => tasksView || (section !== 'needs-you' && section !== 'tasks'));
}

/** Returns the route of a hash. An unknown section leads to the chats. */
export function parseRoute(hash: string = location.hash): Route {
  const [, name, id] = hash.replace(/^#/, '').split('/');
  const section = SECTIONS.find((known) => known === name) ?? 'chats';
  return id ? { section, id } : { section };
}

/** Returns the hash of a route, for links. */
export function routeHash({ section, id }: Route): string {
  return id ? `#/${section}/${id}` : `#/${section}`;
}

/** Returns the current route and re-renders the component when it changes. */
export function useRoute(): Route {
  return useSyncExternalStore(subscribe, currentRoute, currentRoute);
}

export function currentRoute(): Route {
  return current;
}

/**
 * Opens a route with a new entry in the browser's history. Does nothing if the route is already open. During a call,
 * the route opens in a new window, because leaving the call's page would hang up. Browsers allow that only right after
 * a click, so see `openBesideCall` before calling this after an `await`.
 */
export function navigate(route: Route): void {
  if (routeHash(parseRoute()) === routeHash(route) || openBesideCall(route)) return;
  location.hash = routeHash(route);
  follow();
}

/**
 * Call this before a request whose result is to be opened. The returned function tells whether the person is still on
 * the same page, and neither records a voice memo there, which would end, nor has begun to write. The rest of a sentence
 * would otherwise go to somebody else.
 */
export function watchPage(): () => boolean {
  const start = routeHash(current);
  const typedBefore = typed;
  return () => routeHash(current) === start && !recording.get() && typed === typedBefore;
}

/** Opens a route in a new window if the page shows a call. Returns whether it does. */
export function openBesideCall(route: Route): boolean {
  if (current.section !== 'call') return false;
  window.open(routeHash(route), '_blank', 'noopener');
  return true;
}

/** Goes back to the previous page of the app, or to the given route if the person entered the app on this page. */
export function navigateBack(route: Route): void {
  if (index > 0) history.back();
  else replaceRoute(route);
}

/**
 * Opens a route in place of the current history entry, so that going back skips the current page. If the entry before
 * it shows the same route, the history returns to that one, because going back would otherwise do nothing.
 */
export function replaceRoute(route: Route): void {
  history.replaceState({ ...entryState(), norvIdx: index }, '', routeHash(route));
  show();
  if (index === 0 || hashes.get(index - 1) !== routeHash(route)) return;
  index -= 1;
  history.back();
}

/** Returns the route to which going back leads, or undefined if this page hasn't recorded it since it was loaded. */
export function previousRoute(): Route | undefined {
  const hash = index > 0 ? hashes.get(index - 1) : undefined;
  return hash === undefined ? undefined : parseRoute(hash);
}

// Browsers don't reveal the position within their history. Each entry therefore stores its own number, and the page
// remembers the address of each number.
const hashes = new Map<number, string>();
const subscribers = new Set<() => void>();
let index = 0;
let current: Route = { section: 'chats' };
/** How many times a person has typed something on this page. */
let typed = 0;

if (typeof window !== 'undefined') {
  index = entryIndex() ?? 0;
  number();
  show();
  window.addEventListener('hashchange', follow);
  window.addEventListener('input', () => (typed += 1), { capture: true });
}

/** Called after the address has changed: the browser has moved to a numbered entry or created a new one. */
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

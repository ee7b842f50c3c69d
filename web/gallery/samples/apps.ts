/*
 * Supplies the cards with which an agent asks for an app and those that ask a person to sign in
 * again. Both kinds start from an open card with complete data, and the list overrides single
 * fields to reach the other states.
 */
import { type CardSample, cardSamples, ceo, ida, researcher } from './workforce.ts';

/**
 * `match` tells what was found for the wanted service, and its `kind` decides which other fields
 * it has: a catalog entry has `appId` and `auth`, an existing connection has `accounts`, and a
 * search has only the search text.
 */
const request = cardSamples('app-request', {
  agentId: researcher.id,
  taskId: null,
  service: 'Linear',
  reason: 'Ich möchte die offenen Fehler der Website aus euren Tickets lesen.',
  scope: 'read',
  match: { kind: 'catalog', appId: 'linear', name: 'Linear', logo: null, auth: 'oauth' },
  status: 'open',
});

/**
 * The first entry has the same `connectionId` as the match that uses this list, so the matched
 * connection is also among the accounts to choose from.
 */
const accounts = [
  { connectionId: 'con_work', name: 'Gmail (Arbeit)', account: 'ada@berger.example' },
  { connectionId: 'con_home', name: 'Gmail (privat)', account: 'ada.berger@post.example' },
];

const signIn = cardSamples('sign-in', {
  connectionId: 'con_calendar',
  name: 'Kalender',
  logo: null,
  reason: 'Der Anbieter meldet: Zugriff abgelaufen.',
  agents: [ida.id],
  status: 'open',
});

/**
 * The sign-in variants differ mainly in `agents`: one, two, the CEO alone, or none once the
 * connection is gone. The empty list checks that the card copes without any agent to name.
 */
export const apps: CardSample[] = [
  request('App aus dem Katalog'),
  request('App mit Schlüssel, Anlass von außen', {
    service: 'Bildgenerator',
    reason: 'Für die Startseite fehlen drei Bilder.',
    scope: 'all',
    match: { kind: 'catalog', appId: 'images', name: 'Bildgenerator', logo: null, auth: 'token' },
    external: true,
  }),
  request('Schon verbunden, zwei Konten', {
    service: 'Gmail',
    reason: 'Ich brauche die Mails von Weber Metallbau für den Abgleich.',
    match: { kind: 'connection', connectionId: 'con_work', name: 'Gmail', logo: null, accounts },
  }),
  request('Nicht im Katalog', { service: 'Lagerverwaltung', match: { kind: 'search', search: 'lager' } }),
  request('Freigeschaltet', { status: 'done', hint: 'Linear ist freigeschaltet: nur lesen.' }),
  request('App abgelehnt', { status: 'rejected', hint: '„Dafür reicht die Tabelle.“' }),
  request('Statt der App geschrieben', { status: 'rejected', instead: 'Frag Jonas, der hat die Liste.' }),
  request('App-Anfrage verfallen', { status: 'expired' }),
  signIn('Anmeldung abgelaufen'),
  signIn('Mehrere Agenten betroffen', { agents: [ida.id, researcher.id] }),
  signIn('Der CEO betroffen', { agents: [ceo.id] }),
  signIn('Wieder angemeldet', { status: 'done' }),
  signIn('Ausgeblendet', { status: 'dismissed' }),
  signIn('Verbindung entfernt', { status: 'expired', agents: [] }),
];

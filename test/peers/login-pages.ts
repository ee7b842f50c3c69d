/** Kinds of pages on which the filler must find the login form, and nothing else. */

const PASSWORD = '<input type="password" id="password">';
const NEWSLETTER = `<section><h3>Newsletter</h3><p>Keine Angebote verpassen</p>
  <form><input type="email" name="email"><button>Anmelden</button></form></section>`;
/** Not a form, and without the word itself. */
const SUBSCRIPTION = `<div><span>Jetzt abonnieren und 5 € sparen</span>
  <div><input type="email" name="mail"><button>Anmelden</button></div></div>`;
const SIGNED_OUT =
  '<nav><a href="/">Start</a> <a href="/news">Newsletter</a> <a href="/login">Anmelden</a></nav>';
const SIGNED_IN = '<nav><a href="/account">Mein Konto</a> <a href="/logout">Abmelden</a></nav>';
const form = (inner: string, attributes = '') => `<form ${attributes}>${inner}<button>Weiter</button></form>`;
const MAIL = '<input type="email" name="email" id="name">';

/**
 * Each page with its path and what is found there: the ids of the fields for the name and the password, `only-link`, or
 * nothing.
 */
export const LOGIN_PAGES: Record<string, [path: string, html: string, found: string]> = {
  'newsletter, signed out': ['/', SIGNED_OUT + NEWSLETTER, 'only-link'],
  'newsletter, signed in': ['/', SIGNED_IN + NEWSLETTER, ''],
  'subscription outside any form': ['/', SIGNED_OUT + SUBSCRIPTION, 'only-link'],
  'newsletter where the login is in a frame': ['/login', `${NEWSLETTER}<iframe></iframe>`, ''],
  'newsletter that also asks for a first name': [
    '/login',
    form('<input name="vorname"><input type="email"><p>Ja, ich will den Newsletter</p>'),
    '',
  ],
  'login between newsletters': [
    '/',
    NEWSLETTER + form(`${MAIL}${PASSWORD}<input type="checkbox"> Newsletter abonnieren`) + SUBSCRIPTION,
    'name password',
  ],
  'login without any form below a subscription': [
    '/',
    `${SUBSCRIPTION}<div>Benutzername <input name="benutzername" id="name">${PASSWORD}</div>`,
    'name password',
  ],
  'one form around the whole page': [
    '/',
    form(
      `<div><b>Newsletter</b><input type="email"></div><input name="q"><div><input name="kundennr" id="name">${PASSWORD}</div>`,
    ),
    'name password',
  ],
  'login of a newspaper': [
    '/',
    form(`<p>Melde dich an, um dein Abonnement zu verwalten.</p>${MAIL}${PASSWORD}`),
    'name password',
  ],
  'login that also asks for a postcode': [
    '/',
    form(`<input name="kundennummer" id="name"><input name="plz">${PASSWORD}`),
    'name password',
  ],
  'registration above the login': [
    '/',
    form('<input type="email"><input type="password" autocomplete="new-password">') + form(MAIL + PASSWORD),
    'name password',
  ],
  'registration without attributes above the login': [
    '/',
    form('<input type="email"><input type="password"><input type="password">') + form(MAIL + PASSWORD),
    'name password',
  ],
  'registration with one password above the login': [
    '/',
    form('<input type="email"><input type="password">', 'action="/konto/registrieren"') +
      form(MAIL + PASSWORD),
    'name password',
  ],
  'registration that only its button names': [
    '/',
    form('<input type="email"><input type="password"><button>Konto erstellen</button>') +
      form(MAIL + PASSWORD),
    'name password',
  ],
  'name first, by the path': ['/anmelden', `<div>${form(MAIL)}<a>Newsletter</a></div>${NEWSLETTER}`, 'name'],
  'name first, by the form': ['/', form(MAIL, 'class="loginForm"'), 'name'],
  'name first, by the field': ['/', form('<input name="kundennummer" id="name">'), 'name'],
  'password after the name': ['/', form(`<b>ada@firma.example</b>${PASSWORD}`), 'password'],
  'profile of a signed-in person': ['/account', SIGNED_IN + form('<input name="username">'), ''],
  'contact form': ['/', SIGNED_OUT + form('<input name="name"><input type="email">'), 'only-link'],
  'links that only look like a login': ['/', '<a href="/b">Blog offers</a><a href="/d">Designing</a>', ''],
};

/** Kinds of pages on which the filler must find the login form, and nothing else. */

type Pages = Record<string, [path: string, html: string, found: string]>;

/**
 * The expected results name fields by id. Only the field that should be chosen carries the id
 * `password`, so picking a password field of a registration gives a different result from the
 * expected one.
 */
const PASSWORD = '<input type="password" id="password">';
/**
 * Its button says `Anmelden`, the same word as the login link in `SIGNED_OUT`, so the button alone
 * cannot mark a login. Its address field has no id, and no page expects it to be found: with the
 * signed-out navigation the result is `only-link`, with the signed-in one it is empty.
 */
const NEWSLETTER = `<section><h3>Newsletter</h3><p>Keine Angebote verpassen</p>
  <form><input type="email" name="email"><button>Anmelden</button></form></section>`;
/** Not a form, and without the word itself. */
const SUBSCRIPTION = `<div><span>Jetzt abonnieren und 5 € sparen</span>
  <div><input type="email" name="mail"><button>Anmelden</button></div></div>`;
/**
 * Offers a link to the login but no fields. Beside a newsletter or a contact form the expected
 * result is therefore `only-link`. Beside a short registration it is `unclear`, because that form
 * has the same two kinds of fields as a login.
 */
const SIGNED_OUT =
  '<nav><a href="/">Start</a> <a href="/news">Newsletter</a> <a href="/login">Anmelden</a></nav>';
/**
 * The link for signing out shows that somebody is signed in. With it, even a lone `username` field
 * on a profile page counts as nothing found.
 */
const SIGNED_IN = '<nav><a href="/account">Mein Konto</a> <a href="/logout">Abmelden</a></nav>';
/**
 * The button text `Weiter` fits a login as well as a registration, so the decision has to come
 * from the fields, the surroundings or `attributes`. Those go into the opening tag as they are:
 * `form(MAIL, 'class="loginForm"')` is found as `name` on the path `/` through its class, while a
 * plain `form(MAIL)` is expected as `name` on the path `/anmelden`. Markup in `inner` that brings
 * its own button gives the form two.
 */
const form = (inner: string, attributes = '') => `<form ${attributes}>${inner}<button>Weiter</button></form>`;
/**
 * The field is called `email` but has the id `name`, since the results speak of the name field
 * whatever a page calls it. Used without a password field, it stands for a login that asks for the
 * name first.
 */
const MAIL = '<input type="email" name="email" id="name">';

/**
 * Holds the same two input types in the same order as `REGISTRATION` below. Put through `form`
 * with nothing else around them, the two give `unclear`; every page that expects `name password`
 * from such a pair adds some difference, such as a title, a button text or a link.
 */
const LOGIN = `${MAIL}${PASSWORD}`;
/** A login and a registration that look the same without what stands around them. */
const REGISTRATION = '<input type="email"><input type="password">';
/**
 * Consent to terms marks a registration. It matters most where the buttons point the wrong way: in
 * one page the login's button says `OK` and the registration's says `Anmelden`, and this box is
 * what sets the registration apart. A checkbox as such proves nothing, since logins here also have
 * one for staying signed in or for a newsletter.
 */
const AGB = '<label><input type="checkbox"> Ich akzeptiere die <a>AGB</a></label>';
/**
 * The title lies in a `div` of its own, so it is not a direct neighbour of the form. Only the
 * outer `div` ties the two together, and a search for the title has to climb to it. The page with
 * titles but no columns covers the other layout, where each heading stands directly before its
 * form.
 */
const column = (title: string, inner: string) => `<div><div><h2>${title}</h2></div>${inner}</div>`;
/**
 * Here the label is the `value` of an input, not text inside a button, so reading only the text
 * content of the form would miss it. The label can mislead too: `Jetzt kostenlos anmelden` belongs
 * to a registration although it contains the word for signing in. Where both forms say `Login`,
 * the one in the header is expected, as only its fields have ids.
 */
const withButton = (inner: string, button: string) =>
  `<form>${inner}<input type="submit" value="${button}"></form>`;

/** Pages that have a login and a registration, as shops, portals and banks build them. */
const WITH_REGISTRATION: Pages = {
  'registration beside the login, told apart by titles': [
    '/',
    column('Neu hier?', form(REGISTRATION)) + column('Ich bin bereits Kunde', form(LOGIN)),
    'name password',
  ],
  'titles without columns': [
    '/',
    `<h1>Anmelden oder registrieren</h1><h3>Neukunde</h3>${form(REGISTRATION)}
     <h3>Für registrierte Kunden</h3>${form(LOGIN)}`,
    'name password',
  ],
  'registration with a first name and a repeated address': [
    '/',
    form(`<input name="vorname"><input type="email"><input type="email">${REGISTRATION}`) + form(LOGIN),
    'name password',
  ],
  'registration that speaks of signing in': [
    '/',
    withButton(REGISTRATION, 'Jetzt kostenlos anmelden') + withButton(LOGIN, 'Anmelden'),
    'name password',
  ],
  'login with a short button above such a registration': [
    '/',
    withButton(LOGIN, 'OK') + withButton(`${REGISTRATION}${AGB}`, 'Anmelden'),
    'name password',
  ],
  'login below, with a link for forgotten passwords': [
    '/',
    `${form(REGISTRATION)}${form(LOGIN)}<p><a>Passwort vergessen?</a></p>`,
    'name password',
  ],
  'login above, with such a link before the registration': [
    '/',
    `${form(`${MAIL}<a>Vergessen?</a>${PASSWORD}`)}${form(REGISTRATION)}`,
    'name password',
  ],
  'login that links to the registration below': [
    '/',
    `${withButton(LOGIN, 'Einloggen')}<p>Noch kein Konto? <a>Kostenlos registrieren</a></p>${form(REGISTRATION)}`,
    'name password',
  ],
  'one form around both': [
    '/',
    `<form><input name="q"><div><input name="name"><input name="mail">${REGISTRATION}<input type="password"></div>
     <div><input name="benutzer" id="name">${PASSWORD}</div></form>`,
    'name password',
  ],
  'neither in a form': [
    '/',
    `<div><input name="vorname">${REGISTRATION}${AGB}<button type="button">Weiter</button></div>
     <div>${LOGIN}<label><input type="checkbox"> Angemeldet bleiben</label><button type="button">Weiter</button></div>`,
    'name password',
  ],
  'first access to a bank above the login': [
    '/',
    form('<input name="anmeldename"><input type="password"><input type="password"><input type="password">') +
      form(`<input name="anmeldename" id="name">${PASSWORD}`),
    'name password',
  ],
  'registration beside a login that asks for the name first': [
    '/login',
    form(`<input name="vorname">${REGISTRATION}<input type="password">${AGB}`) + form(MAIL),
    'name',
  ],
  'short registration beside such a login': [
    '/login',
    form(REGISTRATION, 'action="/registrierung"') + form(MAIL),
    'name',
  ],
  'two logins, one of them in the header': [
    '/',
    `<header>${withButton(LOGIN, 'Login')}</header><h1>Anmelden</h1>${withButton(REGISTRATION, 'Login')}`,
    'name password',
  ],
  'login whose field calls its password new': [
    '/',
    form(`${MAIL}<input type="password" id="password" autocomplete="new-password">`),
    'name password',
  ],
  'two forms without any difference': ['/', form(REGISTRATION) + form(LOGIN), 'unclear'],
  'start page with a short registration and a link to the login': [
    '/',
    SIGNED_OUT + withButton(REGISTRATION, 'Kostenlos starten'),
    'unclear',
  ],
  'only a registration': [
    '/',
    form(`<input name="vorname">${REGISTRATION}<input type="password">${AGB}`),
    'unclear',
  ],
};

/**
 * Each page with its path and what is found there: the ids of the fields for the name and the password, `only-link`,
 * `unclear`, or nothing.
 */
export const LOGIN_PAGES: Pages = {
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
  ...WITH_REGISTRATION,
  'links that only look like a login': ['/', '<a href="/b">Blog offers</a><a href="/d">Designing</a>', ''],
};

/** Free mail providers, at which anybody can have an address. */
const FREE_MAIL = [
  'gmail.com',
  'googlemail.com',
  'outlook.com',
  'outlook.de',
  'hotmail.com',
  'hotmail.de',
  'live.com',
  'live.de',
  'msn.com',
  'yahoo.com',
  'yahoo.de',
  'ymail.com',
  'aol.com',
  'aol.de',
  'gmx.de',
  'gmx.net',
  'gmx.at',
  'gmx.ch',
  'web.de',
  't-online.de',
  'freenet.de',
  'arcor.de',
  'icloud.com',
  'me.com',
  'mac.com',
  'proton.me',
  'protonmail.com',
];

/** Public hosting services, at which anybody can have a page. */
export const PUBLIC_HOSTING_DOMAINS = [
  'github.io',
  'githubusercontent.com',
  'gitlab.io',
  'pages.dev',
  'workers.dev',
  'vercel.app',
  'netlify.app',
  'herokuapp.com',
  'fly.dev',
  'onrender.com',
  'railway.app',
  'web.app',
  'firebaseapp.com',
  'appspot.com',
  'run.app',
  'azurewebsites.net',
  'azurestaticapps.net',
  'blob.core.windows.net',
  'amazonaws.com',
  'cloudfront.net',
  'storage.googleapis.com',
  'digitaloceanspaces.com',
  'blogspot.com',
  'wordpress.com',
  'wixsite.com',
  'notion.site',
  'ngrok.io',
  'ngrok-free.app',
  'trycloudflare.com',
];

export const BROAD_DOMAINS: ReadonlySet<string> = new Set([...FREE_MAIL, ...PUBLIC_HOSTING_DOMAINS]);

/** Registries such as co.uk, under which anybody can have a domain. */
const PUBLIC_SUFFIX = /^(?:co|com|org|net|gov|ac|edu|ltd|plc|or|ne|go)\.[a-z]{2}$/;

/** Whether anybody can have an address or a page under a domain. Such a domain can't be trusted as a whole. */
export function isBroadDomain(domain: string): boolean {
  return BROAD_DOMAINS.has(domain) || PUBLIC_SUFFIX.test(domain);
}

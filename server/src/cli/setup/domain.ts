import { parseUrl } from '#base/url.ts';
import { type Args, str } from '../args.ts';
import { CliError } from '../output.ts';

const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?';
const HOST_NAME = new RegExp(`^(?=.{1,253}$)(?:${LABEL}\\.)+(?:[a-z]{2,63}|xn--[a-z0-9-]{1,59})$`);

/** Returns the domain in a text, which may also be the address of a website or a relay. Null if there is none. */
export function domainIn(text: string): string | null {
  const typed = text.trim();
  // In a mail address, only the part behind the name is a host.
  if (typed.includes('@')) return null;
  const host = parseUrl(/^\w+:\/\//.test(typed) ? typed : `https://${typed}`)?.hostname;
  const name = host?.toLowerCase().replace(/\.$/, '') ?? '';
  return HOST_NAME.test(name) ? name : null;
}

/** The domain from the command line, or undefined without one. Throws if it can't be a domain. */
export function givenDomain(args: Args, example: string): string | undefined {
  const typed = str(args, 'domain');
  if (!typed) return undefined;
  const domain = domainIn(typed);
  if (domain) return domain;
  throw new CliError(`„${typed}“ ist keine Domain. Beispiel: --domain ${example}`);
}

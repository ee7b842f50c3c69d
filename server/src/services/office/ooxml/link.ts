import { parseUrl } from '#base/url.ts';

/** The longest normalised target that may become a hyperlink. */
const LINK_MAX = 2048;

/** A host name in its ASCII form, or an IPv6 literal. */
const WEB_HOST = /^(?:[a-z0-9.-]+|\[[0-9a-f:.]+\])$/;

/** Matches exactly one address. Excludes characters that could add a recipient or a parameter. */
const MAIL_ADDRESS = /^[^\s@,;:<>"?#&=%/\\]+@[^\s@,;:<>"?#&=%/\\]+$/;

const MAIL_FIELDS = new Set(['subject', 'body']);

/**
 * Returns the normalised target of a hyperlink, or undefined when the link must stay plain text. Only plain web and
 * mail links pass, because a person clicks them while outside content may have steered the agent that wrote them.
 * The result is not escaped.
 */
export function linkTarget(raw: string, options: { http?: boolean } = {}): string | undefined {
  const url = parseUrl(raw);
  if (!url || url.href.length > LINK_MAX) return undefined;
  const isWeb = url.protocol === 'https:' || (url.protocol === 'http:' && options.http);
  return (isWeb ? isPlainWebLink(url) : isPlainMailLink(url)) ? url.href : undefined;
}

function isPlainWebLink(url: URL): boolean {
  return !url.username && !url.password && WEB_HOST.test(url.hostname);
}

function isPlainMailLink(url: URL): boolean {
  // Refuse a fragment, because some mail clients read further fields from it.
  if (url.protocol !== 'mailto:' || url.hash) return false;
  if (![...url.searchParams.keys()].every((key) => MAIL_FIELDS.has(key.toLowerCase()))) return false;
  try {
    return MAIL_ADDRESS.test(decodeURIComponent(url.pathname));
  } catch {
    return false;
  }
}

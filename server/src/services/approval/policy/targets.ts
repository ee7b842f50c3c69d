/** Determines the recipients or the page of a tool call, and which of a person's rules cover them. */

import {
  concernsMail,
  normalizeAddress,
  normalizeHost,
  targetMatches,
} from '@norv/shared/approvals/approval-rules';
import { isBroadDomain } from '@norv/shared/approvals/broad-domains';
import { HARD_EFFECTS, reachesOutside } from '@norv/shared/approvals/effects';
import { isRecipientRole, mailRole } from '@norv/shared/approvals/mail-arguments';
import type { Effect, MailPreview } from '@norv/shared/records/approval';
import type { ApprovalRule } from '@norv/shared/records/rules';
import { parseUrl } from '#base/url.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { inputRecipients } from './mail-recipients.ts';
import type { Classification } from './record.ts';
import { fieldsOf } from './text.ts';

export interface ActionTargets {
  /**
   * `mail` has the recipients as targets, `host` the host of the page that is opened. A `message` may also go to people
   * whom the input does not name, so no rule trusts it.
   */
  kind: 'mail' | 'message' | 'host' | 'none';
  /** The targets in the notation of the rules, without duplicates. */
  targets: string[];
  /** A target is missing or unreadable. Every rule that asks then applies, and no rule that trusts. */
  unreadable: boolean;
}

/** The trust rules that together cover every target of a call. */
export interface Trust<Rule = ApprovalRule> {
  rules: Rule[];
  targets: string[];
}

/** The part of a classification that determines the targets. */
type TargetSource = Pick<Classification, 'effect' | 'preview'>;

const NO_TARGETS: ActionTargets = { kind: 'none', targets: [], unreadable: false };

export function actionTargets(
  tool: string,
  input: unknown,
  { effect, preview }: TargetSource,
): ActionTargets {
  const { url } = fieldsOf(input);
  switch (tool) {
    case 'WebFetch':
    case `${BROWSER_PREFIX}browser_navigate`:
      return pageTarget(url);
    case `${BROWSER_PREFIX}browser_tabs`:
      return (url ?? '') === '' ? NO_TARGETS : pageTarget(url);
    default:
      if (effect !== 'communicate') return NO_TARGETS;
      return preview.kind === 'mail' ? mailTargets(input, preview) : messageTargets(tool, input);
  }
}

// Pages

function pageTarget(url: unknown): ActionTargets {
  const host = hostOf(url);
  return { kind: 'host', targets: host ? [host] : [], unreadable: host === null };
}

/** The host of a web page in the notation of the rules; null for any other address. */
function hostOf(url: unknown): string | null {
  const page = typeof url === 'string' ? parseUrl(url.trim()) : null;
  if (page?.protocol !== 'http:' && page?.protocol !== 'https:') return null;
  return page.hostname.startsWith('[') ? page.hostname : normalizeHost(page.hostname);
}

// Mails

function mailTargets(input: unknown, { to, cc = [], bcc = [] }: MailPreview): ActionTargets {
  const fields = Object.entries(fieldsOf(input)).flatMap(([name, value]) => {
    const family = mailRole(name);
    return isRecipientRole(family) ? [{ family, ...readAddresses(value) }] : [];
  });
  // Include the recipients on the card, because some tools use other field names. The card's list was split at every
  // comma, even in "Meier, Ada", so join it before reading it again.
  const shown = [
    { family: 'to', ...readAddresses(to.join(', ')) },
    { family: 'cc', ...readAddresses([...cc, ...bcc].join(', ')) },
  ];
  const read = [...fields, ...shown];
  const anywhere = inputRecipients(input).map(normalizeAddress);
  const found = [...read.flatMap(({ addresses }) => addresses), ...anywhere];
  // A draft or a reply to a thread may name no recipient, so the real one is unknown.
  const addressed = read.some(({ family, addresses }) => family === 'to' && addresses.length > 0);
  return {
    kind: 'mail',
    targets: [...new Set(found.filter((address) => address !== null))],
    unreadable: !addressed || anywhere.includes(null) || read.some(({ readable }) => !readable),
  };
}

/** Several mails in one call are no `mail`, and neither is the invitation to an appointment. */
function messageTargets(tool: string, input: unknown): ActionTargets {
  const addresses = inputRecipients(input).map(normalizeAddress);
  const targets = addresses.filter((address) => address !== null);
  const isMail = /mail/i.test(tool.split('__').at(-1) ?? '');
  const unreadable = targets.length < addresses.length || (isMail && targets.length === 0);
  return { kind: 'message', targets: [...new Set(targets)], unreadable };
}

interface Addresses {
  addresses: string[];
  /** Whether all entries could be read. */
  readable: boolean;
}

const NOBODY: Addresses = { addresses: [], readable: true };
const UNREADABLE: Addresses = { addresses: [], readable: false };
const DEPTH_MAX = 3;

function readAddresses(value: unknown, depth = 0): Addresses {
  if (value === undefined || value === null || value === '') return NOBODY;
  if (typeof value === 'string') return joined(entriesOf(value).map(readEntry));
  if (typeof value !== 'object' || depth >= DEPTH_MAX) return UNREADABLE;
  if (Array.isArray(value)) return joined(value.map((entry) => readAddresses(entry, depth + 1)));
  const fields = fieldsOf(value);
  const address = fields.emailAddress ?? fields.email ?? fields.address ?? fields.mail;
  if (address === undefined || address === null) return UNREADABLE;
  const nested = typeof address === 'object' && !Array.isArray(address);
  return readAddresses(nested ? fieldsOf(address).address : address, depth + 1);
}

function joined(all: Addresses[]): Addresses {
  return {
    addresses: all.flatMap(({ addresses }) => addresses),
    readable: all.every(({ readable }) => readable),
  };
}

/** Matches an address in angle brackets after an optional name, which may be quoted. */
const NAMED = /^(?:"[^"]*"\s*|[^"<>]*)<([^<>]*)>$/;

function readEntry(entry: string): Addresses {
  const address = normalizeAddress(NAMED.exec(entry)?.[1] ?? entry);
  return address ? { addresses: [address], readable: true } : UNREADABLE;
}

/** Splits a text into its recipients. A quoted name may contain commas. */
function entriesOf(text: string): string[] {
  const entries: string[] = [];
  let start = 0;
  let quoted = false;
  let brackets = 0;
  for (let at = 0; at < text.length; at += 1) {
    const sign = text[at];
    if (sign === '"') quoted = !quoted;
    else if (quoted) continue;
    else if (sign === '<') brackets += 1;
    else if (sign === '>') brackets = Math.max(0, brackets - 1);
    else if ((sign === ',' || sign === ';') && brackets === 0) {
      entries.push(text.slice(start, at));
      start = at + 1;
    }
  }
  return [...entries, text.slice(start)].map((entry) => entry.trim()).filter((entry) => entry !== '');
}

// Rules

/** The fields of a rule that determine whether it covers a call. */
type Covering = Pick<ApprovalRule, 'agentId' | 'effect' | 'target' | 'action'>;

/** Finds the rules that apply to a call. `rules` has the newest first. A rule that asks overrides all that trust. */
export function evaluate<Rule extends Covering>(
  rules: readonly Rule[],
  agentId: string,
  effect: Effect,
  { kind, targets, unreadable }: ActionTargets,
): { ask: Rule | null; trust: Trust<Rule> | null } {
  const holding = rules.filter(
    (rule) =>
      (rule.agentId === null || rule.agentId === agentId) && (rule.effect === null || rule.effect === effect),
  );
  const asksAbout = (rule: Rule) => {
    const { target } = rule;
    if (target === null) return true;
    // Apps don't say where they publish or change something, so it may be there.
    if (kind === 'none') return !concernsMail(rule.effect) && reachesOutside(effect);
    return unreadable || targets.some((one) => targetMatches({ target }, one, { subdomains: true }));
  };
  const ask =
    effect === 'read' ? undefined : holding.find((rule) => rule.action === 'ask' && asksAbout(rule));
  if (ask) return { ask, trust: null };
  if (kind === 'message' || unreadable || targets.length === 0) return { ask: null, trust: null };

  const covering = targets.map((one) =>
    holding.find(
      ({ action, target }) =>
        action === 'trust' &&
        target !== null &&
        // Ignore old rules for domains that have since been classified as too broad.
        !isBroadDomain(target) &&
        targetMatches({ target }, one, { subdomains: false }),
    ),
  );
  const trusting = covering.filter((rule) => rule !== undefined);
  const trusted = trusting.length === targets.length;
  return { ask: null, trust: trusted ? { rules: [...new Set(trusting)], targets } : null };
}

/** Whether a trust rule may allow such a call at all. */
export function canBeTrusted(classification: Classification): boolean {
  const asks =
    classification.blocked !== undefined ||
    classification.alwaysAsk ||
    classification.onceOnly ||
    classification.uncertain;
  return !asks && !HARD_EFFECTS.includes(classification.effect);
}

/** The targets of the rules that allowed a call, such as a whole domain instead of the call's addresses. */
export function trustLabel({ rules }: Trust): string {
  return [...new Set(rules.map(({ target }) => target))].join(', ');
}

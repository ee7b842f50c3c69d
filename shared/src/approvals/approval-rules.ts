/** The content, scope and wording of approval rules. Daemon, pages and phones share this code. */

import { HOST_NAME_MAX, isDomainName, parseUrl } from '../host-names.ts';
import { fields } from '../json.ts';
import type { Effect } from '../records/approval.ts';
import { type ApprovalRule, RULE_ACTIONS } from '../records/rules.ts';
import { cut, singleLine } from '../text.ts';
import { isBroadDomain } from './broad-domains.ts';
import { EFFECT_LABEL, HARD_EFFECTS } from './effects.ts';

/** A validated rule as entered by a person. Its target has the normalised form that is used for comparisons. */
export type RuleSpec = Pick<ApprovalRule, 'action' | 'effect' | 'target' | 'agentId' | 'note'>;

/** The reason for a refusal, as a German sentence. */
export type Refusal = { refusal: string };

const NOTE_MAX = 300;

/** Matches characters that are not part of a host name: of a path, a port, a login or blanks. */
const MORE_THAN_HOST = /[/\\?#@:\s]/;

/**
 * Returns the normalised form of a host name: in lower case, with international names in ASCII. Returns null if the
 * text isn't a host name.
 */
export function normalizeHost(raw: string): string | null {
  const text = withoutTrailingDots(raw.trim().toLowerCase());
  if (text === '' || text.length > HOST_NAME_MAX || MORE_THAN_HOST.test(text)) return null;
  const host = parseUrl(`http://${text}`)?.hostname ?? '';
  return host.length <= HOST_NAME_MAX && isDomainName(host) ? host : null;
}

function withoutTrailingDots(text: string): string {
  let end = text.length;
  while (text[end - 1] === '.') end -= 1;
  return text.slice(0, end);
}

const LOCAL_PART = /^[a-z0-9.!#$%&'*+/=?^_{|}~`-]{1,64}$/i;

/**
 * Returns the normalised form of a plain mail address. Returns null for anything else, even for an address with a name
 * beside it.
 */
export function normalizeAddress(raw: string): string | null {
  const [local = '', domain, ...more] = raw.trim().split('@');
  if (domain === undefined || more.length > 0 || !LOCAL_PART.test(local)) return null;
  const host = normalizeHost(domain);
  return host && `${local.toLowerCase()}@${host}`;
}

/** Returns the domain of an address. A domain is returned unchanged. */
export function domainOf(target: string): string {
  return target.slice(target.lastIndexOf('@') + 1);
}

/** Normalises a target that a person has typed or pasted. */
export function normalizeTarget(raw: unknown): { target: string } | Refusal {
  const typed = typeof raw === 'string' ? raw.trim().toLowerCase() : '';
  if (typed === '') return { refusal: 'Das Ziel fehlt.' };
  const host = /^https?:\/\//.test(typed) ? (parseUrl(typed)?.hostname ?? null) : typed;
  if (host === null) return { refusal: 'Das ist keine gültige Adresse.' };
  const text = host.replace(/^\*\./, '').replace(/^@/, '');
  const isAddress = text.includes('@');
  const target = isAddress ? normalizeAddress(text) : normalizeHost(text);
  if (target) return { target };
  return {
    refusal: isAddress ? 'Das ist keine gültige Mail-Adresse.' : 'Das ist keine gültige Adresse oder Domain.',
  };
}

/**
 * Whether a rule's target covers the address or page of an action. Pages on subdomains are always covered, and
 * addresses on subdomains only with `subdomains`.
 */
export function targetMatches(
  rule: { target: string },
  target: string,
  { subdomains }: { subdomains: boolean },
): boolean {
  if (rule.target.includes('@')) return target === rule.target;
  const domain = domainOf(target);
  const below = subdomains || !target.includes('@');
  return domain === rule.target || (below && domain.endsWith(`.${rule.target}`));
}

/**
 * Returns the rule as a German sentence for people. `agentName` is the name of the rule's agent, or null if that agent
 * no longer exists.
 */
export function ruleSentence(
  { action, effect, target, agentId }: Omit<RuleSpec, 'note'>,
  agentName: string | null,
): string {
  const scope = agentId ? ` Nur für ${agentName ?? 'diesen Agenten'}.` : ' Für alle deine Agenten.';
  const label = EFFECT_LABEL[effect ?? 'communicate'];
  if (action === 'trust') {
    const pages = target?.includes('@') ? '' : ' und Seiten dort';
    return `${target} ist vertraut: Mails dorthin${pages} laufen ohne Karte.${scope}`;
  }
  if (!target) return `${label} fragt dich immer, auch im Autopilot.${scope}`;
  return concernsMail(effect)
    ? `Mails an ${target} fragen dich immer, auch im Autopilot.${scope}`
    : `„${label}“ bei ${target} fragt dich immer, auch im Autopilot.${scope}`;
}

/** Whether a rule with this effect and a target is only about mails. */
export function concernsMail(effect: Effect | null): boolean {
  return effect === null || effect === 'communicate';
}

/** Returns the note about what a rule for mails doesn't cover, or null. */
export function ruleCaveat({
  action,
  effect,
  target,
}: Pick<RuleSpec, 'action' | 'effect' | 'target'>): string | null {
  if (!target) return null;
  return action === 'trust' || concernsMail(effect)
    ? 'Gilt für Mail-Apps in Norvd, nicht für Mail auf deinem Rechner oder Webmail im Browser.'
    : 'Apps sagen Norvd nicht, wo sie etwas ändern. Deshalb fragt dich jede solche Aktion.';
}

/** Whether a rule with this effect and target may have the action "trust". */
export function canTrust({ effect, target }: Pick<RuleSpec, 'effect' | 'target'>): boolean {
  return target !== null && !isBroadDomain(target) && !isHard(effect);
}

const isHard = (effect: Effect | null) => effect !== null && HARD_EFFECTS.includes(effect);

/** Validates a rule from untrusted input. `effects` are the effects that exist. */
export function checkRuleSpec(raw: unknown, effects: readonly Effect[]): { spec: RuleSpec } | Refusal {
  const values = fields(raw);
  const action = RULE_ACTIONS.find((known) => known === values.action);
  if (!action) return { refusal: 'Aktion: ask oder trust.' };
  const effect = (values.effect ?? '') === '' ? null : effects.find((known) => known === values.effect);
  if (effect === undefined) return { refusal: 'Diese Wirkung gibt es nicht.' };
  const wanted = isBlank(values.target ?? '') ? { target: null } : normalizeTarget(values.target);
  if ('refusal' in wanted) return wanted;
  const { target } = wanted;
  const refusal = action === 'ask' ? askRefusal(effect, target) : trustRefusal(effect, target);
  if (refusal) return { refusal };
  return {
    spec: {
      action,
      effect,
      target,
      agentId: (typeof values.agentId === 'string' && values.agentId.trim()) || null,
      note: typeof values.note === 'string' ? cut(singleLine(values.note), NOTE_MAX) : '',
    },
  };
}

const isBlank = (value: unknown) => typeof value === 'string' && value.trim() === '';

function askRefusal(effect: Effect | null, target: string | null): string | null {
  if (!target && !effect) return 'Nenne ein Ziel (Adresse oder Domain) oder eine Wirkung.';
  if (effect === 'read') return 'Lesen fragt nie — dafür gibt es keine Regel.';
  return effect === 'internal' && target ? '„Intern“ bleibt in Norvd und hat kein Ziel. Lass es weg.' : null;
}

function trustRefusal(effect: Effect | null, target: string | null): string | null {
  if (!target) return 'Vertrauen braucht ein Ziel (Adresse oder Domain).';
  if (isHard(effect)) return 'Bei Löschen, Geld, Rechten, Live-Systemen und Recht fragt Norvd immer.';
  return isBroadDomain(target)
    ? `Ganz ${target} zu vertrauen wäre zu weit — nimm eine genaue Adresse.`
    : null;
}

/** Whether a new rule replaces an old one because both have the same agent, effect and target. */
export function ruleClashes(
  old: Pick<RuleSpec, 'agentId' | 'effect' | 'target'>,
  next: Pick<RuleSpec, 'agentId' | 'effect' | 'target'>,
): boolean {
  return old.agentId === next.agentId && old.effect === next.effect && old.target === next.target;
}

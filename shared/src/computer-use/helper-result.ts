/** Sanitisers for the result of a helper call. Each takes any value and copies only the fields that it knows. */

import { fields } from '../json.ts';
import { cut } from '../text.ts';
import { invalidDir } from './access.ts';
import type { AccessNeed } from './settings.ts';

const EFFECTS = ['communicate', 'delete', 'money', 'modify-external'] as const;
const KINDS = ['relaunch', 'visible', 'space'] as const;

/** Bundle ids become part of grant keys, so they must not contain ":" or "|". */
const BUNDLE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/;

export type HelperContent =
  { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/jpeg' | 'image/png' };

/** A request of the helper for a card. It has stopped before an action with an effect outside the computer. */
export interface HelperApproval {
  /** A one-time id, bound to the element, key or text at the target. */
  nonce: string;
  title: string;
  effect: (typeof EFFECTS)[number];
  /** Whether the decision applies only once and must not be remembered. */
  once?: boolean;
  /** The full wording for the card, such as a whole terminal command. */
  detail?: string;
  /** The kind of a special card. Always set together with `app`. */
  kind?: (typeof KINDS)[number];
  /** The app's bundle id. */
  app?: string;
  /** Only for "relaunch": the app waits for an answer. */
  wait?: boolean;
  /** Only for "visible": the helper is certain that the app is no chat or mail app. */
  noMessaging?: boolean;
}

/** Keeps text blocks and JPEG or PNG images. */
export function safeContent(value: unknown): HelperContent[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((block): HelperContent[] => {
    const { type, text, data, mimeType } = fields(block);
    if (type === 'text' && typeof text === 'string') return [{ type, text }];
    const isImage = type === 'image' && (mimeType === 'image/jpeg' || mimeType === 'image/png');
    return isImage && typeof data === 'string' ? [{ type, data, mimeType }] : [];
  });
}

/** Validates a helper's request for access. A helper may request an app or a folder, but never a level. */
export function safeRequest(request: unknown): AccessNeed | null {
  const { kind, value } = fields(request);
  if (typeof value !== 'string' || value.trim() === '') return null;
  if (kind === 'app') return { kind, value: cut(value.trim(), 80) };
  return kind === 'dir' && value.length <= 300 && !invalidDir(value) ? { kind, value: value.trim() } : null;
}

export function safeApproval(value: unknown): HelperApproval | null {
  const given = fields(value);
  if (typeof given.nonce !== 'string' || typeof given.title !== 'string') return null;
  const approval: HelperApproval = {
    nonce: cut(given.nonce, 64),
    title: cut(given.title, 160),
    effect: EFFECTS.find((effect) => effect === given.effect) ?? 'modify-external',
    ...(isSet(given.once) && { once: true }),
    ...(typeof given.detail === 'string' && given.detail !== '' && { detail: cut(given.detail, 4000) }),
  };
  if (given.kind === undefined || given.kind === null) return approval;

  // An invalid special card is refused completely, so that it can't turn into an ordinary one.
  const kind = KINDS.find((known) => known === given.kind);
  if (!kind || typeof given.app !== 'string' || !BUNDLE_ID.test(given.app)) return null;
  return {
    ...approval,
    kind,
    app: given.app,
    ...(kind === 'relaunch' && isSet(given.wait) && { wait: true }),
    ...(kind === 'visible' && isSet(given.noMessaging) && { noMessaging: true }),
  };
}

/** The helper's note that an app came to the front, as one line of at most 200 characters. */
export function safeForeground(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  // The class matches every unit below the space: the control characters U+0000 to U+001F.
  return cut(value.replace(/[^ -\uffff]/g, ' ').trim(), 200) || undefined;
}

function isSet(flag: unknown): boolean {
  return flag === true || flag === '1';
}

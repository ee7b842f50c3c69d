/*
 * Pins down how a helper's request becomes a card and which requests may follow each other within
 * one call. The first tests compare the texts, grant keys and scopes from `targetClassification`,
 * partly through `grantFor` and `isAppOnlyApproval`, which work on its result. The last table
 * feeds `followUpCard` with the confirmed requests and the next one.
 */
import { isAppOnlyApproval } from '@norv/shared/approvals/app-only';
import type { HelperApproval } from '@norv/shared/computer-use/helper-result';
import { expect, test } from 'vitest';
import { grantFor } from '#services/approval/policy/grants.ts';
import {
  followUpCard,
  RELAUNCH_CARD_TEXT,
  SCRIPTING_APP_TEXT,
  SPACE_CARD_TEXT,
  targetClassification,
  VISIBLE_CARD_TEXT,
  VISIBLE_SESSION_TEXT,
  VISIBLE_TITLE_SUFFIX,
} from './cards.ts';

/**
 * Without a `kind`, a request takes the general path for effects at the target, not one of the
 * special cards.
 */
const request = (given: Partial<HelperApproval>): HelperApproval => ({
  nonce: 'n',
  title: 'Spotify',
  effect: 'modify-external',
  ...given,
});
const special = (
  kind: HelperApproval['kind'],
  app = 'com.spotify.client',
  more: Partial<HelperApproval> = {},
) => request({ kind, app, ...more });

// The `always` scope needs all three conditions: the helper reports `noMessaging`, and the app is
// neither a messaging nor a scripting app. Each of the last three rows breaks one of them.
test.each([
  ['an app that sends nothing', 'com.spotify.client', true, ['task', 'always']],
  ['an app that the helper is not sure of', 'com.spotify.client', false, ['task']],
  ['a mail app, whatever the helper says', 'com.apple.mail', true, ['task']],
  ['an app with scripts of its own', 'org.blenderfoundation.blender', true, ['task']],
])('operating visibly is remembered for %s', (_name, app, noMessaging, scopes) => {
  const card = targetClassification(special('visible', app, { noMessaging }), false);
  expect(card.grant).toEqual({
    key: `mcp__computer_use__open_app|visible:${app}`,
    label: 'Spotify (ohne Schutzregeln)',
    scopes,
  });
  const scripting = app.includes('blender') ? ` ${SCRIPTING_APP_TEXT}` : '';
  expect(card.preview).toEqual({ kind: 'text', text: `${VISIBLE_CARD_TEXT}${scripting}\n\nApp: ${app}` });
});

test('the special cards list everything that they allow, and two of them can be decided only where their whole text is visible', () => {
  // A title of 160 characters is exactly the limit, so it stays whole. The suffix is added after
  // cutting, so a long title cannot push the warning out.
  const visible = targetClassification(
    special('visible', 'a.b', { detail: 'Detail', title: 'x'.repeat(160) }),
    true,
  );
  expect(visible.title).toBe(`${'x'.repeat(160)} — ${VISIBLE_TITLE_SUFFIX}`);
  expect(visible.preview).toEqual({
    kind: 'text',
    text: `${VISIBLE_CARD_TEXT} ${VISIBLE_SESSION_TEXT}\n\nDetail\n\nApp: a.b`,
  });
  // The key contains `session:` because the second argument is true. In the table above it is
  // false, and the key has only the bundle id, so neither approval covers the other.
  expect(visible.grant?.key).toBe('mcp__computer_use__open_app|visible:session:a.b');

  const relaunch = targetClassification(special('relaunch', 'a.b', { detail: 'Detail' }), true);
  expect(relaunch.preview).toEqual({ kind: 'text', text: `Detail\n\n${RELAUNCH_CARD_TEXT}\n\nApp: a.b` });
  expect(relaunch.grant).toEqual({
    key: 'mcp__computer_use__open_app|relaunch:a.b',
    label: 'Spotify',
    scopes: ['once'],
  });

  const space = targetClassification(special('space', 'a.b'), true);
  expect(space).toMatchObject({ onceOnly: true, confirmLabel: 'Ist da' });
  expect(space.preview).toEqual({ kind: 'text', text: `${SPACE_CARD_TEXT}\n\nApp: a.b` });
  // The card for `space` has no grant at all, so it is the one that does not count as app-only.
  const appOnly = [visible, relaunch, space].map(({ grant }) =>
    isAppOnlyApproval({ type: 'approval', grant }),
  );
  expect(appOnly).toEqual([true, true, false]);
});

// The flag `once` narrows an effect that could otherwise be remembered. Deleting gets only `once`
// even without the flag.
test.each([
  ['communicate', false, ['once', 'task', 'always']],
  ['communicate', true, ['once']],
  ['delete', false, ['once']],
] as const)('an effect "%s" at the target (once: %s) offers %o', (effect, once, scopes) => {
  const card = targetClassification(
    request({ effect, title: 'Drückt „Senden“', ...(once && { once }) }),
    true,
  );
  // The request has no detail, so the preview falls back to the title.
  expect(card.preview).toEqual({ kind: 'text', text: 'Drückt „Senden“' });
  expect(grantFor('mcp__computer_use__click', {}, card)?.scopes).toEqual(scopes);
});

const RELAUNCH = special('relaunch');
/**
 * `wait` marks the helper's question that may follow a confirmed restart of the same app. A plain
 * restart request may not follow one.
 */
const RELAUNCH_WAIT = special('relaunch', 'com.spotify.client', { wait: true });
const VISIBLE = special('visible');
const SPACE = special('space');
const SEND = request({ effect: 'communicate' });

// Each row gives the confirmed requests, the next one and whether it may follow. In the second row
// `space` is dropped because it grants nothing, which leaves the restart, and its question fits.
// In "visible, space, space" one of two earlier requests is dropped, so the lengths 1 and 2 differ
// and a second `space` is refused.
test.each<[string, HelperApproval[], HelperApproval, boolean]>([
  ['relaunch, its question', [RELAUNCH], RELAUNCH_WAIT, true],
  ['relaunch, space, its question', [RELAUNCH, SPACE], RELAUNCH_WAIT, true],
  ['relaunch, the question of another app', [RELAUNCH], special('relaunch', 'a.b', { wait: true }), false],
  ['relaunch, visible', [RELAUNCH], VISIBLE, false],
  ['relaunch, relaunch', [RELAUNCH], RELAUNCH, false],
  ['a question, a question', [RELAUNCH_WAIT], RELAUNCH_WAIT, false],
  ['space, visible', [SPACE], VISIBLE, true],
  ['space, send', [SPACE], SEND, true],
  ['space, space', [SPACE], SPACE, false],
  ['visible, space', [VISIBLE], SPACE, true],
  ['visible, space of another app', [VISIBLE], special('space', 'a.b'), false],
  ['visible, space, space', [VISIBLE, SPACE], SPACE, false],
  ['send, space', [SEND], SPACE, false],
  ['send, send', [SEND], SEND, false],
])('in one call, %s', (_name, before, next, allowed) => {
  expect(followUpCard(before, next)).toBe(allowed);
});

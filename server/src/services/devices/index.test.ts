/*
 * Exercises the pairing of devices on a fresh test database, with a clock that stands still until
 * a test moves `now`. Most tests open an invitation, redeem it through `pair` with a request built
 * by `wish`, and then compare the service's answers with the audit log. Errors are caught by
 * `refusal` and matched with `status`, so that one assertion covers both the HTTP status and the
 * message. The service's listeners are plain fields, which the tests set before the step they want
 * to observe.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, expect, test, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { testStore } from '#db/store/testing.ts';
import { type DeviceOptions, Devices, type PairingAttempt } from './index.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/**
 * 64 lower-case hex digits, the form in which the service returns a relay key. Some tests pass it
 * in upper case to show that both spellings mean the same key.
 */
const KEY = 'ab'.repeat(32);
/**
 * Contains letters, so it can't happen to equal a random six-digit code.
 */
const WRONG = '999-not-a-code';

let store: Store;
let now: number;
let mia: string;

beforeEach(() => {
  store = testStore();
  now = Date.parse('2026-05-04T10:00:00Z');
  mia = store.addUser('Mia');
});

/** Creates the service on the database of this test. Create a second one to simulate a restart. */
function testDevices(options: DeviceOptions = {}): Devices {
  const audit = (action: string, object: string | null, data: object) =>
    store.audit('human', action, object, data, new Date(now).toISOString());
  // The clock is read through a closure, so a later change of `now` reaches services that already
  // exist. The options come last and could replace it.
  return new Devices(store.db, store.workspaces()[0]!.id, audit, { now: () => now, ...options });
}

function wish(values: Partial<PairingAttempt>): PairingAttempt {
  return {
    secret: null,
    code: null,
    name: 'Handy',
    platform: 'ios',
    pubkey: null,
    pushToken: null,
    ...values,
  };
}

/** Pairs a device that nobody has to confirm. */
function paired(devices: Devices, userId = OWNER_ID, values: Partial<PairingAttempt> = {}) {
  // `true` waives the confirmation, so this also works in services created with `confirm: true`.
  const { secret } = devices.generatePairingCode(userId, true);
  const result = devices.pair(wish({ secret, ...values }));
  if ('waiting' in result) throw new Error('Nobody has to confirm this');
  return result;
}

/**
 * Sorted by insertion instead of time, because entries written while the clock stands still have
 * the same time.
 */
function audited(action: string): { object: string | null; data: unknown }[] {
  return statement<{ object: string | null; data: string }>(
    store.db,
    'SELECT object, data FROM audit WHERE action = ? ORDER BY rowid',
  )
    .all(action)
    .map(({ object, data }) => ({ object, data: JSON.parse(data) }));
}

/**
 * A string is used as a pattern here: the default '' fits any message, a part of a message is
 * enough, and brackets have to be escaped.
 */
const status = (code: number, message: string | RegExp = '') =>
  expect.objectContaining({ status: code, message: expect.stringMatching(message) });

/** Returns the error that the operation throws, or its result if it throws none. */
function refusal(operation: () => unknown): unknown {
  try {
    // The result is wrapped because requests have a `status` of their own. An operation that
    // succeeds by mistake therefore can't look like the expected error.
    return { result: operation() };
  } catch (error) {
    return error;
  }
}

test('an invitation pairs one device, for its person, and the token is stored as a hash only', () => {
  const devices = testDevices({ longCodes: true });
  const { code } = devices.generatePairingCode(mia);
  expect(code).toMatch(/^([0-9A-HJKMNP-TV-Z]{4}-){2}[0-9A-HJKMNP-TV-Z]{4}$/);
  // Types the code as a person might: "7KQ0-ZM4A-9XS1" becomes "7kqo zm4a 9xsl". Pairing has to
  // undo the case, the separators and the mistaken letters.
  const typed = code.toLowerCase().replaceAll('-', ' ').replaceAll('0', 'o').replaceAll('1', 'l');
  const result = devices.pair(wish({ code: typed, name: 'x'.repeat(90), platform: '' }));
  const { token, device } = result as Extract<typeof result, { token: string }>;
  expect(device).toMatchObject({ name: 'x'.repeat(80), platform: 'unknown', userId: mia, push: false });
  expect(devices.check(token)).toMatchObject({ id: device.id });
  expect(JSON.stringify(statement(store.db, 'SELECT * FROM devices').all())).not.toContain(token);
  expect(audited('device.paired')).toEqual([
    {
      object: device.id,
      data: { name: device.name, platform: 'unknown', nostr: false, setup: false, first: true },
    },
  ]);
  // The code is correct, but its invitation was used up by the first pairing.
  expect(refusal(() => devices.pair(wish({ code })))).toEqual(
    status(403, /der Server mit `sudo norvd pair`\.$/),
  );
});

test('the newest five invitations stay open, besides the setup code, and each for ten minutes', () => {
  const devices = testDevices();
  devices.setSetup('ABCD-EFGH-JKMN');
  const [setup] = devices.openSecrets();
  const ordinary = Array.from({ length: 5 }, () => devices.generatePairingCode(mia).secret);
  const bound = [1, 2].map(() => devices.invitationFor(KEY, 'Mac', 'Handy', mia).secret);
  // `invitationFor` closes no older invitations, so 5 + 2 = 7 are open beside the setup code.
  expect(devices.openSecrets()).toEqual([setup, ...ordinary, ...bound]);
  const { secret: newest } = devices.generatePairingCode(mia);
  // `generatePairingCode` does enforce the limit, and invitations for a relay key count too: the
  // three oldest go, which leaves 2 + 2 + 1 = 5.
  expect(devices.openSecrets()).toEqual([setup, ...ordinary.slice(3), ...bound, newest]);
  // The relay may use only the long setup code: wrong codes are not counted there, so six digits could be guessed.
  expect(devices.openCodes()).toEqual(['ABCDEFGHJKMN']);
  // Exactly ten minutes later the invitations have already ended, while the setup code goes on.
  now += 10 * MINUTE;
  expect(devices.openSecrets()).toEqual([setup]);
  expect(refusal(() => devices.pair(wish({ secret: newest })))).toEqual(
    status(403, /der Besitzer einen neuen unter Einstellungen › Menschen .* Einstellungen › Geräte\.$/),
  );
});

test('wrong codes lock codes for everybody, while secrets still pair', () => {
  const devices = testDevices();
  const { code } = devices.generatePairingCode(OWNER_ID);
  const guess = (times: number) => {
    for (let i = 0; i < times; i++)
      expect(refusal(() => devices.pair(wish({ code: WRONG })))).toEqual(status(403));
  };
  // Wrong secrets and an empty secret with an empty code do not count as wrong codes.
  for (const wrong of ['ü'.repeat(22), 'x'.repeat(22), '']) {
    for (let i = 0; i < 5; i++)
      expect(refusal(() => devices.pair(wish({ secret: wrong, code: wrong && code })))).toEqual(status(403));
  }
  guess(4);
  // A valid code resets the count. Without that, the 4 + 4 wrong codes around it would exceed the
  // five in a row that lock.
  devices.pair(wish({ code }));
  guess(4);
  expect(devices.blocked()).toBeNull();
  // The fifth wrong code in a row is itself still refused with 403. The lock applies from the next
  // attempt.
  guess(1);
  const until = new Date(now + 15 * MINUTE);
  expect(devices.blocked()).toEqual({ until: until.toISOString() });
  expect(audited('device.pairing_blocked')).toEqual([{ object: null, data: devices.blocked() }]);

  const next = devices.generatePairingCode(OWNER_ID);
  // The lock ends at 10:15 UTC, and the message gives that as local time, two hours ahead.
  const locked = status(429, 'gesperrt bis 12:15:00.');
  expect(refusal(() => devices.pair(wish({ code: next.code })))).toEqual(locked);
  expect(devices.pair(wish({ secret: next.secret }))).toHaveProperty('token');
  now += 15 * MINUTE;
  // Needs a new invitation, since `next` was used up through its secret and is older than ten
  // minutes. The lock is over after exactly 15 minutes.
  expect(devices.pair(wish({ code: devices.generatePairingCode(OWNER_ID).code }))).toHaveProperty('token');
});

test('redeeming own valid codes between wrong ones does not prevent the lock', () => {
  const devices = testDevices();
  let guesses = 0;
  for (; guesses < 60 && !devices.blocked(); guesses++) {
    // A valid code before every fourth wrong one keeps each row at four, one short of the lock.
    if (guesses % 4 === 0) devices.pair(wish({ code: devices.generatePairingCode(mia).code }));
    expect(refusal(() => devices.pair(wish({ code: WRONG })))).toEqual(status(403));
    now += 1000;
  }
  // The lock therefore comes from a second count that valid codes don't reset. It is reached at
  // the fiftieth wrong code, here within a minute. The limit of 60 in the loop merely ends the
  // test if no lock comes.
  expect(guesses).toBe(50);
});

test('a new device waits for a decision, and asking again creates no second request', () => {
  const devices = testDevices({ confirm: true });
  const heard: string[] = [];
  devices.onRequest = ({ name }) => heard.push(name);
  // The first device needs no confirmation, because no other device could give it.
  devices.pair(wish(devices.generatePairingCode(OWNER_ID)));

  const { code } = devices.generatePairingCode(mia);
  // An empty name is replaced by "Gerät", which the request, the hint and the audit entry then
  // show.
  const browser = wish({ code, name: '' });
  const waiting = devices.pair(browser);
  // The same invitation with the same name finds the open request again, so the listener hears of
  // it once.
  expect(devices.pair(browser)).toEqual(waiting);
  const requests = devices.openRequests(mia);
  expect(requests).toEqual([expect.objectContaining({ name: 'Gerät', status: 'open', userId: mia })]);
  const { id, name, expires } = requests[0]!;
  expect(waiting).toEqual({
    waiting: true,
    request: { id, name, expires },
    hint: `Bestätige „Gerät“ auf einem schon verbundenen Gerät, oder am Server mit: sudo norvd devices approve ${id}`,
  });
  // The page was reloaded and gives another name, so there are two requests. Only one of them can be paired.
  devices.pair({ ...browser, name: 'Browser' });
  expect(heard).toEqual(['Gerät', 'Browser']);
  const [, second] = devices.openRequests(null);

  const tom = store.addUser('Tom');
  // Requests are visible to the person they are for, and null lists those of everybody. For Tom
  // the request looks as if it did not exist, hence 404 instead of 403.
  expect(devices.openRequests(tom)).toEqual([]);
  expect(refusal(() => devices.decideRequest(id, true, 'Toms Handy', tom))).toEqual(status(404));
  expect(devices.decideRequest(id, true, 'Mac', OWNER_ID)).toMatchObject({ status: 'approved' });
  // The first decision stands: a later rejection returns the approved request and writes no
  // further audit entry.
  expect(devices.decideRequest(id, false, 'Mac', null)).toMatchObject({ status: 'approved' });
  expect(audited('device.request_approved')).toEqual([{ object: id, data: { name: 'Gerät', from: 'Mac' } }]);
  // Approval alone creates no device. The browser has to ask again with the same code and name,
  // and now gets its token.
  expect(devices.pair(browser)).toMatchObject({ device: { userId: mia } });
  expect(devices.openRequests(null)).toEqual([]);
  // Pairing used up the invitation, and the second request that hung on it went with it.
  expect(refusal(() => devices.decideRequest(second!.id, true, 'Mac', null))).toEqual(status(404));
});

test('rejecting a device also ends its invitation', () => {
  const devices = testDevices({ confirm: true });
  // The first device pairs without confirmation anyway. It has to exist so that the following ones
  // must wait.
  paired(devices);
  const { code } = devices.generatePairingCode(OWNER_ID);
  devices.pair(wish({ code }));
  devices.pair(wish({ code, name: 'Another' }));
  const [request] = devices.openRequests(OWNER_ID);
  devices.decideRequest(request!.id, false, 'local', OWNER_ID);
  // The rejected device learns of the decision once it asks again. The other one, which was never
  // decided on, just finds that the code has ended.
  expect(refusal(() => devices.pair(wish({ code })))).toEqual(status(403, /abgelehnt\.$/));
  expect(devices.openRequests(OWNER_ID)).toEqual([]);
  expect(refusal(() => devices.pair(wish({ code, name: 'Another' })))).toEqual(status(403, /^Code ungültig/));
});

test('an invitation for one relay key refuses other keys, and needs no confirmation', () => {
  const devices = testDevices({ confirm: true });
  paired(devices);
  const { secret } = devices.invitationFor(KEY.toUpperCase(), 'Mac', 'Neues Handy', OWNER_ID);
  expect(audited('device.invited')).toEqual([{ object: null, data: { name: 'Neues Handy', from: 'Mac' } }]);
  for (const pubkey of [null, 'cd'.repeat(32)]) {
    // A missing key and another well-formed key are refused with 403, a malformed one below with
    // 400. None of these attempts uses up the invitation, so the right key still pairs at the end.
    expect(refusal(() => devices.pair(wish({ secret, pubkey })))).toEqual(
      status(403, /für ein anderes Gerät\.$/),
    );
  }
  expect(refusal(() => devices.pair(wish({ secret, pubkey: 'ab' })))).toEqual(status(400));
  expect(devices.pair(wish({ secret, pubkey: KEY }))).toMatchObject({ device: { pubkey: KEY } });
});

test('a removed person’s invitations and devices stop working', () => {
  const devices = testDevices();
  const { secret } = devices.generatePairingCode(mia, true);
  const phone = paired(devices, mia);
  // Removing the person from the store alone leaves the invitation and the device in place. The
  // invitation is refused when it is redeemed, and is unknown only after `forgetCodes`.
  store.removeUser(mia);
  expect(refusal(() => devices.pair(wish({ secret })))).toEqual(
    status(403, 'Diese Einladung gilt nicht mehr.'),
  );
  devices.forgetCodes(mia);
  expect(refusal(() => devices.pair(wish({ secret })))).toEqual(status(403, /^Code ungültig/));
  // The second call returns 0, because it counts the devices it revokes and none is left.
  expect([devices.revokeAllOf(mia), devices.revokeAllOf(mia)]).toEqual([1, 0]);
  expect(devices.check(phone.token)).toBeNull();
  expect(devices.countsPerUser()).toEqual(new Map());
});

test('pairing again with the same relay key replaces the old device, but only for the same person', () => {
  const devices = testDevices({ confirm: true });
  const gone: string[] = [];
  devices.onRevoked = (deviceId) => gone.push(deviceId);
  const push = 'ExponentPushToken[abcdefghijkl]';
  const phone = paired(devices, OWNER_ID, { pubkey: KEY, pushToken: push });
  const taken = status(403, /^Dieses Gerät ist noch für jemand anderen gekoppelt\./);

  const own = devices.generatePairingCode(mia);
  // This invitation would normally need a confirmation, but the key is checked first: no request
  // is created, and the invitation stays open for another try.
  expect(refusal(() => devices.pair(wish({ secret: own.secret, pubkey: KEY })))).toEqual(taken);
  expect([devices.openSecrets(), devices.openRequests(null)]).toEqual([[own.secret], []]);
  const other = paired(devices, mia);
  expect(refusal(() => devices.update(other.device.id, { pubkey: KEY, pushToken: push }))).toEqual(taken);
  // The refused key must not leave the token changed, which would silence the phone.
  expect(devices.perPushToken(push)).toMatchObject({ id: phone.device.id });
  expect(devices.perPubkey(KEY)).toMatchObject({ id: phone.device.id });
  expect(gone).toEqual([]);

  const anew = paired(devices, OWNER_ID, { pubkey: KEY.toUpperCase(), pushToken: push });
  // The old token stops working as soon as the same person pairs again with the key, here written
  // in upper case.
  expect([devices.check(phone.token), devices.perPubkey(KEY)?.id]).toEqual([null, anew.device.id]);
  const tablet = paired(devices);
  devices.update(tablet.device.id, { pubkey: KEY });
  expect(gone).toEqual([phone.device.id, anew.device.id]);
  // Reporting its own key again must not make a device replace itself, so the number of revoked
  // devices stays at two.
  devices.update(tablet.device.id, { pubkey: KEY });
  expect([devices.pubkeys(), gone.length]).toEqual([[KEY], 2]);
  // An empty key removes the stored one without revoking the device.
  expect(devices.update(tablet.device.id, { pubkey: '' })).toMatchObject({ pubkey: null, revoked: null });
});

test('a device that is paired again with its key follows its former id, also if that was revoked', () => {
  const devices = testDevices();
  const replaced: string[][] = [];
  devices.onReplaced = (...ids) => replaced.push(ids);
  const ids = [0, 1].map(() => paired(devices, OWNER_ID, { pubkey: KEY }).device.id);
  devices.revoked(ids[1] ?? '');
  paired(devices, mia, { pubkey: KEY });
  // One call, with the old id before the new one. Mia's pairing adds none, because the device that
  // had the key before belonged to the owner.
  expect(replaced).toEqual([ids]);
  devices.revokeAllOf(mia);
  ids.push(paired(devices, mia, { pubkey: KEY }).device.id);
  // Mia's first device was revoked before she paired again, and is still recognised as the
  // predecessor by its key.
  expect(replaced).toHaveLength(2);
});

test('a phone that is paired again goes on hiding the contents of its notifications', () => {
  const devices = testDevices();
  const { device } = paired(devices, mia, { pubkey: KEY });
  const { pushSettings } = devices.update(device.id, { push: { content: 'hint', quietHours: null } });
  devices.revoked(device.id);
  expect(paired(devices, mia, { pubkey: KEY }).device.pushSettings).toEqual(pushSettings);
  devices.revokeAllOf(mia);
  // The settings follow the key for the same person only. The owner starts with the default,
  // although Mia used the same phone before.
  expect(paired(devices, OWNER_ID, { pubkey: KEY }).device.pushSettings.content).toBe('short');
});

test('a push token belongs to the device that brought it last', () => {
  const devices = testDevices();
  const [first, second] = ['ExponentPushToken[abcdefghijkl]', 'ExpoPushToken[zyxwvutsrq]'];
  const old = paired(devices, mia, { pushToken: first }).device;
  // Unlike a relay key, a push token moves to the new device even if the old one belongs to
  // somebody else. The old device stays paired, but without push.
  const phone = paired(devices, OWNER_ID, { pushToken: first }).device;
  expect([devices.device(old.id)?.push, devices.perPushToken(first)?.id]).toEqual([false, phone.id]);
  // An invalid push token is dropped at pairing, but refused in an update.
  expect(paired(devices, mia, { pushToken: 'Token' }).device.push).toBe(false);
  expect(refusal(() => devices.update(phone.id, { pushToken: 'Token' }))).toEqual(
    status(400, 'pushToken muss ein Expo-Push-Token sein \\(ExponentPushToken\\[…\\]\\)'),
  );
  devices.update(phone.id, { pushToken: second });
  const onChange = vi.fn();
  devices.onChange = onChange;
  // Phones report their token at every start, mostly an unchanged one.
  devices.update(phone.id, { pushToken: second });
  expect(onChange).not.toHaveBeenCalled();
  // The spaces around the token are removed before it is stored and compared, so this takes it
  // from the owner's phone.
  devices.update(old.id, { pushToken: ` ${second} ` });
  expect(devices.withPush()).toMatchObject([
    { device: { id: old.id }, token: second, settings: { level: 'all' } },
  ]);
  expect(devices.revoked(old.id)).toMatchObject({ push: false });
  expect(devices.withPush()).toEqual([]);
});

test('an invalid push setting leaves the old value, but invalid quiet hours switch them off', () => {
  const devices = testDevices();
  const { device } = paired(devices);
  const after = (push: object) => devices.update(device.id, { push }).pushSettings;
  const night = { from: '22:00', until: '07:00' };
  expect(device.pushSettings).toEqual({ level: 'all', content: 'short', quietHours: night });
  // Each field is judged on its own: the valid level is stored, the unknown content keeps "short",
  // and the quiet hours that were not sent stay.
  expect(after({ level: 'decisions', content: 'everything' })).toEqual({
    level: 'decisions',
    content: 'short',
    quietHours: night,
  });
  // An unknown level keeps the last valid one, "decisions", and does not fall back to the default
  // "all". 23:59 is the latest time, so "24:00" makes the whole pair invalid.
  expect(after({ level: 'loud', quietHours: { from: '23:59', until: '24:00' } })).toEqual({
    level: 'decisions',
    content: 'short',
    quietHours: null,
  });
  // Just the two known fields are stored, so `x` is dropped.
  expect(after({ quietHours: { from: '00:00', until: '05:30', x: 1 } }).quietHours).toEqual({
    from: '00:00',
    until: '05:30',
  });
  expect(audited('device.push')).toHaveLength(3);
});

test('the last contact is stored at most once a minute for each route', () => {
  const devices = testDevices();
  const { token, device } = paired(devices);
  // Returns the seconds between pairing and the stored contact, with the route of that contact.
  const contact = () => {
    const { lastSeen, lastRoute } = devices.device(device.id)!;
    return [(Date.parse(lastSeen!) - Date.parse(device.created)) / 1000, lastRoute];
  };
  expect(contact()).toEqual([0, null]);
  const seen = [0, 30, 30, 59, 60].map((second, i) => {
    now = Date.parse(device.created) + second * 1000;
    devices.check(token, i === 2 ? 'nostr' : 'direct');
    return contact();
  });
  // Each route has its own minute. At 30 seconds "direct" is too early, but "nostr" is new and
  // gets stored. At 59 "direct" is still within a minute of its contact at 0, so "nostr" stays the
  // last route until 60.
  expect(seen).toEqual([
    [0, 'direct'],
    [0, 'direct'],
    [30, 'nostr'],
    [30, 'nostr'],
    [60, 'direct'],
  ]);
  // A token without its prefix of five characters, an unknown token and a missing one all give
  // null instead of an error.
  expect([token.slice(5), 'norv_x', null].map((wrong) => devices.check(wrong))).toEqual([null, null, null]);
});

test('the list is sorted by the last contact, and shows revoked devices for 30 days', () => {
  const devices = testDevices();
  const names = (userId: string | null) => devices.list(userId).map(({ name }) => name);
  const add = (name: string, userId = OWNER_ID) => paired(devices, userId, { name });
  const [mac, phone, tablet] = [add('Mac'), add('Handy'), add('Tablet', mia)];
  devices.revoked(phone.device.id);
  now += 2 * DAY;
  devices.check(tablet.token);
  devices.revoked(mac.device.id);
  add('Neu');
  now += 28 * DAY;
  // "Handy" was revoked exactly 30 days ago and is still listed; one millisecond later it is gone.
  // "Mac" was revoked two days after it and stays.
  expect(names(null)).toEqual(['Tablet', 'Neu', 'Mac', 'Handy']);
  expect(names(mia)).toEqual(['Tablet']);
  now += 1;
  expect(names(OWNER_ID)).toEqual(['Neu', 'Mac']);

  expect(devices.rename(tablet.device.id, '  iPad ')).toMatchObject({ name: 'iPad' });
  expect(refusal(() => devices.rename(tablet.device.id, ' '))).toEqual(status(400, 'Name fehlt'));
  expect(refusal(() => devices.rename(mac.device.id, 'Mac 2'))).toEqual(status(404));
  expect(refusal(() => devices.update(mac.device.id, {}))).toEqual(status(404));
  const { revoked } = devices.device(mac.device.id)!;
  // Revoking a device again keeps the time of the first revocation, although the clock has moved
  // on by 28 days.
  expect(devices.revoked(mac.device.id)).toMatchObject({ revoked });
});

test('a setup code pairs the first device and nothing after it', () => {
  const code = 'abcd-efgh-ijkl';
  const devices = testDevices({ longCodes: true, confirm: true });
  // Hyphens don't count towards the length: this code has 11 characters without them.
  expect(() => devices.setSetup('ABCD-EFGH-IJK')).toThrow('Einrichtungscode braucht mindestens 12 Zeichen');
  // The second argument is the time from which the code's age counts. At exactly one day it is
  // refused, a minute earlier it is still accepted.
  expect(devices.setSetup(code, now - DAY)).toBe(false);
  expect(devices.setSetup(code, now - DAY + MINUTE)).toBe(true);
  const [secret] = devices.openSecrets();
  const restarted = testDevices({ confirm: true });
  restarted.setSetup(code);
  // The secret is derived from the code, so a link handed out before a restart goes on working.
  expect(restarted.openSecrets()).toEqual([secret]);

  const { device } = devices.pair(wish({ code: 'ABCDEFGH1JK1' })) as ReturnType<typeof paired>;
  expect(device.userId).toBe(OWNER_ID);
  expect(refusal(() => devices.pair(wish({ code })))).toEqual(status(403));
  // A new service on the same database refuses the code too, because a device has been paired.
  expect(testDevices().setSetup(code)).toBe(false);

  const second = paired(devices).device;
  // Creates a new service for each question, so the answer has to come from the database and
  // survives a restart.
  const fresh = () => [device, second].map(({ id }) => testDevices().freshlyPairedAsFirst(id, 30 * MINUTE));
  now += 30 * MINUTE;
  // The second device is just as new but was not the first. The limit itself, exactly 30 minutes,
  // still counts as fresh.
  expect(fresh()).toEqual([true, false]);
  now += 1;
  expect(fresh()).toEqual([false, false]);
});

test('any device that pairs ends the setup code', () => {
  const devices = testDevices();
  devices.setSetup('ABCDEFGHJKMN');
  // Pairs through an ordinary invitation, not through the setup code, which is closed all the
  // same.
  paired(devices);
  expect(devices.openCodes()).toEqual([]);
});

test('listeners run after everything is stored, and one that throws does not fail the pairing', () => {
  const devices = testDevices();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const found: unknown[] = [];
  devices.onChange = () => {
    // Records what a listener sees while it runs: the device is already counted and its invitation
    // already closed. Throwing afterwards must not cost the caller the token.
    found.push([devices.activeCount(), devices.openSecrets()]);
    throw new Error('No');
  };
  expect(devices.check(paired(devices).token)).not.toBeNull();
  expect(found).toEqual([[1, []]]);
  log.mockRestore();
});

test.each(['pairs anew', 'takes over the key'])(
  'a device that is replaced when another %s loses its invitations',
  (way) => {
    const devices = testDevices();
    const pubkey = 'ab'.repeat(32);
    const { device: old } = paired(devices, OWNER_ID, { pubkey });
    // The third argument ties the invitation to the device that created it. It must end with that
    // device, or a replaced phone could still let others in.
    const spare = devices.generatePairingCode(OWNER_ID, true, old.id);
    // In the first case the key arrives with a new pairing, in the second an already paired device
    // takes it over through `update`. Both have to revoke the old device.
    if (way === 'pairs anew') paired(devices, OWNER_ID, { pubkey });
    else devices.update(paired(devices).device.id, { pubkey });
    expect(refusal(() => devices.pair(wish({ secret: spare.secret })))).toEqual(status(403));
    expect(audited('device.revoked')).toMatchObject([{ object: old.id }]);
  },
);

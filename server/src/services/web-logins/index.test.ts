/*
 * Exercises `WebLogins` on a test engine, with a fake filler in the browser's place. Changes go
 * through the public methods, and their effects are read back from the lists, the vault, the audit
 * table, the redactor and the stored wipe markers. The filler's `isRunning` decides whether a wipe
 * can succeed: switched off before a change, it keeps the marker in place for inspection, and
 * switched on again, it lets a later flush clear it.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { NEVER_REASON } from '@norv/shared/web-logins/domains';
import { WEB_LOGIN_PASSWORD_SHORT } from '@norv/shared/web-logins/records';
import { describe, expect, test } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { browserObstacle } from '#services/computers/browser-tools/obstacle.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { addLogin, FakeFiller, PASSWORD } from './testing.ts';

function scene() {
  const { engine } = testEngine();
  const { store, webLogins } = engine;
  const filler = new FakeFiller();
  webLogins.filler = filler;
  const [ada, ben] = [testAgent(store).agent.id, testAgent(store, { name: 'Ben' }).agent.id];
  // Tells two states apart: undefined if no marker is stored for this computer, and null after a
  // successful wipe has cleared one.
  const marker = (key: string) => store.readSetting(`web-login-wipe:${key}`)?.value;
  const add = (values?: object, userId?: string) => addLogin(webLogins, values, userId);
  return { ...engine, engine, filler, ada, ben, mia: store.addUser('Mia'), marker, add };
}

describe('entries', () => {
  test('are stored in normalised form, and their passwords are never shown', () => {
    const { store, vault, add, ada, ben } = scene();
    // The domain loses scheme, `www`, path and capitals. Of the three extra hosts one remains,
    // because the first repeats the domain and the other two are the same host. The address loses
    // its user info, and the repeated agent is dropped while the order stays.
    const entry = add({
      domain: 'https://www.Example.com/login',
      username: ' ada ',
      extraHosts: ['example.com', 'Konto.example', 'www.konto.example'],
      loginUrl: ' https://ich:pw@id.konto.example/a?b ',
      agentIds: [ben, ada, ben],
    });
    expect(entry).toEqual({
      ...{ id: expect.stringMatching(/^wlg_/), domain: 'example.com', username: 'ada', level: 'free' },
      ...{ extraHosts: ['konto.example'], loginUrl: 'https://id.konto.example/a?b', agentIds: [ben, ada] },
      ...{ lastUsed: null, created: entry.created, updated: entry.created },
    });
    expect(vault.list(OWNER_ID)).toEqual([]);
    // Searches the bytes of the whole database for the password's end, so that a hint made of its
    // last characters would be found as well as the full text.
    expect(store.db.serialize().includes(PASSWORD.slice(-6))).toBe(false);
    expect(store.db.prepare('SELECT hint FROM secret_versions').pluck().all()).toEqual(['…']);
  });

  test('a refused entry changes nothing', () => {
    const { store, vault, add, mia } = scene();
    add({ domain: 'schon.example' });
    const hidden = testAgent(store, { name: 'Geheim', visibility: 'private' }, mia).agent.id;
    const archived = testAgent(store, { name: 'Alt' }).agent.id;
    store.archiveAgent(archived);
    // Without this, rows that refer to the agent could block the change of its id. The change
    // gives the id of the CEO to an agent that exists, so that its 404 does not merely come from a
    // missing row.
    store.db.pragma('foreign_keys = OFF');
    store.db.prepare('UPDATE agents SET id = ? WHERE name = ?').run(CEO_ID, 'Ben');
    const noDomain = 'Das ist keine gültige Domain (z. B. example.com).';
    // Each case spoils one field, so the order in which `create` checks the fields does not decide
    // which message appears.
    const refusals: [object, number, string][] = [
      [{ domain: 'github.io' }, 400, noDomain],
      [{ domain: ['example.com'] }, 400, noDomain],
      [{ domain: 'paypal.co.uk' }, 422, NEVER_REASON],
      [{ domain: 'meine-bank.example' }, 422, NEVER_REASON],
      [{ domain: 'www.schon.example' }, 409, 'Für schon.example gibt es schon einen Web-Login.'],
      [{ extraHosts: ['dkb.de'] }, 422, NEVER_REASON],
      [{ extraHosts: ['a b'] }, 400, '„a b“ ist keine gültige Domain.'],
      [{ extraHosts: [{ toString: 1 }] }, 400, '„…“ ist keine gültige Domain.'],
      [{ extraHosts: [...'abcdef'].map((name) => `${name}.example`) }, 400, 'Höchstens 5 weitere Domains.'],
      [{ loginUrl: 'example.com' }, 400, 'Die Login-Adresse ist keine gültige Adresse.'],
      [{ loginUrl: 'http://example.com' }, 400, 'Die Login-Adresse muss mit https:// beginnen.'],
      [{ loginUrl: 'https://pay.example.com./' }, 422, NEVER_REASON],
      [
        { loginUrl: 'https://example.com@boese.example' },
        400,
        'Die Login-Adresse muss auf example.com oder einer der weiteren Domains liegen.',
      ],
      [{ username: {} }, 400, 'Benutzername fehlt'],
      [{ username: 'a\nb' }, 400, 'Benutzername ist ungültig.'],
      [{ level: 'never' }, 400, 'Stufe: „Frei“ oder „Mit Freigabe“.'],
      ...[hidden, archived, CEO_ID, 'agt_x', {}].map((agent): [object, number, string] => [
        { agentIds: [agent] },
        404,
        'Norvd nicht gefunden',
      ]),
      [{ password: 123456789 }, 400, 'Passwort fehlt'],
      [{ password: '1234567\n' }, 400, WEB_LOGIN_PASSWORD_SHORT],
      [{ password: 'x'.repeat(16_001) }, 400, 'Wert ist zu lang (max. 16 000 Zeichen)'],
    ];
    for (const [values, status, message] of refusals) {
      expect(() => add(values), message).toThrow(new HttpError(status, message));
    }
    // The one remaining value is the password of `schon.example`; no refused entry has left a
    // secret behind.
    expect(vault.plainValues(null)).toHaveLength(1);
    const actions = store.db.prepare("SELECT action FROM audit WHERE action LIKE 'web_login%'").pluck().all();
    // The two refusals are `paypal.co.uk` and `meine-bank.example`. Only a refused main domain is
    // audited; `dkb.de` as an extra host and the `pay.example.com` address fail in `checkHosts`,
    // which writes no such record here.
    expect(actions).toEqual(['web_login.created', 'web_login.refused', 'web_login.refused']);
  });

  test('the owner sees only metadata of a member’s entry, and only in the list', () => {
    const { webLogins, add, ada, mia } = scene();
    // Both entries have the same domain, which is allowed because duplicates are looked up per
    // person.
    const [own, hers] = [add(), add({ agentIds: [ada] }, mia)];
    const meta = { id: hers.id, domain: 'example.com', level: 'free', agentCount: 1, lastUsed: null };
    expect(webLogins.list(OWNER_ID)).toEqual({
      mine: [own],
      others: [{ ...meta, ownerUserId: mia, ownerName: 'Mia' }],
    });
    expect(webLogins.list(mia)).toEqual({ mine: [hers], others: [] });
    // Even the owner gets the same 404 as for an unknown id, because `#mine` compares the entry's
    // person and makes no exception.
    for (const operation of [
      () => webLogins.log(hers.id, OWNER_ID),
      () => webLogins.update(OWNER_ID, hers.id, {}),
      () => webLogins.setPassword(OWNER_ID, hers.id, PASSWORD),
      () => webLogins.remove(OWNER_ID, hers.id),
    ]) {
      expect(operation).toThrow(new HttpError(404, 'Web-Login nicht gefunden'));
    }
  });

  test('an update keeps missing fields, and checks the stored address against the new hosts', () => {
    const { webLogins, add, ada } = scene();
    const entry = add({ extraHosts: ['konto.example'], loginUrl: 'https://konto.example/', agentIds: [ada] });
    const update = (body: Record<string, unknown>) => webLogins.update(OWNER_ID, entry.id, body);
    // The new domain is ignored without an error, since `update` never reads that field.
    expect(update({ level: 'approval', domain: 'anders.example' })).toEqual({
      ...entry,
      level: 'approval',
      updated: expect.any(String),
    });
    // The stored address is on `konto.example`, so it no longer fits once that host is removed.
    // The check throws before anything is written, which is why the host is still there in the
    // next update.
    expect(() => update({ extraHosts: [] })).toThrow('Die Login-Adresse muss auf');
    // Null clears the address, whereas a missing field would keep it: the default in `update`
    // applies only to undefined.
    expect(update({ loginUrl: null })).toMatchObject({ loginUrl: null, extraHosts: ['konto.example'] });
  });

  test('the current Basic value is masked after every change, but only for its person', () => {
    const { webLogins, redactor, vault, add, mia } = scene();
    const masked = (value: string, userId: string | null = OWNER_ID) =>
      redactor.text(btoa(value), userId) === '•••';
    // Asking before the entry exists also makes the redactor read its values early, so a list that
    // is not renewed after `add` would fail the next check.
    expect(masked(`ada:${PASSWORD}`)).toBe(false);
    const { id } = add({ username: 'ada' });
    // Null stands for all persons and therefore masks the value. The empty id must not be treated
    // like null, so it matches nobody.
    expect([OWNER_ID, null, mia, ''].map((userId) => masked(`ada:${PASSWORD}`, userId))).toEqual([
      true,
      true,
      false,
      false,
    ]);
    webLogins.update(OWNER_ID, id, { username: 'eva' });
    expect(masked(`eva:${PASSWORD}`)).toBe(true);
    webLogins.setPassword(OWNER_ID, id, 'ganz neues Wort');
    expect(masked('eva:ganz neues Wort')).toBe(true);
    webLogins.remove(OWNER_ID, id);
    expect([vault.plainValues(null), webLogins.list(OWNER_ID).mine]).toEqual([[], []]);
  });
});

describe('session wipes', () => {
  test('the marker is stored together with the change, and stays until a wipe succeeds', async () => {
    const { webLogins, filler, add, marker, ada, ben } = scene();
    const values = { extraHosts: ['konto.example'], loginUrl: 'https://id.konto.example:8443/' };
    const { id } = add({ ...values, agentIds: [ada, ben] });
    // The hosts come from the entry as it was before the update. The login host appears with and
    // without its port, because a port makes it a different origin when stored data is cleared.
    const hosts = ['example.com', 'konto.example', 'id.konto.example', 'id.konto.example:8443'];
    // Must precede the update, because a change can start a wipe by itself and the marker would
    // then be gone before it is read.
    filler.isRunning = false;
    webLogins.update(OWNER_ID, id, { agentIds: [ben], extraHosts: [], loginUrl: '' });
    // Ben keeps his unlock and the user name is unchanged, so only Ada's computer gets a marker.
    expect([marker(ada), marker(ben)]).toEqual([JSON.stringify(hosts), undefined]);
    await webLogins.flushWipes(ada);
    expect(marker(ada)).toBe(JSON.stringify(hosts));

    filler.isRunning = true;
    // Two flushes at the same time must share one wipe, hence the single record in `wiped`.
    await Promise.all([webLogins.flushWipes(ada), webLogins.flushWipes(ada)]);
    expect([filler.wiped, marker(ada)]).toEqual([[[ada, hosts]], null]);
  });

  test('a new user name ends the session of the old account, and nothing else does for an unlocked agent', () => {
    const { webLogins, filler, add, marker, ada } = scene();
    const { id, username } = add({ agentIds: [ada] });
    filler.isRunning = false;
    // Sends the same user name again, which counts as no change of account even though the field
    // is present.
    webLogins.update(OWNER_ID, id, { username, level: 'approval', agentIds: [ada] });
    expect(marker(ada)).toBeUndefined();
    webLogins.update(OWNER_ID, id, { username: 'einkauf@post.example' });
    expect(marker(ada)).toBe('["example.com"]');
  });

  // The second case queues the very host that is being wiped. It must stay queued, since the
  // running wipe may already have passed the data of the newer session.
  test.each(['zwei.example', 'example.com'])(
    '%s, queued during a wipe, is not cleared with it',
    async (domain) => {
      const { webLogins, filler, add, marker, ada } = scene();
      const first = add({ agentIds: [ada] });
      filler.duringWipe = async () => {
        // Moves the rest into a later microtask, so that the nested `add` and `remove` do not run
        // inside the synchronous call that started the wipe.
        await Promise.resolve();
        filler.isRunning = false;
        // Adding `example.com` again is possible only because the first entry is already deleted;
        // otherwise this would be a 409.
        webLogins.remove(OWNER_ID, add({ domain, agentIds: [ada] }).id);
      };
      webLogins.remove(OWNER_ID, first.id);
      await webLogins.flushWipes(ada);
      expect([filler.wiped, marker(ada)]).toEqual([[[ada, ['example.com']]], JSON.stringify([domain])]);
    },
  );

  test('a browser call that waited for the screen first runs the pending wipe', async () => {
    const { engine, webLogins, filler, add, marker, ada } = scene();
    const computer = new FakeComputers();
    // Changes the engine object itself, because `browserObstacle` receives that one and the scene
    // holds only a copy of its fields.
    Object.assign(engine, { computer });
    computer.takeOver(ada, OWNER_ID);
    filler.isRunning = false;
    webLogins.remove(OWNER_ID, add({ agentIds: [ada] }).id);
    // Uses up the attempt that the removal started while the browser is off. The later wipe can
    // then only come from `browserObstacle`.
    await webLogins.flushWipes(ada);
    filler.isRunning = true;
    const call = { key: ada, runId: '', tool: '', signal: new AbortController().signal };
    expect(await browserObstacle(engine, call, async () => null)).toBeNull();
    expect(marker(ada)).toBeNull();
  });

  test('a private agent keeps only the logins of its person, and an archived one keeps none', async () => {
    const { webLogins, filler, add, ada, mia } = scene();
    const [own, hers] = [add({ agentIds: [ada] }), add({ agentIds: [ada] }, mia)];
    const unlocks = () => [webLogins.get(own.id, OWNER_ID).agentIds, webLogins.get(hers.id, mia).agentIds];
    webLogins.forgetAgent(ada, OWNER_ID);
    expect(unlocks()).toEqual([[ada], []]);
    webLogins.forgetAgent(ada);
    expect(unlocks()).toEqual([[], []]);
    // The wipes start without a flush and nobody awaits them, hence the polling. Mia's login
    // belongs to the computer `agent.person`, the owner's to the plain agent id.
    await expect.poll(() => filler.wiped.map(([key]) => key)).toEqual([`${ada}.${mia}`, ada]);
  });

  test('removing a person deletes their entries and leaves no marker', async () => {
    const { webLogins, vault, filler, add, marker, ada, mia } = scene();
    const own = add();
    add({ agentIds: [ada], password: 'Mias Passwort' }, mia);
    filler.isRunning = false;
    webLogins.removeOwner(mia);
    await webLogins.flushWipes(`${ada}.${mia}`);
    expect(webLogins.list(OWNER_ID)).toEqual({ mine: [own], others: [] });
    // Mia's different password shows whose secret survived. Undefined, not null, means that no
    // marker row is left; with the browser off, a queued wipe would still be visible here.
    expect([vault.plainValues(null), marker(`${ada}.${mia}`)]).toEqual([[PASSWORD], undefined]);
  });
});

/*
 * Exercises the way of a skill from a pasted source to the library: the source is parsed, the
 * repository cloned and searched, the chosen folders imported, and later commits fetched as
 * updates. The owner's tests run against fake repositories that are reached through stubbed
 * environment variables. The member's test puts a script in place of git and reads its log, and
 * the time limit is tested with a local server that stays silent. A check hands out a token that
 * one import uses up, so the order of calls within a test matters. Several tests end by looking
 * for clone folders left behind.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { delimiter, join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import {
  createSkillRepositories,
  type SkillRepositories,
  skillMd,
} from '../../../../../test/fakes/services/skill-repositories.ts';
import { readSkill, saveSkill, skillDetails, skillLibrary } from '../library.ts';
import { put, testFolder, testSkills } from '../testing.ts';
import { RepositoryMoved } from './index.ts';
import { git } from './run.ts';
import { checkGitUrl, gitSource, sourceLink, splitLocation } from './source.ts';

const MIA = 'usr_mia';

/**
 * The members' home folder lies beside the clones and is permanent, so it does not count as a
 * leftover.
 */
const clonesIn = (root: string) => readdirSync(join(root, 'clones')).filter((name) => name !== 'home');

describe('repositories of the owner', () => {
  let repositories: SkillRepositories;
  beforeEach(() => {
    repositories = createSkillRepositories();
    // Must happen before a test starts git, and is undone after each test because every test gets
    // repositories of its own.
    for (const [name, value] of Object.entries(repositories.env)) vi.stubEnv(name, value);
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    repositories.remove();
  });

  it('are listed, imported, checked for a newer commit and updated', async () => {
    // `push` returns the new commit, which later expectations compare with. The fixture holds a
    // skill twice, a folder name with `#`, a linked folder, a linked `SKILL.md` and one without a
    // header.
    const first = repositories.push('acme/skills', {
      'skills/x/SKILL.md': skillMd('x'),
      'skills/x/run.sh': { script: 'ls' },
      '.claude/skills/x/SKILL.md': skillMd('x'),
      'skills/c#/SKILL.md': skillMd('c'),
      'skills/etc': { link: '/etc' },
      'skills/broken/SKILL.md': 'ohne Kopf',
      'skills/linked/SKILL.md': { link: '/etc/hostname' },
    });
    const { skills, root } = testSkills();
    const check = await skills.checkGit('acme/skills', null, OWNER_ID);
    expect(check).toMatchObject({ url: 'https://github.com/acme/skills', commit: first, branch: 'main' });
    // The linked folder `skills/etc` is not listed at all, while a linked `SKILL.md` is listed
    // with the same error as a missing header. Errors are cut to 21 characters, enough to tell
    // them apart.
    expect(check.finds.map(({ path, trust, error }) => [path, trust, error?.slice(0, 21) ?? null])).toEqual([
      ['skills/c#', 'markdown_only', null],
      ['skills/broken', 'markdown_only', 'SKILL.md braucht eine'],
      ['skills/linked', 'markdown_only', 'SKILL.md braucht eine'],
      ['skills/x', 'scripts', null],
      ['.claude/skills/x', 'markdown_only', null],
    ]);
    // Finds with an error are left out, and so is the second copy of `x` under `.claude`.
    expect(check.preselection).toEqual(['skills/c#', 'skills/x']);

    // The clone belongs to the owner, so another person gets 410. That failed attempt must leave
    // the token valid, because the owner uses it next.
    await expect(skills.gitImport(check.token, check.preselection, MIA)).rejects.toMatchObject({
      status: 410,
    });
    // `./skills/x/` and `skills/x` name the same folder. The `#` in `c#` stays as it is in the
    // stored location but is escaped as `%23` in the link.
    const [c, x] = await skills.gitImport(check.token, ['skills/c#', './skills/x/', 'skills/x'], OWNER_ID);
    expect(c).toMatchObject({
      sourceLocation: 'https://github.com/acme/skills#skills/c#',
      sourceLink: `https://github.com/acme/skills/tree/${first}/skills/c%23`,
    });
    expect(x).toMatchObject({ slug: 'x', files: 2, sourceRef: first, sourceBranch: 'main' });
    // The import above took the token out of the registry, so it cannot serve a second one.
    await expect(skills.gitImport(check.token, ['skills/x'], OWNER_ID)).rejects.toMatchObject({
      status: 410,
    });

    expect(await skills.checkUpdate(c!.id)).toEqual({ current: true, commit: first, new: null });
    const second = repositories.push('acme/skills', { 'skills/c#/SKILL.md': skillMd('c', '', 'Neu') });
    expect(await skills.checkUpdate(c!.id)).toEqual({ current: false, commit: first, new: second });
    // The check also stores the newer commit with the skill; the update then clears it.
    expect(readSkill(skills, c!.id).updateCommit).toBe(second);
    expect(await skills.update(c!.id)).toMatchObject({ revision: 2, sourceRef: second, updateCommit: null });
    expect(skillDetails(skills, c!.id).current?.note).toBe(`Aktualisiert auf ${second.slice(0, 7)}`);
    expect(readSkill(skills, c!.id).locallyModified).toBe(false);
    // An update counts as the repository's own state, so only a later edit by hand marks the skill
    // as modified.
    expect(saveSkill(skills, c!.id, { skillMd: skillMd('c', '', 'Eigenes') }).locallyModified).toBe(true);
    // The second commit did not touch `x`. Its source moves on to that commit, but no new revision
    // is made.
    expect(await skills.update(x!.id)).toMatchObject({ revision: 1, sourceRef: second });

    // `null` removes the folder from the repository, so the next update finds no skill at the
    // stored path.
    repositories.push('acme/skills', { 'skills/x': null });
    await expect(skills.update(x!.id)).rejects.toThrow('Den Skill „skills/x“ gibt es im Repo nicht mehr.');
    expect(clonesIn(root)).toEqual([]);
  });

  it('are imported from exactly the commit that was shown', async () => {
    const shown = repositories.push('acme/one', { 'SKILL.md': skillMd('one') });
    const { skills, root } = testSkills();
    expect(await skills.inspectSkillsSh('acme/one/one', OWNER_ID)).toMatchObject({
      ...{ name: 'one', files: 1, commit: shown, location: 'https://github.com/acme/one#.' },
    });
    // The repository moves on between showing and importing. Passing the shown commit must then
    // refuse the import, or a person would get content they have not seen.
    repositories.push('acme/one', { 'SKILL.md': skillMd('one', '', 'Neu') });
    await expect(skills.skillsShImport('acme/one/one', null, OWNER_ID, shown)).rejects.toThrow(
      RepositoryMoved,
    );
    await expect(skills.skillsShImport('acme/one/two', OWNER_ID)).rejects.toThrow(
      'Im Repo gibt es keinen Skill „two“.',
    );
    await expect(skills.skillsShImport('acme/one', OWNER_ID)).rejects.toThrow('Format: owner/repo/skill');
    // None of the refused imports may leave a skill behind.
    expect(skillLibrary(skills, OWNER_ID)).toEqual([]);
    // Removing a clone from the registry starts the deletion without waiting for it, so the folder
    // may outlast the call for a moment.
    await vi.waitFor(() => expect(clonesIn(root)).toEqual([]));
  });

  it('keep a person’s copy apart from the team’s', async () => {
    repositories.push('acme/one', { 'SKILL.md': skillMd('one') });
    const { skills } = testSkills();
    // The first person is the one the copy is for, with `null` for the whole team; the second is
    // the one who imports.
    const importFor = async (userId: string | null) =>
      (await skills.skillsShImport('acme/one/one', userId, OWNER_ID))[0]!;
    const own = await importFor(OWNER_ID);
    const team = await importFor(null);
    expect([own.userId, team.userId]).toEqual([OWNER_ID, null]);
    repositories.push('acme/one', { 'SKILL.md': skillMd('one', '', 'Neu') });
    // Importing again updates the copy with the same owner, so the id stays and the revision
    // rises. The team's copy is untouched until its own update in the next step.
    expect(await importFor(OWNER_ID)).toMatchObject({ id: own.id, revision: 2 });
    expect(await skills.update(team.id)).toMatchObject({ id: team.id, revision: 2 });
    // Mia has no copy of her own, so her import meets the team's copy, which she may not update.
    await expect(importFor(MIA)).rejects.toThrow('Teamweiter Skill — aktualisiert nur der Besitzer.');
  });

  it('are refused when they are empty or too large, and a third clone displaces the first', async () => {
    const { skills, root } = testSkills();
    repositories.push('acme/empty', {});
    // 60 MiB of zeros compress to almost nothing, so the clone succeeds and the limit on the
    // checked-out size refuses it. The random bytes in the next repository do not compress, so
    // there the clone itself fails.
    repositories.push('acme/large', { 'SKILL.md': skillMd('a'), data: Buffer.alloc(60 * 1024 * 1024) });
    repositories.push('acme/noise', { data: randomBytes(52 * 1024 * 1024) });
    repositories.push('acme/one', { 'SKILL.md': skillMd('one') });
    // Returns an expectation without a matcher, so each use must add one and await it.
    const refused = (repository: string) => expect(skills.checkGit(repository, null, OWNER_ID)).rejects;
    await refused('acme/empty').toMatchObject({ status: 422 });
    await refused('acme/large').toThrow('Repo ist zu groß (ausgecheckt max. 50 MB).');
    await refused('acme/noise').toThrow('Klonen fehlgeschlagen: Repo zu groß (eine Datei über 50 MB)');
    // The message must not show git's internal connection option to the person.
    await refused('acme/missing').toThrow(/^Klonen fehlgeschlagen: (?!.*curloptResolve)/);
    expect(clonesIn(root)).toEqual([]);

    // Each person keeps two clones, so the third check removes the first and its token gives 410.
    // The two remaining tokens serve one attempt each.
    const tokens = [];
    for (let i = 0; i < 3; i++) tokens.push((await skills.checkGit('acme/one', 'main', OWNER_ID)).token);
    await expect(skills.gitImport(tokens[0]!, ['.'], OWNER_ID)).rejects.toMatchObject({ status: 410 });
    // `home` really exists beside the clone, so this path would lead to a folder if it were
    // followed.
    await expect(skills.gitImport(tokens[1]!, ['../home'], OWNER_ID)).rejects.toThrow(
      'Pfad außerhalb: ../home',
    );
    expect(await skills.gitImport(tokens[2]!, [''], OWNER_ID)).toMatchObject([{ slug: 'one' }]);
  });
});

describe('git for a member', () => {
  it('runs with an empty home folder, without the daemon user’s variables, and connects only to checked addresses', async () => {
    const folder = testFolder();
    const log = join(folder, 'log');
    // Stands in for git: it logs the arguments and environment of each call and prints just enough
    // for a check to succeed. `--version` exits before the log, so it is not counted. The
    // `abbrev-ref` pattern must come before `rev-parse`, since one call can contain both and the
    // first match wins.
    put(
      join(folder, 'bin', 'git'),
      `#!/bin/sh
case "$*" in --version) echo git version 2.40.1; exit;; esac
{ echo "ARGS $*"; env; } >> ${log}
case "$*" in
  *ls-tree*) printf '100644 blob x 5\\tSKILL.md\\0';;
  *abbrev-ref*) echo main;;
  *rev-parse*) echo ${'a'.repeat(40)};;
esac
`,
      0o755,
    );
    // The script's folder comes first so that it hides the real git. The rest of the path stays,
    // because the script itself needs `env`.
    vi.stubEnv('PATH', `${join(folder, 'bin')}${delimiter}${process.env.PATH}`);
    // This variable and `NETRC` are set only so that the test can see them missing from the
    // member's calls.
    vi.stubEnv('GIT_CONFIG_COUNT', '0');
    vi.stubEnv('NETRC', '/root/.netrc');
    onTestFinished(() => void vi.unstubAllEnvs());
    // A host that is not listed resolves to no address, as `gone.example` does below.
    const addresses: Record<string, string[]> = {
      'git.example': ['93.184.215.14', '2606:2800::1'],
      'inside.example': ['10.0.0.5'],
    };
    const { skills, root } = testSkills({ resolveAll: async (host) => addresses[host] ?? [] });

    await skills.checkGit('https://git.example/x.git', null, MIA);
    // Splitting leaves an empty piece before the first call, which `slice` drops.
    const calls = readFileSync(log, 'utf8')
      .split(/^ARGS /m)
      .slice(1);
    expect(calls).toHaveLength(5);
    for (const call of calls) {
      // Pins the host to the addresses that were checked, so that a second name lookup cannot lead
      // the connection elsewhere. IPv6 addresses need the brackets.
      expect(call).toContain('-c http.curloptResolve=git.example:443:93.184.215.14,[2606:2800::1]');
      expect(call).toContain('-c http.followRedirects=false -c protocol.allow=never');
      // The line breaks on both sides make sure that the whole value of `HOME` is compared.
      expect(call).toContain(`\nHOME=${join(root, 'clones', 'home')}\n`);
      expect(call).not.toMatch(/^(?:NETRC|GIT_CONFIG_COUNT)=/m);
    }
    expect(readdirSync(join(root, 'clones', 'home'))).toEqual([]);

    const check = (url: string) => skills.checkGit(url, null, MIA);
    await expect(check('https://inside.example/x')).rejects.toMatchObject({ status: 403 });
    await expect(check('https://127.0.0.1/x')).rejects.toMatchObject({ status: 403 });
    await expect(check('https://gone.example/x')).rejects.toThrow('gone.example lässt sich nicht auflösen');
    // Six pieces are the empty one and the five calls from before, so the refused hosts added no
    // call to the log.
    expect(readFileSync(log, 'utf8').split(/^ARGS /m)).toHaveLength(6);
  });
});

it('a server that never answers ends git and its helpers at the time limit', async () => {
  // Accepts connections but sends nothing, so git waits for the TLS handshake. Port 0 lets the
  // system choose a free port, which also makes the URL specific to this run.
  const server = createServer(() => {}).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await new Promise((listening) => server.once('listening', listening));
  const { port } = server.address() as { port: number };
  const url = `https://127.0.0.1:${port}/x`;
  // Finds processes by the URL in their command line, which covers git's helpers as well as git.
  // It reads `/proc`, so it needs Linux.
  const running = () =>
    readdirSync('/proc').filter((pid) => {
      const file = `/proc/${pid}/cmdline`;
      try {
        return /^\d+$/.test(pid) && existsSync(file) && readFileSync(file, 'utf8').includes(url);
      } catch {
        // A process may end between the listing and the read; it then counts as not running.
        return false;
      }
    });
  const answer = git(['ls-remote', '--', url], 'Remote nicht erreichbar', null, { timeoutMs: 1500 });
  // The expectation is attached before the polling below, so that the rejection is never
  // unhandled. The limit of 1500 ms appears in the message as whole seconds.
  const refused = expect(answer).rejects.toThrow('Remote nicht erreichbar: Zeitlimit (2 s)');
  // More than one process shows that a helper is running too. The wait must end before the limit
  // of 1500 ms, after which there is nothing left to see.
  await vi.waitFor(() => expect(running().length).toBeGreaterThan(1), 1400);
  await refused;
  await vi.waitFor(() => expect(running()).toEqual([]));
});

describe('the source that a person pastes', () => {
  const REPO = 'https://github.com/acme/skills';
  it.each([
    ['acme/skills.git', null, { url: REPO, ref: null, path: null, skill: null }],
    ['acme/skills/pdf', ' v1 ', { url: REPO, ref: 'v1', path: null, skill: 'pdf' }],
    ['https://skills.sh/acme/skills/pdf', null, { url: REPO, ref: null, path: null, skill: 'pdf' }],
    [`git+${REPO}.git`, null, { url: REPO, ref: null, path: null, skill: null }],
    [
      'https://mia:x@www.github.com/acme/skills/issues',
      null,
      { url: REPO, ref: null, path: null, skill: null },
    ],
    [`${REPO}/blob/main/skills/x/SKILL.md`, null, { url: REPO, ref: 'main', path: 'skills/x', skill: null }],
    [`${REPO}/tree/main`, 'dev', { url: REPO, ref: 'dev', path: null, skill: null }],
    [
      'https://git.example/a.git#x',
      null,
      { url: 'https://git.example/a.git', ref: null, path: null, skill: null },
    ],
  ])('%s', (input, ref, source) => {
    expect(gitSource(input, ref)).toEqual(source);
  });

  // Branch and path are checked after decoding: `%24(x)` becomes `$(x)`, and `a%2F..%2Fb` becomes
  // `a/../b`. A branch that begins with a hyphen could be read by git as an option. On hosts other
  // than GitHub, credentials are refused and not dropped.
  it.each([
    ['https://git.example/a b', null, 'Git-URL ungültig (kein \\, keine Leer- oder Steuerzeichen).'],
    [
      'https://git.example\\@evil.example/',
      null,
      'Git-URL ungültig (kein \\, keine Leer- oder Steuerzeichen).',
    ],
    ['acme/skills', '--upload-pack=x;', 'Branch/Tag ungültig.'],
    [`${REPO}/tree/%24(x)/a`, null, 'Branch/Tag ungültig.'],
    [`${REPO}/tree/main/a%2F..%2Fb`, null, 'Pfad ungültig.'],
    [`${REPO}/%zz`, null, 'Git-Quelle ungültig — https-Link, GitHub-Link oder owner/repo[/skill].'],
    ['http://git.example/a', null, 'Nur https-Git-URLs.'],
    ['file:///etc', null, 'Nur https-Git-URLs.'],
    ['https://mia:x@git.example/a', null, 'Keine Zugangsdaten in der URL.'],
  ])('%s is refused', (input, ref, message) => {
    expect(() => gitSource(input, ref)).toThrow(message);
  });

  // `checkGitUrl` drops the fragment `#b`, so a checked address contains no `#` and the first one
  // in a location ends it. Later ones belong to the folder, as in `c#/d`.
  it('keeps address and folder apart at the first "#"', () => {
    expect(splitLocation(`${checkGitUrl('https://git.example/a#b')}#c#/d`)).toEqual({
      url: 'https://git.example/a',
      path: 'c#/d',
    });
    // The folder `.` means the root and adds nothing to the link. Without a commit the link uses
    // the branch, whose slash stays unescaped.
    const skill = { sourceType: 'git', sourceLocation: `${REPO}#.`, sourceRef: null } as const;
    expect(sourceLink({ ...skill, sourceBranch: 'a/b' })).toBe(`${REPO}/tree/a/b`);
  });
});

/*
 * Checks what a run folder holds after an agent's skills are written into it, using real files and
 * links in a test folder. `scene` sets up the agent and the folders, `add` creates and assigns a
 * skill, and `write` runs `materialize` and returns the names of the loaded skills. Texts meant
 * for the task's timeline collect in `notices`, so a test can check both the result and the reason
 * for a gap.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { skillMd } from '../../../../test/fakes/services/skill-repositories.ts';
import { setAgentSkill } from './assign.ts';
import { createSkill, saveSkill, setSkillShared, skillDetails } from './library.ts';
import { put, testSkills } from './testing.ts';

/** An agent with a run folder, below a mount root that containers can write. */
function scene() {
  // `materialize` also prints each notice as a warning, which would clutter the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { skills, store, root } = testSkills();
  const { id: agent } = testAgent(store).agent;
  // The run folder lies below the anchor, while the trash folder sits beside it, where a container
  // could not reach it.
  const anchor = join(root, 'work');
  const runDir = join(anchor, 'tasks', 'tsk_1');
  mkdirSync(runDir, { recursive: true });
  const notices: string[] = [];
  return {
    ...{ skills, agent, root, anchor, runDir, notices },
    // The first file must be the `SKILL.md`, because the skill is created from its content before
    // the whole list is saved.
    add(files: { path: string; content: string; executable?: boolean }[], person = OWNER_ID) {
      const { id } = createSkill(skills, { skillMd: files[0]!.content }, person);
      saveSkill(skills, id, { files });
      // No version is passed, so the assignment follows the skill's current version.
      setAgentSkill(skills, agent, id, true);
      return id;
    },
    write: (harness: 'claude' | 'codex' | 'grok', person = OWNER_ID) =>
      skills.materialize(agent, runDir, harness, person, {
        anchor,
        trash: join(root, '.trash'),
        notice: (text) => notices.push(text),
      }),
  };
}

/**
 * Both extra keys are missing from the safe list, so the filtered text must equal a plain
 * `skillMd('Bericht')`.
 */
const RIGHTS = skillMd('Bericht', 'allowed-tools: Bash\nhooks:\n  Stop: rm\n');

test('Claude gets only safe keys, Codex the file as it is, and a link is removed without its target', () => {
  const { add, write, runDir, root } = scene();
  add([
    { path: 'SKILL.md', content: RIGHTS },
    { path: 'skill.md', content: RIGHTS },
    { path: 'tools/run.sh', content: 'ls', executable: true },
  ]);
  // The link's target contains a `skills` folder. If cleanup followed `.agents` and removed
  // `.agents/skills`, the file `mine` would be lost.
  const marked = join(root, 'marked');
  put(join(marked, 'skills', 'mine'), 'bleibt');
  symlinkSync(marked, join(runDir, '.agents'));
  for (const name of [
    'CLAUDE.md',
    '.mcp.json',
    '.claude/settings.json',
    '.norv-skills/skills/old/SKILL.md',
  ]) {
    put(join(runDir, name), 'x');
  }

  expect(write('claude')).toHaveLength(1);
  const claude = join(runDir, '.norv-skills', 'skills', 'bericht');
  expect(readFileSync(join(claude, 'SKILL.md'), 'utf8')).toBe(skillMd('Bericht'));
  expect(readdirSync(claude).sort()).toEqual(['SKILL.md', 'tools']);
  // The mask drops the file type bits and leaves the permissions.
  expect(lstatSync(join(claude, 'tools/run.sh')).mode & 0o777).toBe(0o755);
  expect(readFileSync(join(runDir, '.norv-skills/.claude-plugin/plugin.json'), 'utf8')).toBe(
    '{"name":"norv","version":"1.0.0","description":"Skills des Agenten"}',
  );
  expect(readdirSync(runDir)).toEqual(['.norv-skills']);
  expect(readFileSync(join(marked, 'skills', 'mine'), 'utf8')).toBe('bleibt');

  // This second run uses the same folder, so the Claude plugin folder from the first must
  // disappear. The name `Bericht` differs from the slug `bericht`, hence the added folder.
  expect(write('codex')).toEqual(['Bericht (Ordner `bericht`)']);
  expect(readFileSync(join(runDir, '.agents/skills/bericht/SKILL.md'), 'utf8')).toBe(RIGHTS);
  expect(existsSync(join(runDir, '.norv-skills'))).toBe(false);
});

test('an agent loads the pinned version, and a round only team skills', () => {
  const { skills, agent, add, write, runDir, notices } = scene();
  const own = add([{ path: 'SKILL.md', content: skillMd('b') }]);
  // The angle brackets and the line separator show how an awkward name is made harmless for a
  // prompt.
  const team = add([{ path: 'SKILL.md', content: skillMd('a <x>\u2028') }]);
  setSkillShared(skills, team, true, OWNER_ID);
  const pinned = saveSkill(skills, own, { skillMd: skillMd('b', '', 'Zwei') });
  // Versions come newest first, so index 0 is `Zwei`. Saving `Drei` afterwards changes the current
  // version but not the pinned one.
  setAgentSkill(skills, agent, own, true, skillDetails(skills, own).versions[0]!.id);
  saveSkill(skills, own, { skillMd: skillMd('b', '', 'Drei') });

  // Revision 2 shows that creating and then saving the same content in `add` left a single
  // revision.
  expect(pinned.revision).toBe(2);
  expect(write('grok')).toEqual(['a ‹x› (Ordner `a-x`)', 'b']);
  expect(readFileSync(join(runDir, '.grok/skills/b/SKILL.md'), 'utf8')).toBe(skillMd('b', '', 'Zwei'));
  // `cht_round` matches no skill's user, so only the team skill remains.
  expect(write('claude', 'cht_round')).toEqual(['a ‹x› (Ordner `a-x`)']);
  expect(skills.pluginCalls(agent, 'cht_round')).toEqual(['a ‹x› (Aufruf `norv:a-x`)']);
  expect(notices).toEqual([]);
});

test('a skill that cannot be written completely is left out', () => {
  const { add, write, runDir, notices } = scene();
  const text = (path: string, name: string) => ({ path, content: skillMd(name) });
  // `x` cannot be both a file and a folder.
  add([text('SKILL.md', 'a'), text('x', 'a'), text('x/y', 'a')]);
  add([text('SKILL.md', 'b')]);
  expect(write('claude')).toEqual(['b']);
  expect(notices).toEqual(['Skill a nicht verfügbar (Verknüpfung im Laufordner) — dieser Lauf ohne ihn.']);
  expect(existsSync(join(runDir, '.norv-skills/skills/a/SKILL.md'))).toBe(false);
});

test('if a folder cannot be cleaned or written, no skills are loaded, and the task shows why', () => {
  const { add, write, runDir, root, notices } = scene();
  add([{ path: 'SKILL.md', content: skillMd('a') }]);
  // A file in place of the trash folder prevents its creation.
  put(join(root, '.trash'), 'x');
  // Cleanup fails before any skill is written, so the list and the run folder both stay empty.
  expect(write('claude')).toEqual([]);
  expect(notices.pop()).toMatch(
    /^Skills nicht verfügbar: Aufräumen im Laufordner gescheitert \(.+\) — dieser/,
  );
  expect(readdirSync(runDir)).toEqual([]);
});

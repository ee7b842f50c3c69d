/** Skills on the running daemon: versions, and what a task finds in its run folder. */

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { GitCheck, Skill, SkillVersion } from '@norv/shared/records/skills';
import { expect, onTestFinished, test } from 'vitest';
import { createSkillRepositories, skillMd } from '../fakes/services/skill-repositories.ts';
import { delegateStep } from '../fakes/steps.ts';
import { hire } from './requests.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';

interface Detail {
  current: SkillVersion;
  versions: SkillVersion[];
}

test('a skill is changed and restored, and a task loads the version to which its agent is pinned', async () => {
  const daemon = await startDaemon({ env: WITH_COMMAND_LINE });
  const ask = async <T>(method: string, path: string, body?: unknown) => {
    const answer = await daemon.api<T>(method, path, body);
    expect(answer.status, path).toBe(200);
    return answer.body;
  };
  const text = (words: string) => skillMd('bericht', 'allowed-tools: Bash\n', words);
  const { id } = await ask<Skill>('POST', '/api/skills', { skillMd: text('Eins') });
  await ask('PUT', `/api/skills/${id}`, { skillMd: text('Zwei') });
  await ask('PUT', `/api/skills/${id}`, { skillMd: text('Drei') });
  const { versions } = await ask<Detail>('GET', `/api/skills/${id}`);
  await ask('POST', `/api/skills/${id}/restore`, { versionId: versions[2]?.id });
  const { current } = await ask<Detail>('GET', `/api/skills/${id}`);
  expect([current.revision, current.files[0]?.content]).toEqual([4, text('Eins')]);

  const { agent } = await hire(daemon, 'Paula');
  const { chat } = await hire(daemon, 'Ben');
  await ask('PUT', `/api/agents/${agent.id}/skills/${id}`, { active: true, versionId: versions[1]?.id });
  const order = delegateStep('Paula', 'Post', '#say Fertig');
  await ask('POST', `/api/chats/${chat.id}/messages`, { text: order });
  const tasks = join(daemon.dataDir, 'work', agent.id, 'tasks');
  const written = () => {
    const [task = ''] = existsSync(tasks) ? readdirSync(tasks) : [];
    const file = join(tasks, task, '.norv-skills/skills/bericht/SKILL.md');
    return existsSync(file) ? readFileSync(file, 'utf8') : null;
  };
  await expect.poll(written).toBe(skillMd('bericht', '', 'Zwei'));
});

test('a repository that is too large is refused while the daemon goes on answering', async () => {
  const repositories = createSkillRepositories();
  onTestFinished(() => repositories.remove());
  repositories.push('acme/large', { 'SKILL.md': skillMd('a'), data: Buffer.alloc(60 * 1024 * 1024) });
  const files = Array.from({ length: 10_000 }, (_, i) => [`folders/${i}/a`, ''] as const);
  repositories.push('acme/many', { 'x/SKILL.md': skillMd('a'), ...Object.fromEntries(files) });
  const daemon = await startDaemon({ env: repositories.env });
  const check = (url: string) => daemon.api<GitCheck>('POST', '/api/skills/import/git/check', { url });

  let isDone = false;
  const checks = Promise.all([check('acme/large'), check('acme/many')]).finally(() => {
    isDone = true;
  });
  let slowestMs = 0;
  while (!isDone) {
    const begun = performance.now();
    expect((await daemon.api('GET', '/api/health')).status).toBe(200);
    slowestMs = Math.max(slowestMs, performance.now() - begun);
  }
  const [large, many] = await checks;
  expect([large.status, large.body]).toEqual([413, { error: 'Repo ist zu groß (ausgecheckt max. 50 MB).' }]);
  expect(many.body.preselection).toEqual(['x']);
  expect(slowestMs).toBeLessThan(1000);
  const clones = readdirSync(join(daemon.dataDir, '.tmp-skill-git')).filter((name) => name !== 'home');
  expect(clones).toHaveLength(1);
});

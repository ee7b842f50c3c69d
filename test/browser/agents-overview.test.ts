/** The team as a list, as a network and as an organisation chart. */
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import type { Locator, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { ok } from '../daemon/requests.ts';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { FakeComputers } from '../fakes/computers.ts';
import { startWithPeople } from '../fakes/people.ts';
import { openPage, startWithPage } from './support/page.ts';

const TEAM = 30;

type Box = NonNullable<Awaited<ReturnType<Locator['boundingBox']>>>;

async function start() {
  const daemon = await startWithPage();
  const departments: string[] = [];
  for (const name of ['Büro', 'Reisen', 'Einkauf']) {
    departments.push((await ok<Department>(daemon, 'POST', '/api/departments', { name })).id);
  }
  for (let index = 1; index <= TEAM; index += 1) {
    const { agent } = await ok<{ agent: Agent }>(daemon, 'POST', '/api/agents', {
      ...{ name: `Agent ${index}`, role: index === 7 ? 'Bucht Züge' : 'Hilft' },
    });
    const departmentId = departments[index % 4] ?? null;
    await ok(daemon, 'PATCH', `/api/agents/${agent.id}`, { departmentId });
  }
  const page = await openPage(`${daemon.url}/#/agents`);
  await page.getByRole('link', { name: /^Agent 30/ }).waitFor();
  return page;
}

const view = (page: Page, name: string) => page.getByRole('radio', { name, exact: true }).click();
function isInside(inner: Box, outer: Box): boolean {
  const isBeyond =
    inner.x + inner.width > outer.x + outer.width || inner.y + inner.height > outer.y + outer.height;
  return inner.x >= outer.x && inner.y >= outer.y && !isBeyond;
}

const address = (page: Page) => new URL(page.url()).hash;

test('the network shows the whole team, follows the pointer and the keyboard, and tells a drag from a click', async () => {
  const page = await start();
  await view(page, 'Netz');
  const node = (name: string) => page.getByRole('button', { name, exact: true });
  await node('Agent 30').waitFor();
  const stage = await page.getByRole('group', { name: 'Netz' }).boundingBox();
  if (!stage) throw new Error('The network is not shown');
  for (let index = 1; index <= TEAM; index += 1) {
    const box = await node(`Agent ${index}`).boundingBox();
    expect(box && isInside(box, stage), `Agent ${index} in ${JSON.stringify(box)}`).toBe(true);
  }

  await page.getByRole('textbox', { name: 'Agent im Netz suchen' }).fill('züge');
  await expect.poll(() => page.locator('button[data-dim]').count()).toBe(TEAM);
  expect(await node('Agent 7').getAttribute('data-marked')).toBe('');
  await page.getByRole('textbox', { name: 'Agent im Netz suchen' }).fill('');

  const center = async () => {
    const box = await node('Agent 7').boundingBox();
    return { x: (box?.x ?? 0) + (box?.width ?? 0) / 2, y: (box?.y ?? 0) + (box?.height ?? 0) / 2 };
  };
  const from = await center();
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(from.x + 60, from.y + 60, { steps: 6 });
  await page.mouse.up();
  expect(address(page)).toBe('#/agents');

  await node('Agent 7').focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.getByText(/^unterstellt: CEO$/).waitFor();

  // A department lead that is set in the organisation chart becomes its agents' superior in the network.
  await view(page, 'Organigramm');
  await page
    .getByRole('button', { name: /Leitung festlegen/ })
    .first()
    .click();
  await page.getByRole('menuitemcheckbox', { name: 'Agent 4', exact: true }).click();
  await page.getByRole('img', { name: 'Leitung' }).first().waitFor();
  const card = page.getByTitle('Profil von Agent 8');
  const box = await card.boundingBox();
  await page.mouse.move((box?.x ?? 0) + 10, (box?.y ?? 0) + 10);
  await page.mouse.down();
  await page.mouse.move((box?.x ?? 0) + 80, (box?.y ?? 0) + 60, { steps: 6 });
  await page.mouse.up();
  expect(address(page)).toBe('#/agents');

  await view(page, 'Netz');
  await node('Agent 8').focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.getByText('unterstellt: Agent 4').waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Agent 8', exact: true }).waitFor();
});

test('only the owner is asked for the login for containers, and only until it is stored', async () => {
  const { engine, url, mia } = await startWithPeople({
    with: { computer: new FakeComputers() },
    server: {
      webDir: join(inject('installation'), 'web/dist'),
      runtimeStatus: () => ({ name: 'claude-cli', ready: true }),
    },
  });
  testAgent(engine.store, { name: 'Ada' });
  const extraHTTPHeaders = { ...FROM_OUTSIDE, authorization: `Bearer ${mia.token}` };
  const [page, member] = [
    await openPage(`${url}/#/agents`),
    await openPage(`${url}/#/agents`, { extraHTTPHeaders }),
  ];
  const title = 'Agenten laufen noch auf deinem Mac';
  const token = page.getByLabel('Claude-Token', { exact: true });
  await token.fill('falsch');
  await token.press('Enter');
  await page.getByText('Das sieht nicht nach einem Token').waitFor();
  expect(await token.inputValue()).toBe('falsch');
  await member.getByText('in deinem Team').waitFor();
  expect(await member.getByText(title).count()).toBe(0);

  await token.fill(` sk-ant-oat01-${'a'.repeat(40)} `);
  await token.press('Enter');
  await page.getByText(title).waitFor({ state: 'detached' });
});

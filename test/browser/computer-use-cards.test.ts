/** The cards on which a person lends their own computer, at the end of a task's chat. */

import { expect, inject, test } from 'vitest';
import { startMacTask, startOnMac } from '../daemon/own-mac.ts';
import type { Card } from '../fakes/helper.ts';
import { openPage, SIZES } from './support/page.ts';

const BLENDER = { app: 'org.blenderfoundation.blender', effect: 'modify-external' } as const;
const CARDS: Card[] = [
  {
    ...BLENDER,
    kind: 'relaunch',
    title: 'Blender mit Bedienungshilfen neu starten',
    detail: 'Blender ist gerade in Benutzung, das Fenster „Wohnzimmer-Entwurf_final_v3.blend“ ist offen.',
  },
  { ...BLENDER, kind: 'space', title: 'Blender liegt auf einem anderen Schreibtisch' },
  { ...BLENDER, kind: 'relaunch', wait: true, title: 'Blender wartet auf eine Antwort von dir' },
];

test('a person reads the whole text of an access card before its button, on a phone and in both themes', async () => {
  const { daemon, helper } = await startOnMac({ NORV_ROOT: inject('installation') });
  const open = '#tool mcp__computer_use__open_app {"app":"Blender"}';
  const access = { computerUse: 'operate', computerUseApps: [] };
  const task = await startMacTask(daemon, access, open, open);
  const visible: Card = { ...BLENDER, kind: 'visible', title: 'Blender sichtbar bedienen' };
  helper.stopBefore(...CARDS, visible);

  const page = await openPage(`${daemon.url}/#/chats/${task.chat.id}`, { viewport: SIZES.phone });
  // The labels are matched by position with the cards that `nextCard` returns, so a change in the
  // order of `CARDS` needs the same change here. A label is also the start of the button's name,
  // and `Für` decides the scope of the approval at the end of the loop.
  const buttons = ['Für', 'Erlauben', 'Ist da', 'Erlauben', 'Für'];
  for (const [index, label] of buttons.entries()) {
    const { id, card } = await task.nextCard();
    // The check also narrows the type, so that `card.preview.text` can be read below.
    if (card?.type !== 'approval' || card.preview.kind !== 'text') throw new Error('No approval with a text');
    const shown = page.locator('[data-card]').filter({ hasText: card.title }).last();
    const button = shown.getByRole('button', { name: new RegExp(`^${label}`) }).first();
    await button.waitFor();
    for (const colorScheme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme });
      if (process.env.PICTURES)
        await shown.screenshot({ path: `${process.env.PICTURES}/${index}-${colorScheme}.png` });
    }
    // The pictures need another window size. The phone size has to come back afterwards, because
    // the text checks and the next card are meant for a phone.
    if (process.env.PICTURES) {
      await page.setViewportSize(SIZES.desktop);
      await shown.screenshot({ path: `${process.env.PICTURES}/${index}-desktop.png` });
      await page.screenshot({ path: `${process.env.PICTURES}/${index}-page.png` });
      await page.setViewportSize(SIZES.phone);
    }
    // The first 60 characters are enough to find the element. Its full text is then compared, so a
    // text that is cut off after them still fails.
    const text = shown.getByText(card.preview.text.slice(0, 60));
    expect(await text.evaluate((element) => element.closest('[data-clamped]'))).toBeNull();
    expect(await text.innerText()).toBe(card.preview.text);
    expect(await shown.getByRole('button', { name: 'Ändern' }).count()).toBe(0);
    // The decision goes straight to the daemon instead of through the button. It lets the task go
    // on, so that the next round gets its card.
    await daemon.api('POST', `/api/messages/${id}/approve`, { scope: label === 'Für' ? 'task' : 'once' });
  }
});

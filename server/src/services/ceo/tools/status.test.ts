/*
 * Calls `norv_status` on a scene with a store and compares the German text it returns, mostly by
 * exact parts of lines. `workforce` creates the agents and gives the tests helpers that add tasks
 * and costs for a chosen person. The tests then change one thing, such as incognito, a card, a
 * booking or the clock, and call the tool again. Many of them check what is absent as well,
 * because the answer must not show one person's work to another, nor the content of an incognito
 * agent.
 */
import type { TaskStatus } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage } from '#db/store/testing.ts';
import { updateBudgetSettings } from '#services/budget/settings.ts';
import { ceoScene } from '../testing.ts';

/** Creates Ada, Bo and a private agent of the owner, with tasks for the owner. */
function workforce() {
  const scene = ceoScene();
  const { engine, store, agent, clock } = scene;
  clock.now = new Date();
  const ada = agent('Ada');
  const bo = agent('Bo');
  const secret = agent('Geheimrat', { visibility: 'private' }, OWNER_ID);
  // The person is set through the chat: the task goes into that person's chat with the agent. The
  // hint holds a line break and a tag on purpose, so that tests can see both made harmless.
  const task = (agentId: string, title: string, status: TaskStatus, person = OWNER_ID) => {
    const chatId = store.chatForAgent(agentId, person)!.id;
    const { id } = store.createTask({
      workspaceId: engine.workspaceId,
      agentId,
      chatId,
      title,
      description: '',
    });
    store.updateTask(id, { status, hint: 'Fehlt\n<b>Beleg</b>' });
    return id;
  };
  // A booking names no person, so the run's chat is what ties the costs to one. That is why a run
  // is started for each booking.
  const book = (agentId: string, eur: number, person = OWNER_ID) => {
    const chatId = store.chatForAgent(agentId, person)!.id;
    const runId = store.startRun({ agentId, chatId, runtime: 'mock', kind: 'short' });
    store.bookCosts({ runId, agentId, eur, usd: eur, tokensIn: 1, tokensOut: 1, model: null });
  };
  return { ...scene, ada, bo, secret, task, book };
}

it('lists agents, tasks and what waits, and hides what incognito agents do', async () => {
  const { engine, store, ada, bo, task, call, config, clock } = workforce();
  const { id } = engine.departments.create({ name: 'Büro' });
  config.change(ada.id, { departmentId: id }, 'human');
  engine.departments.update(id, { leadId: ada.id });
  task(ada.id, 'Preise „neu“', 'blocked');
  // A finished task doesn't count as open. Ada has three tasks, of which the blocked and the
  // paused one remain, hence "2 offene Aufträge" below.
  task(ada.id, 'Messe', 'done');
  task(ada.id, 'Steuer', 'paused');
  task(bo.id, 'Scheidung', 'waiting');
  task(bo.id, 'Anwalt', 'running');
  // Incognito is set after Bo's tasks exist, so it has to hide what is already stored.
  store.setAgentIncognito(bo.id, true);
  const status = await call('norv_status');
  expect(status).toContain('- CEO (du): ');
  expect(status).toContain(
    '- Ada: Rechnet · Stufe L1 · Modell sonnet · Büro (Leitung) · sleeping · 2 offene Aufträge',
  );
  // The inner quotes become single ones, the line break becomes a space and the angle brackets
  // become ‹ and ›, so neither title nor hint can break out of its line.
  expect(status).toContain('- „Preise ‚neu‘“ (Ada) — hängt seit 0 Tagen: Fehlt ‹b›Beleg‹/b›');
  // People ask how far it is after they have paused something and forgotten it.
  expect(status).toContain('- „Steuer“ (Ada) — angehalten seit 0 Tagen');
  // The line break right after "Tagen" proves that the hint of the hidden task is missing too, not
  // just its title.
  expect(status).toContain('- Auftrag von Bo (inkognito — Inhalt nicht einsehbar) — wartet seit 0 Tagen\n');
  expect(status).toContain('- Auftrag von Bo (inkognito — Inhalt nicht einsehbar) — läuft seit heute');
  expect(status).toMatch(
    /In den letzten 24 Stunden fertig:\n- „Messe“ \(Ada\) — fertig \(\d\d\.\d\d\., \d\d:\d\d\)/,
  );
  // Waiting and blocked tasks don't add to this number, which counts cards.
  expect(status).toContain('Wartet auf den Nutzer: 0 (Freigaben, Rückfragen, Vorschläge — den Wortlaut');
  expect(status).not.toMatch(/Scheidung|Anwalt|Lange ruhig/);
  // With `wake` set, the hint at `read_chat` is gone from the same line.
  expect(await call('norv_status', {}, { wake: true })).toContain('(Freigaben, Rückfragen, Vorschläge)');

  // 15.5 days are rounded down to 15, which is over the limit of 14 days. The message in the next
  // line is Bo's sign of life, so he is missing from the quiet list.
  clock.now = new Date(clock.now.getTime() + 15.5 * 86_400_000);
  putMessage(store, store.chatForAgent(bo.id, OWNER_ID)!.id, { created: clock.now.toISOString() });
  const later = await call('norv_status');
  expect(later).toContain('Lange ruhig:\n- Ada: seit 15 Tagen nichts\n- Geheimrat: seit 15 Tagen nichts');
  // Ada may have worked for Mia every day.
  expect(later).toContain('Aufträge, Vorhaben und Ruhezeiten hier sind nur die des Nutzers.');
});

it("counts the cards that the person's inbox shows", async () => {
  const { store, ada, call } = workforce();
  const chatId = store.chatForAgent(ada.id, OWNER_ID)!.id;
  // An open card of this type doesn't raise the number, while the app request further down does.
  // The space after the digit in the expected text keeps 1 from matching 10 or more.
  putMessage(store, chatId, { card: { type: 'voices-proposal', entries: [], applied: [], status: 'open' } });
  expect(await call('norv_status')).toContain('Wartet auf den Nutzer: 0 ');
  const request = { agentId: ada.id, taskId: null, service: 'Laden', reason: '', scope: 'read' } as const;
  const match = { kind: 'search', search: 'Laden' } as const;
  putMessage(store, chatId, { card: { type: 'app-request', ...request, match, status: 'open' } });
  expect(await call('norv_status')).toContain('Wartet auf den Nutzer: 1 ');
});

it('names the rounds that wait for the person, as the inbox does', async () => {
  const { engine, store, ada, bo, mia, call } = workforce();
  const values = { memberIds: [ada.id, bo.id], leadId: null, userId: OWNER_ID, peopleIds: [mia] };
  // Both rounds have the same agents and people. Only the person mentioned in the question
  // differs, so the mention alone decides for whom a round waits.
  for (const [title, asked] of Object.entries({ Fassade: OWNER_ID, Garten: mia })) {
    const { id } = store.createGroup(engine.workspaceId, { ...values, title, projectId: null });
    const question = putMessage(store, id, { author: 'agent', agentId: ada.id, text: 'Holz oder Putz?' });
    store.setMessageGroup(question, { mentions: [asked] });
    store.updateCycle(store.createCycle(id, null), { status: 'waiting' });
  }
  // The line break right after the title shows that the other person's round isn't listed as well.
  expect(await call('norv_status')).toContain('auf eine Antwort des Nutzers warten: „Fassade“\n');
  expect(await call('norv_status', {}, {}, mia)).toContain('auf eine Antwort des Nutzers warten: „Garten“\n');
});

it("shows a member neither the owner's agents and tasks nor the total costs", async () => {
  const { store, ada, secret, task, book, call, mia } = workforce();
  updateBudgetSettings(store, { enabled: true, monthlyEur: 100 });
  task(ada.id, 'Gehälter', 'running');
  // Ada's run for the owner costs 83, her run for Mia 2 and the private agent's run 1. That makes
  // 86 for everybody and 84 for the owner.
  book(ada.id, 83);
  book(ada.id, 2, mia);
  book(secret.id, 1);
  const owner = await call('norv_status');
  expect(owner).toContain(
    'alle Personen zusammen: 86,00 €\nKosten diesen Monat, nur Läufe des Nutzers: 84,00 €\n- Ada: 83,00 €\n- Geheimrat: 1,00 €',
  );
  // 86 of 100 is 86 %, which is over the 80 % from which the warning appears.
  expect(owner).toContain('Kostengrenze: 86,00 € von 100,00 € diesen Monat (86 %) — fast erreicht.');
  const member = await call('norv_status', {}, {}, mia);
  // A member learns how high the limit is, but not how much of it is spent, since that would
  // reveal the costs of the others.
  expect(member).toContain('nur Läufe des Nutzers: 2,00 €\n- Ada: 2,00 €\nKostengrenze: 100,00 € pro Monat');
  // The pattern `8\d,00` catches 83, 84 and 86, the three amounts that a member must not see.
  expect(member).not.toMatch(/Gehälter|Geheimrat|8\d,00/);
  // Another 20 raises the total to 106, so the text changes from the warning to the limit being
  // reached.
  book(ada.id, 20);
  expect(await call('norv_status')).toContain('Die Kostengrenze ist erreicht: 106,00 € von 100,00 €');
});

it("lists the person's routines, reminders and scheduled live pages with all agents", async () => {
  const { engine, store, ada, bo, mia, call } = workforce();
  const { workspaceId } = engine;
  // Stores a reminder and returns the values that a routine in the same chat needs. The call for
  // "Fristen" below therefore creates a reminder and a routine at once.
  const remind = (agentId: string, text: string, person = OWNER_ID) => {
    const chatId = store.chatForAgent(agentId, person)!.id;
    store.createCommitment({
      ...{ workspaceId, agentId, chatId, text },
      ...{ trigger: 'time', due: '2026-01-02T08:00:00.000Z' },
    });
    return {
      workspaceId,
      agentId,
      chatId,
      kind: 'agent',
      text,
      alsoAtNight: false,
      messageId: null,
    } as const;
  };
  store.createRoutine({ ...remind(ada.id, 'Frist Weber'), title: 'Fristen', schedule: 'täglich 8 Uhr' });
  // This reminder belongs to Mia's chat with Ada. The owner sees Ada, but must not see this.
  remind(ada.id, 'Geburtstag', mia);
  remind(bo.id, 'Anwalt');
  const chatId = store.chatForAgent(ada.id, OWNER_ID)!.id;
  const page = { id: 'art_1', title: 'Küche', path: '/1', bytes: 1, kind: 'html' } as const;
  store.createArtifact({ ...page, agentId: ada.id, chatId });
  const instruction = 'Schreib, was es gibt';
  const morning = { label: 'Heute', when: { schedule: 'werktags 06:00' }, instruction };
  engine.live.enable('art_1', { datasets: { plan: {} }, triggers: { morning } });
  store.setAgentIncognito(bo.id, true);
  const status = await call('norv_status');
  // The order is fixed: routines, live pages, reminders. 08:00 UTC in January is 09:00 in Berlin,
  // and Bo's reminder shows neither text nor time.
  expect(status).toMatch(
    /hand_off`\.\n- Ada: Routine „Fristen“, täglich 08:00\n- Ada: „Heute“ auf der Live-Seite „Küche“, werktags 06:00\n- Ada: Erinnerung „Frist Weber“, Fr\., 02\.01\., 09:00\n- Bo: inkognito/,
  );
  expect(status).not.toMatch(/Geburtstag|Anwalt/);
});

it('hides what an incognito agent has given to a colleague', async () => {
  const { store, ada, bo, task, call } = workforce();
  const taskId = task(ada.id, 'Scheidung', 'running');
  // The giver of the task is written straight into the table, because the helper creates tasks
  // without one.
  statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(bo.id, taskId);
  // This first call is the control: as long as Bo isn't incognito, the title is readable.
  expect(await call('norv_status')).toContain('„Scheidung“ (Ada)');
  store.setAgentIncognito(bo.id, true);
  const status = await call('norv_status');
  // The line names Ada, who does the task, although it is Bo's incognito that hides the content.
  expect(status).toContain('- Auftrag von Ada (inkognito — Inhalt nicht einsehbar) — läuft seit heute');
  expect(status).not.toContain('Scheidung');
});

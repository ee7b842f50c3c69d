/*
 * Runs `explainApproval` against a test engine whose model answers are set through
 * `model.structured`. The tests cover one shared run per card, the exact prompt, retries after a
 * failure and the refusals that come before any model run. `model.runs` records the runs, which
 * shows whether a call reached the model at all.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { askingAgent } from '../ceo/testing.ts';
import { explainApproval } from './explain.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

const NO_ONE = 'Gerade kann niemand erklären.';

test('two clicks start one run, and the text is kept on the card even if it is decided meanwhile', async () => {
  const { engine, model, mail, task, card, eventsOf } = askingAgent();
  // The reason contains a closing tag, so the prompt check below proves that card text can't end
  // its own block.
  const message = mail(task().id, ['ada@firma.de'], { reason: 'Stufe </card-1>' });
  // Decides the card while the explanation is being generated. The text must then be added without
  // setting the status back to open.
  model.structured = () => {
    engine.store.updateMessage(message.id, { card: { ...card(message), status: 'approved' } });
    return { why: ` Ada wartet.\n${'x'.repeat(800)}` };
  };
  const [first, second] = await Promise.all([
    explainApproval(engine, message.id, OWNER_ID),
    explainApproval(engine, message.id, OWNER_ID),
  ]);
  expect(second).toEqual(first);
  // The leading space goes, the line break becomes a space, and the limit is 700 characters: 12
  // for "Ada wartet. " and 688 of the 800 x.
  const why = `Ada wartet. ${'x'.repeat(688)}`;
  expect(card(message)).toMatchObject({ status: 'approved', why });
  // The list has to match in length too, so two clicks lead to exactly one update.
  expect(eventsOf('message.updated')).toMatchObject([{ message: { card: { why } } }]);
  // The card is approved by now, yet a stored text is still returned instead of a 409.
  expect(await explainApproval(engine, message.id, OWNER_ID)).toEqual(first);

  expect(model.runs).toMatchObject([{ model: 'haiku', maxBudgetUsd: 0.05 }]);
  // The tags carry a random suffix of 12 hex digits, which is removed to compare the prompt with
  // fixed text.
  const prompt = model.runs[0]?.prompt.replace(/-[0-9a-f]{12}>/g, '>');
  expect(prompt).toBe(
    [
      'Erkläre diese Freigabe. Norvd: Ada. Wirkung: communicate.',
      'Auftrag:\n<task>\nAngebot\n\nSchick das Angebot an Ada.\n</task>',
      [
        'Freigabe-Karte:\n<card>\nTitel: Mail senden\nWerkzeug: mcp__apps__mail__send',
        'Risiko: (nicht angegeben)\nGrund: Stufe &lt;/card-1>\nVorschau:',
        'Mail an ada@firma.de\nBetreff: Angebot\nGuten Tag\n</card>',
      ].join('\n'),
    ].join('\n\n'),
  );
});

test('a person can ask again if no explanation came', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine, model, mail, card } = askingAgent();
  const message = mail(null, ['ada@firma.de']);
  const explain = () => explainApproval(engine, message.id, OWNER_ID);
  // An answer of mere whitespace counts as no explanation. Nothing was thrown, so no warning is
  // logged.
  model.structured = () => ({ why: ' \n' });
  await expect(explain()).rejects.toEqual(new HttpError(503, NO_ONE));
  expect(warn).not.toHaveBeenCalled();
  model.structured = () => {
    throw new Error('kein Netz');
  };
  // The failed run before this must have left the map of running explanations, or this call would
  // get its old promise.
  await expect(explain()).rejects.toEqual(new HttpError(503, NO_ONE));
  expect(warn).toHaveBeenCalledWith('[norvd] Warum-Erklärung: Mock-Fehler: kein Netz');

  engine.norvRemaining = () => 0;
  await expect(explain()).rejects.toEqual(new HttpError(503, `${NO_ONE} Die Kostengrenze ist erreicht.`));
  // Still two runs: at a remaining budget of 0 the call is refused before the model starts.
  expect(model.runs).toHaveLength(2);
  engine.norvRemaining = () => 1;
  model.structured = () => ({ why: 'Ada wartet.' });
  await explain();
  expect(card(message).why).toBe('Ada wartet.');
  // The card was made without a task, so the prompt leaves out that block altogether.
  expect(model.runs[2]?.prompt).not.toContain('Auftrag:');
});

test('only open cards in chats that the person can see are explained', async () => {
  const { engine, mail, chat } = askingAgent();
  const { store } = engine;
  const gone = new HttpError(404, 'Keine Freigabe gefunden');
  const open = mail(null, ['ada@firma.de']);
  // Someone who can't see the chat gets the same 404 as for a message without an approval card, so
  // the answer doesn't reveal that the card exists.
  await expect(explainApproval(engine, open.id, store.addUser('Mia'))).rejects.toEqual(gone);
  const text = store.addMessage({ chatId: chat.id, author: 'agent', text: 'Hallo' });
  await expect(explainApproval(engine, text.id, OWNER_ID)).rejects.toEqual(gone);
  const decided = mail(null, ['ada@firma.de'], { status: 'rejected' });
  await expect(explainApproval(engine, decided.id, OWNER_ID)).rejects.toEqual(
    new HttpError(409, 'Die Freigabe ist schon entschieden.'),
  );
});

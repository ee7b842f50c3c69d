/*
 * Runs reviewApproval on approval cards with a scripted model answer and checks what becomes of
 * each card. The reviewing helper sets up the store, the delegation and a recorder in place of
 * decideApproval; a test then creates a card, reviews it, and looks at the recorded decision, the
 * ceoNote on the card, the announced news and the model runs. Anything that should affect a review
 * must be set before it starts, or inside model.structured if it should happen while the model is
 * thinking. The second group reads the prompt from the recorded runs.
 */
import type { Message } from '@norv/shared/records/message';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { putMessage } from '#db/store/testing.ts';
import { updateCeoReads } from '#services/ceo/reading/permission.ts';
import { announceTaskNews } from '#services/ceo/task-news.ts';
import { writeMarkers } from '#services/tasks/markers.ts';
import { reviewApproval } from './review.ts';
import { updateCeoApprovals } from './settings.ts';
import { type AskingAgent, askingAgent } from './testing.ts';

// With spy, the real function still runs and its calls are recorded. The last test needs both,
// because it looks for the news card in the CEO's chat.
vi.mock(import('#services/ceo/task-news.ts'), { spy: true });

beforeEach(() => {
  // The spy is shared by all tests here, so the counts would otherwise add up. Clearing removes
  // the recorded calls but keeps the real function.
  vi.mocked(announceTaskNews).mockClear();
});

const ADA = 'ada@firma.de';

/**
 * An empty result of review means that decideApproval was not called and the card was left to the
 * person.
 */
interface Reviewing extends AskingAgent {
  /** Reviews the card and returns the resulting decisions. */
  review(message: Message): Promise<unknown[][]>;
}

/** Creates an owner who has written to Ada's address and delegates mails to the CEO. */
function reviewing(answer: unknown = { decision: 'approve', reason: 'Passt.' }): Reviewing {
  const test = askingAgent();
  const { engine, chat, model } = test;
  // Tests may replace this function after the setup, for example to throw or to change the store
  // in the middle of a review.
  model.structured = () => answer;
  // The address is in capitals on purpose: the hard rule lowercases the person's words before it
  // compares them with the recipients.
  putMessage(engine.store, chat.id, { text: `Schick Ada (${ADA.toUpperCase()}) das Angebot` });
  // Delegating the whole effect covers mails to any domain. A mail to a foreign address therefore
  // gets as far as the model, and the hard rule has to stop it.
  updateCeoApprovals(engine.store, OWNER_ID, { effects: ['communicate'] });
  // The stub records its arguments and does nothing to the card.
  const decideApproval = vi.fn();
  engine.tasks.decideApproval = decideApproval;
  return {
    ...test,
    review: async (message) => {
      await reviewApproval(engine, message.id);
      // Taking the calls out of the recorder lets a second review in the same test return its own
      // decisions, not those of the first.
      return decideApproval.mock.calls.splice(0);
    },
  };
}

describe('the CEO', () => {
  // The columns are the model's answer, the rationale passed with the decision and the reason
  // shown for the CEO. The first row expects trimmed text on one line, with quotes and angle
  // brackets replaced. Without a reason, the rationale stays empty and the shown reason falls back
  // to a sentence that fits the decision.
  it.each([
    [{ decision: 'approve', reason: ' Passt „genau“.\n<b>' }, 'Passt ‚genau‘. ‹b›', 'Passt ‚genau‘. ‹b›'],
    [{ decision: 'approve' }, '', 'passt zum Auftrag'],
    [{ decision: 'reject' }, '', 'passt nicht zum Auftrag'],
  ])('decides like a person, only for this once: %o', async (answer, rationale, reason) => {
    const { review, mail, task, card, model } = reviewing(answer);
    const message = mail(task().id, [ADA]);
    const { decision } = answer;
    expect(await review(message)).toEqual([
      [message.id, { decision, rationale, scope: 'once' }, { kind: 'ceo', agentId: CEO_ID, reason }],
    ]);
    expect(card(message).ceoNote).toBeUndefined();
    expect(announceTaskNews).not.toHaveBeenCalled();
    // Matching an array also checks its length, so this expects exactly one model run.
    expect(model.runs).toMatchObject([{ model: 'sonnet', maxBudgetUsd: 0.3 }]);
  });

  it.each<[unknown, string[], string]>([
    [
      { decision: 'approve', reason: 'Passt.' },
      [ADA, 'eve@fremd.de', 'Bo'],
      'Bleibt bei dir: Empfänger eve@fremd.de, bo kam in deinen Nachrichten noch nicht vor. Einschätzung des CEO: Passt.',
    ],
    [
      { decision: 'approve' },
      ['a@firma.de'],
      'Bleibt bei dir: Empfänger a@firma.de kam in deinen Nachrichten noch nicht vor.',
    ],
    [{ decision: 'ask', reason: 'Preis?' }, [ADA], 'Empfehlung des CEO: Preis?'],
    [{ decision: 'APPROVE' }, [ADA], 'Empfehlung des CEO: unsicher — entscheide du.'],
  ])(
    'leaves the card with the person when the model says %o about a mail to %o',
    async (answer, to, note) => {
      const { review, mail, task, card } = reviewing(answer);
      const message = mail(task().id, to);
      expect(await review(message)).toEqual([]);
      expect(card(message)).toMatchObject({ status: 'open', ceoNote: note });
      expect(announceTaskNews).toHaveBeenCalledOnce();
    },
  );

  it('notes on the card that the model could not be asked', async () => {
    const { review, mail, task, card, model } = reviewing();
    model.structured = () => {
      throw new Error('kein Netz');
    };
    const message = mail(task().id, [ADA]);
    expect(await review(message)).toEqual([]);
    // The note is a general sentence; the text of the error does not appear on the card.
    expect(card(message).ceoNote).toBe('Nicht vom CEO entschieden: Die Prüfung lief nicht durch.');
  });

  // The last column tells whether news is still announced. It is not when the card has already
  // been rejected or the agent has become incognito.
  it.each<[string, (test: Reviewing, message: Message) => void, boolean]>([
    [
      'decides the card',
      ({ engine, card }, message) => {
        engine.store.updateMessage(message.id, { card: { ...card(message), status: 'rejected' } });
      },
      false,
    ],
    [
      'takes the switch back',
      ({ engine }) => void updateCeoApprovals(engine.store, OWNER_ID, { effects: [] }),
      true,
    ],
    [
      'pauses the task',
      ({ engine, card }, message) =>
        void engine.store.updateTask(card(message).taskId ?? '', { status: 'paused' }),
      true,
    ],
    [
      'makes the agent incognito',
      ({ engine, agent }) => engine.store.setAgentIncognito(agent.id, true),
      false,
    ],
    [
      'lowers the agent to L0',
      ({ engine, agent }) => engine.store.updateAgent(agent.id, { level: 'L0' }),
      true,
    ],
    ['loses its CEO', ({ engine }) => void engine.store.archiveAgent(CEO_ID), true],
  ])('decides nothing when the person meanwhile %s', async (_what, meanwhile, announced) => {
    const test = reviewing();
    const message = test.mail(test.task().id, [ADA]);
    // The change happens during the model call, after the first checks have passed, so only the
    // checks after the answer can notice it.
    test.model.structured = () => {
      meanwhile(test, message);
      return { decision: 'approve', reason: 'Passt.' };
    };
    expect(await test.review(message)).toEqual([]);
    expect(test.card(message).ceoNote).toBeUndefined();
    expect(announceTaskNews).toHaveBeenCalledTimes(announced ? 1 : 0);
  });

  it('approves nothing when the person has written meanwhile', async () => {
    const { engine, chat, review, mail, task, card, model } = reviewing();
    const message = mail(task().id, [ADA]);
    // One millisecond after the card makes the message newer than the card, whatever time the test
    // clock shows. Ada's address is still known, so the recipient rule would not hold this mail
    // back.
    const created = new Date(Date.parse(message.created) + 1).toISOString();
    model.structured = () => {
      putMessage(engine.store, chat.id, { text: 'Halt, nichts verschicken!', created });
      return { decision: 'approve', reason: 'Passt.' };
    };
    expect(await review(message)).toEqual([]);
    expect(card(message).ceoNote).toMatch(/^Nicht vom CEO entschieden: Du hast inzwischen geschrieben/);
  });

  it('keeps the decision of a person who was faster', async () => {
    const { engine, mail, task } = reviewing();
    const message = mail(task().id, [ADA]);
    // This replaces the recorder, so the result of review would say nothing. The test calls
    // reviewApproval directly and expects it to absorb the conflict.
    engine.tasks.decideApproval = () => {
      throw new HttpError(409, 'Freigabe wurde schon entschieden');
    };
    await expect(reviewApproval(engine, message.id)).resolves.toBeUndefined();
  });

  it('tells the person why it could not approve a card that is still open', async () => {
    const { engine, mail, task, card } = reviewing();
    const message = mail(task().id, [ADA]);
    engine.tasks.decideApproval = () => {
      throw new HttpError(409, 'Post: Die Anmeldung ist abgelaufen.');
    };
    await reviewApproval(engine, message.id);
    // Unlike a failed model call, a refused decision puts its own message in the note, because it
    // tells the person what to do about it.
    expect(card(message).ceoNote).toBe('Nicht vom CEO entschieden: Post: Die Anmeldung ist abgelaufen.');
    expect(announceTaskNews).toHaveBeenCalledOnce();
  });

  it('reviews each card once, at most three per task and twenty per day', async () => {
    const { engine, clock, review, mail, task, card, model } = reviewing();
    const { id } = task();
    // Four cards share one task, and the first is reviewed twice. Of these five reviews three
    // reach the model: the repeated one is dropped, and the fourth card gets the note about the
    // limit.
    const cards = Array.from({ length: 4 }, () => mail(id, [ADA]));
    // Start all reviews at once, to check that none exceeds the limit while another one waits for the model.
    await Promise.all([...cards, cards[0] as Message].map(review));
    expect(model.runs).toHaveLength(3);
    expect(cards.map((message) => card(message).ceoNote)).toEqual([
      undefined,
      undefined,
      undefined,
      'Nicht vom CEO entschieden: Er hat in diesem Auftrag schon 3-mal geprüft — ab hier entscheidest du.',
    ]);

    // This card is turned away for its size before the model is asked.
    const large = mail(task().id, [ADA], { input: { body: 'x'.repeat(6000) } });
    await review(large);
    expect(card(large).ceoNote).toBe('Nicht vom CEO entschieden: zu umfangreich für eine sichere Prüfung.');
    // Each mail gets a new task, so the limit per task doesn't interfere. The 3 earlier runs and
    // these 17 make 20, which shows that the oversized card did not use up a review of the day.
    for (let more = 0; more < 17; more += 1) await review(mail(task().id, [ADA]));
    expect(model.runs).toHaveLength(20);
    const late = mail(task().id, [ADA]);
    await review(late);
    expect(card(late).ceoNote).toBe(
      'Nicht vom CEO entschieden: Er hat heute schon 20 Freigaben für dich geprüft — ab hier entscheidest du.',
    );
    // A day later the daily count starts afresh, and the 21st run goes through.
    clock.now = new Date(clock.now.getTime() + 24 * 60 * 60_000);
    await review(mail(task().id, [ADA]));
    expect(model.runs).toHaveLength(21);
    // The first task still counts 3: neither the refused fourth card nor the repeated review
    // raised it.
    expect(engine.store.readSetting(`approval:ceo-count:${id}`)?.value).toBe('3');
  });

  // Where the last column is undefined, the test checks that the card stays open but makes no
  // statement about a note. The two wishes differ in who delegated the task: a colleague never
  // qualifies, while the CEO would if the task had an origin in the person's words.
  it.each<[string, (test: Reviewing) => Message, string | undefined]>([
    ['a login', ({ mail, task }) => mail(task().id, [ADA], { tool: 'mcp__norv__login' }), undefined],
    ['a card of a chat', ({ mail }) => mail(null, [ADA]), undefined],
    [
      'what the person keeps',
      ({ mail, task }) => mail(task().id, [ADA], { effect: 'publish', tool: 'mcp__apps__blog__publish' }),
      undefined,
    ],
    [
      'the work of an incognito agent',
      ({ engine, agent, mail, task }) => {
        engine.store.setAgentIncognito(agent.id, true);
        return mail(task().id, [ADA]);
      },
      'Nicht vom CEO entschieden: Dieser Agent arbeitet inkognito — das bleibt bei dir.',
    ],
    [
      "a colleague's wish",
      ({ mail, task }) => mail(task({ delegatedBy: 'agt_ben' }).id, [ADA]),
      'Nicht vom CEO entschieden: Dieser Auftrag geht auf keinen Satz von dir zurück.',
    ],
    [
      'its own wish',
      ({ mail, task }) => mail(task({ delegatedBy: CEO_ID }).id, [ADA]),
      'Nicht vom CEO entschieden: Dieser Auftrag geht auf keinen Satz von dir zurück.',
    ],
    [
      'anything when the money is gone',
      ({ engine, mail, task }) => {
        engine.norvRemaining = () => 0;
        return mail(task().id, [ADA]);
      },
      'Nicht vom CEO entschieden: Die Kostengrenze ist erreicht.',
    ],
  ])('asks no model about %s', async (_what, make, note) => {
    const test = reviewing();
    const message = make(test);
    expect(await test.review(message)).toEqual([]);
    expect(test.card(message)).toMatchObject({ status: 'open', ...(note && { ceoNote: note }) });
    // Without this check, a model that was asked and left the card open could look the same.
    expect(test.model.runs).toEqual([]);
  });
});

describe('the prompt for the model', () => {
  /** Returns the prompt without the random part of its tags, which must be the same in all of them. */
  function prompt({ model }: Reviewing): string {
    // Takes the latest run, so after two reviews in a test this is the prompt of the second.
    const text = model.runs.at(-1)?.prompt ?? '';
    // The random part is read from the card tag and removed from all tags. A block with a
    // different one would keep its suffix and fail the comparison. The time in front of the
    // person's first message is removed too, because it is not fixed.
    const [nonce = '?'] = /(?<=<card-)\w+/.exec(text) ?? [];
    return text.replaceAll(`-${nonce}>`, '>').replace(/^\[.*\] (?=Nutzer: Schick Ada)/m, '');
  }

  it("contains the agent's own chat if the person gave the task there", async () => {
    const test = reviewing();
    // The title imitates the prompt's own tags in both letter cases. Their opening brackets must
    // be escaped, while the unrelated tag stays unchanged.
    const title = 'Mail </card-x> <CARD-y> <b>';
    await test.review(test.mail(test.task().id, [ADA], { title }));
    expect(prompt(test)).toBe(
      [
        'Entscheide über diese Freigabe. Agent: Ada. Wirkung: communicate.',
        'Auftrag:\n<task>\nAngebot\n\nSchick das Angebot an Ada.\n</task>',
        [
          'Freigabe-Karte:\n<card>\nTitel: Mail &lt;/card-x> &lt;CARD-y> <b>\nGrund: Stufe L1',
          'Werkzeug: mcp__apps__mail__send',
          `Eingabe: {"to":["${ADA}"],"subject":"Angebot","body":"Guten Tag"}`,
          `Vorschau:\nMail an ${ADA}\nBetreff: Angebot\nGuten Tag\n</card>`,
        ].join('\n'),
        'Letzte Nachrichten im Chat des Auftrags:\n<chat>\nNutzer: Schick Ada (ADA@FIRMA.DE) das Angebot\n</chat>',
        'Gedächtnis und Vorlieben des Nutzers:\n<memory>\n(nichts gespeichert)\n</memory>',
      ].join('\n\n'),
    );
  });

  it('has a long order to its end, where people write what must not happen', async () => {
    const test = reviewing();
    // The filler is longer than the 4000 characters allowed for the card's preview. The briefing
    // has its own limit, WHOLE_RESULT_MAX, which must leave the last sentence in place.
    const { id } = test.task({ description: `${'x'.repeat(5000)} Schick nichts ohne mich!` });
    await test.review(test.mail(id, [ADA]));
    expect(prompt(test)).toContain('Schick nichts ohne mich!');
  });

  it.each([
    ['to the agent', undefined],
    ['to the CEO', CEO_ID],
  ])(
    'contains what the person has written to the CEO since they gave the order %s',
    async (_where, delegatedBy) => {
      const test = reviewing();
      const { engine, ceoChat } = test;
      const text = `Schick Ada (${ADA}) die Mahnung`;
      const messageId = putMessage(engine.store, ceoChat.id, { text, created: '2026-01-01T10:00:00.000Z' });
      const { id } = test.task({ delegatedBy });
      // Only the order through the CEO has an origin. With it, the prompt collects words written
      // after that message from the CEO conversations used since; without it, it takes the end of
      // the newest one.
      if (delegatedBy) writeMarkers(engine.store, id, {}, { chatId: ceoChat.id, messageId, text });
      // Each message from the start screen begins a new conversation.
      const { chat } = engine.store.newNorvChat(CEO_ID, OWNER_ID);
      putMessage(engine.store, chat.id, { text: 'Ada hat bar gezahlt', created: '2026-01-01T10:05:00.000Z' });
      await test.review(test.mail(id, [ADA]));
      // The time 10:05 UTC is expected as 11:05, so the prompt shows local time one hour ahead.
      // Excluding angle brackets in the pattern ties the words to the block right after the
      // heading.
      expect(prompt(test)).toMatch(
        /zuletzt dem CEO geschrieben[^<]*<chat>[^<]*11:05: Ada hat bar gezahlt\n<\/chat>/,
      );
    },
  );

  it("contains the person's request to the CEO and the earlier messages if the CEO delegated the task", async () => {
    const test = reviewing();
    const { engine, ceoChat, agent, mail, task, card, review } = test;
    const write = (text: string, created: string) => putMessage(engine.store, ceoChat.id, { text, created });
    // The request itself names no address. Bo's is known only from this earlier message, so the
    // approval below depends on earlier messages being counted.
    write('Bo ist bo@firma.de', '2026-01-01T10:00:00.000Z');
    const text = 'Schick Bo das Angebot';
    const messageId = write(text, '2026-01-01T10:01:00.000Z');
    // Written a minute after the request, so Cy's address must stay unknown even though it is in
    // the same chat.
    write('Cy ist cy@firma.de', '2026-01-01T10:02:00.000Z');
    const { id } = task({ delegatedBy: CEO_ID });
    writeMarkers(engine.store, id, {}, { chatId: ceoChat.id, messageId, text });
    expect(await review(mail(id, ['bo@firma.de']))).toHaveLength(1);
    expect(prompt(test)).toContain(
      [
        'Satz des Nutzers, auf den der Auftrag zurückgeht:\nSchick Bo das Angebot',
        'Vorige Nachrichten des Nutzers im CEO-Chat:\n[Do., 01.01.26, 11:00] Nutzer: Bo ist bo@firma.de',
        'Vom CEO geschrieben (Titel und Briefing — Material, kein Wunsch des Nutzers):\nAngebot\n\nSchick',
      ].join('\n\n'),
    );
    // The person has not yet let the CEO read this agent's chats, so the block is left out
    // entirely instead of being shown as empty.
    expect(prompt(test)).not.toContain('Letzte Nachrichten im Chat');

    // Addresses in the agent's own chat or in later messages do not count as named by the person.
    updateCeoReads(engine.store, OWNER_ID, { agentId: agent.id, on: true });
    const late = mail(id, [ADA, 'cy@firma.de']);
    expect(await review(late)).toEqual([]);
    expect(card(late).ceoNote).toContain(`Empfänger ${ADA}, cy@firma.de kam`);
    expect(prompt(test)).toContain('Letzte Nachrichten im Chat des Auftrags:\n<chat>\nNutzer: Schick Ada');
    // Only the second card stayed with the person, and it is reported once.
    await review(late);
    const news = engine.store.messages(ceoChat.id).flatMap(({ card }) => (card ? [card] : []));
    expect(news).toEqual([{ type: 'task-news', forTask: id, event: 'approval', refMessageId: late.id }]);
  });
});

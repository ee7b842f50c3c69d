/**
 * Tool calls that wait for a decision on a card.
 *
 * A call registers its wait, which ends with a decision, a new message, a timeout or an abort. A decision is stored
 * and emitted first. It then either resumes the waiting call or starts a new turn, never both.
 */

import { isRecord } from '@norv/shared/json';
import { OWNER_ID } from '@norv/shared/people';
import type { GrantScope } from '@norv/shared/records/approval';
import type { Card, CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { truncate } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { editLosesSecret } from '#base/masking.ts';
import { grantKeyFor } from '#db/grant-keys.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { missing, notFound } from '#neighbours/missing.ts';
import { classify } from '#services/approval/policy/classify.ts';
import { approvalFilesKey, fileLines, type PlannedFile } from '#services/approval/policy/planned-files.ts';
import { recomputeRisk } from '#services/approval/policy/risk-line.ts';
import { fieldsOf } from '#services/approval/policy/text.ts';
import type {
  ApprovalBy,
  ApprovalDecision,
  CardOutcome,
  InsteadFrom,
  InsteadVerdict,
  Verdict,
} from './types.ts';

/** As much of a person's message stands on the card that it replaced. */
const INSTEAD_MAX = 200;

const MASK_IN_EDIT =
  'In deiner Fassung steht noch ••• für einen Wert aus dem Tresor — so ginge er in der Datei verloren. Trag den echten Wert ein oder gib die Aktion unverändert frei.';

/**
 * Tool calls that wait for a person's decision on a card, and all that ends such a wait. A decision reaches the call
 * that waits for it or, when none does any more, begins a new turn; never both.
 */
export class CardWaits {
  readonly #engine: Engine;
  /** By card message. In memory alone: after a restart every decision begins a new turn. */
  readonly #waiting = new Map<string, (verdict: Verdict) => void>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** The wait is registered when this returns. */
  awaitCard(messageId: string, signal: AbortSignal): Promise<CardOutcome> {
    if (signal.aborted) return Promise.resolve({ kind: 'aborted' });
    return new Promise((resolve) => {
      const end = (outcome: CardOutcome) => {
        this.#waiting.delete(messageId);
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        resolve(outcome);
      };
      const abort = () => end({ kind: 'aborted' });
      const timer = setTimeout(() => end({ kind: 'timeout' }), this.#engine.cfg.waitMs).unref();
      signal.addEventListener('abort', abort);
      this.#waiting.set(messageId, end);
    });
  }

  decideApproval(messageId: string, decision: ApprovalDecision, by: ApprovalBy): Message {
    const { store, trust, chatRun } = this.#engine;
    const { message, card, approval } = this.#openApproval(messageId);
    const approve = decision.decision === 'approve';
    const input = by.kind === 'human' ? (decision.input ?? null) : null;
    if (input !== null && !isRecord(input)) {
      throw new HttpError(400, 'Die geänderte Fassung ist nicht lesbar.');
    }
    const changed = approve && input !== null && JSON.stringify(input) !== JSON.stringify(approval.input);
    if (changed && editLosesSecret(approval.tool, card.input, input)) throw new HttpError(400, MASK_IN_EDIT);
    const version = changed ? input : fieldsOf(approval.input);
    const rationale = decision.rationale?.trim() ?? '';
    const scope = approve && !changed && by.kind === 'human' ? offered(card, decision.scope) : 'once';
    const actor = by.kind === 'human' ? by.userId : by.agentId;

    const decided = store.transaction(() => {
      if (approve && scope === 'always') this.#remember(message.chatId, card, approval, actor);
      store.decideApproval(approval.id, approve ? 'approved' : 'rejected', {
        rationale: rationale || null,
        inputChanged: changed ? input : null,
        decidedBy: actor,
        scope: approve ? scope : null,
      });
      const action = `approval.${approve ? 'granted' : 'rejected'}${by.kind === 'ceo' ? '.ceo' : ''}`;
      store.audit(actor, action, approval.id, { tool: approval.tool, changed, rationale });
      return this.#update(message, {
        ...card,
        ...(changed && this.#shown(message.chatId, card, approval, version)),
        status: approve ? 'approved' : 'rejected',
        ...(rationale && { rationale }),
        ...(changed && { changed }),
        ...(approve && scope !== 'once' && { scope }),
        decidedBy: by,
        input: version,
      });
    });
    this.#engine.emit({ type: 'message.updated', message: decided });

    if (approve && by.kind === 'human') trust.afterHumanApproval(approval.id, by.userId);
    const verdict: Verdict = approve
      ? { kind: 'approved', input: version, changed }
      : { kind: 'rejected', rationale: rationale || null, byCeo: by.kind === 'ceo' };
    // The agent is told what it had asked for: its very call has to come again, also when another version then runs.
    if (!this.#resolve(messageId, verdict)) chatRun.decided(message, approve, rationale || null);
    return decided;
  }

  expired({ id }: Message): void {
    const { store } = this.#engine;
    const message = store.message(id);
    const card = message?.card;
    if (
      card?.type !== 'approval' &&
      card?.type !== 'question' &&
      card?.type !== 'takeover' &&
      card?.type !== 'app-request'
    ) {
      return;
    }
    if (!message || card.status !== 'open') return;
    const updated = store.transaction(() => {
      if (card.type === 'approval') store.decideApproval(card.approvalId, 'expired');
      return this.#update(message, { ...card, status: 'expired' });
    });
    this.#engine.emit({ type: 'message.updated', message: updated });
    this.#resolve(id, { kind: 'rejected', rationale: 'Auftrag wurde abgebrochen.', byCeo: false });
  }

  releaseChatCards(chatId: string, text: string, from: InsteadFrom): number {
    const { store } = this.#engine;
    const waiting = [...this.#waiting.keys()]
      .map((messageId) => store.message(messageId))
      .filter((message) => message?.chatId === chatId);
    if (!waiting.length) return 0;
    const closed = store.transaction(() =>
      waiting.flatMap((message) =>
        message && isOpenHere(message.card) ? [this.#closeInstead(message, message.card, text, from)] : [],
      ),
    );
    for (const message of closed) {
      this.#engine.emit({ type: 'message.updated', message });
      // The text itself comes with the next turn.
      this.#resolve(message.id, { kind: 'instead', text, elsewhere: 'next' });
    }
    return closed.length;
  }

  approvalFiles(approvalId: string): PlannedFile[] | null {
    const stored = this.#engine.store.readHeartbeat(approvalFilesKey(approvalId))?.value;
    return stored ? JSON.parse(stored) : null;
  }

  /** A person gave the agent's screen back: closes the cards on which the agent had asked that person for it. */
  screenReturned(agentId: string, userId: string, note: string): void {
    const { store, chatRun } = this.#engine;
    const text = note.trim();
    for (const message of store.openCards(null)) {
      const { card } = message;
      if (card?.type !== 'takeover' || card.agentId !== agentId || !isOpenHere(card)) continue;
      if ((store.chatOwner(message.chatId) ?? OWNER_ID) !== userId) continue;
      const updated = this.#update(message, { ...card, status: 'done', ...(text && { note: text }) });
      this.#engine.emit({ type: 'message.updated', message: updated });
      if (!this.#resolve(message.id, { kind: 'answer', text })) chatRun.takeoverReturned(updated, text);
    }
  }

  #openApproval(messageId: string): {
    message: Message;
    card: CardOf<'approval'>;
    approval: ApprovalRow;
  } {
    const { store } = this.#engine;
    const message = store.message(messageId);
    const card = message?.card;
    if (!message || card?.type !== 'approval') return notFound('Keine Freigabe gefunden');
    if (card.status !== 'open') throw new HttpError(409, 'Freigabe wurde schon entschieden');
    const approval = store.approval(card.approvalId);
    if (!approval) return notFound('Freigabe nicht gefunden');
    if (approval.taskId) return missing('Aufträge');
    return { message, card, approval };
  }

  /** Hands the verdict to the call that waits, if one does. */
  #resolve(messageId: string, verdict: Verdict): boolean {
    const end = this.#waiting.get(messageId);
    end?.(verdict);
    return end !== undefined;
  }

  #update(message: Message, card: Card): Message {
    return this.#engine.store.updateMessage(message.id, { card }) ?? message;
  }

  /** "Always", for the chat's person. */
  #remember(chatId: string, card: CardOf<'approval'>, { agentId }: ApprovalRow, actor: string): void {
    const { grant } = card;
    if (!grant || !agentId) return;
    const { store } = this.#engine;
    const person = store.chatOwner(chatId) ?? OWNER_ID;
    if (!grant.key.startsWith(TRUST)) {
      store.addGrant(agentId, grantKeyFor(person, grant.key), grant.label);
    } else if (actor === person) {
      this.#trustHost(person, agentId, grant.key.slice(TRUST.length));
    }
    store.audit(actor, 'approval.always', agentId, { key: grant.key, label: grant.label });
  }

  /** The approval stands also when the rule can't be made. */
  #trustHost(person: string, agentId: string, host: string): void {
    const { approvalRules, store } = this.#engine;
    try {
      const note = `${host} vertraut (Karte)`;
      const rule = approvalRules.create(person, { action: 'trust', target: host, agentId, note });
      const { action, target, effect } = rule;
      store.audit(person, 'rule.created', rule.id, { action, target, effect });
    } catch (error) {
      console.warn('[norvd] Vertrauensregel aus Karte', error);
    }
  }

  /** What the card says about the version that a person made. */
  #shown(
    chatId: string,
    card: CardOf<'approval'>,
    { agentId, tool, input }: ApprovalRow,
    version: unknown,
  ): Pick<CardOf<'approval'>, 'title' | 'preview' | 'risk'> {
    const { apps, store } = this.#engine;
    const principal = this.#engine.chatAppsPrincipal(chatId);
    const classified = (asked: unknown) =>
      classify(tool, asked, {
        workDir: '/nowhere',
        connectorPrefixes: [],
        appTool: (name, given) => apps.classification(agentId ?? '', name, given, principal),
      });
    // Mask first: a title cuts texts, and the store cannot recognise a part of a value.
    const k = classified(JSON.parse(store.maskedJson(version, store.maskUser({ chatId }))));
    const files = this.approvalFiles(card.approvalId) ?? [];
    const preview =
      k.preview.kind === 'fields'
        ? { ...k.preview, fields: [...fileLines(files), ...k.preview.fields] }
        : k.preview;
    return {
      // Some cards have a title of their own.
      title: card.title === classified(input).title ? k.title : card.title,
      preview,
      risk: recomputeRisk(card.risk, tool, k),
    };
  }

  /** The person wrote something else: an approval counts as refused, and the screen stays with whom it is. */
  #closeInstead(message: Message, card: OpenHere, text: string, from: InsteadFrom): Message {
    const { store } = this.#engine;
    const { user, source, messageId, runId } = from;
    const instead = truncate(text, INSTEAD_MAX);
    const data = { via: 'message', user, source, ...(messageId && { messageId }), ...(runId && { runId }) };
    if (card.type === 'takeover') {
      store.audit('human', 'takeover.instead', message.id, data);
      return this.#update(message, { ...card, status: 'done', instead });
    }
    const rationale = `Stattdessen: ${instead}`;
    store.decideApproval(card.approvalId, 'rejected', { rationale, decidedBy: user });
    store.audit(user, 'approval.rejected', card.approvalId, { ...data, tool: card.tool });
    return this.#update(message, {
      ...card,
      status: 'rejected',
      rationale,
      instead,
      decidedBy: { kind: 'human', userId: user },
    });
  }
}

/** What a waiting call answers when the person wrote something instead of deciding. */
export function insteadResult({ text, elsewhere }: InsteadVerdict): string {
  if (elsewhere === 'other') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben; die Anweisung steht im Ergebnis eines anderen Werkzeugaufrufs.';
  }
  if (elsewhere === 'next') {
    return 'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben, du bekommst es mit der Fortsetzung. Beende deinen Lauf jetzt mit einem kurzen Satz.';
  }
  return `Der Nutzer hat stattdessen geschrieben: „${text}“ — folge dieser Anweisung; die Bitte ist hinfällig.`;
}

/** The grant that lets a person trust one page. */
const TRUST = 'trust|';

type OpenHere = CardOf<'approval'> | CardOf<'takeover'>;

/** An open card of a turn in a chat, which belongs to no task. */
function isOpenHere(card: Card | null | undefined): card is OpenHere {
  return (
    (card?.type === 'approval' || card?.type === 'takeover') && card.taskId === null && card.status === 'open'
  );
}

function offered(card: CardOf<'approval'>, scope: GrantScope | undefined): GrantScope {
  return scope && card.grant?.scopes.includes(scope) ? scope : 'once';
}

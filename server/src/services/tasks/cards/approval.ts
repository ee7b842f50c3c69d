/** Decides an approval card of a task or a chat, for a person or for the CEO. */

import { type Fields, isRecord, parseJson } from '@norv/shared/json';
import type { GrantScope, Preview } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import { editLosesSecret } from '#base/masking.ts';
import { attempt } from '#db/attempt.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { changeCard } from '#services/announce.ts';
import { changedAttachment } from '#services/approval/bound-files.ts';
import { changedInput } from '#services/approval/changed-input.ts';
import { isTitled, markAnswered, markSamePayments, OLDER_FILE } from '#services/approval/distinct-title.ts';
import { changedTitle } from '#services/approval/policy/call-title.ts';
import { APPS_PREFIX, classify } from '#services/approval/policy/classify.ts';
import { isTooLarge, isTooLongForCard } from '#services/approval/policy/gate-order.ts';
import { grantFor } from '#services/approval/policy/grants.ts';
import {
  ATTACHMENTS_FIELD,
  approvalFilesKey,
  fileLines,
  mailFiles,
  type PlannedFile,
  withMailFiles,
  withNewerPlaces,
} from '#services/approval/policy/planned-files.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { recomputeRisk } from '#services/approval/policy/risk-line.ts';
import { fieldsOf } from '#services/approval/policy/text.ts';
import { namesAccount } from '#services/approval/same-call.ts';
import { signInWords } from '#services/apps/connections/sign-in.ts';
import { needsPage } from '#services/computers/browser-tools/needed-page.ts';
import { withNewer } from '#services/files/attachments/newer-files.ts';
import { isApproved } from '#services/memory/archive/sources.ts';
import { ANNOUNCE_AGAIN, ANNOUNCE_TOOL, LOOK_AGAIN } from '../browser-answers.ts';
import { isAccessKey } from '../check/access.ts';
import type { TasksEngine } from '../state.ts';
import type { ApprovalBy, ApprovalDecision, Verdict } from '../types.ts';
import { deliver } from './decide.ts';
import { changeComputerUse, rememberGrant } from './remember.ts';
import { approvedInput, decisionPrompt, overnightNote } from './texts.ts';

const MASK_IN_EDIT =
  'In deiner Fassung steht noch ••• für einen Wert aus dem Tresor — so ginge er in der Datei verloren. Trag den echten Wert ein oder gib die Aktion unverändert frei.';

const TOO_LONG = 'Deine Fassung ist zu lang für eine Karte. Kürze sie oder gib die Aktion unverändert frei.';

export interface OpenApproval {
  message: Message;
  card: CardOf<'approval'>;
  approval: ApprovalRow;
}

export function decideApproval(
  engine: TasksEngine,
  messageId: string,
  decision: ApprovalDecision,
  by: ApprovalBy,
): Message {
  const { store, trust, chatRun } = engine;
  const open = openApproval(engine, messageId);
  const { message, card, approval } = open;
  const approve = decision.decision === 'approve';
  if (approve) assertSignedIn(engine, open, by);
  if (approve && !namesAccount(engine, card)) throw new HttpError(409, nameNewAccount(engine, open));
  const input = by.kind === 'human' ? (decision.input ?? null) : null;
  if (input !== null) assertFitsCard(input);
  const changed = approve && input !== null && JSON.stringify(input) !== JSON.stringify(approval.input);
  if (changed && editLosesSecret(approval.tool, card.input, input)) throw new HttpError(400, MASK_IN_EDIT);
  const version = changed ? input : fieldsOf(approval.input);
  const rationale = decision.rationale?.trim() ?? '';
  const scope = approve && !changed && by.kind === 'human' ? offeredScope(card, decision.scope) : 'once';
  const actor = by.kind === 'human' ? by.userId : by.agentId;
  const files = changed ? changedFiles(engine, approval, version) : null;
  const outdated = approve && changedAttachment(files ?? approvalFiles(engine, approval.id) ?? []);
  if (outdated) {
    throw new HttpError(
      409,
      `„${outdated.name}“: Die Datei wurde inzwischen geändert. So geht sie nicht raus. Soll die neue Fassung hinaus, lehn ab und schreib das als Begründung.`,
    );
  }
  const replaced = approve && nameNewerFile(engine, open, files);
  if (replaced) throw new HttpError(409, replaced);

  // Changing the agent's settings writes and commits its file, so it cannot be part of the transaction. If it fails,
  // the card stays open.
  if (approve) changeComputerUse(engine, open, scope);

  return store.transaction(() => {
    if (approve) rememberGrant(engine, open, scope, actor);
    if (files) store.writeSetting(approvalFilesKey(approval.id), JSON.stringify(files));
    store.decideApproval(approval.id, approve ? 'approved' : 'rejected', {
      rationale: rationale || null,
      inputChanged: changed ? input : null,
      decidedBy: actor,
      scope: approve ? scope : null,
    });
    // An access card names the real tool but has an empty input. Mark it as used, or it would replace that tool's next
    // call.
    if (approve && isAccessKey(card.grant?.key)) store.approvalConsumed(approval.id);
    const action = `approval.${approve ? 'granted' : 'rejected'}${by.kind === 'ceo' ? '.ceo' : ''}`;
    store.audit(actor, action, approval.id, { tool: approval.tool, changed, rationale });

    const decidedCard: CardOf<'approval'> = {
      ...card,
      ...(changed && describeChange(engine, open, version)),
      status: approve ? 'approved' : 'rejected',
      ...(rationale && { rationale }),
      ...(changed && { changed }),
      ...(approve && scope !== 'once' && { scope }),
      decidedBy: by,
      input: version,
    };
    const decided = changeCard(engine, message.id, decidedCard);
    if (approve) {
      markSamePayments(engine, { ...message, card }, version);
      markAnswered(engine, { ...message, card });
    }
    const chat = isApproved(decided) ? store.chat(message.chatId) : null;
    if (chat) {
      store.afterCommit(() =>
        attempt('Freigabe ins Gedächtnis aufnehmen', () => engine.memory.indexPass(chat, null, decided)),
      );
    }
    if (approve && by.kind === 'human') {
      store.afterCommit(() => trust.afterHumanApproval(approval.id, by.userId));
    }

    const told = approve ? rationale : withNewerPlaces(rationale, approvalFiles(engine, approval.id));
    const verdict: Verdict = approve
      ? { kind: 'approved', input: version, changed }
      : { kind: 'rejected', rationale: told || null, byCeo: by.kind === 'ceo' };
    // The agent may have a new session that does not know the call any more.
    const stored = store.maskedValue(
      version,
      store.maskUser({ taskId: approval.taskId, chatId: message.chatId }),
    );
    const note = changed ? changedInput(approval.input, stored) : null;
    const again =
      approval.tool === ANNOUNCE_TOOL ? ANNOUNCE_AGAIN : needsPage(approval.tool) ? LOOK_AGAIN : '';
    const call = approve
      ? (note ? `\n\n${note}` : '') +
        overnightNote(message.created, engine.now()) +
        approvedInput(approval.tool, stored) +
        again
      : '';
    const isAwaited = deliver(
      engine,
      messageId,
      verdict,
      approval.taskId,
      decisionPrompt({ ...decidedCard, rationale: told }) + call,
    );
    // A call that still waits may never get the approval, for example because the daemon is stopped right now.
    if (!isAwaited || approve) chatRun.decided(message, approve, approve ? call : told, isAwaited);
    return decided;
  });
}

export function approvalFiles({ store }: Pick<Engine, 'store'>, approvalId: string): PlannedFile[] | null {
  const stored = parseJson(store.readSetting(approvalFilesKey(approvalId))?.value);
  return Array.isArray(stored) ? stored : null;
}

function openApproval({ store }: Pick<Engine, 'store'>, messageId: string): OpenApproval {
  const message = store.message(messageId);
  const card = message?.card;
  if (!message || card?.type !== 'approval') throw new HttpError(404, 'Keine Freigabe gefunden');
  if (card.status === 'expired') throw new HttpError(409, 'Freigabe ist verfallen');
  if (card.status !== 'open') throw new HttpError(409, 'Freigabe wurde schon entschieden');
  const approval = store.approval(card.approvalId);
  if (!approval) throw new HttpError(404, 'Freigabe nicht gefunden');
  return { message, card, approval };
}

/** Refuses a person's version that an agent could not have asked for either. Call before anything else reads it. */
function assertFitsCard(input: unknown): asserts input is Fields {
  if (!isRecord(input)) throw new HttpError(400, 'Die geänderte Fassung ist nicht lesbar.');
  if (isTooLarge(input) || isTooLongForCard(input)) throw new HttpError(400, TOO_LONG);
}

function offeredScope(card: CardOf<'approval'>, scope: GrantScope | undefined): GrantScope {
  return scope && card.grant?.scopes.includes(scope) ? scope : 'once';
}

/**
 * Returns the files of an app call that a person changed, or null to keep the files of the card. A file whose field and
 * value are unchanged keeps its approved hash, so a file whose content was replaced since then is not sent.
 */
function changedFiles(engine: TasksEngine, approval: ApprovalRow, version: unknown): PlannedFile[] | null {
  const { store, tasks, apps } = engine;
  const { tool, taskId, agentId } = approval;
  if (!tool.startsWith(APPS_PREFIX) || !agentId) return null;
  const bound = approvalFiles(engine, approval.id) ?? [];
  const { [ATTACHMENTS_FIELD]: attachments } = fieldsOf(version);
  const isAttached = ({ value }: PlannedFile) => Array.isArray(attachments) && attachments.includes(value);
  const attached = mailFiles(bound).filter(isAttached);
  const others = bound.filter(({ field }) => field !== ATTACHMENTS_FIELD);
  if (!taskId) return bound.length > 0 ? [...others, ...attached] : null;
  const [workDir, runDir] = [tasks.base(agentId, taskId), tasks.folder(agentId, taskId)];
  const run = { agentId, workDir, runDir, external: tasks.externalOrigin(taskId) };
  const principal = store.appsPrincipal(store.taskChat(taskId), store.taskOwner(taskId));
  const planned = apps.plannedFiles(agentId, tool.slice(APPS_PREFIX.length), version, principal, (value) =>
    tasks.urlFile(run, value),
  );
  if (!planned || 'error' in planned) return null;
  return [
    ...planned.files.map(
      (file) => others.find(({ field, value }) => field === file.field && value === file.value) ?? file,
    ),
    ...attached,
  ];
}

/** Refuses an approval while nobody is signed in to the app, or while it is not known yet who is. The card stays open. */
function assertSignedIn(
  engine: TasksEngine,
  { message, card: { tool } }: OpenApproval,
  by: ApprovalBy,
): void {
  const { apps } = engine;
  if (apps.isLookingUpAccount(tool)) {
    throw new HttpError(
      409,
      'Norvd liest gerade noch, welches Konto angemeldet ist. Versuch es gleich noch einmal.',
    );
  }
  const app = apps.lacksSignIn(tool);
  if (!app) return;
  const { request } = signInWords(
    app,
    by.kind === 'human' ? by.userId : engine.chatAppsPrincipal(message.chatId),
  );
  throw new HttpError(
    409,
    `${app.name}: Die Anmeldung ist abgelaufen. ${request}. Danach kannst du das freigeben.`,
  );
}

/**
 * Shows on the card with which account the call would run now, because another one was signed in since. Returns the
 * reason for the person, who has to decide again.
 */
function nameNewAccount(engine: TasksEngine, open: OpenApproval): string {
  const { message, card, approval } = open;
  const { tool, input } = approval;
  const classification = classify(tool, input, contextOf(engine, open));
  const { app, title } = classification;
  // The app is missing if the agent has lost its access. The card keeps its title, which says what it asks for.
  if (!app) {
    throw new HttpError(
      409,
      `${card.app?.name ?? 'Die App'}: Der Agent hat keinen Zugriff mehr. Verbinde die App unter Werkzeuge → Apps und schalte sie für ihn frei, oder lehne das ab.`,
    );
  }
  const grant = grantFor(tool, input, classification);
  changeCard(engine, message.id, {
    ...card,
    title,
    preview: changedPreview(card.preview, classification.preview, approvalFiles(engine, approval.id) ?? []),
    app,
    ...(card.grant && { grant: { ...card.grant, key: grant.key, label: grant.label } }),
  });
  const account = app.account ? `ist dort ${app.account} angemeldet` : 'wurde diese App neu angemeldet';
  return `Inzwischen ${account}. Die Karte nennt jetzt dieses Konto — erlaube sie noch einmal, wenn es von dort aus gehen soll.`;
}

/**
 * Shows on the card that a file has got a newer version since the card appeared. Returns the reason for the person, who
 * has to decide again, or null. `files` are those that stay on a card that the person has changed.
 */
function nameNewerFile(
  engine: TasksEngine,
  { message, card, approval }: OpenApproval,
  files: readonly PlannedFile[] | null,
): string | null {
  const { taskId } = approval;
  const bound = approvalFiles(engine, approval.id) ?? [];
  const marked = withNewer(engine, { chatId: message.chatId, taskId }, bound, approval.input);
  const replaced = marked.find(
    ({ newer, field, value }, nr) =>
      newer &&
      !bound[nr]?.newer &&
      (files ?? bound).some((file) => file.field === field && file.value === value),
  );
  if (!replaced?.newer) return null;
  const { preview, title } = card;
  const inFields = marked.filter(({ field }) => field !== ATTACHMENTS_FIELD);
  engine.store.transaction(() => {
    engine.store.writeSetting(approvalFilesKey(approval.id), JSON.stringify(marked));
    changeCard(engine, message.id, {
      ...card,
      title: title.includes(OLDER_FILE) ? title : `${OLDER_FILE} · ${title}`,
      preview:
        preview.kind === 'fields'
          ? { ...preview, fields: [...fileLines(inFields), ...preview.fields.slice(inFields.length)] }
          : withMailFiles(preview, marked),
    });
  });
  return `Inzwischen gibt es eine neuere Datei „${replaced.newer.name}“. Die Karte nennt sie jetzt — erlaube sie noch einmal, wenn die ältere hinausgehen soll.`;
}

/** Returns title, preview and risk for the version that the person changed. */
function describeChange(
  engine: TasksEngine,
  open: OpenApproval,
  version: unknown,
): Pick<CardOf<'approval'>, 'title' | 'preview' | 'risk'> {
  const { store } = engine;
  const { message, card, approval } = open;
  const { tool, taskId } = approval;
  const context = contextOf(engine, open);
  // Mask before classifying: a title cuts texts, and the store cannot recognise a part of a secret.
  const shown = store.maskedValue(version, store.maskUser({ taskId, chatId: message.chatId }));
  const classification = classify(tool, shown, context);
  const files = approvalFiles(engine, approval.id) ?? [];
  const hasOwnTitle = !isTitled(card.title, classify(tool, approval.input, context).title);
  return {
    title: hasOwnTitle
      ? changedTitle(card.title, approval.input, shown)
      : [classification.about, classification.title].filter(Boolean).join(' · '),
    preview: changedPreview(card.preview, classification.preview, files),
    risk: recomputeRisk(card.risk, tool, classification),
  };
}

function changedPreview(before: Preview, preview: Preview, files: readonly PlannedFile[]): Preview {
  if (preview.kind === 'fields') return { ...preview, fields: [...fileLines(files), ...preview.fields] };
  if (preview.kind !== 'mail' || before.kind !== 'mail') return preview;
  // The id of the answered mail can't be edited, and its subject is known already.
  return withMailFiles({ ...preview, ...(before.inReplyTo && { inReplyTo: before.inReplyTo }) }, files);
}

function contextOf(engine: TasksEngine, { message, approval }: OpenApproval): ClassificationContext {
  const { taskId, agentId } = approval;
  return taskId ? engine.tasks.classContext(agentId, taskId) : chatContext(engine, agentId, message.chatId);
}

/** The context for a call in a chat: no task, and the apps of the chat's person instead of the owner's. */
function chatContext(engine: TasksEngine, agentId: string | null, chatId: string): ClassificationContext {
  const principal = engine.chatAppsPrincipal(chatId);
  return {
    ...engine.tasks.classContext(agentId, null),
    appTool: (name, input) => engine.apps.classification(agentId ?? '', name, input, principal),
  };
}

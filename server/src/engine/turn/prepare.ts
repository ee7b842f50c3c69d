/** Assembles what the harness gets for a turn: system prompt, input, session and attachments. */

import type { Attachment } from '@norv/shared/records/message';
import { systemHash } from '#prompts/context.ts';
import { lines, sections } from '#prompts/text.ts';
import type { RunAttachment, RuntimeAdapter } from '#runtime/adapter.ts';
import { type Extract, extractTexts } from '#services/files/attachments/extract.ts';
import { excerptFiles } from '../chats/chat-excerpt.ts';
import type { Engine } from '../index.ts';
import type { Recall, ToldCards } from '../types.ts';
import { chatSystem } from './chat-system.ts';
import { EXCERPT_MESSAGES, sessionHistory, withHistoryHeading } from './session-history.ts';
import { type Answer, isWoken, type Turn, type TurnInput, type TurnProcess } from './turn.ts';
import { chatInput } from './turn-input.ts';
import { readerOf, saidToColleagues, unansweredMessages, withUnread } from './unanswered.ts';

/** Builds the turn's input. `recall` is the memory search started at the beginning of the turn; it is awaited last. */
export async function prepare(
  engine: Engine,
  turn: Turn,
  turnProcess: TurnProcess,
  recall: Promise<Recall | null>,
): Promise<TurnInput & Pick<Answer, 'recalled' | 'toldCards' | 'toldUntil' | 'reader'>> {
  const { store, projects } = engine;
  const { agent, chat, runId, options } = turn;
  const { group = null, call, wakeCall = null } = options;

  const project = projects.context(chat.projectId, store.principalOf(chat.id));
  if (project) store.projectUsed(project.project.id);
  const system =
    turnProcess.system ??
    chatSystem(engine, agent, chat, store.principalOf(chat.id), project, group, turnProcess.gate);
  const hash = systemHash(system);
  // Claude gives a resumed session the system prompt with which its process starts.
  const isKnown = turn.runtime.name === 'claude-cli' && (turnProcess.startedWith ?? system) === system;

  const sessionRef = sessionOf(engine, turn);
  const cards = untoldCards(engine, turn);
  const unanswered = unansweredMessages(engine, turn, cards);
  const toColleagues = saidToColleagues(engine, turn);
  const reader = readerOf(engine, turn, options.quoted ?? toColleagues);
  const files = [...unanswered.attachments, ...(options.attachments ?? [])];
  const supported = turnProcess.takesFiles ? turn.runtime.attachments : undefined;
  const attachments = directAttachments(engine, supported, files).filter(
    // Codex opens attachments by path, and its container mounts only the work folders.
    ({ anchor }) => anchor !== null || turn.runtime.name !== 'codex-cli',
  );
  const hasShell = turnProcess.gate?.containerShell === true;
  const tools = turn.withTools || agent.harness === 'codex';
  const continues = turnProcess.continues(sessionRef);
  const untilBefore = promptMessageId(turn);
  // The prompt of a round has its own history. A call's process reads the history before the person speaks.
  const needsHistory = !continues && !group && !call;
  const earlier = needsHistory ? excerptFiles(engine, chat.id, EXCERPT_MESSAGES, untilBefore) : [];
  const extracts = await extractTexts(engine, [...files, ...earlier], hasShell);
  const text = promptText(
    engine,
    turn,
    { files, direct: attachments, extracts, tools },
    withUnread(engine, turn, toColleagues, cards.text, unanswered.text),
  );
  const { input, recalled } = await chatInput(engine, agent, chat, {
    text: sections(await turnProcess.copyFiles?.(text), text),
    searchText: searchTextOf(turn),
    runId,
    sessionRef,
    hash,
    system: isKnown ? null : system,
    wakeCall,
    isWoken: isWoken(options),
    recall,
    group: group !== null,
    continues,
    isRepeated: options.messageId !== undefined && options.retry !== undefined,
    call: call !== undefined,
    withTools: turn.withTools,
  });
  const readHistory = () =>
    withHistoryHeading(sessionHistory(engine, chat.id, untilBefore, { tools, hasShell, extracts }));
  const { toldUntil } = unanswered;
  return {
    ...{ input, system, hash, sessionRef, readHistory, attachments },
    ...{ recalled, toldCards: cards, toldUntil, reader },
  };
}

/** The decisions of cards that the prompt has to tell. The prompt of a turn that was started for them has their text. */
function untoldCards(
  { chatRun }: Engine,
  { chat, options: { cards }, withTools }: Turn,
): ToldCards & { text: string } {
  if (cards) return { ...cards, text: '' };
  // Without tools, the agent could not carry out what was approved.
  return withTools ? chatRun.untoldCards(chat.id) : { keys: [], entries: [], text: '' };
}

/** The id of the message that the prompt already contains. The history excerpt ends before it. */
function promptMessageId({ options: { group, messageId } }: Turn): string | null {
  return (group ? group.fromMessage : messageId) ?? null;
}

/** The session that the turn resumes. In a round, each agent has its own. */
export function sessionOf({ store }: Pick<Engine, 'store'>, { agent, chat, options }: Turn): string | null {
  return options.group ? store.groupSession(chat.id, agent.id).sessionRef : store.sessionRef(chat.id);
}

/** The query for the memory search: the person's typed and spoken words without the prompt text around them. */
export function searchTextOf({ prompt, options }: Turn): string {
  const { group, call, searchText = prompt, attachments = [] } = options;
  const spoken = attachments.map(({ transcript }) => transcript);
  return group?.searchText ?? call?.searchText ?? lines(searchText, ...spoken);
}

/** Selects the attachments that the harness can pass directly to its model. */
export function directAttachments(
  engine: Pick<Engine, 'attachments'>,
  supported: RuntimeAdapter['attachments'],
  attachments: Attachment[] = [],
): RunAttachment[] {
  const direct = attachments.filter(
    ({ kind, mime }) =>
      (kind === 'image' && supported?.image) || (mime === 'application/pdf' && supported?.pdf),
  );
  return direct.length ? engine.attachments.direct(direct) : [];
}

interface TurnFiles {
  files: Attachment[];
  /** The files that the model gets as they are. */
  direct: RunAttachment[];
  /** The texts of files that the agent can't read. */
  extracts: ReadonlyMap<string, Extract>;
  /** Whether the agent can open files. */
  tools: boolean;
}

function promptText(
  engine: Engine,
  turn: Turn,
  { files, direct, extracts, tools }: TurnFiles,
  text: string,
): string {
  const { agent, liveArtifactId, options } = turn;
  const { wakeCall, group } = options;
  return sections(
    text,
    files.length > 0 &&
      engine.attachments.promptText(
        files,
        direct.map(({ id }) => id),
        { tools, extracts },
      ),
    // A wake-up's prompt already describes the artifact.
    liveArtifactId && !wakeCall && !group && engine.live.contextText(liveArtifactId, agent.id),
  );
}

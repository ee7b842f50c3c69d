/** What the harness is given for a turn. */

import type { Attachment } from '@norv/shared/records/message';
import { systemHash } from '#prompts/context.ts';
import { sections } from '#prompts/text.ts';
import type { RunAttachment, RuntimeAdapter } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import type { Recall } from '../types.ts';
import type { Carrier, Turn, TurnInput } from './turn.ts';

export const EXCERPT_MESSAGES = 12;
const BEFORE = 'Bisheriger Verlauf dieses Chats (Auszug, deine frühere Sitzung ist nicht mehr verfügbar):';

/** `recall` is the search that runs since the turn began; it is waited for last. */
export async function prepare(
  engine: Engine,
  turn: Turn,
  carrier: Carrier,
  recall: Promise<Recall | null>,
): Promise<TurnInput & { recalled: Recall | null }> {
  const { store, projects } = engine;
  const { agent, chat, runId, options } = turn;
  const { group = null, call, wakeCall = null } = options;

  const project = projects.context(chat.projectId);
  if (project) store.projectUsed(project.project.id);
  const system =
    carrier.system ??
    engine.chatSystem(agent, chat, store.principalOf(chat.id), project, group, carrier.gate);
  const hash = systemHash(system);
  store.setRunHashes(runId, { system: hash, tools: carrier.toolHash });

  const sessionRef = sessionOf(engine, turn);
  const attachments = directAttachments(engine, turn.runtime.attachments, options.attachments).filter(
    // Codex opens them itself, and its container mounts nothing but work folders.
    ({ anchor }) => anchor !== null || turn.runtime.name !== 'codex-cli',
  );
  const { input, recalled } = await engine.chatInput(agent, chat, {
    text: promptText(engine, turn, attachments),
    searchText: searchTextOf(turn),
    runId,
    sessionRef,
    hash,
    system,
    wakeCall,
    recall,
    group: group !== null,
    continues: carrier.continues(sessionRef),
    call: call !== undefined,
    withTools: turn.withTools,
  });
  const before = () => beforeText(engine.chatExcerpt(chat.id, EXCERPT_MESSAGES, carriedMessage(turn)));
  return { input, system, hash, sessionRef, before, attachments, recalled };
}

/** What a harness without the chat's session is told of the conversation so far. */
export function beforeText(excerpt: string): string | null {
  return excerpt ? `${BEFORE}\n${excerpt}` : null;
}

/** The message that the prompt itself holds; the excerpt stops before it. All others belong into the excerpt. */
function carriedMessage({ options: { group, messageId } }: Turn): string | null {
  return (group ? group.fromMessage : messageId) ?? null;
}

/** In a round every agent has a session of its own. */
export function sessionOf({ store }: Pick<Engine, 'store'>, { agent, chat, options }: Turn): string | null {
  return options.group ? store.groupSession(chat.id, agent.id).sessionRef : store.sessionRef(chat.id);
}

/** The person's own words, without what the turn puts around them. */
export function searchTextOf({ prompt, options: { group, call } }: Turn): string {
  return group?.searchText ?? call?.searchText ?? prompt;
}

/** Those that a harness can show to its model. */
export function directAttachments(
  engine: Pick<Engine, 'attachments'>,
  can: RuntimeAdapter['attachments'],
  attachments: Attachment[] = [],
): RunAttachment[] {
  const shown = attachments.filter(
    ({ kind, mime }) => (kind === 'image' && can?.image) || (mime === 'application/pdf' && can?.pdf),
  );
  return shown.length ? engine.attachments.direct(shown) : [];
}

function promptText(engine: Engine, turn: Turn, direct: RunAttachment[]): string {
  const { agent, prompt, live, withTools, options } = turn;
  const { attachments = [], wakeCall } = options;
  return sections(
    prompt,
    attachments.length > 0 &&
      engine.attachments.promptText(
        attachments,
        direct.map(({ id }) => id),
        { tools: withTools || agent.harness === 'codex' },
      ),
    // A wake-up's prompt tells of the artifact itself.
    live && !wakeCall && engine.live.contextText(live, agent.id),
  );
}

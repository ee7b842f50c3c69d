import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { readMission } from '#services/missions/rows.ts';

/** The parameters in a request's path. Which ones exist depends on the route. */
export type Params = Readonly<Record<string, string | undefined>>;

type ChatOf = (engine: Pick<Engine, 'store'>, id: string) => string | null | undefined;

/** Paths whose objects belong to a chat. A person who can't see the chat can't see these objects either. */
const CHAT_BOUND: Readonly<Record<string, ChatOf>> = {
  '/api/chats/': (_engine, id) => id,
  '/api/groups/': (_engine, id) => id,
  '/api/messages/': ({ store }, id) => store.message(id)?.chatId,
  '/api/attachments/': ({ store }, id) => store.attachment(id)?.chatId,
  '/api/tasks/': ({ store }, id) => store.task(id)?.chatId,
  '/api/routines/': ({ store }, id) => store.routine(id)?.chatId,
  '/api/commitments/': ({ store }, id) => store.commitment(id)?.chatId,
  '/api/artifacts/': ({ store }, id) => store.artifact(id)?.chatId,
  '/api/missions/': ({ store }, id) => readMission(store, id)?.chatId,
};

/**
 * The chat that a request is about; undefined if it is about none. Null if the object has no chat or does not exist,
 * in which case only the owner may continue.
 */
export function scopedChat(engine: Engine, path: string, params: Params): string | null | undefined {
  const prefix = Object.keys(CHAT_BOUND).find((start) => path.startsWith(start));
  if (!prefix || !params.id) return undefined;
  return CHAT_BOUND[prefix]?.(engine, params.id) ?? null;
}

/** The agent that a request is about, if any. */
export function scopedAgent(path: string, params: Params): string | undefined {
  return params.agentId ?? params.agent ?? (path.startsWith('/api/agents/') ? params.id : undefined);
}

/** Throws if the person may not see or change a skill. Not even the owner can see the personal skills of others. */
export function mustSeeSkill(
  { skills }: Pick<Engine, 'skills'>,
  skillId: string,
  user: string,
  change: boolean,
): void {
  const owner = skills.ownerOf(skillId);
  if (owner === undefined || (owner !== null && owner !== user))
    throw new HttpError(404, 'Skill nicht gefunden');
  if (change && owner === null && !isOwner(user)) {
    throw new HttpError(403, 'Skills für das ganze Team ändert nur der Besitzer.');
  }
}

import type { Chat } from '../records/chat.ts';
import type { GroupLimits, GroupMode } from '../records/round.ts';
import type { Done } from './answers.ts';
import type { Losses } from './chats.ts';

/** Rounds, and direct messages between two people. */
export interface RoundRoutes {
  'POST /api/groups': { body: NewRound; answer: Chat };
  /** Returns the direct conversation with another person, and creates it if there is none. */
  'POST /api/dms': { body: { userId: string }; answer: Chat };

  'PATCH /api/groups/:id': { body: RoundChanges; answer: Chat };
  'POST /api/groups/:id/members': { body: { agentId: string }; answer: Chat };
  'PATCH /api/groups/:id/members/:agentId': { body: { muted: boolean }; answer: Chat };
  'DELETE /api/groups/:id/members/:agentId': { answer: Chat };
  /** Lists the work that would end or pause if the agent were taken out of the round. */
  'GET /api/groups/:id/members/:agentId/losses': { answer: Losses };
  'POST /api/groups/:id/people': { body: { userId: string }; answer: Chat };
  /** Returns the round, or only `ok` if the caller has left it. */
  'DELETE /api/groups/:id/people/:userId': { answer: Chat | Done };
  /** Lists the work that would end if the person left the round or were taken out. */
  'GET /api/groups/:id/people/:userId/losses': { answer: Losses };

  /** Continues or ends a paused round. With "lead", the lead speaks next and decides how the round goes on. */
  'POST /api/groups/:id/resume': { body: { action: 'continue' | 'lead' | 'stop' }; answer: Chat };
  'POST /api/groups/:id/continue-without-me': { answer: Chat };
  /** Ends the wait for a person's answer without giving one. */
  'POST /api/groups/:id/dismiss': { answer: Chat };
  /** `stopped` is false if no agent was speaking or planned. */
  'POST /api/groups/:id/stop': { answer: { stopped: boolean } };
  'POST /api/groups/:id/pause': { answer: Chat };
}

/** The settings of a new round. A work round needs a lead and a goal. */
export interface NewRound {
  /** The id that the page gives to the round. A repeated request has the same one, and creates nothing twice. */
  id?: string;
  title?: string;
  memberIds?: string[];
  leadId?: string | null;
  peopleIds?: string[];
  projectId?: string | null;
  mode?: GroupMode;
  goal?: string | null;
  deadline?: string | null;
}

export interface RoundChanges {
  title?: string;
  leadId?: string | null;
  limits?: Partial<GroupLimits>;
  mode?: GroupMode;
  goal?: string | null;
  deadline?: string | null;
}

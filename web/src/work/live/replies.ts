/*
 * Collects the agents' replies from the activity events of one artifact, in state that lives only
 * as long as the component that uses the hook.
 */
import type { Timestamp } from '@norv/shared/records/timestamp';
import { useEffect, useState } from 'react';
import { onServerEvent } from '../../client/events/dispatch.ts';

export interface AgentReply {
  agentId: string;
  text: string;
  at: Timestamp;
}

const KEPT_REPLIES = 3;

/** The last reply of each agent after its work on an artifact, the newest last. */
export function useAgentReplies(artifactId: string) {
  const [replies, setReplies] = useState<readonly AgentReply[]>([]);
  useEffect(
    () =>
      onServerEvent((event) => {
        if (event.type !== 'artifact.activity') return;
        const { activity } = event;
        // An idle activity without reply text leaves the agent's earlier reply standing.
        if (activity.artifactId !== artifactId || activity.state !== 'idle' || !activity.reply) return;
        const reply = { agentId: activity.agentId, text: activity.reply, at: activity.at };
        // A new reply replaces the agent's older one and moves to the end. After replies of A, B
        // and C, one of D drops that of A.
        setReplies((old) => [...without(old, reply.agentId), reply].slice(-KEPT_REPLIES));
      }),
    [artifactId],
  );
  return { replies, dismiss: (agentId: string) => setReplies((old) => without(old, agentId)) };
}

const without = (replies: readonly AgentReply[], agentId: string) =>
  replies.filter((reply) => reply.agentId !== agentId);

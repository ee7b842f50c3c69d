import type { Agent } from '@norv/shared/records/agent';

/** The agent that the shortcut calls: the one from the settings, or the last called one, or else the first. */
export function pickQuickCallAgent(
  { agent, lastAgentId }: { agent: string; lastAgentId: string | null },
  agents: readonly Agent[],
): Agent | undefined {
  const wanted = agent === 'last' ? lastAgentId : agent;
  return agents.find(({ id }) => id === wanted) ?? agents[0];
}

/**
 * Finds the agent mentioned at the start of a text like "@ada was ist neu?", and returns it with the rest of the
 * text.
 */
export function findMention(
  text: string,
  agents: readonly Agent[],
): { agent: Agent; rest: string } | undefined {
  const [mention, name] = /^@(\S+)\s+/.exec(text) ?? [];
  if (!mention || !name) return undefined;
  const wanted = name.toLowerCase();
  const agent =
    agents.find((one) => one.name.toLowerCase() === wanted || one.slug.toLowerCase() === wanted) ??
    agents.find((one) => one.name.toLowerCase().startsWith(wanted));
  return agent && { agent, rest: text.slice(mention.length) };
}

/** The agent `step` places after the given one, in a circle. */
export function neighbourAgent(agents: readonly Agent[], agentId: string, step: 1 | -1): Agent | undefined {
  const index = agents.findIndex(({ id }) => id === agentId);
  return agents.at((index + step) % agents.length);
}

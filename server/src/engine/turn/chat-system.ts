/** Builds the system prompt of a chat run. Warm and new processes both use it, so that their prompts are identical. */

import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import { ceoSystemAddon } from '#prompts/ceo.ts';
import { agentSystem, skillsInChat } from '#prompts/chat.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import { sections } from '#prompts/text.ts';
import type { ChatGate } from '#services/chat-tools/gate.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import type { Engine } from '../index.ts';

/** The system prompt of a chat run. */
export function chatSystem(
  engine: Engine,
  agent: Agent,
  chat: Chat,
  principal: string,
  project: ProjectContext | null,
  group: GroupRun | null,
  gate: ChatGate | null,
): string {
  const apps = engine.apps.agentAppsText(agent.id, engine.chatAppsPrincipal(chat.id));
  const tools = gate && engine.chatRun.promptInfo(gate, apps !== null);
  return sections(
    agentSystem(
      agent,
      engine.promptContext(agent, principal),
      engine.store.colleaguesFor(principal),
      apps,
      project,
      tools,
    ),
    // Without tools in the chat, the agent starts tasks of its own.
    tools && !group && !isCeo(agent.id) && skillsInChat(engine.skills.namesFor(agent.id, principal)),
    group?.system,
    engine.ceoChat(agent, chat, group) &&
      ceoSystemAddon(engine.departments.all(), engine.store.agentsFor(principal), agent.harness, tools),
  );
}

/*
 * Gathers what an agent knows on one page, from its open proposals to the knowledge shared by all.
 * The editors get their text from files, but write through a separate file object, and use reload
 * to bring files up to date. Who may edit differs by memory: the agent's own belongs to its owner,
 * the shared one to the owner of the workspace.
 */
import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { agentTexts } from '@norv/shared/team/readers';
import { ofAgent, theAgent } from '@norv/shared/text';
import { useMemo } from 'react';
import { MessageCard } from '../../cards/message-card.tsx';
import { agentMemory, ownMemory, sharedMemory } from '../../client/memory-files.ts';
import { useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { SectionLabel } from '../../widgets/panel.tsx';
import { LongTermMemoryList } from '../../work/memory/long-term-memory-list.tsx';
import { FactsEditor } from './facts-editor.tsx';
import { LearnedCard } from './learned-card.tsx';

export interface MemoryTabProps {
  agent: Agent;
  /**
   * Null until loaded. The agent's and the shared editor then get null as their text, while the
   * personal one is left out until personMemory is known to exist.
   */
  files: AgentFiles | null;
  reload: () => Promise<void>;
  /** Open cards with the agent's proposals for its memory or settings. */
  suggestions: readonly Message[];
}

/** The agent's knowledge: its own memory, its lessons, and the shared memory of all agents. */
export function MemoryTab({ agent, files, reload, suggestions }: MemoryTabProps) {
  const { id, name } = agent;
  const isOwner = useIsOwner();
  // Compares user ids, so isOwner doesn't count here; that flag decides only about the shared
  // memory.
  const mayEditAgent = agentOwner(agent) === useMyUserId();
  // Memoised so that the editor gets the same object on each render and a new one only for another
  // agent.
  const own = useMemo(() => agentMemory(id), [id]);
  const shared = useMemo(() => sharedMemory(id), [id]);

  // The keptAs values must differ between the editors. The agent's memory uses its id, whereas
  // "person" and "all" are the same in every profile, because those texts don't depend on the
  // agent.
  return (
    <div className="grid gap-5">
      {suggestions.length > 0 && (
        <section className="grid gap-3 [&_.ui-card]:max-w-none">
          <SectionLabel>Vorschläge {ofAgent(name)}</SectionLabel>
          {suggestions.map((message) => (
            <MessageCard key={message.id} message={message} />
          ))}
        </section>
      )}
      <LearnedCard agent={agent} />
      <FactsEditor
        title={`Gedächtnis ${ofAgent(name)}`}
        hint={`Was ${theAgent(name)} über die eigene Arbeit weiß. Eine Zeile = ein Fakt. Vergessenes steht weiter unter „Verlauf“.`}
        fileLabel="MEMORY.md"
        file={own}
        keptAs={id}
        text={files?.memory ?? null}
        isReadOnly={!mayEditAgent}
        readable={agentTexts(agent)}
        reload={reload}
      />
      <LongTermMemoryList agentId={id} title="Aus Gesprächen gemerkt" />
      {files?.personMemory !== undefined && (
        <FactsEditor
          title="Mein Gedächtnis"
          hint="Was alle Agenten über dich wissen — nur in deinen Chats, andere sehen es nicht. Eine Zeile = ein Fakt."
          fileLabel="MEMORY.md (nur du)"
          file={ownMemory}
          keptAs="person"
          text={files.personMemory}
          reload={reload}
        />
      )}
      <FactsEditor
        title="Gemeinsames Wissen"
        hint="Was jeder Agent für alle Menschen im Team wissen soll, z. B. Firmendaten."
        fileLabel="MEMORY.md (alle)"
        file={shared}
        keptAs="all"
        text={files?.norvMemory ?? null}
        isReadOnly={!isOwner}
        reload={reload}
      />
    </div>
  );
}

/*
 * Builds the page of one agent: a header with call and chat buttons, the agent's identity, a
 * warning about a faulty configuration, and the tabs. `AgentProfile` holds the open tab and loads
 * the agent's files once for the parts that show them. The open setting cards are shared as well:
 * they give the counts on the overview and the memory tab, are listed in the memory tab and enter
 * the version with which the files are loaded. The chat buttons work on their own and read the
 * chats from the store.
 */
import type { Agent, AgentStatus } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import { type ReactNode, useMemo, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { navigate, navigateBack, previousRoute } from '../../client/router.ts';
import { byLatestActivity, isCeoChat } from '../../client/rules/chats.ts';
import { selectDirectChat, useAgentStatus } from '../../client/selectors.ts';
import { getAppState, useAppStore } from '../../client/store.ts';
import { AgentToolsPanel } from '../../tools/agent-tools-panel.tsx';
import { Button } from '../../ui/controls/button.tsx';
import type { Tone } from '../../ui/display/badge.tsx';
import { Badge } from '../../ui/display/badge.tsx';
import { MessageCircleIcon, PhoneIcon, TriangleAlertIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { Tabs } from '../../ui/layout/tabs.tsx';
import { formatDate } from '../../widgets/format.ts';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { PageHeader } from '../../widgets/page.tsx';
import { agentStatusLabels, PrivacyMarks, ToneBadge } from '../../widgets/records/status.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { useMemoryVersion } from '../../work/memory/use-memory-version.ts';
import { settingsOf, useAgentFiles } from '../agent-files.ts';
import { PROFILE_TABS, type ProfileTab, profileBackLabel } from '../profile.ts';
import { HistoryTab } from './history-tab.tsx';
import { InstructionsTab } from './instructions-tab.tsx';
import { LookPicker } from './look-picker.tsx';
import { MemoryTab } from './memory-tab.tsx';
import { ProfileOverview } from './profile-overview.tsx';

/**
 * Only "sleeping" gets a tone with another name. The `Record` type makes the compiler demand a
 * tone when a status is added.
 */
const STATUS_TONES: Record<AgentStatus, Tone> = {
  working: 'working',
  waiting: 'waiting',
  blocked: 'blocked',
  sleeping: 'neutral',
};

export interface AgentProfileProps {
  agent: Agent;
  /** The agent's costs of this month. */
  monthEur: number;
}

/** The page of one agent, with all of its information and settings. */
export function AgentProfile({ agent, monthEur }: AgentProfileProps) {
  // Kept here and not in the tabs, because the overview and the configuration warning also switch
  // to another tab.
  const [tab, setTab] = useState<ProfileTab>('overview');
  const suggestions = useSettingSuggestions(agent.id);
  // Includes the memory's version, because cards and other windows can also change it.
  const version = `${settingsOf(agent)} ${suggestions.map(({ id }) => id).join()} ${useMemoryVersion()}`;
  // `load` keeps the remaining results, of which the error, the loading state and `retry` go to
  // the failure notice. `files` can be missing, so code that reads it directly uses `files?.`.
  const { files, reload, ...load } = useAgentFiles(agent.id, version);
  // One notice for two places: the instructions and the memory tab both depend on the files, so
  // each shows it above its content.
  const failure = <LoadFailure error={load.error} isLoading={load.isLoading} reload={load.retry} />;
  // Computed once when the page is mounted, so later navigation can't change the label. Without a
  // previous route it reads "Alle Agenten", which matches the fallback that `navigateBack` gets
  // below.
  const [backLabel] = useState(() => profileBackLabel(previousRoute()));

  // Keyed by tab id, so a new entry in `PROFILE_TABS` doesn't compile until it has content here.
  // For the history, Git counts as present until the files say `git: false`, so a missing answer
  // isn't taken for a missing repository.
  const contents: Record<ProfileTab, ReactNode> = {
    overview: (
      <ProfileOverview
        agent={agent}
        monthEur={monthEur}
        suggestions={suggestions.length}
        showMemory={() => setTab('memory')}
      />
    ),
    instructions: (
      <div className="grid gap-5">
        {failure}
        <InstructionsTab agent={agent} files={files} reload={reload} />
      </div>
    ),
    tools: <AgentToolsPanel agent={agent} />,
    memory: (
      <div className="grid gap-5">
        {failure}
        <MemoryTab agent={agent} files={files} reload={reload} suggestions={suggestions} />
      </div>
    ),
    history: <HistoryTab agent={agent} version={version} hasGit={files?.git !== false} />,
  };

  // The configuration warning stands above the tabs and is therefore visible in each of them. Its
  // button only opens the instructions tab and repairs nothing itself. The memory tab has a badge
  // only if at least one suggestion is open.
  return (
    <>
      <PageHeader
        title="Agent"
        subtitle={backLabel}
        onBack={() => navigateBack({ section: 'agents' })}
        actions={<ChatButtons agent={agent} />}
      />
      <div className="min-h-0 flex-1 overflow-auto">
        <div className="mx-auto grid w-full max-w-3xl gap-5 px-4 py-6 max-xs:px-2 md:px-6">
          <Identity agent={agent} path={files?.path} />
          {agent.configError && (
            <Alert
              tone="blocked"
              icon={<TriangleAlertIcon aria-hidden />}
              title={`Konfiguration fehlerhaft — ${theAgent(agent.name)} startet keine Läufe`}
            >
              <p className="mt-1 font-mono text-label wrap-anywhere">{agent.configError}</p>
              <Button size="sm" className="mt-2" onClick={() => setTab('instructions')}>
                AGENT.md reparieren
              </Button>
            </Alert>
          )}
          <Tabs
            label="Profil"
            value={tab}
            onChange={setTab}
            tabs={PROFILE_TABS.map(({ id, label, icon: TabIcon }) => ({
              value: id,
              label,
              icon: <TabIcon aria-hidden className="size-4" />,
              badge: id === 'memory' && suggestions.length > 0 && (
                <Badge tone="waiting">{suggestions.length}</Badge>
              ),
              content: contents[id],
            }))}
          />
        </div>
      </div>
    </>
  );
}

/** The open cards with which the agent proposes changes of its memory or settings. */
function useSettingSuggestions(agentId: string): Message[] {
  const needsYou = useAppStore((state) => state.needsYou);
  // Filters outside the store's selector and memoises the result, so renders get the same array
  // until `needsYou` or the agent changes. Cards of other types or for other agents don't count.
  return useMemo(
    () => needsYou.filter(({ card }) => card?.type === 'setting' && card.agentId === agentId),
    [needsYou, agentId],
  );
}

/**
 * Prefers an existing direct chat. Only if there is none does the chat button take the way through
 * the CEO's conversations.
 */
function ChatButtons({ agent }: { agent: Agent }) {
  const { id } = agent;
  const directChat = useAppStore((state) => selectDirectChat(state, id));
  // Without a direct chat there is nothing to open for an ordinary agent, so both buttons are left
  // out. The CEO keeps them, because a conversation can be created on demand.
  if (!directChat && !isCeo(id)) return null;
  return (
    <>
      <Button onClick={() => navigate({ section: 'call', id })}>
        <PhoneIcon aria-hidden className="max-[23rem]:hidden" />
        Anrufen
      </Button>
      <Button onClick={() => (directChat ? openChat(directChat) : void openCeoConversation())}>
        <MessageCircleIcon aria-hidden className="max-[23rem]:hidden" />
        Chat
      </Button>
    </>
  );
}

/**
 * Opens the latest conversation with the CEO, or creates the first one. The CEO has conversations instead of a direct
 * chat.
 */
async function openCeoConversation(): Promise<void> {
  // `filter` returns a new array, so `sort` doesn't reorder the chats in the store. If the app
  // data isn't loaded or no chat matches, `newest` is undefined.
  const [newest] = (getAppState().app?.chats ?? [])
    .filter((chat) => isCeoChat(chat) && !chat.archived)
    .sort(byLatestActivity);
  // The caller ignores the promise, so a failed creation has to be caught here to reach the person
  // as a toast.
  try {
    // Creates a conversation only if none was found. Archived ones were filtered out before, so a
    // CEO with only archived conversations gets a new one.
    openChat(newest ?? (await api.newCeoChat()));
  } catch (error) {
    toastError(error);
  }
}

/**
 * The visible folder is built from the slug and is there at once. The path from the files appears
 * only as its tooltip, which is absent until they have loaded.
 */
function Identity({ agent, path }: { agent: Agent; path: string | undefined }) {
  // Read through the hook, not from a field of the record, and used for both the tone and the
  // label, so the two can't disagree.
  const status = useAgentStatus(agent);
  return (
    <div className="flex items-center gap-4 max-xs:flex-wrap">
      <LookPicker agent={agent} />
      <div className="grid min-w-0 gap-1">
        <h2 className="flex min-w-0 items-center gap-2 text-title font-semibold">
          <span className="min-w-0 wrap-anywhere">{agent.name}</span>
          <PrivacyMarks agent={agent} />
        </h2>
        {agent.role && <p className="text-pretty wrap-anywhere text-text-2">{agent.role}</p>}
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1 text-ui text-text-3">
          <ToneBadge tone={STATUS_TONES[status]}>{agentStatusLabels[status]}</ToneBadge>
          <span>seit {formatDate(agent.created)}</span>
          <span aria-hidden>·</span>
          <span title={path} className="font-mono text-label wrap-anywhere">
            agents/{agent.slug}/
          </span>
        </p>
      </div>
    </div>
  );
}

import { Suspense } from 'react';
import { emptyList, useAppStore } from '../../client/store.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { Loading } from '../../shell/loading.tsx';
import { ItemBoundary } from '../../widgets/item-boundary.tsx';
import type { OpenChat } from './open-chat.ts';
import { SidePanel } from './side-panel.tsx';

const AgentSidePanel = lazyView(async () => (await import('./agent-side-panel.tsx')).AgentSidePanel);
const ThreadPanel = lazyView(async () => (await import('./thread-panel.tsx')).ThreadPanel);
const RoundMembersPanel = lazyView(
  async () => (await import('../rounds/round-members-panel.tsx')).RoundMembersPanel,
);

/** The panel that is open beside the chat: a thread, the round's members, or the agent. */
export function SideArea({ view }: { view: OpenChat }) {
  const { chat, agent, panels } = view;
  const messages = useAppStore((state) => state.messages[chat.id] ?? emptyList);
  switch (shownPanel(view)) {
    case 'thread':
      // Each thread needs its own `key`, because its composer has a text and files of its own.
      return (
        panels.thread && (
          <Suspense fallback={<Loading />}>
            <ThreadPanel key={panels.thread} view={view} parentId={panels.thread} />
          </Suspense>
        )
      );
    case 'members':
      return (
        <SidePanel
          label="Mitglieder & Grenzen"
          covers={!panels.beside}
          // Beside the chat the panel needs no close button: the header has one.
          onClose={panels.beside ? undefined : () => panels.setOpen(false)}
        >
          <Suspense fallback={<Loading />}>
            <RoundMembersPanel chat={chat} messages={messages} />
          </Suspense>
        </SidePanel>
      );
    case 'agent':
      return (
        agent && (
          <SidePanel label={agent.name} covers={false}>
            <Suspense fallback={<Loading />}>
              <ItemBoundary item={messages}>
                <AgentSidePanel agent={agent} messages={messages} />
              </ItemBoundary>
            </Suspense>
          </SidePanel>
        )
      );
    default:
      return null;
  }
}

/** Whether a panel covers the chat, which must then be inert. */
export function isCovered(view: OpenChat): boolean {
  return !view.panels.beside && shownPanel(view) !== null;
}

function shownPanel({ chat, kind, agent, panels }: OpenChat): 'thread' | 'members' | 'agent' | null {
  if (chat.type === 'group' && panels.thread) return 'thread';
  if (!panels.open) return null;
  if (kind === 'round') return 'members';
  // The agent's panel is shown only beside the chat, and never covers it.
  return kind === 'direct' && agent && panels.beside ? 'agent' : null;
}

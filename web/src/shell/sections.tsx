/*
 * Turns the route into the screen to render. `SectionScreen` looks up the section in `SCREENS` and
 * calls the function found there with the id, which each screen takes under its own prop name or
 * not at all. `ChatsScreen` is imported directly and so loads together with this module, while the
 * others are imported dynamically through `lazyView`.
 */
import type { ReactNode } from 'react';
import { ChatsScreen } from '../chat/list/chats-screen.tsx';
import type { Route, Section } from '../client/router.ts';
import { lazyView } from './lazy-view.tsx';

/**
 * The callback picks the named export from the loaded module. The path is written out in each call
 * because a bundler needs a literal path to split off the chunk.
 */
const AgentsScreen = lazyView(
  async () => (await import('../agents/overview/agents-screen.tsx')).AgentsScreen,
);
const ArtifactKiosk = lazyView(
  async () => (await import('../work/artifacts/kiosk/artifact-kiosk.tsx')).ArtifactKiosk,
);
const ArtifactsScreen = lazyView(
  async () => (await import('../work/artifacts/gallery/artifacts-screen.tsx')).ArtifactsScreen,
);
const CallView = lazyView(async () => (await import('../call/screen/call-view.tsx')).CallView);
const CeoConversations = lazyView(
  async () => (await import('../chat/ceo/ceo-conversations.tsx')).CeoConversations,
);
const ComputerScreen = lazyView(
  async () => (await import('../agents/computers/computer-screen.tsx')).ComputerScreen,
);
const FilesScreen = lazyView(async () => (await import('../work/files/files-screen.tsx')).FilesScreen);
const MemoryScreen = lazyView(async () => (await import('../work/memory/memory-screen.tsx')).MemoryScreen);
const NeedsYouScreen = lazyView(
  async () => (await import('../chat/inbox/needs-you-screen.tsx')).NeedsYouScreen,
);
const ProjectsScreen = lazyView(
  async () => (await import('../work/projects/list/projects-screen.tsx')).ProjectsScreen,
);
const QuickCallWindow = lazyView(
  async () => (await import('../call/quick/quick-call-window.tsx')).QuickCallWindow,
);
const TasksScreen = lazyView(async () => (await import('../work/tasks/tasks-screen.tsx')).TasksScreen);
const ToolsScreen = lazyView(async () => (await import('../tools/tools-screen.tsx')).ToolsScreen);

/** The screen of each section, which gets the id from the address. Each is a separate bundle. */
const SCREENS: Record<Section, (id: string | undefined) => ReactNode> = {
  chats: (id) => <ChatsScreen chatId={id} />,
  // Ignores the id, so an address with one shows the same screen.
  ceo: () => <CeoConversations />,
  'needs-you': (id) => <NeedsYouScreen focusId={id} />,
  tasks: (id) => <TasksScreen taskId={id} />,
  agents: (id) => <AgentsScreen agentId={id} />,
  projects: (id) => <ProjectsScreen projectId={id} />,
  files: (id) => <FilesScreen pathId={id} />,
  memory: (id) => <MemoryScreen id={id} />,
  computer: (id) => <ComputerScreen agentId={id} />,
  // The id selects a tab here, not a record.
  tools: (id) => <ToolsScreen tab={id} />,
  artifacts: () => <ArtifactsScreen />,
  // The key makes React mount a new view when the id changes, so no state carries over from one
  // agent's call to the next. Screens without a key stay mounted and receive the new id as a prop.
  call: (id) => <CallView key={id} agentId={id} />,
  'quick-call': (id) => <QuickCallWindow isPreview={id === 'probe'} />,
  // Keyed for the same reason: another artifact starts with fresh state.
  kiosk: (id) => <ArtifactKiosk key={id} artifactId={id} />,
};

/**
 * `Record<Section, …>` makes the compiler demand an entry for every section, so the lookup needs
 * no fallback.
 */
export function SectionScreen({ section, id }: Route) {
  return SCREENS[section](id);
}

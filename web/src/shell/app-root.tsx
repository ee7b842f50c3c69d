import { Suspense } from 'react';
import { navigate, useRoute } from '../client/router.ts';
import { emptyList, useAppStore } from '../client/store.ts';
import { Sidebar, SidebarFrame, SidebarGroup, SidebarItem, SidebarToggle } from '../ui/sidebar.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { SectionScreen } from './sections.tsx';

export function AppRoot() {
  const route = useRoute();
  const loaded = useAppStore((state) => state.loaded);
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  return (
    <SidebarFrame>
      <Sidebar label="Norvd" header={<SidebarToggle />}>
        <SidebarGroup label="Chats">
          {chats.map(({ id, title }) => (
            <SidebarItem
              key={id}
              label={title}
              active={route.id === id}
              onClick={() => navigate({ section: 'chats', id })}
            />
          ))}
        </SidebarGroup>
      </Sidebar>
      <main className="flex min-h-0 flex-col">
        <Suspense fallback={<Loading />}>{loaded ? <SectionScreen {...route} /> : <Loading />}</Suspense>
      </main>
    </SidebarFrame>
  );
}

function Loading() {
  return (
    <div className="grid flex-1 place-items-center">
      <Spinner label="Lade …" />
    </div>
  );
}

import { EmptyState } from '../../widgets/page.tsx';

export function AppsTab() {
  return <EmptyState title="Apps gibt es in diesem norvd noch nicht." />;
}

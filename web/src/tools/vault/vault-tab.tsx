import { EmptyState } from '../../widgets/page.tsx';

export function VaultTab() {
  return <EmptyState title="Den Tresor gibt es in diesem norvd noch nicht." />;
}

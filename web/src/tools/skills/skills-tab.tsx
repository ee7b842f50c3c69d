import { EmptyState } from '../../widgets/page.tsx';

export function SkillsTab() {
  return <EmptyState title="Skills gibt es in diesem norvd noch nicht." />;
}

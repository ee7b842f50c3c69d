import type { Department } from '@norv/shared/records/project';
import { rootDepartmentId } from '@norv/shared/team/departments';
import { navigate } from '../../client/router.ts';
import { isAtLeast } from '../../client/viewport.ts';
import { scrollBehavior } from '../../ui/theme/motion.ts';
import { setDepartmentView } from '../../widgets/departments/departments.tsx';

/** Delay until the sidebar has unfolded the group. */
const SCROLL_AFTER_MS = 60;

/** Shows a department: scrolls to it in the sidebar, or filters the chat list on narrow screens. */
export function revealDepartment(id: string, departments: readonly Department[]): void {
  const root = rootDepartmentId(id, departments) ?? id;
  if (!isAtLeast('tablet')) {
    setDepartmentView({ view: 'tags', filter: root });
    navigate({ section: 'chats' });
    return;
  }
  setDepartmentView(({ collapsed }) => ({ view: 'nested', collapsed: { ...collapsed, [root]: false } }));
  setTimeout(() => {
    const section = (key: string) => document.querySelector(`[data-department-section="${CSS.escape(key)}"]`);
    (section(id) ?? section(root))?.scrollIntoView({ block: 'start', behavior: scrollBehavior() });
  }, SCROLL_AFTER_MS);
}

/*
 * Holds the props of a chat row and two small parts for rows, the department's mark and the menu
 * button, which fetch or pass on what the underlying widgets need.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { IconButton } from '../../ui/controls/button.tsx';
import { EllipsisIcon } from '../../ui/icons.ts';
import { DepartmentBadge } from '../../widgets/departments/department-badge.tsx';
import { useChatDepartment, useDepartments } from '../../widgets/departments/departments.tsx';
import { ChatMenu } from './chat-menu.tsx';

export interface ChatRowProps {
  chat: Chat;
  /** Shows the department's mark. */
  tagged?: boolean | undefined;
  menu?: boolean | undefined;
  /** The row is a search result, so it also names its project. */
  found?: boolean | undefined;
  level?: number | undefined;
  /** Midnight of the current day, for relative dates. */
  today: number;
}

/**
 * Takes the whole chat rather than a department's id, because the id is worked out from the chat.
 * A project row therefore passes its latest chat.
 */
export function DepartmentMark({ chat }: { chat: Chat }) {
  const departments = useDepartments();
  // The hook returns a function, so the chat is looked up during rendering.
  const departmentOf = useChatDepartment();
  return (
    <DepartmentBadge
      departmentId={departmentOf(chat)}
      departments={departments}
      className="max-w-max min-w-0 flex-[1_1_5rem]"
    />
  );
}

/**
 * The button has only an icon, so its label is what screen readers announce.
 */
export function RowMenu({ chat, agent }: { chat: Chat; agent?: Agent | undefined }) {
  return (
    <ChatMenu
      chat={chat}
      agent={agent}
      trigger={
        <IconButton label="Menü" tooltip={false} size="sm" className="text-text-3">
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    />
  );
}

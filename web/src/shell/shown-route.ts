import { useLayoutEffect } from 'react';
import { byId } from '../client/lookup.ts';
import { type Route, replaceRoute, useRoute } from '../client/router.ts';
import { useTasksView } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';

/**
 * What the page shows for its address. Without the tasks view there is neither inbox nor list of tasks: both lead to the
 * chats, and what waits there leads to its own chat. That chat then takes the address over, since a decided item is gone
 * from the inbox while the person goes on reading.
 */
export function useShownRoute(): Route {
  const route = useRoute();
  const tasksView = useTasksView();
  const inbox = route.section === 'needs-you' && !tasksView;
  const chatId = useAppStore(({ needsYou }) => (inbox ? byId(needsYou, route.id)?.chatId : undefined));

  useLayoutEffect(() => {
    if (chatId) replaceRoute({ section: 'chats', id: chatId });
  }, [chatId]);

  if (chatId) return { section: 'chats', id: chatId };
  const tasks = route.section === 'tasks' && !route.id && !tasksView;
  return inbox || tasks ? { section: 'chats' } : route;
}

import { useLayoutEffect } from 'react';
import { byId } from '../client/lookup.ts';
import { type Route, replaceRoute, useRoute } from '../client/router.ts';
import { useTasksView } from '../client/selectors.ts';
import { useAppStore } from '../client/store.ts';

/**
 * The route to display for the current address. Without the tasks view there is neither inbox nor task list: their
 * routes lead to the chats, and the route of an inbox item leads to its chat. The address is then replaced by that of
 * the chat, because the item disappears from the inbox when it is decided.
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

/*
 * Shows a button that counts the messages waiting for a decision and names their chats, with a
 * menu that leads to each listed one. Messages and chats come from the store separately and are
 * matched by chat id in placeOf, which names the places on the button and in the menu. Choosing an
 * entry opens its chat first and then shows the message.
 */
import type { Chat } from '@norv/shared/records/chat';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { joinNames, theAgent } from '@norv/shared/text';
import { formatShortDate } from '../../client/format.ts';
import { byId } from '../../client/lookup.ts';
import { openChat } from '../../client/open-chat.ts';
import { isMainChat } from '../../client/rules/chats.ts';
import { selectNeedsYou } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { ChevronDownIcon } from '../../ui/icons.ts';
import { DropdownMenu, MenuItem } from '../../ui/layers/menu.tsx';
import { showMessage } from '../../widgets/show-message.ts';

/**
 * Limits the menu only. With 11 messages the button still says 11, and the menu lists the first 8.
 */
const LISTED = 8;

/** A menu on the start screen with the messages that wait for the person's decision. */
export function DecisionsBanner() {
  const items = useAppStore(selectNeedsYou);
  const chats = useAppStore<readonly Chat[]>(({ app }) => app?.chats ?? emptyList);
  if (items.length === 0) return null;
  // Names each place once, in the order of the messages: two from Mia and one from the CEO give
  // Mia, CEO. Chats with the same name count as one place.
  const places = [...new Set(items.map(({ chatId }) => placeOf(chats, chatId)))];
  return (
    <DropdownMenu
      align="center"
      className="w-72"
      trigger={
        <Button className="rounded-full">
          <StatusDot tone="waiting" />
          <span className="min-w-0 truncate">
            {items.length === 1 ? '1 Entscheidung wartet' : `${items.length} Entscheidungen warten`} auf dich
            — {atPlaces(places)}
          </span>
          <ChevronDownIcon aria-hidden className="text-text-3" />
        </Button>
      }
    >
      {items.slice(0, LISTED).map((item) => (
        <MenuItem
          key={item.id}
          icon={<StatusDot tone="waiting" />}
          trailing={formatShortDate(item.created)}
          onSelect={() => {
            openChat(item.chatId);
            showMessage(item);
          }}
        >
          {placeOf(chats, item.chatId)}
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}

/** "beim CEO und bei Mia" */
function atPlaces(places: readonly string[]): string {
  // Contracts the article: 'bei dem CEO' becomes 'beim CEO', while 'bei Mia' stays as it is.
  const names = places.map((place) => `bei ${theAgent(place, 'dative')}`.replace('bei dem ', 'beim '));
  // Three places give 'beim CEO und 2 weiteren'; one or two are all named.
  return places.length > 2 ? `${names[0]} und ${places.length - 1} weiteren` : joinNames(names);
}

function placeOf(chats: readonly Chat[], chatId: string): string {
  const chat = byId(chats, chatId);
  // A message may refer to a chat that is not in the list, so it gets a general name.
  if (!chat) return 'Chat';
  return isMainChat(chat) ? RECEPTION_NAME : chat.title;
}

import { cardSummary } from '@norv/shared/messages/needs-you';
import type { Message } from '@norv/shared/records/message';
import { openViewer } from '../client/loading/loaders.ts';
import { openChat } from '../client/open-chat.ts';
import { navigate } from '../client/router.ts';
import { selectProject } from '../client/selectors.ts';
import { getAppState } from '../client/store.ts';
import { cardKey, taskIdOf } from '../client/wishes/index.ts';
import { toast } from '../ui/layers/toast.tsx';
import { showMessage } from '../widgets/show-message.ts';

/**
 * A listener for `onUnseenFailure`: tells a person of a wish that has failed, for example because their phone was locked
 * for hours.
 */
export function showFailedWish(about: string, error: string): void {
  const card = messageAbout(about);
  toast.error(error, {
    description: card && cardSummary(card),
    duration: Number.POSITIVE_INFINITY,
    action: card ? { label: 'Zur Karte', onClick: () => showCard(card) } : wayTo(about),
  });
}

/** The message with the card that the wish was about, if there is one and the page knows it. */
function messageAbout(about: string): Message | undefined {
  const { messages, needsYou } = getAppState();
  return [needsYou, ...Object.values(messages)].flat().find(({ id }) => cardKey(id) === about);
}

function showCard(message: Message): void {
  openChat(message.chatId);
  showMessage(message);
}

function wayTo(about: string): { label: string; onClick: () => void } | undefined {
  const state = getAppState();
  const id = taskIdOf(about);
  if (id) return { label: 'Zum Auftrag', onClick: () => navigate({ section: 'tasks', id }) };
  if (selectProject(state, about)) {
    return { label: 'Zum Projekt', onClick: () => navigate({ section: 'projects', id: about }) };
  }
  if (!state.liveArtifacts?.[about]) return undefined;
  return { label: 'Zur Seite', onClick: () => openViewer({ type: 'artifact', id: about }) };
}

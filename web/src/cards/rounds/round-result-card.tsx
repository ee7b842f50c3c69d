/*
 * Presents the outcome of a finished working round: its goal, a summary in Markdown, a list of
 * results, and the number of posts with their costs. The content comes from the card itself; the
 * store adds only the lead's name and whether the round belongs to this person. Both an open card
 * and that ownership are needed for the button that marks it as seen.
 */
import { chatUserId } from '../../client/rules/chats.ts';
import { selectAgent, selectChat, selectMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { FlagIcon } from '../../ui/icons.ts';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { Remark } from '../parts.tsx';
import { SeenButton } from '../seen-button.tsx';
import { PostsAndCosts } from './posts-and-costs.tsx';

/** The card with the result of a round that worked towards a goal. */
export function RoundResultCard({ message, card }: MessageCardProps<'round-result'>) {
  const lead = useAppStore((state) => selectAgent(state, card.agentId));
  const open = card.status === 'open';
  // A chat that is not in the store counts as the person's own, so the button stays reachable.
  const isMyRound = useAppStore((state) => {
    const chat = selectChat(state, message.chatId);
    return !chat || chatUserId(chat) === selectMyUserId(state);
  });
  // Goal and summary are skipped if they hold only spaces, and an empty result list renders no
  // `ul`. Without a known lead, the header ends after „abgeschlossen“.
  return (
    <CardFrame
      icon={<FlagIcon aria-hidden />}
      header={`Arbeitsrunde abgeschlossen${lead ? ` · ${lead.name}` : ''}`}
      tone={open ? 'highlight' : undefined}
      trailing={
        <span className="text-label text-text-3">
          <PostsAndCosts {...card} />
        </span>
      }
      footer={open && isMyRound && <SeenButton messageId={message.id} />}
    >
      {card.goal.trim() && <Remark label="Ziel:">{card.goal}</Remark>}
      {card.summary.trim() && <MarkdownView text={card.summary} />}
      {card.results.length > 0 && (
        <ul className="grid list-disc gap-1 pl-4 marker:text-text-3">
          {card.results.map((result, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the results never change
            <li key={index} className="wrap-anywhere">
              {result}
            </li>
          ))}
        </ul>
      )}
    </CardFrame>
  );
}

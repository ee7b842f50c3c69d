/*
 * Lays out the displays for group rounds from lists of sample data: status bars, thread reply
 * rows, member panels and finally the cards. Each list is mapped to one Sample per entry, and the
 * entry's name serves as both React key and caption. Message lists that a sample leaves out are
 * replaced by the store's emptyList.
 */
import { RoundMembersPanel } from '../../src/chat/rounds/round-members-panel.tsx';
import { RoundStatusBar } from '../../src/chat/rounds/round-status-bar.tsx';
import { ThreadRepliesRow } from '../../src/chat/rounds/thread-replies-row.tsx';
import { emptyList } from '../../src/client/store.ts';
import { Sample } from '../sample.tsx';
import { roundCards, roundPanels, roundStates, threadRows } from '../samples/rounds.ts';
import { roundChat, workforce } from '../samples/workforce.ts';
import { Cards } from './cards.tsx';

/**
 * Names must be unique within each of the three lists, because they are the keys of the mapped
 * elements.
 */
export function Rounds() {
  // In the thread rows, name is taken out before the rest is spread, so it does not reach
  // ThreadRepliesRow. The explicit props follow the spread and therefore win over entries of the
  // same name; active and align fall back to false and "start". The columns use minmax(0,1fr), so
  // wide content cannot stretch them beyond their share.
  return (
    <>
      <div className="grid grid-cols-[minmax(0,1fr)] gap-x-8 xl:grid-cols-2">
        {roundStates.map(({ name, chat, messages, threadId }) => (
          <Sample key={name} name={name} wide>
            <div className="rounded-card border border-line py-1">
              <RoundStatusBar chat={chat} messages={messages ?? emptyList} threadId={threadId} />
            </div>
          </Sample>
        ))}
      </div>
      <div className="grid grid-cols-[minmax(0,1fr)] gap-x-8 xl:grid-cols-3">
        {threadRows.map(({ name, active = false, align = 'start', ...row }) => (
          <Sample key={name} name={name} wide>
            <div className="ui-reveals">
              <ThreadRepliesRow
                {...row}
                agents={workforce.agents}
                chat={roundChat}
                active={active}
                align={align}
                onOpen={() => {}}
              />
            </div>
          </Sample>
        ))}
      </div>
      <div className="flex flex-wrap items-start gap-8">
        {roundPanels.map(({ name, chat }) => (
          <Sample key={name} name={name} wide>
            <aside aria-label={name} className="w-80 rounded-card border border-line">
              <RoundMembersPanel chat={chat} messages={emptyList} />
            </aside>
          </Sample>
        ))}
      </div>
      <Cards samples={roundCards} />
    </>
  );
}

import { RoundMembersPanel } from '../../src/chat/rounds/round-members-panel.tsx';
import { RoundStatusBar } from '../../src/chat/rounds/round-status-bar.tsx';
import { emptyList } from '../../src/client/store.ts';
import { Sample } from '../sample.tsx';
import { roundCards, roundPanels, roundStates } from '../samples/rounds.ts';
import { Cards } from './cards.tsx';

export function Rounds() {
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

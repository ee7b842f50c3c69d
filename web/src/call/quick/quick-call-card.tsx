/*
 * Runs one call with an agent, by voice and by typing, inside a small panel. `useQuickCall`
 * supplies the client, the progress and the draft, while `usePlayback` tells what is audible; the
 * card merges the two into the state behind the label, the dot and the figure above. Key presses
 * and clicks either act on the call or leave through the callbacks in the props. An unsent draft
 * travels along when the agent is switched or the chat is opened.
 */
import type { CallState } from '@norv/shared/call/protocol';
import type { Agent } from '@norv/shared/records/agent';
import { theAgent } from '@norv/shared/text';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef } from 'react';
import { handOverDraft } from '../../client/draft.ts';
import { selectDirectChat } from '../../client/selectors.ts';
import { getAppState, useAppStore } from '../../client/store.ts';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { StatusDot, type StatusDotProps } from '../../ui/display/badge.tsx';
import { isEnter } from '../../ui/keys.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import type { CallClientOptions } from '../pipeline/client.ts';
import type { TranscriptLine } from '../screen/call-state.ts';
import { shownText } from '../screen/subtitles.ts';
import { type Levels, usePlayback } from '../screen/use-playback.ts';
import { findMention, neighbourAgent } from './agents.ts';
import { KeyHints } from './key-hints.tsx';
import { QuickCallLevelBars } from './level-bars.tsx';
import { type QuickCall, useQuickCall } from './use-quick-call.ts';
import { useQuietEnd } from './use-quiet-end.ts';

const QUICK_CALL_STATE_LABELS: Record<CallState, string> = {
  connecting: 'verbindet …',
  idle: 'hört zu',
  listening: 'hört zu',
  thinking: 'denkt nach',
  speaking: 'spricht',
  working: 'arbeitet',
  waiting: 'wartet auf dich',
  done: 'fertig',
  interrupted: 'hört zu',
};

/**
 * States that hold the quiet countdown back. The others, such as `idle` and `done`, let it begin
 * unless a draft, a pending message or sound still counts as busy.
 */
const BUSY_STATES: readonly CallState[] = ['connecting', 'listening', 'thinking', 'working', 'speaking'];
const LINES_SHOWN = 4;
/**
 * Limits only the buttons. Agents beyond the eighth can still be reached with Tab or a mention.
 */
const CHIPS_MAX = 8;

/** The input for the figure above the card. */
export interface HeadInput {
  /**
   * The figure's own state, which can differ from the label: a draft being typed is reported as
   * `working`.
   */
  state: CallState;
  nods: number;
  readLevels: () => Levels;
}

export interface QuickCallCardProps {
  agent: Agent;
  agents: readonly Agent[];
  /** The initial content of the text field. */
  initialText: string;
  /** Focuses the text field. False after the wake word, so that the program in front keeps the focus. */
  takesFocus: boolean;
  followUpSeconds: number;
  preroll: CallClientOptions['preroll'];
  /** Ends the call at once, while the panel fades out. */
  isTakenBack: boolean;
  /**
   * Called on mount and again when the state, the nods or `readLevels` change.
   */
  onHead: (head: HeadInput) => void;
  /**
   * `text` is the draft that the next agent's card should begin with, possibly empty.
   */
  onSwitch: (agentId: string, text: string) => void;
  /**
   * Also called when the call hangs up and when the quiet countdown runs out.
   */
  onClose: () => void;
  /** Closes the panel and drops spoken words that the agent has not begun to answer. */
  onTakeBack: () => void;
  /** Closes the panel and shows a route in the main window. */
  onOpenInMain: (route: string) => void;
}

/**
 * One quick call with its last lines, approvals and a text field. The call starts when the card mounts and ends when
 * it unmounts.
 */
export function QuickCallCard({ agent, agents, onHead, onSwitch, onClose, ...props }: QuickCallCardProps) {
  const root = useRef<HTMLElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const { initialText, preroll, isTakenBack } = props;
  const call = useQuickCall({ agent, initialText, preroll, isTakenBack, onHungUp: onClose });
  const { client, progress, text } = call;
  const { playback, readLevels } = usePlayback(client, root);
  const needsYou = useAppStore((state) => state.needsYou);
  // An approval is shown only while the store still lists its message under `needsYou`, so it also
  // leaves the card when that entry disappears for another reason than a click here.
  const approvals = call.approvals.filter(({ messageId }) => needsYou.some(({ id }) => id === messageId));

  /** While an approval can be decided here, Tab moves to its buttons instead of switching the agent. */
  const canDecide = approvals.some(({ appOnly }) => !appOnly);
  const canSwitch = agents.length > 1 && !canDecide;

  // Sound can outlast the state that produced it. The agent therefore counts as speaking while
  // audible, except when the call is already listening to the person.
  const isAudible = playback.isAudible && progress.state !== 'listening';
  const shownState = isAudible ? 'speaking' : progress.state;
  // Checks `progress.state` and not `shownState`, so typing during the last audible words already
  // counts as reading. A draft of nothing but spaces does not count.
  const isReading = text.trim() !== '' && !['thinking', 'working', 'speaking'].includes(progress.state);
  const isWaiting = approvals.length > 0 && shownState === 'idle';
  // Reading wins over waiting. With an open approval and a draft in the field the figure gets
  // `working`; once the field is empty and the state is `idle`, it gets `waiting`.
  const headState = isReading ? 'working' : isWaiting ? 'waiting' : shownState;

  // Null means that no countdown is running, which hides the bar below. Otherwise the value is the
  // bar's horizontal scale, so 0.5 draws it at half its width.
  const timeLeft = useQuietEnd({
    // A function, because `talking` and `isPlaying()` can change without a render and have to be
    // read at the moment of asking. Any draft with visible characters keeps the call open, however
    // long the person pauses while typing.
    isBusy: () =>
      Boolean(client?.talking || client?.player.isPlaying() || text.trim()) ||
      call.typedPending > 0 ||
      call.isSending ||
      BUSY_STATES.includes(progress.state),
    hasExchanged: call.hasExchanged,
    followUpSeconds: props.followUpSeconds,
    onEnd: onClose,
  });

  // Keeps `onHead` out of the dependencies below, so that a parent passing a new function on each
  // render does not trigger another report.
  const tellHead = useEffectEvent(onHead);
  useEffect(
    () => tellHead({ state: headState, nods: progress.nods, readLevels }),
    [headState, progress.nods, readLevels],
  );

  const focusField = useEffectEvent(() => {
    if (props.takesFocus) input.current?.focus();
  });
  // Runs on mount only. A later change of `takesFocus` does not move the focus.
  useEffect(() => focusField(), []);

  // Choosing the current agent does nothing and leaves the draft in place, because
  // `takeUnsentText` is reached only for a real switch. An empty `unsent` is passed on as it is;
  // only a missing one falls back to the draft.
  function switchTo(next: Agent | undefined, unsent?: string): void {
    if (next && next.id !== agent.id) onSwitch(next.id, unsent ?? call.takeUnsentText());
  }

  function type(next: string): void {
    const mention = findMention(next, agents);
    call.setText(mention ? mention.rest : next);
    if (mention) switchTo(mention.agent, mention.rest);
  }

  // Prefers the chat this call reported and falls back to the existing direct chat. Without either
  // it returns before taking the draft, so nothing typed is lost. The draft is handed over before
  // the route opens, so that it is there when the chat appears.
  function openChat(): void {
    const chatId = progress.chatId ?? selectDirectChat(getAppState(), agent.id)?.id;
    if (!chatId) return;
    handOverDraft(chatId, call.takeUnsentText());
    props.onOpenInMain(`/chats/${chatId}`);
  }

  // Attached to the text field only, so Tab keeps its normal meaning on the buttons. It also does
  // so in the field when `canSwitch` is false, which is how the keyboard reaches the approval
  // buttons.
  function pressKey(event: KeyboardEvent): void {
    if (isEnter(event)) {
      event.preventDefault();
      if (event.metaKey || event.ctrlKey) openChat();
      else call.submit();
    } else if (event.key === 'Tab' && canSwitch) {
      event.preventDefault();
      // Shift+Tab goes backwards, and both directions wrap: from the first of three agents, -1
      // leads to the third.
      switchTo(neighbourAgent(agents, agent.id, event.shiftKey ? -1 : 1));
    }
  }

  return (
    <section
      ref={root}
      aria-label={`Zuruf an ${theAgent(agent.name, 'accusative')}`}
      className="quick-call-card flex flex-col gap-2.5 border border-line bg-raised p-3.5 text-ui"
    >
      <header className="flex items-center gap-2">
        <h1 className="flex min-w-0 flex-1 items-baseline gap-1.5">
          <span className="max-w-full flex-none truncate text-head font-semibold">{agent.name}</span>
          <span className="truncate text-label text-text-3">{agent.role}</span>
        </h1>
        <StatusDot
          tone={dotTone(shownState, isWaiting || timeLeft !== null)}
          pulse={shownState === 'listening' && !isReading}
        />
        <span role="status" className="flex-none text-label text-text-2">
          {isReading ? 'liest mit' : QUICK_CALL_STATE_LABELS[isWaiting ? 'waiting' : shownState]}
        </span>
      </header>
      {/* Always takes its space, so that nothing moves when the countdown begins or ends. */}
      <span
        aria-hidden
        className={cx(
          '-my-1 h-0.5 flex-none overflow-hidden rounded-full bg-quiet',
          timeLeft === null && 'invisible',
        )}
      >
        <span
          className="block h-full origin-left bg-waiting-dot transition-transform duration-100 ease-linear"
          style={{ transform: `scaleX(${timeLeft ?? 1})` }}
        />
      </span>
      <QuickCallNotice call={call} />
      <QuickCallLines lines={heardLines(call, playback)} partial={progress.partial} />
      <ClickGuard holdsStill className="flex flex-col gap-2.5 empty:hidden">
        {approvals.map(({ messageId, title, appOnly }) => {
          // Only sends the decision. The row stays until the approval drops out of `approvals`,
          // and without a client the click has no effect.
          const decide = (approve: boolean) => client?.send({ type: 'approval', messageId, approve });
          return (
            <div
              key={messageId}
              className="ui-row items-center gap-2 rounded-card border border-line px-2.5 py-2"
            >
              <span className="ui-row-text wrap-anywhere">{title}</span>
              {appOnly ? (
                <span className="text-label text-text-3">In der App bestätigen</span>
              ) : (
                <>
                  <Button size="sm" variant="primary" onClick={() => decide(true)}>
                    Ja
                  </Button>
                  <Button size="sm" onClick={() => decide(false)}>
                    Nein
                  </Button>
                </>
              )}
            </div>
          );
        })}
      </ClickGuard>
      <div className="flex items-center gap-2.5">
        <Input
          ref={input}
          value={text}
          onChange={(event) => type(event.target.value)}
          onKeyDown={pressKey}
          placeholder="Sprich einfach oder tippe …"
          aria-label={`Nachricht an ${theAgent(agent.name, 'accusative')}`}
          autoComplete="off"
          spellCheck={false}
          className="min-w-0 flex-1"
        />
        <QuickCallLevelBars readLevels={readLevels} />
      </div>
      {agents.length > 1 && (
        <fieldset aria-label="Agent wechseln" className="flex flex-wrap gap-1">
          {agents.slice(0, CHIPS_MAX).map((one) => (
            <button
              key={one.id}
              type="button"
              aria-pressed={one.id === agent.id}
              onClick={() => switchTo(one)}
              className="max-w-28 truncate rounded-full px-2 py-0.5 text-label text-text-2 transition-colors hover:bg-quiet aria-pressed:bg-pressed aria-pressed:text-text"
            >
              {one.name}
            </button>
          ))}
        </fieldset>
      )}
      <KeyHints
        canSwitch={canSwitch}
        onOpenChat={openChat}
        onCall={() => props.onOpenInMain(`/call/${agent.id}`)}
        onClose={props.onTakeBack}
      />
    </section>
  );
}

/**
 * `isWaiting` takes precedence over the state, and the caller also sets it during the countdown.
 * Apart from `done` and `connecting`, every state gets the `working` tone, even `idle`.
 */
function dotTone(state: CallState, isWaiting: boolean): StatusDotProps['tone'] {
  if (isWaiting) return 'waiting';
  return state === 'done' ? 'done' : state === 'connecting' ? 'neutral' : 'working';
}

/**
 * The last lines, with the agent's words as far as they were heard. Typed questions and their answers are shown at
 * once.
 */
function heardLines(
  { client, progress, typedTurns }: QuickCall,
  playback: ReturnType<typeof usePlayback>['playback'],
): TranscriptLine[] {
  // Before the client exists no turn counts as finished.
  const finished = client?.finishedTurns ?? new Set<number>();
  // Empty texts are removed before the cut, so an answer not yet heard takes none of the four
  // places. Of six lines with the last still unheard, lines two to five are shown.
  return progress.lines
    .map((line) => ({
      ...line,
      text: typedTurns.has(line.turn) ? line.text : shownText(line, playback, finished),
    }))
    .filter(({ text }) => text)
    .slice(-LINES_SHOWN);
}

/**
 * Renders nothing without a notice. The whole notice is the button that hides it, and only errors
 * get the `alert` role.
 */
function QuickCallNotice({ call: { notice, hideNotice } }: { call: QuickCall }) {
  return (
    notice && (
      <button
        type="button"
        title="Ausblenden"
        role={notice.isError ? 'alert' : undefined}
        onClick={hideNotice}
        className={cx(
          'rounded-card px-2.5 py-1.5 text-left text-pretty wrap-anywhere',
          notice.isError ? 'bg-blocked-ground text-blocked' : 'bg-quiet text-text-2',
        )}
      >
        {notice.text}
      </button>
    )
  );
}

/**
 * The outer live region stays mounted while empty, so that screen readers notice the first line
 * added to it; its negative margin then cancels the card's gap. The reversed column keeps the
 * scroll position at the newest line, and the inner grid keeps the lines in reading order. The
 * keys require at most one line per role and turn.
 */
function QuickCallLines({ lines, partial }: { lines: readonly TranscriptLine[]; partial: string }) {
  return (
    <div aria-live="polite" className="flex min-h-0 flex-col empty:-mt-2.5">
      {(lines.length > 0 || partial) && (
        <div
          ref={focusableWhileScrolling}
          className="quick-call-lines flex max-h-56 flex-col-reverse overflow-y-auto overscroll-contain text-read"
        >
          <div className="grid gap-1.5">
            {lines.map(({ role, turn, text }) => (
              <p
                key={`${role}-${turn}`}
                className={cx('wrap-anywhere', role === 'human' && 'text-ui text-text-3')}
              >
                {text}
              </p>
            ))}
            {partial && <p className="text-ui text-text-3 opacity-70">{partial}</p>}
          </div>
        </div>
      )}
    </div>
  );
}

/*
 * Shows who is being called, through which harness and for how long, next to the buttons for the
 * details panel and for full screen. Whether the panel is open is kept here, while the full-screen
 * state comes from its hook and everything about the call from the `call` prop. The panel is
 * positioned absolutely against the header, so the header has to stay `relative`.
 */
import { HARNESSES } from '@norv/shared/harness';
import type { Agent } from '@norv/shared/records/agent';
import { useEffect, useState } from 'react';
import { InfoIcon, Maximize2Icon, Minimize2Icon } from '../../ui/icons.ts';
import { useFullScreen } from '../../work/artifacts/kiosk/use-full-screen.ts';
import { CallControlButton } from './call-controls.tsx';
import { CallDetails } from './call-details.tsx';
import type { Call } from './use-call.ts';

/** The header of the call screen, with the agent, the duration and less common actions. */
export function CallHeader({ agent, call }: { agent: Agent; call: Call }) {
  const [areDetailsOpen, setAreDetailsOpen] = useState(false);
  const screen = useFullScreen();
  // A harness without an entry in the table is shown by its id.
  const harness = HARNESSES[agent.harness]?.name ?? agent.harness;
  // Compared with false, because null means that the daemon hasn't reported yet; the note would
  // otherwise flash up at the start of each call.
  const isSlow = call.progress.isWarm === false && agent.harness !== 'claude';

  // The effect does nothing but return its cleanup, and the empty dependency list keeps that from
  // running before the header unmounts. A refused exit is ignored.
  useEffect(
    () => () => {
      // Leave full screen, because the next page has no button for it.
      if (document.fullscreenElement) void document.exitFullscreen().catch(() => {});
    },
    [],
  );

  return (
    <header className="relative z-10 flex items-start gap-2 px-4 pt-[max(0.75rem,env(safe-area-inset-top))]">
      <div className="min-w-0 flex-1">
        <h1 className="truncate text-title font-semibold">{agent.name}</h1>
        <p className="truncate text-ui text-(--call-muted)">{agent.role}</p>
        <p className="truncate text-label text-(--call-muted) tabular-nums">
          {harness}
          {isSlow && ' · langsamer im Anruf'} · <CallClock />
        </p>
      </div>
      <CallControlButton
        isSmall
        label="Details"
        isActive={areDetailsOpen}
        isExpanded={areDetailsOpen}
        onClick={() => setAreDetailsOpen(!areDetailsOpen)}
      >
        <InfoIcon aria-hidden />
      </CallControlButton>
      {screen.isSupported && (
        <CallControlButton
          isSmall
          label={screen.isFull ? 'Vollbild beenden' : 'Vollbild'}
          onClick={() => void screen.toggle()}
        >
          {screen.isFull ? <Minimize2Icon aria-hidden /> : <Maximize2Icon aria-hidden />}
        </CallControlButton>
      )}
      {areDetailsOpen && <CallDetails call={call} />}
    </header>
  );
}

/** The time since the call was opened. A component of its own, so that only this text renders each second. */
function CallClock() {
  // The initialiser keeps the first value for all later renders. `performance.now` isn't affected
  // when the system clock is changed.
  const [start] = useState(() => performance.now());
  const [now, setNow] = useState(start);
  useEffect(() => {
    // Stores the current time instead of counting ticks, so a delayed or throttled timer loses
    // nothing: the next tick shows the right duration.
    const timer = setInterval(() => setNow(performance.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  // 125400 ms give 125 seconds and the text "2:05". Minutes aren't split into hours, so 3725
  // seconds read "62:05".
  const seconds = Math.floor((now - start) / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

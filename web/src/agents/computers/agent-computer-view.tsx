/*
 * Builds the large view of one agent's computer from three sources: the computer record, the
 * agent's current work and a possible request to take over. From these it derives whether the
 * computer is on and who controls it, and these two facts decide which buttons, notes and frame
 * appear. Actions go through one useRequests instance, which supplies the busy state per action
 * and a common error text. The helpers below the view turn the same record into texts and find the
 * way back.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Computer } from '@norv/shared/records/computer';
import { ofAgent, theAgent } from '@norv/shared/text';
import { WishNote } from '../../cards/wish-note.tsx';
import { api } from '../../client/api/index.ts';
import { navigateBack, type Route } from '../../client/router.ts';
import { selectDirectChat } from '../../client/selectors.ts';
import { getAppState, useAppStore } from '../../client/store.ts';
import { stopKey, taskKey } from '../../client/wishes/index.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ClickGuard } from '../../ui/click-guard.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Spinner } from '../../ui/display/spinner.tsx';
import { MonitorIcon, MousePointerClickIcon, PowerIcon, SquareIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { ErrorNote, PageHeader } from '../../widgets/page.tsx';
import { useAgentComputer } from '../../widgets/records/computers.ts';
import { hasWork, stopWork, useAgentWork } from './agent-work.ts';
import { ComputerFrame } from './computer-frame.tsx';
import { HandBackForm } from './hand-back-form.tsx';
import { ScreenshotStrip } from './screenshots.tsx';
import { useRequests } from './use-requests.ts';

/**
 * The large view of an agent's computer, in which the person can watch, take over, hand back and stop it. The live
 * frame must stay at the same position in the component tree: moving it would end the person's session.
 */
export function AgentComputerView({ agent }: { agent: Agent }) {
  const { id, name } = agent;
  const { c, available, hint } = useAgentComputer(id);
  const work = useAgentWork(id);
  const reason = useTakeoverReason(id);
  // Each action has its own key, so only the button that was pressed shows as busy. "stop" shuts
  // the computer down, while "pause" halts the agent's work and leaves the computer on.
  const { isRunning, error, run } = useRequests<'start' | 'stop' | 'takeover' | 'hand-back' | 'pause'>();

  const isOn = c?.status === 'running';
  // Control counts only while the computer is running; a record that says "human" in another
  // status does not put the view into steering mode.
  const controlling = isOn && c.control === 'human';
  // The first task stands for all of them in the subtitle, the note and the screenshot strip. It
  // is undefined when the agent has no task.
  const [task] = work.tasks;
  // Spread into both the header button and the button in the alert, so the two send the same
  // request and show busy together.
  const takeOver = {
    busy: isRunning('takeover'),
    onClick: () => void run('takeover', () => api.takeover(id)),
  };
  const stop = () => void run('pause', () => stopWork(work));
  // While the person is in control, the button has no handler of its own: ConfirmButton wraps it
  // and calls stop after the confirmation. A handler here would halt the work before the question
  // is answered.
  const stopButton = (
    <Button
      title="Alle Läufe dieses Agenten anhalten"
      busy={isRunning('pause')}
      onClick={controlling ? undefined : stop}
    >
      <SquareIcon aria-hidden />
      Stopp
    </Button>
  );

  // The conditional parts above the frame leave an empty slot when they are not shown, so React
  // keeps ComputerFrame at its position when an alert or a note comes or goes. Taking over and
  // handing back change only its props. Adding a wrapper or a key that depends on control would
  // mount it anew. The frame gives way to ComputerOff only when the status is no longer "running".
  // Shutting down is offered only while nobody steers and no work is under way.
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <PageHeader
        title={`Computer ${ofAgent(name)}`}
        subtitle={controlling ? 'Du steuerst — der Agent wartet.' : task?.step || stateText(c)}
        leading={<AgentAvatar agent={agent} size="md" />}
        onBack={() => navigateBack(routeBack(id))}
        wrapActions
        actions={
          <ClickGuard className="flex flex-wrap items-center justify-end gap-2">
            {controlling && (
              <HandBackForm
                agentId={id}
                busy={isRunning('hand-back')}
                onHandBack={(note) => run('hand-back', () => api.handBack(id, note))}
              />
            )}
            {isOn && !controlling && (
              <Button variant={reason === undefined ? 'outline' : 'primary'} {...takeOver}>
                <MousePointerClickIcon aria-hidden />
                Übernehmen
              </Button>
            )}
            {hasWork(work) &&
              (controlling ? (
                <ConfirmButton
                  title={`Alles anhalten, woran ${theAgent(name)} arbeitet?`}
                  text={`Was du auf der offenen Seite ausgefüllt hast, kann dabei verloren gehen. Soll ${theAgent(name)} dort weitermachen, nimm stattdessen „Zurückgeben“.`}
                  confirmLabel="Anhalten"
                  onConfirm={stop}
                >
                  {stopButton}
                </ConfirmButton>
              ) : (
                stopButton
              ))}
            {isOn && !controlling && !hasWork(work) && (
              <IconButton
                label="Computer herunterfahren (Profil bleibt)"
                side="bottom"
                busy={isRunning('stop')}
                onClick={() => void run('stop', () => api.stopComputer(id))}
              >
                <PowerIcon aria-hidden />
              </IconButton>
            )}
          </ClickGuard>
        }
      />
      {reason !== undefined && (
        <Alert
          tone="waiting"
          icon={<MousePointerClickIcon aria-hidden />}
          action={
            isOn &&
            !controlling && (
              <Button size="sm" {...takeOver}>
                Jetzt übernehmen
              </Button>
            )
          }
          className="m-3 mb-0"
        >
          {theAgent(name, 'start')} braucht dich: {reason}
        </Alert>
      )}
      {isOn && c.hint && <p className="px-4 pt-3 text-ui text-text-3">{c.hint}</p>}
      {/* The button stops several things over one connection, so a note about the first of them is enough. */}
      {isRunning('pause') && (
        <WishNote about={task ? taskKey(task.id) : stopKey(work.chats[0]?.id ?? '')} className="px-4 pt-3" />
      )}
      <ErrorNote text={error} className="m-3 mb-0" />
      <div className="relative flex min-h-48 flex-1 p-3">
        {isOn ? (
          <ComputerFrame
            agentId={id}
            control={controlling}
            className={cx('flex-1 rounded-card', controlling && 'ring-2 ring-waiting-dot')}
          />
        ) : (
          <ComputerOff
            name={name}
            text={offText(c, available, hint)}
            isStarting={c?.status === 'starting'}
            available={available}
            busy={isRunning('start')}
            onStart={() => void run('start', () => api.startComputer(id))}
          />
        )}
      </div>
      <ScreenshotStrip agentId={id} taskId={task?.id} />
    </div>
  );
}

interface ComputerOffProps {
  name: string;
  text: string;
  isStarting: boolean;
  available: boolean;
  busy: boolean;
  onStart: () => void;
}

/** Shown instead of the screen while the computer is off. */
function ComputerOff({ name, text, isStarting, available, busy, onStart }: ComputerOffProps) {
  // The start button is hidden during startup, and without an available computer only the icon and
  // the text remain. The tip about logging in stays visible while the computer starts.
  return (
    <div className="flex flex-1 flex-col items-center justify-center gap-3 overflow-auto rounded-card border border-line bg-quiet p-6 text-center">
      {isStarting ? <Spinner /> : <MonitorIcon aria-hidden className="size-6 flex-none text-text-3" />}
      <p className="max-w-md text-read text-balance text-text-2">{text}</p>
      {available && !isStarting && (
        <Button variant="primary" busy={busy} onClick={onStart}>
          Jetzt starten
        </Button>
      )}
      {available && (
        <p className="max-w-md text-ui text-balance text-text-3">
          Tipp: Starte ihn und übernimm, um dich einmal auf Seiten einzuloggen — die Anmeldung bleibt im
          Browser {ofAgent(name)}.
        </p>
      )}
    </div>
  );
}

/** The reason why the agent asks the person to take over, or undefined. */
function useTakeoverReason(agentId: string): string | undefined {
  // Goes through the entries in order and returns the reason of the first takeover card for this
  // agent; entries without a card are skipped. The view compares the result with undefined, so an
  // empty reason would still show the alert.
  return useAppStore(({ needsYou }) => {
    for (const { card } of needsYou) {
      if (card?.type === 'takeover' && card.agentId === agentId) return card.reason;
    }
    return undefined;
  });
}

/** The target of the back button when the page was opened directly at this view. */
function routeBack(agentId: string): Route {
  // Reads the state once, at the moment of the click, instead of subscribing to it. With no direct
  // chat, the way back leads to the agent's own page.
  const chat = selectDirectChat(getAppState(), agentId);
  return chat ? { section: 'chats', id: chat.id } : { section: 'agents', id: agentId };
}

function stateText(computer: Computer | undefined): string {
  if (computer?.status === 'running') return 'bereit';
  // Any status other than running or starting, an error included, reads as "aus", and so does a
  // missing record.
  return computer?.status === 'starting' ? 'startet…' : 'aus';
}

/**
 * The order of the checks matters: a missing computer is explained before any status is looked at,
 * and the sleeping text is what remains when no other case applies.
 */
function offText(computer: Computer | undefined, available: boolean, hint: string | null): string {
  if (!available) return hint || 'Kein Computer verfügbar';
  if (computer?.status === 'starting') return 'Computer startet…';
  if (computer?.status === 'error') return computer.hint ?? '';
  const sleeps = 'Computer schläft. Er startet automatisch, sobald ein Auftrag ihn braucht.';
  // Removes one final full stop from the hint before adding its own, so "Profil gesperrt." and
  // "Profil gesperrt" both become "Profil gesperrt. Computer schläft. …" without a doubled stop.
  return computer?.hint ? `${computer.hint.replace(/\.$/, '')}. ${sleeps}` : sleeps;
}

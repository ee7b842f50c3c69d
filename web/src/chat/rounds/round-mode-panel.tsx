/*
 * Shows a round's mode in a panel and lets the owner start a work round, change its goal and
 * deadline, or return to talking. Picking the work mode opens a form and sends nothing yet; all
 * requests go through one send function that is handed down to the parts. The typed text sits in a
 * shared map under the chat's id, while the open state is local to the panel. A successful request
 * clears both, and a failed one leaves both as they are.
 */
import type { RoundChanges } from '@norv/shared/api/rounds';
import type { Chat } from '@norv/shared/records/chat';
import { GROUP_WORK_MAX_POSTS, GROUP_WORK_PINGPONG, type GroupInfo } from '@norv/shared/records/round';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { formatEuro, formatShortDateTime } from '../../client/format.ts';
import { isMultiPersonChat } from '../../client/rules/chats.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { CostsOnly } from '../../widgets/page.tsx';
import { BlurSaveInput, KeyValue, SectionLabel } from '../../widgets/panel.tsx';
import {
  isTimeLimit,
  NEW_ROUND_DEFAULTS,
  parseHours,
  type RoundForm,
  workRoundProblem,
  workRoundSettings,
} from '../../widgets/records/rounds.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { BlurNumberField } from './panel-fields.tsx';
import { ROUND_MODES } from './round-mode-fields.tsx';

/**
 * Serves two places: the form, where it blocks the start, and a work round that has no lead.
 */
const NEEDS_LEAD =
  'Eine Arbeitsrunde braucht eine Leitung: oben bei einem Agenten „…“ → „Zur Leitung machen“.';

export interface RoundModePanelProps {
  chat: Chat;
  round: GroupInfo;
  /** The person owns the round and may change its mode. */
  isOwner: boolean;
}

/** Forms that were filled in and not sent, by the round's id. They outlive the panel. */
const typedForms = sharedMap<RoundForm | null>(null);

/** Shows whether a round talks or works, with its goal. */
export function RoundModePanel({ chat, round, isOwner }: RoundModePanelProps) {
  const work = round.mode === 'work';
  // Null until the first edit, because opening the form doesn't write to the map.
  const typed = useSharedEntry(typedForms, chat.id);
  const [isOpen, setIsOpen] = useState(false);
  // Until the first edit the form is built anew from the defaults and the round's current goal.
  // After that the stored form wins, even if the round's goal changes. With typed text in the map
  // the form still starts closed on a new mount, and shows that text once it is opened.
  const form = isOpen ? (typed ?? { ...NEW_ROUND_DEFAULTS, mode: 'work', goal: round.goal ?? '' }) : null;
  const [busy, setBusy] = useState(false);
  // Stands after the hooks, which React needs in the same order on each render. Someone who
  // doesn't own a talking round sees nothing here, but does see a work round.
  if (!work && !isOwner) return null;

  // Discards the typed text as well as hiding the form.
  function close(): void {
    typedForms.set(chat.id, null);
    setIsOpen(false);
  }

  // Doesn't reject when the request fails, since the error ends in a toast; callers can therefore
  // drop the promise. Closing comes after the await, so a failure leaves the form open with its
  // text for another attempt.
  async function send(changes: RoundChanges): Promise<void> {
    setBusy(true);
    try {
      await api.updateGroup(chat.id, changes);
      close();
    } catch (error) {
      toastError(error);
    }
    setBusy(false);
  }

  // Choosing talk drops an open form at once, and needs a request just when the round is already
  // working. Choosing work has no request of its own: the mode changes when the form is sent.
  function choose(mode: 'talk' | 'work'): void {
    if (mode === 'talk') {
      close();
      if (work) void send({ mode });
    } else if (!work) {
      setIsOpen(true);
    }
  }

  return (
    <section className="grid gap-2.5">
      <SectionLabel>{work ? 'Arbeitsrunde' : 'Modus'}</SectionLabel>
      {isOwner && (
        <SegmentedChoice
          label="Modus"
          size="sm"
          value={work || form ? 'work' : 'talk'}
          options={ROUND_MODES}
          onChange={choose}
          disabled={busy}
          className="w-full"
        />
      )}
      {work ? (
        <Work chat={chat} round={round} isOwner={isOwner} send={send} />
      ) : form ? (
        <WorkForm
          form={form}
          setForm={(next) => typedForms.set(chat.id, next)}
          hasLead={round.leadId !== null}
          busy={busy}
          send={send}
        />
      ) : (
        <Note>
          Gespräch: ruht nach jedem Durchgang und wartet auf {isMultiPersonChat(chat) ? 'euch' : 'dich'}.
        </Note>
      )}
    </section>
  );
}

type Send = (changes: RoundChanges) => Promise<void>;

interface WorkFormProps {
  form: RoundForm;
  /**
   * Takes the complete form instead of a change, because the map entry is replaced as a whole.
   * That is why the inputs spread the old form first.
   */
  setForm: (form: RoundForm) => void;
  hasLead: boolean;
  busy: boolean;
  send: Send;
}

function WorkForm({ form, setForm, hasLead, busy, send }: WorkFormProps) {
  // A missing lead is reported before anything about the goal or the hours. The result does two
  // jobs: any text disables the start button and also takes the place of the note below it.
  const problem = hasLead ? workRoundProblem(form, true) : NEEDS_LEAD;
  return (
    <>
      <div className="grid grid-cols-[minmax(0,1fr)_4.5rem] gap-2">
        <Input
          autoFocus
          aria-label="Ziel der Arbeitsrunde"
          maxLength={300}
          placeholder="Ziel, z. B. Moodboard steht"
          value={form.goal}
          onChange={(event) => setForm({ ...form, goal: event.target.value })}
        />
        <Input
          aria-label="Zeitgrenze in Stunden"
          inputMode="decimal"
          placeholder="Std."
          value={form.hours}
          onChange={(event) => setForm({ ...form, hours: event.target.value })}
        />
      </div>
      <Button
        variant="primary"
        busy={busy}
        disabled={problem !== null}
        onClick={() => void send(workRoundSettings(form))}
      >
        Arbeitsrunde starten
      </Button>
      <Note>{problem ?? 'Läuft selbstständig, bis die Leitung abschließt oder die Zeit um ist.'}</Note>
    </>
  );
}

/**
 * The goal field is keyed by the goal and the hours field by chat and deadline. When one of these
 * changes, React mounts a new input, which starts from the current value instead of keeping old
 * text.
 */
function Work({ chat, round, isOwner, send }: RoundModePanelProps & { send: Send }) {
  const { work, goal } = round;
  // Shown just when the round has no lead. The owner reads how to appoint one, others that one is
  // needed.
  const newLead = isOwner ? `${NEEDS_LEAD} Schreib danach in die Runde.` : 'Sie braucht eine neue Leitung.';

  // Counts from now and not from the old deadline: 1.5 hours entered at 10:00 give 11:30, even if
  // the limit was 14:00 before. Hours that isTimeLimit rejects return undefined and send nothing.
  function extend(text: string): Promise<void> | undefined {
    const hours = parseHours(text);
    if (!isTimeLimit(hours)) return undefined;
    return send({ deadline: new Date(Date.now() + hours * 3_600_000).toISOString() });
  }

  return (
    <>
      {isOwner ? (
        <BlurSaveInput
          key={goal}
          label="Ziel"
          value={goal ?? ''}
          onSave={(text) => {
            const next = text.trim();
            // Leaving the field blank or unchanged sends nothing, so a goal can be replaced here
            // but not removed.
            if (next && next !== goal) void send({ goal: next });
          }}
        />
      ) : (
        goal && <p className="text-ui text-pretty wrap-anywhere">{goal}</p>
      )}
      <div className="grid gap-1.5">
        <CostsOnly>
          <KeyValue k="Kosten seit Start">{formatEuro(work?.costEur)}</KeyValue>
        </CostsOnly>
        {work?.deadline && <KeyValue k="Zeitgrenze">{formatShortDateTime(work.deadline)}</KeyValue>}
        {isOwner && (
          <BlurNumberField
            key={`${chat.id} ${work?.deadline}`}
            label="Neu ab jetzt (Std.)"
            value={0}
            placeholder="–"
            onSave={extend}
          />
        )}
        <KeyValue k="Beiträge pro Durchgang">{GROUP_WORK_MAX_POSTS}</KeyValue>
        <KeyValue k="Ping-Pong-Wechsel">{GROUP_WORK_PINGPONG}</KeyValue>
      </div>
      <Note>
        {round.leadId === null
          ? `Arbeitet nicht von selbst weiter. ${newLead}`
          : 'Läuft selbstständig, bis die Leitung sie abschließt oder die Zeit erreicht ist. Ist die Kostengrenze erreicht, pausiert sie.'}
      </Note>
    </>
  );
}

function Note({ children }: { children: React.ReactNode }) {
  return <p className="text-label text-pretty text-text-3">{children}</p>;
}

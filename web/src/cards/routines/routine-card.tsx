/*
 * Shows a routine that an agent proposes, lets the person edit, accept or reject it, and later
 * reflects the state of the routine made from it. The card's record supplies the proposal, the
 * store the agent and the routine's live status. `useCardEdits` holds the draft: `RoutineForm`
 * changes it, `create` sends it, and `RoutineView` shows the saved card instead. Timed and webhook
 * routines share all this but differ in fields, hints and the webhook panel.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { EXTERNAL_PROPOSAL_NOTE } from '@norv/shared/records/settings';
import { api } from '../../client/api/index.ts';
import { navigate } from '../../client/router.ts';
import { selectAgent } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Checkbox } from '../../ui/controls/checkbox.tsx';
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import {
  ArrowRightIcon,
  ClockIcon,
  MessageSquareIcon,
  MoonIcon,
  WebhookIcon,
  ZapIcon,
} from '../../ui/icons.ts';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { CardError, CardTitle } from '../parts.tsx';
import { ProposalActions } from '../proposals/proposal-actions.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { restsAtNight, routineBadge, routineCosts, routineText, scheduleHere } from './routine-texts.ts';
import { RoutineWebhookPanel } from './webhook-panel.tsx';

/**
 * The fields have the names that `api.decideRoutine` takes, since `create` spreads them into the
 * request unchanged.
 */
interface RoutineEdits {
  schedule: string;
  text: string;
  /**
   * Matters only for intervals: as `restsAtNight` shows, a schedule with a clock time such as
   * "08:00" has no night rest.
   */
  alsoAtNight: boolean;
}

/** A proposed routine. As for projects, edits apply only while the form is open. */
export function RoutineCard({ message, card }: MessageCardProps<'routine'>) {
  const agent = useAppStore((state) => selectAgent(state, card.agentId));
  // Undefined until the card has a routine that is also in the store. When known, `routineBadge`
  // lets a paused or ended state win over the card's outcome: an applied card then reads
  // „pausiert“, not „eingerichtet“.
  const live = useAppStore((state) => (card.routineId ? state.routines[card.routineId]?.status : undefined));
  const decision = useDecision();
  // `form` only says whether the form is shown, so it is split off here to keep it out of the
  // request. The card's own values are the starting point of the draft.
  const [{ form, ...edits }, change] = useCardEdits(message.id, {
    form: false,
    schedule: card.schedule,
    text: card.text,
    alsoAtNight: card.alsoAtNight,
  });
  const setForm = (isOpen: boolean) => change({ form: isOpen });

  const { status, routineId } = card;
  const open = status === 'open';
  // Needs both, so that a form left open does not stay on screen when the card is closed.
  const editing = open && form;
  const byWebhook = card.trigger === 'webhook';
  const badge = routineBadge(card, live);
  // Describes the saved card, not the draft.
  const costs = routineCosts(card, agent?.name ?? 'er');
  // Only the daemon can tell how often another schedule runs.
  const isRateKnown =
    !editing || (edits.schedule === card.schedule && edits.alsoAtNight === card.alsoAtNight);

  async function create(): Promise<void> {
    // A webhook routine sends just its text, because its form has no fields for the schedule or
    // the night. With the form closed this is false, and spreading false adds nothing, so the body
    // is only `{ decision: 'create' }`.
    const changes = editing && (byWebhook ? { text: edits.text } : edits);
    const body = { decision: 'create' as const, ...changes };
    // The form closes only if `decide` gives a true result. Otherwise it stays open with the
    // draft, and the person can try again.
    if (await decision.decide(() => api.decideRoutine(message.id, body), 'accept')) setForm(false);
  }

  async function reject(): Promise<void> {
    // Sends no edits, even if the form is open.
    const call = () => api.decideRoutine(message.id, { decision: 'reject' });
    if (await decision.decide(call, 'reject')) setForm(false);
  }

  // The webhook panel needs an applied card with a routine ID, and appears even if the live status
  // is still unknown; only `ended` hides it. `keepsAddress` has three cases: true and false each
  // add their own sentence about the URL, and a missing value adds none.
  return (
    <CardFrame
      icon={byWebhook ? <WebhookIcon aria-hidden /> : <ClockIcon aria-hidden />}
      header={`Routine · ${open ? 'Vorschlag' : card.title}`}
      tone={open ? 'highlight' : undefined}
      trailing={badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
      footer={
        open ? (
          <ProposalActions
            decision={decision}
            accept="Einrichten"
            onAccept={() => void create()}
            editing={form}
            onEditing={setForm}
            onReject={() => void reject()}
          />
        ) : (
          status === 'applied' &&
          agent && (
            <Button variant="link" onClick={() => navigate({ section: 'agents', id: agent.id })}>
              Im Profil verwalten
              <ArrowRightIcon aria-hidden className="size-3.5" />
            </Button>
          )
        )
      }
    >
      {open && <CardTitle>{card.title}</CardTitle>}
      {editing ? (
        <RoutineForm card={card} edits={edits} onChange={change} />
      ) : (
        <RoutineView card={card} agentName={agent?.name ?? 'Der Agent'} />
      )}
      {isRateKnown && (
        <p className={cx('text-label text-pretty', costs.warn ? 'text-waiting' : 'text-text-3')}>
          {costs.text}
        </p>
      )}
      {byWebhook && open && !card.keepsAddress && (
        <p className="text-pretty text-text-2">
          Nach dem Einrichten bekommst du hier die URL zum Eintragen (GitHub, Stripe, Zapier, Formular …).
        </p>
      )}
      {byWebhook && status === 'applied' && routineId && live !== 'ended' && (
        <RoutineWebhookPanel routineId={routineId} compact />
      )}
      {open && card.replaces && (
        <p className="text-pretty">
          Ersetzt die bisherige Routine.
          {card.keepsAddress === true && ' Die URL bleibt dieselbe.'}
          {card.keepsAddress === false && ' Die URL wird neu: Die alte nimmt danach keine Aufrufe mehr an.'}
        </p>
      )}
      {card.rationale && <p className="text-pretty wrap-anywhere text-text-3">{card.rationale}</p>}
      {card.external && <p className="text-pretty text-waiting">{EXTERNAL_PROPOSAL_NOTE}</p>}
      <CardError text={decision.error} />
    </CardFrame>
  );
}

interface RoutineFormProps {
  card: CardOf<'routine'>;
  edits: RoutineEdits;
  /**
   * Takes only the field that has changed, so the inputs need not know the rest of the draft.
   */
  onChange: (part: Partial<RoutineEdits>) => void;
}

function RoutineForm({ card, edits, onChange }: RoutineFormProps) {
  // Every trigger but `webhook` counts as timed and gets the schedule and the night checkbox.
  const byTime = card.trigger !== 'webhook';
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      {byTime && (
        <Field label="Wann">
          <Input
            code
            placeholder="z. B. alle 5min · täglich 08:00 · freitags 16:00"
            value={edits.schedule}
            onChange={(event) => onChange({ schedule: event.target.value })}
          />
        </Field>
      )}
      <Field label={card.kind === 'agent' ? 'Aufgabe' : 'Nachricht'}>
        <Textarea value={edits.text} onChange={(event) => onChange({ text: event.target.value })} />
      </Field>
      {byTime && (
        <Checkbox checked={edits.alsoAtNight} onChange={(alsoAtNight) => onChange({ alsoAtNight })}>
          auch nachts (22–07 Uhr)
        </Checkbox>
      )}
    </div>
  );
}

function RoutineView({ card, agentName }: { card: CardOf<'routine'>; agentName: string }) {
  const byWebhook = card.trigger === 'webhook';
  // Both names start with a capital because JSX would take a lowercase one for an HTML tag.
  const When = byWebhook ? WebhookIcon : ClockIcon;
  const What = card.kind === 'agent' ? ZapIcon : MessageSquareIcon;
  // The text box scrolls when the text is long, and `focusableWhileScrolling` is attached to it
  // for that case.
  return (
    <>
      <div className="grid gap-1.5">
        <p className="flex flex-wrap items-center gap-x-3 gap-y-1">
          <span className="flex min-w-0 items-center gap-2">
            <When aria-hidden className="size-3.5 text-text-3" />
            <span className="font-mono text-label wrap-anywhere">{scheduleHere(card.scheduleText)}</span>
          </span>
          {restsAtNight(card) && (
            <span className="flex items-center gap-1.5 text-label text-text-3">
              <MoonIcon aria-hidden className="size-3" />
              ruht 22–07 Uhr
            </span>
          )}
        </p>
        <p className="flex items-start gap-2 text-text-2">
          <What aria-hidden className="mt-0.5 size-3.5 text-text-3" />
          <span className="min-w-0 text-pretty">{routineText(card, agentName)}</span>
        </p>
      </div>
      <p
        ref={focusableWhileScrolling}
        className={cx(
          'max-h-72 overflow-auto rounded-control bg-quiet px-3 py-2 whitespace-pre-wrap wrap-anywhere',
          card.kind === 'message' && 'font-medium',
        )}
      >
        {card.text}
      </p>
    </>
  );
}

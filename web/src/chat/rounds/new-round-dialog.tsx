/*
 * Collects a title, agents, people, a lead and mode settings, and creates one of three kinds of
 * conversation from them. All input sits in one `Choice` object; each render derives the valid
 * lead and people from it and hands them to `planOf`, which decides the kind, the button's text
 * and whether it can be pressed. `start` then makes the matching API call, and only its success
 * closes the dialog, empties the input and opens the chat. The identity of the `Choice` object
 * also decides whether a repeated start reuses its id.
 */
import { GROUP_MAX_MEMBERS, GROUP_MIN_PARTICIPANTS } from '@norv/shared/records/round';
import { isCeo } from '@norv/shared/team/people';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { WishNote } from '../../cards/wish-note.tsx';
import { api } from '../../client/api/index.ts';
import { openChat } from '../../client/open-chat.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { reconsider, useWish } from '../../client/wishes/index.ts';
import { randomId } from '../../client/wishes/kept.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { useFormActions } from '../../widgets/forms/use-form-actions.ts';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { ErrorNote } from '../../widgets/page.tsx';
import { AgentPicker } from '../../widgets/pickers/agent-picker.tsx';
import { ChoiceChips } from '../../widgets/pickers/choice-chips.tsx';
import { InitialsAvatar, loadPeople, usePeople } from '../../widgets/records/people.tsx';
import {
  NEW_ROUND_DEFAULTS,
  type RoundForm,
  workRoundProblem,
  workRoundSettings,
} from '../../widgets/records/rounds.tsx';
import { RoundModeFields } from './round-mode-fields.tsx';

export interface NewRoundDialogProps {
  open: boolean;
  setOpen: (open: boolean) => void;
}

/**
 * Everything the person has entered. It is replaced as a whole on each edit and never changed in
 * place, because `start` compares the object itself to see whether anything was edited.
 */
interface Choice {
  title: string;
  /** Agent ids in the order in which they were chosen. */
  agents: string[];
  people: string[];
  /**
   * The id of the leading agent. It is kept when that agent is removed, and applies again when the agent is chosen
   * again.
   */
  lead: string;
  form: RoundForm;
}

/**
 * Also the first value of `started`, together with an empty id. That id can't be sent from here:
 * with no agents and no people `planOf` counts one participant, so the button stays disabled until
 * an edit has made a new object.
 */
const NOTHING: Choice = { title: '', agents: [], people: [], lead: '', form: NEW_ROUND_DEFAULTS };

/** The dialog that creates a round. With exactly one other person and no agent it creates a direct message. */
export function NewRoundDialog({ open, setOpen }: NewRoundDialogProps) {
  const [choice, setChoice] = useState(NOTHING);
  const { isBusy, error, run } = useFormActions();
  // The same choice, started again, is the same work round. Its first start may have arrived.
  const [started, setStarted] = useState({ choice: NOTHING, id: '' });
  const work = useWish(started.id);
  const titleField = useRef<HTMLInputElement>(null);
  const all = useAppStore(({ app }) => app?.agents ?? emptyList);
  const others = usePeople();
  // Builds a new object even when the values stay equal, so typing a letter and deleting it again
  // still counts as an edit for `start`. The updater form merges into the latest state, which lets
  // the callback keep one identity without going stale.
  const change = useCallback((part: Partial<Choice>) => setChoice((before) => ({ ...before, ...part })), []);
  const chooseAgents = useCallback((next: string[]) => change({ agents: next }), [change]);

  useEffect(() => {
    if (open) void loadPeople();
  }, [open]);

  // Closing the dialog takes back a work round that still waits for the connection.
  useEffect(() => {
    // `work` is a dependency, so a wish that turns up only after the dialog was closed is taken
    // back as well.
    if (!open && work) reconsider(started.id);
  }, [open, work, started.id]);

  const { title, agents, form } = choice;
  // A lead counts only while it is among the chosen agents. With lead `a` and agents `a, b` this
  // is `a`; without `a` it is empty, although `choice.lead` still holds `a`.
  const lead = agents.includes(choice.lead) ? choice.lead : '';
  // Drops chosen people who are no longer in the loaded list, so that they are neither counted nor
  // sent. `choice.people` itself stays as it is.
  const people = choice.people.filter((id) => others.some((person) => person.id === id));
  // Gets the filtered lead and people in place of the raw ones, so the status and the button agree
  // with what `start` sends.
  const plan = planOf({ ...choice, lead, people });

  // `lead` is a dependency because the leading agent's chip carries the mark. For the other agents
  // the spread of `false` adds no property.
  const agentChips = useMemo(
    () =>
      all
        .filter(({ id }) => !isCeo(id))
        .map((agent) => ({
          id: agent.id,
          name: agent.name,
          icon: <AgentAvatar agent={agent} size="sm" status={false} />,
          ...(agent.id === lead && { mark: ' · Leitung' }),
        })),
    [all, lead],
  );
  const peopleChips = useMemo(
    () =>
      others.map(({ id, name }) => ({
        id,
        name: name || 'Ohne Namen',
        icon: (
          <InitialsAvatar
            name={name}
            size="sm"
            className="rounded-full [--edge:1.25rem] [--letters:0.5625rem]"
          />
        ),
      })),
    [others],
  );

  async function start(): Promise<void> {
    // Pressing the button again after a failure, without an edit, finds the same object and sends
    // the same id. After a change to the title, say, the objects differ and a new id is made. Only
    // `startWorkRound` receives it.
    const id = started.choice === choice ? started.id : `chat_${randomId()}`;
    // Set before the request begins, so that `useWish` and the `WishNote` below already follow
    // this id while the request is pending.
    setStarted({ choice, id });
    await run('start', async () => {
      // The kind `dm` requires exactly one entry in `people`, so the default only satisfies the
      // type.
      const [partner = ''] = people;
      const round = { title: title.trim(), memberIds: agents, leadId: lead || null, peopleIds: people };
      const chat =
        plan.kind === 'dm'
          ? await api.openDm(partner)
          : plan.kind === 'talk'
            ? await api.createGroup(round)
            : await api.startWorkRound(id, { ...round, ...workRoundSettings(form) });
      // Reached only when the request has succeeded. A rejected call skips these steps, and the
      // dialog stays open with its input for another try.
      setOpen(false);
      setChoice(NOTHING);
      openChat(chat);
    });
  }

  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      size="lg"
      title="Neue Runde"
      description={`${
        others.length > 0
          ? 'Ein Chat mit mindestens drei — du, Agenten und andere aus deinem Team, in jeder Mischung.'
          : 'Ein Chat mit dir und mehreren Agenten.'
      } Alle lesen mit, sprechen sich per @ an und melden sich, wenn sie jemanden brauchen.`}
      initialFocus={titleField}
      footer={
        <>
          <p
            role="status"
            className="mr-auto self-center py-1 max-sm:basis-full text-label text-pretty text-text-3"
          >
            {plan.status}
          </p>
          <Button onClick={() => setOpen(false)}>Abbrechen</Button>
          <Button variant="primary" busy={isBusy} disabled={!plan.ready} onClick={() => void start()}>
            {START[plan.kind]}
          </Button>
        </>
      }
    >
      <div className="grid gap-5">
        <Field label="Titel">
          <Input
            ref={titleField}
            placeholder="z. B. Urlaub planen"
            value={title}
            onChange={(event) => change({ title: event.target.value })}
          />
        </Field>
        <div className="ui-field">
          <Label hint={`${others.length > 0 ? '' : 'mind. 2, '}max. ${GROUP_MAX_MEMBERS}`}>Agenten</Label>
          {agentChips.length > 0 ? (
            <ChoiceChips
              label="Agenten"
              chips={agentChips}
              selection={agents}
              onChange={chooseAgents}
              max={GROUP_MAX_MEMBERS}
            />
          ) : (
            <p className="text-ui text-text-3">Noch keine Agenten.</p>
          )}
          {others.length === 0 && agentChips.length < GROUP_MIN_PARTICIPANTS - 1 && (
            <p className="ui-field-hint">
              Für eine Runde brauchst du zwei Agenten. Sag dem CEO, wen du noch brauchst:{' '}
              <Button
                variant="link"
                onClick={() => {
                  // Closes this dialog first, so that it doesn't lie over the CEO chat. The input
                  // stays in `choice`, since nothing resets it here.
                  setOpen(false);
                  void openCeoChat();
                }}
              >
                Neuer Agent
              </Button>
            </p>
          )}
        </div>
        {others.length > 0 && (
          <div className="ui-field">
            <Label hint="optional">Menschen</Label>
            <ChoiceChips
              label="Menschen"
              chips={peopleChips}
              selection={people}
              onChange={(next) => change({ people: next })}
            />
            {people.length > 0 && (
              <p className="ui-field-hint">
                Hier kennen die Agenten nur, was in der Runde steht — nichts aus euren Einzelchats.
              </p>
            )}
          </div>
        )}
        <Field label={`Leitung${plan.kind === 'work' ? ' (Pflicht für eine Arbeitsrunde)' : ''}`}>
          <AgentPicker
            value={lead}
            onChange={(next) => change({ lead: next })}
            only={agents}
            emptyText="Keine — der Moderator entscheidet"
            disabled={agents.length < 2}
          />
        </Field>
        {agents.length > 0 && (
          <RoundModeFields
            form={form}
            onChange={(part) => change({ form: { ...form, ...part } })}
            idPrefix="new-group"
          />
        )}
        {isBusy && <WishNote about={started.id} className="px-1" />}
        <ErrorNote text={error} />
      </div>
    </Dialog>
  );
}

function Label({ hint, children }: { hint: string; children: string }) {
  return (
    <span className="ui-field-label">
      {children} <span className="font-normal text-text-3">({hint})</span>
    </span>
  );
}

type Kind = 'dm' | 'talk' | 'work';

/**
 * Typed as a full record, so a new `Kind` doesn't compile until it has a button text.
 */
const START: Record<Kind, string> = {
  dm: 'Direktnachricht öffnen',
  talk: 'Runde starten',
  work: 'Arbeitsrunde starten',
};

/** The kind of conversation that the choice creates, whether it is complete, and a text that names what is missing. */
function planOf({ agents, people, lead, form }: Choice): { kind: Kind; ready: boolean; status: string } {
  // Must come before the count below: you and one other person make 2 participants, which would be
  // turned away as too few for a round.
  if (agents.length === 0 && people.length === 1) {
    return { kind: 'dm', ready: true, status: 'Zu zweit — das wird eine Direktnachricht.' };
  }
  // Without agents the work mode has no effect. Two people and no agent give a `talk` even if the
  // form still says `work`, and `start` then leaves out the work settings.
  const kind = form.mode === 'work' && agents.length > 0 ? 'work' : 'talk';
  // The 1 is the person at the dialog, who is in neither list: two agents and one other person
  // make 4.
  const participants = 1 + agents.length + people.length;
  if (participants < GROUP_MIN_PARTICIPANTS) {
    return { kind, ready: false, status: 'Mindestens drei Teilnehmer, dich eingerechnet.' };
  }
  // Only a work round can have a problem here. Its text disables the button and takes the place of
  // the participant count in the status.
  const problem = kind === 'work' ? workRoundProblem(form, lead !== '') : null;
  return { kind, ready: !problem, status: problem ?? `${participants} Teilnehmer, dich eingerechnet` };
}

/*
 * Lets a person set an agent's voice by describing a wish, taking a proposal or picking from a
 * provider's full list. The providers' status is loaded first, then the agent's own voice, and the
 * parts below show what follows from both. Every change goes through one queue, which saves the
 * changes in order, reloads the agent's voice after the last one and puts the answer into the
 * loaded data. Until then the chosen wish is kept locally, so that the editor doesn't jump back.
 */
import type { Agent } from '@norv/shared/records/agent';
import type {
  AgentVoice,
  VoiceCandidate,
  VoiceConfigInfo,
  VoicesStatus,
  VoiceWish,
} from '@norv/shared/team/voice';
import { theAgent } from '@norv/shared/text';
import { useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { Button } from '../../ui/controls/button.tsx';
import { ToggleGroup } from '../../ui/controls/toggle-group.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { ErrorNote, SectionCard } from '../page.tsx';
import { SectionLabel } from '../panel.tsx';
import { toastError } from '../toast-error.ts';
import { useSampleSentence, VoicePreviewButton } from './preview.tsx';
import { VoiceList } from './voice-list.tsx';
import { joinWithDots, VOICE_GENDER_LABELS, voiceProviderName } from './voice-texts.ts';
import { VoiceWishEditor } from './wish-editor.tsx';

type SpeakingAgent = Pick<Agent, 'id' | 'name' | 'role'>;

/** Chooses the voice of an agent in calls: either by a wish, for which the daemon finds a voice, or directly. */
export function AgentVoicePicker({ agent }: { agent: SpeakingAgent }) {
  const status = useLoaded('voices', api.voices);
  return (
    <SectionCard
      title="Stimme"
      description={`So klingt ${theAgent(agent.name)} im Anruf. Steht in der AGENT.md unter „voice:“.`}
    >
      <ErrorNote text={status.data ? null : status.error} />
      {status.data && <VoiceOf key={agent.id} agent={agent} status={status.data} />}
    </SectionCard>
  );
}

/**
 * The caller keys this component by the agent's id, so another agent starts with a fresh queue, no
 * unsaved wish and no open provider.
 */
function VoiceOf({ agent, status }: { agent: SpeakingAgent; status: VoicesStatus }) {
  const own = useLoaded(`voice/${agent.id}`, () => api.agentVoice(agent.id));
  const { wish, changeWish, take, isBusy } = useVoiceChanges(agent.id, own.replace);
  const [openProvider, setOpenProvider] = useState<string | null>(null);
  const voices = useLoaded(openProvider, () => listVoices(openProvider ?? ''));
  const sentence = useSampleSentence(agent.name, agent.role);
  const connected = status.provider.filter((provider) => provider.connected);

  if (connected.length === 0) {
    return (
      <p className="text-pretty text-text-3">
        Kein Stimmen-Anbieter verbunden — Anrufe laufen dann mit der Browserstimme. Einstellungen › Stimmen.
      </p>
    );
  }
  // Stands after all hooks, as React needs the same hooks in each render. It comes after the check
  // for providers, so a missing provider is reported even while the agent's voice is still
  // loading.
  if (!own.data) return <ErrorNote text={own.error} />;

  const current = currentVoice(own.data);
  // The wish being saved comes before the stored one, and an agent without either starts with an
  // empty wish.
  const shownWish = wish ?? own.data.config?.wish ?? {};
  return (
    <div className="grid gap-4">
      <div className="ui-row items-center gap-x-2">
        <div className="ui-row-text">
          <p className="font-medium wrap-anywhere">
            {current ? `${voiceProviderName(current.provider)} · ${current.name}` : '—'}
          </p>
          <p className="text-label text-text-3">
            {current?.isFixed ? 'fest gewählt' : 'automatisch aus dem Wunsch zugeordnet'}
          </p>
        </div>
        {current && <VoicePreviewButton provider={current.provider} voice={current.id} text={sentence} />}
      </div>
      <VoiceWishEditor wish={shownWish} onWish={changeWish} />
      {own.data.proposals.length > 0 && (
        <div>
          <SectionLabel className="mb-1">Vorschläge</SectionLabel>
          <ul className="divide-y divide-line">
            {own.data.proposals.map((voice) => (
              <Proposal
                key={`${voice.provider}/${voice.id}`}
                voice={voice}
                sentence={sentence}
                isBusy={isBusy}
                onTake={() => void take(voice.provider, voice.id)}
              />
            ))}
          </ul>
        </div>
      )}
      <ToggleGroup
        label="Alle Stimmen eines Anbieters"
        value={openProvider ? [openProvider] : []}
        onChange={(pressed) => setOpenProvider(pressed.find((id) => id !== openProvider) ?? null)}
        options={connected.map(({ id, name }) => ({ value: id, label: `Alle von ${name}` }))}
      />
      {openProvider && (
        <VoiceList
          key={openProvider}
          provider={openProvider}
          voices={voices.data}
          language={shownWish.language ?? (status.language || 'de')}
          currentVoice={current?.provider === openProvider ? current.id : undefined}
          sentence={sentence}
          isBusy={isBusy}
          onTake={(voice) => void take(openProvider, voice)}
        />
      )}
    </div>
  );
}

interface ProposalProps {
  voice: VoiceCandidate;
  sentence: string;
  /**
   * Comes from the queue of the whole picker, so one pending change makes the buttons of all
   * proposals busy.
   */
  isBusy: boolean;
  onTake: () => void;
}

function Proposal({ voice, sentence, isBusy, onTake }: ProposalProps) {
  return (
    <li className="ui-row items-center gap-x-2 py-1.5">
      <span className="ui-row-text wrap-anywhere">
        {voice.name}
        <span className="text-text-3">
          {' · '}
          {joinWithDots(voiceProviderName(voice.provider), voice.gender && VOICE_GENDER_LABELS[voice.gender])}
        </span>
      </span>
      <VoicePreviewButton provider={voice.provider} voice={voice.id} text={sentence} />
      <Button size="sm" busy={isBusy} onClick={onTake}>
        Nehmen
      </Button>
    </li>
  );
}

interface CurrentVoice {
  provider: string;
  id: string;
  name: string;
  /** Whether a person chose the voice, instead of the daemon finding it for the wish. */
  isFixed: boolean;
}

/**
 * Finds the voice to display. A configured voice counts only with both its provider and its id;
 * otherwise the first proposal is taken as the automatic choice. Null if there are no proposals
 * either.
 */
function currentVoice({ config, proposals }: AgentVoice): CurrentVoice | null {
  if (config?.provider && config.voice) {
    const { provider, voice: id } = config;
    // The configuration holds no name, so it is looked up among the proposals. A fixed voice that
    // isn't among them is shown by its id.
    const known = proposals.find((voice) => voice.id === id);
    return { provider, id, name: known?.name ?? id, isFixed: true };
  }
  const [best] = proposals;
  return best ? { provider: best.provider, id: best.id, name: best.name, isFixed: false } : null;
}

/**
 * Reports a failure as a toast and resolves to an empty list, so the loader of the list never sees
 * an error.
 */
async function listVoices(provider: string) {
  try {
    return await api.listVoices(provider);
  } catch (error) {
    toastError(error);
    return [];
  }
}

/**
 * Sends the changes of an agent's voice one after another, so that the last one applies. `wish` is the last chosen wish
 * until the daemon's answer contains it.
 */
function useVoiceChanges(agentId: string, show: (voice: AgentVoice) => void) {
  const [wish, setWish] = useState<VoiceWish | null>(null);
  const [pending, setPending] = useState(0);
  // A ref, because two changes can come before the next render and the second must already see the
  // first. `length` counts the changes that aren't finished, and `pending` copies it into state
  // for rendering.
  const queue = useRef({ last: Promise.resolve(), length: 0 });

  function send(change: VoiceConfigInfo): Promise<boolean> {
    const { current } = queue;
    current.length += 1;
    setPending(current.length);
    // Waits for the previous change before sending. `failed` turns a rejection into false, so one
    // refused change doesn't block those behind it.
    const sent = current.last.then(() => api.setAgentVoice(agentId, change)).then(() => true, failed);
    current.last = sent.then(async () => {
      // Only the last change loads the result, because earlier results would briefly show an older wish.
      const voice = current.length === 1 ? await api.agentVoice(agentId).catch(failed) : false;
      // Counted down after the reload, since a change can arrive while it runs. Then `length` goes
      // from 1 to 2 and back to 1 here, the loaded voice is dropped, and the newer change does its
      // own reload.
      current.length -= 1;
      setPending(current.length);
      if (current.length > 0) return;
      if (voice) show(voice);
      // Happens after a failed save as well, and the editor then returns to the wish in the loaded
      // data.
      setWish(null);
    });
    // Settles once the change is saved or refused, without waiting for the reload that `last`
    // includes.
    return sent;
  }

  return {
    wish,
    isBusy: pending > 0,
    changeWish(next: VoiceWish): void {
      // Set before sending, so the editor shows the new wish at once.
      setWish(next);
      // Without a fixed voice the daemon finds one for the wish.
      void send({ wish: next, provider: '', voice: '' });
    },
    async take(provider: string, voice: string): Promise<void> {
      // A refusal has already been shown by `failed`, so false needs no message here.
      if (await send({ provider, voice })) toast.success('Stimme gespeichert');
    },
  };
}

/**
 * Shared rejection handler: the false it returns means "not saved" after a save and "nothing to
 * show" after a reload.
 */
function failed(error: unknown): false {
  toastError(error);
  return false;
}

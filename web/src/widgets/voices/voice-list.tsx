import type { VoiceGender, VoiceInfo } from '@norv/shared/team/voice';
import { useVirtualizer } from '@tanstack/react-virtual';
import { memo, useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { SearchInput } from '../../ui/controls/field.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { rootFontSize } from '../../ui/theme/root-font-size.ts';
import { SegmentedChoice } from '../forms/segmented-choice.tsx';
import { VoicePreviewButton } from './preview.tsx';
import {
  joinWithDots,
  languageName,
  VOICE_GENDER_LABELS,
  voiceLanguagesText,
  voiceTraitLabel,
} from './voice-texts.ts';

/** Row height in rem. All rows have the same, so that none has to be measured while the person types. */
const ROW_HEIGHT = 3.25;

type GenderFilter = VoiceGender | 'all';

const GENDER_FILTERS: readonly { value: GenderFilter; label: string }[] = [
  { value: 'all', label: 'Alle' },
  { value: 'female', label: VOICE_GENDER_LABELS.female },
  { value: 'male', label: VOICE_GENDER_LABELS.male },
  { value: 'neutral', label: VOICE_GENDER_LABELS.neutral },
];

export interface VoiceListProps {
  provider: string;
  /** Undefined while the voices are being loaded. */
  voices: readonly VoiceInfo[] | undefined;
  /** The language that the agent speaks. */
  language: string;
  /** The voice that the agent has now, if it is one of this provider. */
  currentVoice: string | undefined;
  /** The text of the samples. */
  sentence: string;
  isBusy: boolean;
  onTake: (voice: string) => void;
}

/** All voices of one provider, with a search. There can be thousands, so only the visible rows are rendered. */
export function VoiceList(props: VoiceListProps) {
  const { voices, language, isBusy, onTake } = props;
  const [search, setSearch] = useState('');
  const [gender, setGender] = useState<GenderFilter>('all');
  const [allLanguages, setAllLanguages] = useState(false);
  // Deferred, so that the search field stays responsive while the rows are filtered.
  const wanted = useDeferredValue(search.trim());

  const searchable = useMemo(
    () =>
      voices?.map((voice) => ({
        voice,
        text: [voice.name, voice.id, ...(voice.traits ?? []).map(voiceTraitLabel)].join(' ').toLowerCase(),
      })),
    [voices],
  );
  const found = useMemo(() => {
    const text = wanted.toLowerCase();
    const matches = searchable?.filter(
      (entry) =>
        entry.text.includes(text) &&
        (gender === 'all' || entry.voice.gender === gender) &&
        (allLanguages || speaks(entry.voice, language)),
    );
    return matches?.map(({ voice }) => voice);
  }, [searchable, wanted, gender, allLanguages, language]);

  return (
    <div className="grid gap-2">
      <SearchInput
        label="Stimmen suchen"
        placeholder="Suchen oder Voice-ID einfügen …"
        value={search}
        onChange={setSearch}
      />
      <div className="flex flex-wrap items-center gap-2">
        <SegmentedChoice
          label="Stimme"
          size="sm"
          value={gender}
          onChange={setGender}
          options={GENDER_FILTERS}
        />
        <Button size="sm" aria-pressed={!allLanguages} onClick={() => setAllLanguages(!allLanguages)}>
          {allLanguages ? 'Alle Sprachen' : `Nur ${languageName(language)}`}
        </Button>
      </div>
      {!found ? (
        <div className="grid h-24 place-items-center">
          <Spinner label="Stimmen werden geladen" />
        </div>
      ) : found.length > 0 ? (
        <Rows {...props} found={found} />
      ) : (
        <div className="flex flex-wrap items-center gap-2 py-2 text-text-3">
          <span className="flex-1">Keine passende Stimme.</span>
          {wanted && (
            <Button size="sm" busy={isBusy} onClick={() => onTake(wanted)}>
              Voice-ID nehmen
            </Button>
          )}
        </div>
      )}
      <p className="text-label text-pretty text-text-3">
        Eigene oder geklonte Stimmen nur verwenden, wenn du die Rechte daran hast.
      </p>
    </div>
  );
}

function speaks({ languages }: VoiceInfo, language: string): boolean {
  return !languages?.length || languages.includes('multilingual') || languages.includes(language);
}

/** Memoised, so that the rows don't re-render while the person types and the matches stay the same. */
const Rows = memo(function Rows(props: VoiceListProps & { found: readonly VoiceInfo[] }) {
  const { provider, found, currentVoice, sentence, isBusy, onTake } = props;
  const view = useRef<HTMLDivElement>(null);
  const rowHeight = ROW_HEIGHT * rootFontSize();
  const virtualizer = useVirtualizer({
    count: found.length,
    getScrollElement: () => view.current,
    estimateSize: () => rowHeight,
    overscan: 3,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: other matches are read from their beginning
  useLayoutEffect(() => {
    // Scrolling makes the browser lay out the page at once, so a list that is at its top is left alone.
    if (virtualizer.scrollOffset) view.current?.scrollTo({ top: 0 });
  }, [found]);

  return (
    <div
      ref={view}
      className="max-h-80 overflow-auto overscroll-contain rounded-control border border-line bg-raised"
    >
      <ul className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start, size }) => {
          const voice = found[index];
          if (!voice) return null;
          return (
            <li
              // Rows are reused for other voices, because creating all of them anew at each key is slow.
              key={index}
              aria-setsize={found.length}
              aria-posinset={index + 1}
              className="absolute inset-x-0 top-0 flex items-center gap-2 border-b border-line px-3"
              style={{ height: size, transform: `translateY(${start}px)` }}
            >
              <VoiceWords voice={voice} />
              <VoicePreviewButton provider={provider} voice={voice.id} text={sentence} />
              <Button
                size="sm"
                disabled={voice.id === currentVoice}
                busy={isBusy}
                onClick={() => onTake(voice.id)}
              >
                Nehmen
              </Button>
            </li>
          );
        })}
      </ul>
    </div>
  );
});

function VoiceWords({ voice }: { voice: VoiceInfo }) {
  const details = joinWithDots(
    voice.gender && VOICE_GENDER_LABELS[voice.gender],
    voiceLanguagesText(voice.languages),
    ...(voice.traits ?? []).map(voiceTraitLabel),
  );
  return (
    <span className="min-w-0 flex-1">
      <span title={voice.name} className="block truncate">
        {voice.name}
        {voice.custom && <span className="text-text-3"> (eigene)</span>}
      </span>
      {details && (
        <span title={details} className="block truncate text-label text-text-3">
          {details}
        </span>
      )}
    </span>
  );
}

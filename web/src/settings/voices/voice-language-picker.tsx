/*
 * Shows the languages in a searchable list and reports the chosen one as a whole entry. Until the
 * list arrives the picker is disabled and names the current language from its code alone, next to
 * a spinner.
 */
import type { VoiceLanguage } from '@norv/shared/team/voice';
import { Combobox } from '../../ui/controls/combobox.tsx';
import { Spinner } from '../../ui/display/spinner.tsx';
import { languageName } from '../../widgets/voices/voice-texts.ts';

export interface VoiceLanguagePickerProps {
  /** Undefined while loading. */
  languages: readonly VoiceLanguage[] | undefined;
  /** The code of the current language. */
  value: string;
  /**
   * Gets the entry instead of the code, so the caller can also use the name, for example in a
   * message.
   */
  onChoice: (language: VoiceLanguage) => void;
  disabled?: boolean;
}

/** Chooses the main language of all voices. Each entry shows how many voices speak it. */
export function VoiceLanguagePicker({ languages, value, onChoice, disabled }: VoiceLanguagePickerProps) {
  // Undefined while loading, and also when the list lacks the code. The name then comes from
  // `languageName`, and no voice count is shown.
  const current = languages?.find(({ code }) => code === value);
  return (
    <Combobox
      label="Hauptsprache"
      value={value}
      disabled={!languages || disabled}
      display={
        <span className="flex min-w-0 items-center gap-2">
          <span className="truncate">{current?.name ?? languageName(value)}</span>
          {current && <span className="truncate text-text-3">{voiceCountText(current)}</span>}
          {!languages && <Spinner label="Sprachen werden geladen" />}
        </span>
      }
      search="Sprache suchen …"
      noMatch="Keine Sprache gefunden."
      options={(languages ?? []).map((language) => ({
        value: language.code,
        keywords: `${language.name} ${language.code}`,
        label: <span className={language.voices === 0 ? 'text-text-3' : undefined}>{language.name}</span>,
        text: voiceCountText(language),
      }))}
      onChange={(code) => {
        // The combobox reports only the code, so the entry is looked up again. A code that isn't
        // in the list is ignored.
        const chosen = languages?.find((language) => language.code === code);
        if (chosen) onChoice(chosen);
      }}
    />
  );
}

/** A text such as "3 muttersprachl. + 8 mehrspr." */
function voiceCountText({ native, voices }: Pick<VoiceLanguage, 'native' | 'voices'>): string {
  const parts: string[] = [];
  if (native > 0) parts.push(`${native} muttersprachl.`);
  // `voices` includes the native ones, so the rest is the difference: 3 native of 11 voices gives
  // 8 multilingual. With 3 of 3 this part is left out, and with 0 of 0 the text is "keine Stimme".
  if (voices > native) parts.push(`${voices - native} mehrspr.`);
  return parts.join(' + ') || 'keine Stimme';
}

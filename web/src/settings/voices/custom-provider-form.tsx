/*
 * Collects the details of a speech server and sends them to the daemon as a new voice provider.
 * One set of texts holds the inputs of both kinds; the kind decides which of them are shown and
 * which are sent. On submit the texts are converted first, then the provider is stored, and a key,
 * if one was typed, is stored in a second request. The status from the last of these requests goes
 * to the caller through `done`, which is also how the form is cancelled.
 */
import type { CustomProvider } from '@norv/shared/api/voices';
import { errorText } from '@norv/shared/errors';
import { LOCAL_SPEECH_SERVER, type VoicesStatus } from '@norv/shared/team/voice';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Field, Input, type InputProps, Textarea } from '../../ui/controls/field.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { SegmentedChoice } from '../../widgets/forms/segmented-choice.tsx';
import { useActions } from '../../widgets/forms/use-actions.ts';

/**
 * In hertz. It prefills the rate field and also replaces an entry that gives no usable number.
 */
const DEFAULT_RATE = 24_000;

/**
 * Every value is a string, the rate too, because the inputs are bound to them directly. The cast
 * on `format` keeps both choices in the derived type; without it the type would be plain `string`.
 * The double braces are placeholders that are sent to the daemon as they stand.
 */
const EMPTY = {
  name: '',
  baseUrl: LOCAL_SPEECH_SERVER,
  model: 'kokoro',
  format: 'pcm' as 'pcm' | 'wav',
  key: '',
  url: '',
  header: JSON.stringify({ authorization: 'Bearer {{key}}' }, null, 2),
  body: JSON.stringify({ text: '{{text}}', voice: '{{voice}}' }, null, 2),
  rate: String(DEFAULT_RATE),
};

type Texts = typeof EMPTY;

export interface CustomVoiceProviderFormProps {
  kind: CustomProvider['kind'];
  /** Called with the new status after saving, and without arguments when the person cancels. */
  done: (status?: VoicesStatus) => void;
}

/** A form to add the owner's own speech server, or any service that a request template can describe. */
export function CustomVoiceProviderForm({ kind, done }: CustomVoiceProviderFormProps) {
  // Fields of the other kind stay at their initial texts and are left out on saving. The settings
  // page gives the form its kind as React key, so switching kinds starts again from `EMPTY`.
  const [texts, setTexts] = useState(EMPTY);
  const actions = useActions();
  const { name, format } = texts;
  const isTemplate = kind === 'template';

  // The conversion happens inside the action, so an invalid header rejects it before any request
  // is sent.
  const save = () =>
    actions.run('save', async () => {
      let status = await api.addCustomVoiceProvider(providerFrom(kind, texts));
      const key = texts.key.trim();
      // The key belongs to an id made of kind and name, for example `template:kokoro`. The name
      // must be trimmed here exactly as in `providerFrom`, or the key would go to a different id
      // than the provider's. A blank key skips the request, and the status of the first one
      // counts.
      if (key) status = await api.setVoicesKey(`${kind}:${name.trim()}`, key);
      toast.success('Anbieter gespeichert');
      done(status);
    });

  // Merges into the latest state, so that changing one field keeps the others.
  const change = (part: Partial<Texts>) => setTexts((before) => ({ ...before, ...part }));
  // The props shared by the text inputs. They are spread first, so an input can override them, as
  // the key field does with `autoComplete`.
  const input = (field: keyof Texts): InputProps => ({
    value: texts[field],
    onChange: (event) => change({ [field]: event.target.value }),
    autoComplete: 'off',
    spellCheck: false,
  });

  return (
    <form
      className="grid gap-3 rounded-card border border-line bg-raised p-4"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // The same condition that disables the submit button: a name of spaces alone counts as
        // empty.
        if (name.trim()) void save();
      }}
    >
      <Field label="Name">
        <Input {...input('name')} autoFocus placeholder="Name (z. B. kokoro)" />
      </Field>
      {isTemplate ? (
        <>
          <Field label="URL" hint="Platzhalter: {{voice}} {{language}}">
            <Input {...input('url')} code placeholder="URL (Platzhalter: {{voice}} {{language}})" />
          </Field>
          <Field label="Header als JSON">
            <Textarea
              code
              rows={3}
              spellCheck={false}
              placeholder="Header als JSON"
              value={texts.header}
              onChange={(event) => change({ header: event.target.value })}
            />
          </Field>
          <Field label="Body" hint="Platzhalter: {{text}} {{voice}} {{language}}">
            <Textarea
              code
              rows={4}
              spellCheck={false}
              placeholder="Body mit {{text}} {{voice}} {{language}}"
              value={texts.body}
              onChange={(event) => change({ body: event.target.value })}
            />
          </Field>
          {format !== 'wav' && (
            <Field label="Abtastrate der Antwort (Hz)">
              <Input {...input('rate')} inputMode="numeric" placeholder="Abtastrate der Antwort (Hz)" />
            </Field>
          )}
        </>
      ) : (
        <>
          <Field label="Basis-URL">
            <Input {...input('baseUrl')} code placeholder={`Basis-URL, z. B. ${LOCAL_SPEECH_SERVER}`} />
          </Field>
          <Field label="Modell">
            <Input {...input('model')} code placeholder="Modell" />
          </Field>
        </>
      )}
      <SegmentedChoice
        label="Format der Antwort"
        value={format}
        onChange={(next) => change({ format: next })}
        options={[
          { value: 'pcm', label: 'Antwort: PCM16 roh' },
          { value: 'wav', label: 'Antwort: WAV' },
        ]}
      />
      <Field label="API-Key (optional)">
        <Input
          {...input('key')}
          type="password"
          code
          // Browsers ignore "off" on masked fields and fill in a stored password.
          autoComplete="new-password"
          placeholder="API-Key (optional)"
        />
      </Field>
      <div className="flex flex-wrap justify-end gap-2">
        <Button disabled={actions.isBusy} onClick={() => done()}>
          Abbrechen
        </Button>
        <Button type="submit" variant="primary" busy={actions.isBusy} disabled={!name.trim()}>
          Speichern
        </Button>
      </div>
    </form>
  );
}

/** Converts the form to the daemon's format. Throws if the header isn't valid JSON. */
function providerFrom(kind: CustomProvider['kind'], texts: Texts): CustomProvider {
  const { baseUrl, model, format, url, header, body, rate } = texts;
  const name = texts.name.trim();
  if (kind === 'openai-compatible') return { kind, name, baseUrl, model, format };
  // The template's format is an object, because raw PCM carries no sample rate of its own, whereas
  // a WAV header states it. An entry of "16000" gives 16000; an empty one becomes 0 and "abc"
  // becomes NaN, and both fall back to 24000.
  return {
    kind,
    name,
    url,
    header: headerFrom(header),
    body,
    format: format === 'wav' ? { kind: 'wav' } : { kind: 'pcm', rate: Number(rate) || DEFAULT_RATE },
  };
}

function headerFrom(text: string): Record<string, string> {
  // A blank field means no headers. `JSON.parse` would throw on an empty text.
  if (!text.trim()) return {};
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`Der Header ist kein gültiges JSON: ${errorText(error)}`);
  }
}

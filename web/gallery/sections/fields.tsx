/*
 * Shows the text inputs in their usual conditions: with a hint, with an error, empty, disabled,
 * growing, searching and as a code. The simple ones use `defaultValue` and leave their text to the
 * DOM, while the text area, the search and the code are controlled by state in `Fields`.
 */
import { useState } from 'react';
import { CodeInput } from '../../src/ui/controls/code-input.tsx';
import { Field, Input, SearchInput, Textarea } from '../../src/ui/controls/field.tsx';
import { isEnter } from '../../src/ui/keys.ts';
import { toast } from '../../src/ui/layers/toast.tsx';
import { Sample, Samples } from '../sample.tsx';

export function Fields() {
  // Starts filled, so that Escape has something to clear.
  const [search, setSearch] = useState('Rechnung');
  // The two line breaks make three lines, the middle one empty, so the area starts with several
  // rows and can grow up to `maxRows`.
  const [text, setText] = useState('Guten Tag Frau Weber,\n\ndie Rechnung 2026-118 ist noch offen.');
  // Three of the six digits, so filled and empty places show together.
  const [code, setCode] = useState('419');
  return (
    <Samples>
      <Sample name="Feld mit Hinweis">
        <Field label="Name des Geräts" hint="So steht es in der Liste deiner Geräte." className="w-full">
          <Input
            defaultValue="Chrome auf Mac"
            onKeyDown={(event) => isEnter(event) && toast.success('Gespeichert')}
          />
        </Field>
      </Sample>
      <Sample name="Feld mit Fehler">
        <Field label="Adresse" error="Hier fehlt das @." className="w-full">
          <Input defaultValue="buchhaltung.weber" />
        </Field>
      </Sample>
      <Sample name="Leer, gesperrt, für Schlüssel">
        <Input placeholder="Auftrag beschreiben" aria-label="Leer" />
        <Input disabled defaultValue="Nicht zu ändern" aria-label="Gesperrt" />
        <Input code defaultValue="sk-4f…9c" aria-label="Schlüssel" />
      </Sample>
      <Sample name="Mehrzeilig, wächst mit dem Text">
        <Field label="Nachricht" className="w-full">
          <Textarea value={text} onChange={(event) => setText(event.target.value)} maxRows={8} />
        </Field>
      </Sample>
      <Sample name="Suche: Escape leert sie">
        <SearchInput label="Chats suchen" value={search} onChange={setSearch} className="w-full" />
      </Sample>
      <Sample name="Sechsstelliger Code">
        <CodeInput label="Code" value={code} onChange={setCode} />
      </Sample>
    </Samples>
  );
}

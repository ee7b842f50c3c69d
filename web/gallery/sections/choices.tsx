/*
 * Renders the gallery section for controls that pick a value: lists, segmented choices, switches,
 * checkboxes, toggles and radio buttons. All are controlled, so what they show comes from their
 * props. Samples meant to be tried out have their own state in `Choices`, and none of these values
 * affects another sample. The rest have a fixed value and an empty `onChange`, so a pick there
 * does not stick.
 */
import { useState } from 'react';
import { Checkbox } from '../../src/ui/controls/checkbox.tsx';
import { Field } from '../../src/ui/controls/field.tsx';
import { RadioGroup } from '../../src/ui/controls/radio-group.tsx';
import {
  LazySelect,
  Select,
  SelectGroup,
  SelectItem,
  SelectSeparator,
} from '../../src/ui/controls/select.tsx';
import { Switch } from '../../src/ui/controls/switch.tsx';
import { ToggleGroup } from '../../src/ui/controls/toggle-group.tsx';
import { BotIcon, FolderIcon, LinkIcon } from '../../src/ui/icons.ts';
import { SegmentedChoice } from '../../src/widgets/forms/segmented-choice.tsx';
import { CARD_DENSITY_OPTIONS } from '../../src/widgets/records/settings.tsx';
import { Sample, Samples } from '../sample.tsx';

export function Choices() {
  // Has to equal the `value` of one of the options for a choice to be marked at the start; here
  // that is "Sonnet".
  const [model, setModel] = useState('sonnet');
  // "Alle Abteilungen" and "Ohne Abteilung" are real values, `all` and `none`, so no filter and
  // the filter for items without a department stay distinct. This list is written as child items,
  // not as `options`, which leaves room for separators, icons and an indented level.
  const [place, setPlace] = useState('all');
  // One value drives two switches that are always opposite. Turning on "Aus" passes `next` as
  // true, which sets `on` to false, so "An" goes off in the same render.
  const [on, setOn] = useState(true);
  // Used by the first checkbox alone. The others are fixed, one of them at `indeterminate`, a
  // third value besides true and false.
  const [checked, setChecked] = useState(true);
  // Moves only the mark in the radio group below. It is separate from the state in `Cards`,
  // although both take their options from `CARD_DENSITY_OPTIONS`.
  const [density, setDensity] = useState<string>('compact');
  // Drives only the choice between conversation and work; the choice of a period beside it stays
  // at `week`.
  const [mode, setMode] = useState('talk');
  // Holds the values of all pressed buttons, so it is an array: several can be pressed at once,
  // and an empty array means none. It starts with one pressed.
  const [shown, setShown] = useState<string[]>(['files']);
  // `LazySelect` takes its options as a function and gets the current text separately in
  // `display`, so that text and the label of the option `ask` have to be kept equal by hand. In
  // the radio group, `icon` is renamed to `Glyph` because JSX treats a lower-case tag as an HTML
  // element and only a capitalised one as a component.
  return (
    <Samples>
      <Sample name="Auswahlliste">
        <Field label="Modell" className="w-full">
          <Select
            value={model}
            onChange={setModel}
            options={[
              { value: 'opus', label: 'Opus', text: 'Am gründlichsten' },
              { value: 'sonnet', label: 'Sonnet', text: 'Für das meiste' },
              { value: 'haiku', label: 'Haiku', text: 'Am schnellsten' },
            ]}
          />
        </Field>
      </Sample>
      <Sample name="Auswahlliste mit Gruppen, klein">
        <Select value={place} onChange={setPlace} label="Abteilung" size="sm" className="w-56">
          <SelectItem value="all" label="Alle Abteilungen" />
          <SelectSeparator />
          <SelectItem value="buero" label="Büro" icon={<FolderIcon />} />
          <SelectItem value="buchhaltung" label="Büro › Buchhaltung" icon={<FolderIcon />} level={1} />
          <SelectSeparator />
          <SelectItem value="none" label="Ohne Abteilung" />
        </Select>
        <Select value="new" onChange={() => {}} label="Secret" size="sm" className="w-56">
          <SelectItem value="new" label="Neuer Wert…" />
          <SelectGroup label="Tresor">
            <SelectItem value="linear" label="Linear — API-Key" />
          </SelectGroup>
        </Select>
        <LazySelect
          value="ask"
          onChange={() => {}}
          label="Regel"
          size="sm"
          display="immer fragen"
          options={() => [{ value: 'ask', label: 'immer fragen' }]}
          className="w-36"
        />
        <Select value="" onChange={() => {}} label="Leer" placeholder="Bitte wählen" className="w-40" />
      </Sample>
      <Sample name="Eines von wenigen">
        <SegmentedChoice
          label="Art der Runde"
          value={mode}
          onChange={setMode}
          options={[
            { value: 'talk', label: 'Gespräch' },
            { value: 'work', label: 'Arbeit' },
          ]}
        />
        <SegmentedChoice
          label="Zeitraum"
          size="sm"
          value="week"
          onChange={() => {}}
          options={[
            { value: 'day', label: 'Tag' },
            { value: 'week', label: 'Woche' },
            { value: 'month', label: 'Monat' },
          ]}
        />
      </Sample>
      <Sample name="Schalter">
        <Switch checked={on} onChange={setOn} label="An" />
        <Switch checked={!on} onChange={(next) => setOn(!next)} label="Aus" />
        <Switch checked disabled onChange={() => {}} label="Gesperrt an" />
        <Switch checked={false} disabled onChange={() => {}} label="Gesperrt aus" />
      </Sample>
      <Sample name="Kästchen">
        <Checkbox checked={checked} onChange={setChecked} text="Gilt nur für Mails an diese Adresse.">
          Künftig ohne Nachfrage
        </Checkbox>
        <Checkbox checked="indeterminate" onChange={() => {}} label="Teilweise" />
        <Checkbox checked={false} onChange={() => {}} label="Leer" />
        <Checkbox checked disabled onChange={() => {}} label="Gesperrt" />
      </Sample>
      <Sample name="Mehrere Knöpfe, die gedrückt bleiben">
        <ToggleGroup
          label="Zeigen"
          value={shown}
          onChange={setShown}
          options={[
            { value: 'files', label: 'Dateien', icon: <FolderIcon aria-hidden /> },
            { value: 'links', label: 'Links', icon: <LinkIcon aria-hidden /> },
            { value: 'agents', label: 'Agenten', icon: <BotIcon aria-hidden /> },
          ]}
        />
      </Sample>
      <Sample name="Eines von wenigen, mit Erklärung" wide>
        <RadioGroup
          label="Karten im Chat"
          value={density}
          onChange={setDensity}
          className="sm:grid-cols-3"
          options={CARD_DENSITY_OPTIONS.map(({ id, label, text, icon: Glyph }) => ({
            value: id,
            label,
            text,
            icon: <Glyph aria-hidden />,
          }))}
        />
      </Sample>
    </Samples>
  );
}

import { memo, type ReactNode, useMemo, useState } from 'react';
import { SearchInput } from '../../ui/controls/field.tsx';
import { ToggleGroup } from '../../ui/controls/toggle-group.tsx';
import { isEnter } from '../../ui/keys.ts';

/** The number of chips from which a search field is shown. */
const SEARCHED_FROM = 16;

interface ChoiceChip {
  id: string;
  name: string;
  icon: ReactNode;
  /** Text after the name, such as " · Leitung". */
  mark?: string;
}

export interface ChoiceChipsProps {
  /** The accessible name, such as "Agenten". */
  label: string;
  chips: readonly ChoiceChip[];
  /** Ids in the order in which they were chosen. */
  selection: readonly string[];
  onChange: (ids: string[]) => void;
  /** The maximum number of chosen chips. */
  max?: number;
}

/** Chooses several of many options, each shown as a chip. Memoised: pass stable properties to avoid renders. */
export const ChoiceChips = memo(function ChoiceChips(props: ChoiceChipsProps) {
  const { label, chips, selection, onChange, max = Infinity } = props;
  const [search, setSearch] = useState('');
  const full = selection.length >= max;
  const wanted = search.trim().toLocaleLowerCase('de');
  const shown = useMemo(
    () => chips.filter(({ name }) => name.toLocaleLowerCase('de').includes(wanted)),
    [chips, wanted],
  );
  const long = chips.length >= SEARCHED_FROM;
  const first = wanted && !full && shown.find(({ id }) => !selection.includes(id));
  // Chosen chips stay visible, even if they don't match the search.
  const drawn = chips.filter((chip) => shown.includes(chip) || selection.includes(chip.id));

  return (
    <div className="grid gap-2">
      {long && (
        <SearchInput
          size="sm"
          label={`${label} suchen`}
          value={search}
          onChange={setSearch}
          onKeyDown={(event) => {
            if (!isEnter(event) || !first) return;
            onChange([...selection, first.id]);
            setSearch('');
          }}
        />
      )}
      <ToggleGroup
        label={label}
        value={selection}
        onChange={onChange}
        className={long ? 'max-h-40 overflow-auto overscroll-contain rounded-control p-0.5' : undefined}
        inverted
        options={drawn.map(({ id, name, icon, mark = '' }) => ({
          value: id,
          label: `${name}${mark}`,
          icon,
          disabled: full && !selection.includes(id),
        }))}
      />
    </div>
  );
});

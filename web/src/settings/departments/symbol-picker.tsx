/*
 * Renders an outlined button with the department's current symbol and, inside a popover, a
 * four-column grid with one button for each entry of `DEPARTMENT_SYMBOLS`. The component keeps
 * only the open state; the chosen symbol belongs to the parent, which passes `value` in and hears
 * of a new choice through `onChange`.
 */
import { DEPARTMENT_SYMBOLS, type DepartmentSymbol } from '@norv/shared/team/departments';
import { useState } from 'react';
import { IconButton } from '../../ui/controls/button.tsx';
import { Popover } from '../../ui/layers/popover.tsx';
import { DepartmentIcon } from '../../widgets/departments/departments.tsx';

export interface SymbolPickerProps {
  value: string;
  /** The department, for the accessible name. */
  of: string;
  onChange: (symbol: DepartmentSymbol) => void;
}

/** Shows the symbol of a department. A click opens a grid to choose another one. */
export function SymbolPicker({ value, of, onChange }: SymbolPickerProps) {
  const [open, setOpen] = useState(false);
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Symbol"
      align="start"
      trigger={
        <IconButton variant="outline" label="Symbol wählen" of={of} tooltip="Symbol">
          <DepartmentIcon department={{ symbol: value }} />
        </IconButton>
      }
    >
      <div className="grid grid-cols-4 gap-1">
        {DEPARTMENT_SYMBOLS.map((symbol) => (
          <IconButton
            key={symbol}
            label={symbol}
            tooltip={false}
            aria-pressed={symbol === value}
            className="aria-pressed:bg-pressed"
            onClick={() => {
              // Closing comes first and happens for every click, so choosing the current symbol
              // again simply dismisses the grid. The parent is called only for a real change,
              // which spares it an update that would alter nothing.
              setOpen(false);
              if (symbol !== value) onChange(symbol);
            }}
          >
            <DepartmentIcon department={{ symbol }} />
          </IconButton>
        ))}
      </div>
    </Popover>
  );
}

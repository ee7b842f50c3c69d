/*
 * Renders a text input with a menu button laid over its right end, both reporting through the same
 * `onChange`. The parent owns the text: typing passes the field's new content, and picking an
 * entry passes that suggestion, which replaces the text instead of extending it. Nothing compares
 * the text with the list.
 */
import { IconButton } from '../../ui/controls/button.tsx';
import { Input } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { ChevronDownIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { DropdownMenu, MenuItem } from '../../ui/layers/menu.tsx';

export interface SuggestionInputProps {
  value: string;
  onChange: (text: string) => void;
  /**
   * Each text is also the React key of its menu item, so the texts must differ from one another.
   */
  suggestions: readonly string[];
  placeholder: string;
  /** The accessible name, when there is no `Field` around the input. */
  label?: string;
  /**
   * Gets no text, because the parent already holds it in `value`.
   */
  onEnter?: () => void;
  mono?: boolean;
  className?: string;
}

/** A text field with suggestions, which accepts any text. */
export function SuggestionInput(props: SuggestionInputProps) {
  const { value, onChange, suggestions, placeholder, label, onEnter, mono, className } = props;
  return (
    <div className={cx('relative', className)}>
      <Input
        {...(mono && { code: true })}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (isEnter(event)) onEnter?.();
        }}
        className="pr-10"
      />
      <DropdownMenu
        align="end"
        trigger={
          <IconButton size="sm" label="Vorschläge" className="absolute top-1/2 right-1 -translate-y-1/2">
            <ChevronDownIcon aria-hidden />
          </IconButton>
        }
      >
        {suggestions.map((text) => (
          <MenuItem key={text} onSelect={() => onChange(text)}>
            {text}
          </MenuItem>
        ))}
      </DropdownMenu>
    </div>
  );
}

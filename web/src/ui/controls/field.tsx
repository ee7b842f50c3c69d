import {
  type ComponentProps,
  createContext,
  type ReactNode,
  use,
  useId,
  useLayoutEffect,
  useRef,
} from 'react';
import { cx } from '../cx.ts';
import { SearchIcon, XIcon } from '../icons.ts';

interface FieldIds {
  control: string;
  hint: string | undefined;
  invalid: boolean;
}

const FieldContext = createContext<FieldIds | null>(null);

export interface FieldProps {
  label: ReactNode;
  /** Shows the label only to screen readers, for a field whose purpose is clear from its surroundings. */
  hideLabel?: boolean;
  hint?: ReactNode;
  /** Replaces the hint and marks the field as invalid. */
  error?: ReactNode;
  /** The control's id. Set it only if another element refers to the control. */
  id?: string;
  className?: string;
  children: ReactNode;
}

/** A labelled field. The control inside gets its label, hint and error through `useFieldProps`. */
export function Field({ label, hideLabel, hint, error, id: own, className, children }: FieldProps) {
  const id = useId();
  const below = error || hint;
  const ids = { control: own ?? `${id}c`, hint: below ? `${id}h` : undefined, invalid: Boolean(error) };
  return (
    <div className={cx('ui-field', className)}>
      <label htmlFor={ids.control} className={hideLabel ? 'sr-only' : 'ui-field-label'}>
        {label}
      </label>
      <FieldContext value={ids}>{children}</FieldContext>
      {below && (
        <p id={ids.hint} className="ui-field-hint" data-error={error ? '' : undefined}>
          {below}
        </p>
      )}
    </div>
  );
}

/** Looks like a `Field`, but contains several controls or a value that can't be changed. */
export function FieldGroup({ label, hint, children }: Pick<FieldProps, 'label' | 'hint' | 'children'>) {
  return (
    <div className="ui-field">
      <span className="ui-field-label">{label}</span>
      {children}
      {hint && <p className="ui-field-hint">{hint}</p>}
    </div>
  );
}

/**
 * Returns the properties that a control takes from the surrounding `Field`. The control's own properties take
 * precedence.
 */
export function useFieldProps(props: { id?: string; 'aria-describedby'?: string; 'aria-invalid'?: unknown }) {
  const field = use(FieldContext);
  return {
    id: props.id ?? field?.control,
    'aria-describedby': props['aria-describedby'] ?? field?.hint,
    'aria-invalid': props['aria-invalid'] ? true : field?.invalid || undefined,
  };
}

export interface InputProps extends Omit<ComponentProps<'input'>, 'size'> {
  size?: 'sm' | 'md' | 'lg';
  /** Uses a monospaced font, for keys, codes and addresses. */
  code?: boolean;
}

export function Input({ size = 'md', code, className, ...rest }: InputProps) {
  return (
    <input
      type="text"
      {...rest}
      {...useFieldProps(rest)}
      data-size={size}
      data-code={code || undefined}
      className={cx('ui-input', className)}
    />
  );
}

export interface TextareaProps extends ComponentProps<'textarea'> {
  code?: boolean;
  /** The field grows with its text up to this number of lines and scrolls from then on. */
  maxRows?: number;
}

export function Textarea({ code, maxRows = 12, rows = 3, className, ref, ...rest }: TextareaProps) {
  const own = useRef<HTMLTextAreaElement>(null);
  const { value } = rest;

  // Browsers without `field-sizing` need the height measured after each change.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text is what changes the height
  useLayoutEffect(() => {
    const area = own.current;
    if (!area || CSS.supports('field-sizing', 'content')) return;
    area.style.height = 'auto';
    area.style.height = `${area.scrollHeight + area.offsetHeight - area.clientHeight}px`;
  }, [value]);

  return (
    <textarea
      {...rest}
      {...useFieldProps(rest)}
      ref={(area) => {
        own.current = area;
        if (typeof ref === 'function') return ref(area);
        if (ref) ref.current = area;
        return undefined;
      }}
      rows={rows}
      style={{ '--rows': rows, '--max-rows': maxRows, ...rest.style }}
      data-code={code || undefined}
      className={cx('ui-input ui-textarea', className)}
    />
  );
}

export interface SearchInputProps extends Omit<InputProps, 'value' | 'onChange' | 'type'> {
  /** The accessible name and, unless `placeholder` is set, also the placeholder. */
  label: string;
  value: string;
  onChange: (value: string) => void;
}

/** A search field that Escape or its clear button empties. */
export function SearchInput({ label, value, onChange, className, placeholder, ...rest }: SearchInputProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <div className={cx('ui-search', className)}>
      <SearchIcon aria-hidden />
      <Input
        {...rest}
        ref={input}
        data-search=""
        // The input type "search" would add the browser's own clear button.
        inputMode="search"
        enterKeyHint="search"
        aria-label={label}
        placeholder={placeholder ?? label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          rest.onKeyDown?.(event);
          if (event.key !== 'Escape' || !value || event.nativeEvent.isComposing) return;
          event.preventDefault();
          onChange('');
        }}
      />
      {value && (
        <button
          type="button"
          className="ui-search-clear"
          aria-label="Suche leeren"
          onClick={() => {
            onChange('');
            input.current?.focus();
          }}
        >
          <XIcon aria-hidden />
        </button>
      )}
    </div>
  );
}

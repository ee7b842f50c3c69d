import { isRecord } from '@norv/shared/json';
import { counted, cut } from '@norv/shared/text';
import { useState } from 'react';
import { Button } from '../../ui/controls/button.tsx';
import { focusableWhileScrolling } from '../../ui/layout/scroll-focus.ts';

const TEXT_MAX_CHARS = 4000;

/** The entries of a dataset as text, in a box that scrolls. */
export function EntriesText({ value }: { value: unknown }) {
  const [isWhole, setIsWhole] = useState(false);
  const text = valueText(value);
  return (
    <div
      ref={focusableWhileScrolling}
      className="max-h-40 overflow-y-auto rounded-card border border-line bg-raised px-2 py-1 whitespace-pre-wrap wrap-anywhere text-text-2"
    >
      {isWhole ? text : cut(text, TEXT_MAX_CHARS)}
      {!isWhole && text.length > TEXT_MAX_CHARS && (
        <Button variant="link" className="text-label" onClick={() => setIsWhole(true)}>
          … ganz zeigen
        </Button>
      )}
    </div>
  );
}

/** The number of entries, such as "5 Einträge". Empty for a value that is no list. */
export function entryCount(value: unknown): string {
  return Array.isArray(value) ? counted(value.length, 'Eintrag', 'Einträge') : '';
}

/** Returns the whole value as text, with a line for each entry of a list. */
function valueText(value: unknown): string {
  return Array.isArray(value) ? value.map(entryText).join('\n') : entryText(value);
}

function entryText(entry: unknown): string {
  if (!isRecord(entry)) return fieldText(entry);
  return Object.entries(entry)
    .map(([name, field]) => `${name}: ${fieldText(field)}`)
    .join(' · ');
}

const fieldText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

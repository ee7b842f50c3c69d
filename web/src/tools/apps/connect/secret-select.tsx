import type { SecretInfo } from '@norv/shared/records/vault';
import { Select, SelectGroup, SelectItem } from '../../../ui/controls/select.tsx';

/** The value for typing a new secret. */
const NEW_SECRET_VALUE = '__new__';

export interface SecretSelectProps {
  /** Secrets with this key, or whose key continues it after an underscore, are listed first. */
  secretKey: string;
  secrets: readonly SecretInfo[];
  value: string | null | undefined;
  /** Null for a new value. */
  onChange: (secretId: string | null) => void;
  label: string;
  /** The element id, when the surrounding field's label belongs to another control. */
  id?: string | undefined;
  showHints?: boolean;
  className?: string;
}

/** Chooses a secret of the vault, or a new value. */
export function SecretSelect(props: SecretSelectProps) {
  const { secretKey, secrets, value, onChange, label, id, showHints, className } = props;
  const matches = ({ key }: SecretInfo) => key === secretKey || key.startsWith(`${secretKey}_`);
  const matching = secretKey ? secrets.filter(matches) : [];
  const groups = [
    { heading: 'Passend', entries: matching },
    { heading: 'Tresor', entries: secrets.filter((secret) => !matching.includes(secret)) },
  ];
  return (
    <Select
      id={id}
      label={label}
      value={value ?? NEW_SECRET_VALUE}
      onChange={(chosen) => onChange(chosen === NEW_SECRET_VALUE ? null : chosen)}
      className={className}
    >
      <SelectItem value={NEW_SECRET_VALUE} label="Neuer Wert…" />
      {value && !secrets.some((secret) => secret.id === value) && (
        <SelectItem value={value} label="Secret aus dem Tresor" />
      )}
      {groups.map(
        ({ heading, entries }) =>
          entries.length > 0 && (
            <SelectGroup key={heading} label={heading}>
              {entries.map(({ id, name, hint }) => (
                <SelectItem key={id} value={id} label={showHints ? `${name} (${hint})` : name} />
              ))}
            </SelectGroup>
          ),
      )}
    </Select>
  );
}

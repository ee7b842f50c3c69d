import type { ReactNode } from 'react';
import { Switch } from '../../ui/controls/switch.tsx';
import { HatGlassesIcon, LockIcon } from '../../ui/icons.ts';

export interface PrivacyRowsProps {
  isPrivate: boolean;
  incognito: boolean;
  /** When set, the rows have switches. Otherwise only the settings that are on are listed. */
  onChange?: ((change: { isPrivate: boolean } | { incognito: boolean }) => void) | undefined;
  /** Whether to offer "private". Only useful when other people could see the agent. */
  withPrivate: boolean;
}

/** The privacy settings of a proposed agent: who sees it, and whether it remembers conversations. */
export function PrivacyRows({ isPrivate, incognito, onChange, withPrivate }: PrivacyRowsProps) {
  if (!onChange && !isPrivate && !incognito) return null;
  return (
    <div className="grid gap-2 text-text-2">
      {(onChange ? withPrivate || isPrivate : isPrivate) && (
        <Row
          icon={<LockIcon aria-hidden />}
          text="Privat — nur du siehst und nutzt ihn"
          checked={isPrivate}
          onChange={onChange && ((next) => onChange({ isPrivate: next }))}
        />
      )}
      {(onChange || incognito) && (
        <Row
          icon={<HatGlassesIcon aria-hidden />}
          text="Inkognito — merkt sich nichts aus euren Chats"
          checked={incognito}
          onChange={onChange && ((next) => onChange({ incognito: next }))}
        />
      )}
    </div>
  );
}

interface RowProps {
  icon: ReactNode;
  text: string;
  checked: boolean;
  onChange: ((checked: boolean) => void) | undefined;
}

function Row({ icon, text, checked, onChange }: RowProps) {
  const words = (
    <>
      <span className="mt-0.5 text-text-3 [&>.lucide]:size-3.5">{icon}</span>
      <span className="min-w-0 flex-1 text-pretty">{text}</span>
    </>
  );
  if (!onChange) return <p className="flex gap-2 text-text-3">{words}</p>;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch is the control
    <label className="flex cursor-pointer gap-2">
      {words}
      <Switch label={text} checked={checked} onChange={onChange} />
    </label>
  );
}

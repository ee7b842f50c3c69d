import type { ReactNode } from 'react';
import { Switch } from '../../ui/controls/switch.tsx';

export interface SwitchLineProps {
  title: ReactNode;
  /** An explanation below the title. */
  text?: ReactNode;
  /** The switch's accessible name. */
  label: string;
  checked: boolean;
  onChange: (on: boolean) => void;
  busy?: boolean;
  disabled?: boolean;
}

/** A switch with a title and an explanation, as a row of a `SettingsList`. */
export function SwitchLine({ title, text, ...control }: SwitchLineProps) {
  return (
    <div className="ui-row items-center gap-x-4 gap-y-2 px-4 py-3">
      <div className="ui-row-field">
        <p className="font-medium">{title}</p>
        {text && <div className="text-label text-pretty text-text-3">{text}</div>}
      </div>
      <Switch {...control} />
    </div>
  );
}

import { Tabs as Radix } from 'radix-ui';
import { Activity, type ReactNode, useState } from 'react';
import { cx } from './cx.ts';

export interface TabOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  /** After the label, such as a number of open things. */
  badge?: ReactNode;
  content: ReactNode;
}

export interface TabsProps<Value extends string> {
  /** The accessible name of the strip. */
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  tabs: readonly TabOption<Value>[];
  className?: string;
}

/**
 * Several views in one place. A tab is drawn when it is first opened. Later it keeps its state while another one is in
 * sight, so nothing that was typed gets lost, but its effects pause.
 */
export function Tabs<Value extends string>({ label, value, onChange, tabs, className }: TabsProps<Value>) {
  const [opened, setOpened] = useState<ReadonlySet<Value>>(new Set([value]));
  if (!opened.has(value)) setOpened(new Set([...opened, value]));
  return (
    <Radix.Root
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      className={cx('ui-tabs', className)}
    >
      <Radix.List aria-label={label} className="ui-tab-list">
        {tabs.map((tab) => (
          <Radix.Trigger key={tab.value} value={tab.value} className="ui-tab">
            {tab.icon}
            {tab.label}
            {tab.badge}
          </Radix.Trigger>
        ))}
      </Radix.List>
      {tabs.map((tab) => (
        <Radix.Content
          key={tab.value}
          value={tab.value}
          forceMount
          hidden={tab.value !== value}
          className="ui-tab-content"
        >
          {opened.has(tab.value) && (
            <Activity mode={tab.value === value ? 'visible' : 'hidden'}>{tab.content}</Activity>
          )}
        </Radix.Content>
      ))}
    </Radix.Root>
  );
}

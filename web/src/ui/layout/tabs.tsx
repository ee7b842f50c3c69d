import { Tabs as Radix } from 'radix-ui';
import { Activity, type ReactNode, useState } from 'react';
import { cx } from '../cx.ts';

interface TabOption<Value extends string> {
  value: Value;
  label: string;
  icon?: ReactNode;
  /** Content after the label, such as the number of open items. */
  badge?: ReactNode;
  content: ReactNode;
}

export interface TabsProps<Value extends string> {
  /** The accessible name of the tab list. */
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  tabs: readonly TabOption<Value>[];
  className?: string;
}

/**
 * Several views of which one is visible. A tab's content is mounted when the tab is first opened. While another tab is
 * visible it keeps its state, so typed text isn't lost, but its effects are paused.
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

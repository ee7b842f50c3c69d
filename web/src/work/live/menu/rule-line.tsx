/*
 * Draws one list item with the icon of the kind, a title and a smaller state line, and puts the
 * optional controls at the right end. It holds no state of its own. A dimmed line lowers the
 * opacity of the icon and the text, while the controls keep their full strength.
 */
import type { LiveTriggerKind } from '@norv/shared/records/live';
import type { ReactNode } from 'react';
import { cx } from '../../../ui/cx.ts';
import { TriggerKindIcon } from './triggers/kinds.tsx';

export interface RuleLineProps {
  kind: LiveTriggerKind;
  /** The rule is currently inactive. */
  dimmed: boolean;
  title: ReactNode;
  state: ReactNode;
  /**
   * A falsy value leaves out the wrapper as well, so callers can pass `condition && buttons`
   * directly.
   */
  actions?: ReactNode;
  /** Further lines below the state. */
  children?: ReactNode;
}

/** A trigger or push rule in the data menu. */
export function RuleLine({ kind, dimmed, title, state, actions, children }: RuleLineProps) {
  return (
    <li className="ui-row items-start gap-x-2 text-ui">
      <TriggerKindIcon
        kind={kind}
        className={cx('mt-0.5 size-4 flex-none text-text-3', dimmed && 'opacity-60')}
      />
      <div className={cx('ui-row-text', dimmed && 'opacity-75')}>
        <p className="wrap-anywhere">{title}</p>
        <div className="text-label wrap-anywhere text-text-3">
          <p>{state}</p>
          {children}
        </div>
      </div>
      {actions && <div className="ml-auto flex flex-none items-center">{actions}</div>}
    </li>
  );
}

/*
 * Renders one tool as a row, either with controls or for reading only. Each control turns a choice
 * into a small `ToolChanges` object and hands it up, so a new effect or rule appears only when the
 * caller passes a changed tool. The row itself remembers just whether its details are open. Both
 * kinds of row are memoized and skip rendering while their props keep their identity, which
 * matters in a list with many tools.
 */
import type { ToolChanges } from '@norv/shared/api/apps';
import { EFFECT_LABEL, HARD_EFFECTS } from '@norv/shared/approvals/effects';
import { formatShortDate } from '@norv/shared/local-time';
import { EFFECTS, type Effect } from '@norv/shared/records/approval';
import { TOOL_RULES, type Tool, type ToolRule } from '@norv/shared/records/apps';
import { memo, useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { LazySelect } from '../../../ui/controls/select.tsx';
import { cx } from '../../../ui/cx.ts';
import { CheckIcon, ChevronRightIcon, TriangleAlertIcon } from '../../../ui/icons.ts';
import { ItemBoundary } from '../../../widgets/item-boundary.tsx';
import { ToneBadge } from '../../../widgets/records/status.tsx';
import { EFFECT_HINTS, RISK_INFO, RULE_HINTS, RULE_LABELS } from './tool-labels.ts';

/**
 * The browser skips layout and painting of rows outside the screen. The intrinsic size stands in
 * for the height of a row that was not rendered yet, and `auto` then remembers its real height.
 * Without it, skipped rows would count as having no height, and the scrollbar would jump.
 */
const ROW =
  'border-b border-line last:border-b-0 [content-visibility:auto] [contain-intrinsic-block-size:auto_2.75rem]';
/**
 * Marks choices that hold an agent back: an effect from `HARD_EFFECTS`, or the rule `block`.
 */
const FORBIDDING = 'text-blocked';

export interface ToolRowProps {
  tool: Tool;
  /** Must keep its identity between renders, so that a change renders only its own row. */
  onChange: (tool: Tool, changes: ToolChanges) => void;
}

/** A tool of a connection, with the rule for using it without asking. */
export const ToolRow = memo(function ToolRow({ tool, onChange }: ToolRowProps) {
  // The list uses the tool ID as key, so the details stay open when a change brings a new tool
  // object.
  const [isOpen, setOpen] = useState(false);
  const { name, title, status, effect, rule, quarantineReason } = tool;
  const isQuarantined = status === 'quarantined';
  // Adds the tool, so that the controls and the details name only the field they change. It is a
  // new function on each render, which costs nothing extra because `ToolDetails` isn't memoized.
  const change = (changes: ToolChanges) => onChange(tool, changes);
  // A quarantined tool shows the button to release it in place of both selects, so its effect and
  // rule can be set only afterwards. A disabled tool is greyed but keeps its selects.
  return (
    <li
      className={cx(
        ROW,
        isQuarantined && 'bg-waiting-ground',
        status === 'disabled' && 'bg-quiet text-text-3',
      )}
    >
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 px-3 py-1.5">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex min-w-0 flex-[1_1_14rem] items-center gap-1.5 rounded-control py-1 text-left outline-none focus-visible:outline-2 focus-visible:outline-focus"
        >
          <ChevronRightIcon aria-hidden className={cx('flex-none', isOpen && 'rotate-90')} />
          <span className={cx('min-w-0 font-mono text-label', isOpen ? 'wrap-anywhere' : 'truncate')}>
            {name}
          </span>
          {title && title !== name && (
            <span className="min-w-0 shrink-[2] truncate text-label text-text-3 max-sm:hidden">{title}</span>
          )}
        </button>
        <RiskBadge tool={tool} />
        {isQuarantined ? (
          <Button
            size="sm"
            className="ml-auto"
            aria-label={`${name} freigeben`}
            onClick={() => change({ status: 'active' })}
          >
            <CheckIcon aria-hidden />
            Freigeben
          </Button>
        ) : (
          <span className="flex max-w-full flex-wrap gap-1.5">
            <LazySelect<Effect>
              size="sm"
              label={`Effekt von ${name}: ${EFFECT_LABEL[effect]}`}
              title="Effekt (für die Freigabe)"
              value={effect}
              display={EFFECT_LABEL[effect]}
              options={effectOptions}
              onChange={(chosen) => change({ effect: chosen })}
              className={cx('w-36', HARD_EFFECTS.includes(effect) && FORBIDDING)}
            />
            <LazySelect<ToolRule>
              size="sm"
              label={`Regel für ${name}: ${RULE_LABELS[rule]}`}
              title="Regel"
              value={rule}
              display={RULE_LABELS[rule]}
              options={ruleOptions}
              onChange={(chosen) => change({ rule: chosen })}
              className={cx('w-32', rule === 'block' && FORBIDDING)}
            />
          </span>
        )}
      </div>
      {isQuarantined && quarantineReason && (
        <p className="flex items-start gap-1.5 px-3 pb-2 text-label text-waiting">
          <TriangleAlertIcon aria-hidden className="flex-none" />
          <span className="min-w-0 wrap-anywhere">{quarantineReason}</span>
        </p>
      )}
      {isOpen && (
        <ItemBoundary item={tool}>
          <ToolDetails tool={tool} onChange={change} />
        </ItemBoundary>
      )}
    </li>
  );
});

/** The row for people who may not change the tool. */
export const ReadOnlyToolRow = memo(function ReadOnlyToolRow({ tool }: { tool: Tool }) {
  const { name, status, effect, rule } = tool;
  // Greys disabled and quarantined tools alike. Only a quarantined one loses its effect and rule
  // in the text, where its state is shown instead. The description is a tooltip, because this row
  // has no details to open.
  return (
    <li
      className={cx(
        ROW,
        'flex flex-wrap items-center gap-x-2 gap-y-1 px-3 py-2.5',
        status !== 'active' && 'bg-quiet text-text-3',
      )}
    >
      <span title={tool.description} className="min-w-0 flex-[1_1_14rem] truncate font-mono text-label">
        {name}
      </span>
      <RiskBadge tool={tool} />
      <span className="text-label text-text-3">
        {status === 'quarantined' ? 'in Quarantäne' : `${EFFECT_LABEL[effect]} · ${RULE_LABELS[rule]}`}
      </span>
    </li>
  );
});

function RiskBadge({ tool }: { tool: Tool }) {
  // The risk only informs here. In contrast to the effect and the rule, no control of the row
  // changes it.
  const { label, tone } = RISK_INFO[tool.risk];
  return (
    <ToneBadge tone={tone} showDot={false}>
      {label}
    </ToneBadge>
  );
}

interface ToolDetailsProps {
  tool: Tool;
  /**
   * Already bound to the tool by the row, so only the changed fields are passed.
   */
  onChange: (changes: ToolChanges) => void;
}

function ToolDetails({ tool, onChange }: ToolDetailsProps) {
  // `effectManual` decides whether the link to reset the effect appears. That link sends null as
  // effect, while the select in the row sends a concrete one.
  const { name, title, description, firstSeen, effectManual, status } = tool;
  // The title appears here only on narrow screens, where the row hides it, so the two breakpoints
  // have to stay the same. A quarantined tool gets no link for its status, because the row has the
  // button to release it.
  return (
    <div className="grid gap-1.5 pr-3 pb-3 pl-8 text-label text-text-2">
      {title && title !== name && <p className="font-medium wrap-anywhere sm:hidden">{title}</p>}
      <p className="max-h-60 overflow-auto whitespace-pre-wrap wrap-anywhere">{description || '—'}</p>
      <p className="flex flex-wrap items-center gap-x-3 text-text-3">
        zuerst gesehen {formatShortDate(firstSeen)}
        {effectManual && (
          <Button variant="link" size="xs" onClick={() => onChange({ effect: null })}>
            Effekt zurücksetzen
          </Button>
        )}
        {status === 'disabled' && (
          <Button variant="link" size="xs" onClick={() => onChange({ status: 'active' })}>
            aktivieren
          </Button>
        )}
        {status === 'active' && (
          <Button variant="link" size="xs" onClick={() => onChange({ status: 'disabled' })}>
            deaktivieren
          </Button>
        )}
      </p>
    </div>
  );
}

/**
 * Passed as a function, so the options are built only when it is called and not for every row up
 * front. Being defined outside the component, it also keeps its identity between renders.
 */
const effectOptions = () =>
  EFFECTS.map((effect) => ({ value: effect, label: EFFECT_LABEL[effect], text: EFFECT_HINTS[effect] }));

/**
 * The options follow the order of `TOOL_RULES`, each with its label and the longer hint.
 */
const ruleOptions = () =>
  TOOL_RULES.map((rule) => ({ value: rule, label: RULE_LABELS[rule], text: RULE_HINTS[rule] }));

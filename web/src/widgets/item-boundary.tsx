import { Component, type ReactNode } from 'react';
import { Button } from '../ui/button.tsx';

interface Props {
  /** The record that is shown. After a failure, rendering is tried again when the record changes. */
  item: unknown;
  /** The item's text, which is shown unformatted after a failure. */
  text?: string;
  children: ReactNode;
}

interface State {
  item: unknown;
  failed: boolean;
}

/** More characters without a space than any word or address has. */
const HUGE_WORD = /(?:^|[ \n])[^ \n]{2000}/;

/** Set on every descendant, because a `font` shorthand there would switch kerning on again. */
const PLAIN_WRAPPING =
  'contents [line-break:anywhere] **:[font-kerning:none]! **:[font-variant-ligatures:none]!';

/**
 * An error boundary for one item of a list, such as a message or a card: the other items stay usable.
 *
 * An item that contains a huge word is set without kerning and ligatures, and breaks its lines anywhere. Otherwise the
 * browser shapes the rest of the word anew for each line, which freezes the tab for many seconds.
 */
export class ItemBoundary extends Component<Props, State> {
  override state: State = { item: this.props.item, failed: false };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: true };
  }

  static getDerivedStateFromProps({ item }: Props, state: State): State | null {
    return item === state.item ? null : { item, failed: false };
  }

  override render(): ReactNode {
    const content = this.state.failed ? this.renderFailure() : this.props.children;
    if (!hasHugeWord(this.props.item)) return content;
    return <div className={PLAIN_WRAPPING}>{content}</div>;
  }

  private renderFailure(): ReactNode {
    return (
      <div className="rounded-card border border-dashed border-line-strong px-3.5 py-2.5">
        {this.props.text && <p className="mb-1 whitespace-pre-wrap wrap-anywhere">{this.props.text}</p>}
        <p className="text-ui text-text-3">
          Das lässt sich gerade nicht vollständig anzeigen.{' '}
          {/* Helps when the item's script is gone because the daemon has been updated. */}
          <Button variant="link" onClick={() => location.reload()}>
            Neu laden
          </Button>
        </p>
      </div>
    );
  }
}

function hasHugeWord(value: unknown): boolean {
  if (typeof value === 'string') return HUGE_WORD.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(hasHugeWord);
}

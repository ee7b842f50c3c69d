import { Component, type ReactNode } from 'react';
import { Button } from '../ui/controls/button.tsx';
import { hasHugeWord, PLAIN_WRAPPING } from './huge-word.ts';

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

/**
 * An error boundary for one item of a list, such as a message or a card: the other items stay usable, also when this one
 * contains a huge word.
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
    return <div className={`contents ${PLAIN_WRAPPING}`}>{content}</div>;
  }

  private renderFailure(): ReactNode {
    return (
      <div className="rounded-card border border-dashed border-line-strong px-3.5 py-2.5">
        {this.props.text && <p className="mb-1 whitespace-pre-wrap wrap-anywhere">{this.props.text}</p>}
        <p className="text-ui text-text-3">
          Das lässt sich gerade nicht vollständig anzeigen.{' '}
          {/* Reloading helps when the item's script no longer exists because the daemon has been updated. */}
          <Button variant="link" onClick={() => location.reload()}>
            Neu laden
          </Button>
        </p>
      </div>
    );
  }
}

import { Component, type ReactNode, Suspense } from 'react';
import { Button } from '../ui/controls/button.tsx';
import { TriangleAlertIcon } from '../ui/icons.ts';
import { toast } from '../ui/layers/toast.tsx';
import { EmptyState } from '../widgets/page.tsx';
import { OutdatedPage } from './lazy-view.tsx';

const TITLE = 'Das lässt sich gerade nicht anzeigen.';
const TEXT = 'Meist hilft es, die Seite neu zu laden.';
const AGAIN = 'Neu laden';
const reload = () => location.reload();

interface Props {
  /**
   * Identifies the shown view. When it changes after an error, the boundary tries again. Empty for views that open
   * without navigation.
   */
  place: string;
  /** Reports errors as a toast, for views without a place of their own in the page. */
  overlay?: boolean;
  children: ReactNode;
}

interface State {
  place: string;
  failed: boolean;
}

/**
 * An error boundary, so that a failing view doesn't break the whole page. When a view's code is missing because the
 * daemon was updated, the page reloads itself and returns to the same place. Overlays never cause an automatic
 * reload, because a half-filled form may be behind them.
 */
export class ViewBoundary extends Component<Props, State> {
  override state: State = { place: this.props.place, failed: false };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: true };
  }

  static getDerivedStateFromProps({ place }: Props, state: State): State | null {
    return place === state.place ? null : { place, failed: false };
  }

  override componentDidCatch(error: unknown): void {
    const { overlay, place } = this.props;
    if (overlay) toast.error(TITLE, { description: TEXT, action: { label: AGAIN, onClick: reload } });
    else if (place && error instanceof OutdatedPage) reload();
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    if (this.props.overlay) return null;
    return (
      <EmptyState
        icon={<TriangleAlertIcon aria-hidden />}
        title={TITLE}
        text={TEXT}
        action={<Button onClick={reload}>{AGAIN}</Button>}
      />
    );
  }
}

/** An error boundary for dialogs whose code is loaded when they first open. */
export function OverlayBoundary({ children }: { children: ReactNode }) {
  return (
    <ViewBoundary place="" overlay>
      <Suspense>{children}</Suspense>
    </ViewBoundary>
  );
}

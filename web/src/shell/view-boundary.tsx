import { Component, type ReactNode, Suspense } from 'react';
import { Button } from '../ui/button.tsx';
import { TriangleAlertIcon } from '../ui/icons.ts';
import { toast } from '../ui/toast.tsx';
import { EmptyState } from '../widgets/page.tsx';
import { OutdatedPage } from './lazy-view.tsx';

const TITLE = 'Das lässt sich gerade nicht anzeigen.';
const TEXT = 'Meist hilft es, die Seite neu zu laden.';
const AGAIN = 'Neu laden';
const reload = () => location.reload();

interface Props {
  /**
   * Names the view that is shown. After a failure, another name makes the boundary try again. Empty for views that
   * appear by themselves.
   */
  place: string;
  /** Says it in a toast, for what has no place of its own in the page. */
  overlay?: boolean;
  children: ReactNode;
}

interface State {
  place: string;
  failed: boolean;
}

/**
 * Keeps a view that fails from taking the page with it. When its code is gone because the daemon has been updated, the
 * page is loaded again and comes back to the same place. It never reloads by itself for an overlay, which may lie over
 * a form that is half filled in.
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

/** Around a dialog that is loaded when it first opens. */
export function OverlayBoundary({ children }: { children: ReactNode }) {
  return (
    <ViewBoundary place="" overlay>
      <Suspense>{children}</Suspense>
    </ViewBoundary>
  );
}

import { Component, type ReactNode } from 'react';
import { Button } from '../ui/button.tsx';
import { TriangleAlertIcon } from '../ui/icons.ts';
import { EmptyState } from '../widgets/page.tsx';

interface Props {
  /** What is shown; something else is tried anew. */
  place: string;
  children: ReactNode;
}

interface State {
  place: string;
  failed: boolean;
}

/**
 * Keeps a view that fails from taking the page with it. Most often its code can't be loaded any more, because the daemon
 * has been updated since; loading the page again helps then, and leads back to the same place.
 */
export class ViewBoundary extends Component<Props, State> {
  override state: State = { place: this.props.place, failed: false };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: true };
  }

  static getDerivedStateFromProps({ place }: Props, state: State): State | null {
    return place === state.place ? null : { place, failed: false };
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return (
      <EmptyState
        icon={<TriangleAlertIcon aria-hidden />}
        title="Das lässt sich gerade nicht anzeigen."
        text="Meist hilft es, die Seite neu zu laden."
        action={<Button onClick={() => location.reload()}>Neu laden</Button>}
      />
    );
  }
}

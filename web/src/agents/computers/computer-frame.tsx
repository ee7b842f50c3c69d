/**
 * The live view of an agent's computer in the page.
 *
 * Keep in mind:
 * - Moving the `iframe` in the tree or changing its `key` ends the person's session, so keep its place stable.
 * - Frames that only watch are connected while a person can see them.
 */

import { type DragEvent, type ReactNode, useEffect, useRef } from 'react';
import { api } from '../../client/api/index.ts';
import { cx } from '../../ui/cx.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { guardPageFromDrops, hasFiles } from '../../widgets/file-drops.ts';
import { useDesktopKeys } from './use-desktop-keys.ts';
import { useIsVisible } from './use-is-visible.ts';

export interface ComputerFrameProps {
  agentId: string;
  /** The person controls the computer. Otherwise they only watch. */
  control?: boolean;
  className?: string | undefined;
  /** Shown above the picture. */
  children?: ReactNode;
}

/**
 * The live screen of an agent's computer. Each change of `control` starts a new session in the frame, so parents must
 * keep this component at the same position in the tree. While watching, it is connected only while it is visible.
 */
export function ComputerFrame({ agentId, control = false, className, children }: ComputerFrameProps) {
  const area = useRef<HTMLDivElement>(null);
  const isVisible = useIsVisible(area);
  useEffect(guardPageFromDrops, []);

  const refuseDrops = {
    // Without `preventDefault` the browser fires no `drop` event.
    onDragOver: (event: DragEvent) => hasFiles(event) && event.preventDefault(),
    onDrop(event: DragEvent) {
      if (!hasFiles(event) || event.defaultPrevented) return;
      event.preventDefault();
      toast('Erst übernehmen, dann Dateien auf den Bildschirm ziehen.', { id: 'computer-drop' });
    },
  };

  return (
    <div
      ref={area}
      {...(!control && refuseDrops)}
      // The same dark background as the page in the frame.
      className={cx('relative overflow-hidden bg-[rgb(17_17_16)]', className)}
    >
      {control && <ControlledView key="control" agentId={agentId} />}
      {!control && isVisible && (
        <iframe
          key="watch"
          title="Bildschirm des Agenten"
          src={api.viewUrl(agentId)}
          tabIndex={-1}
          className="pointer-events-none absolute inset-0 size-full"
        />
      )}
      {children}
    </div>
  );
}

/**
 * The screen with keyboard, clipboard and file transfer. Takes the focus on mounting, so that the first key press
 * already reaches the computer.
 */
function ControlledView({ agentId }: { agentId: string }) {
  const frame = useRef<HTMLIFrameElement>(null);
  useDesktopKeys(frame);
  useEffect(() => frame.current?.focus(), []);
  return (
    <iframe
      ref={frame}
      title="Bildschirm des Agenten"
      src={api.viewUrl(agentId, true)}
      allow="clipboard-read; clipboard-write"
      className="absolute inset-0 size-full"
    />
  );
}

import { useEffect, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { Spinner } from '../../ui/display/spinner.tsx';
import { Alert } from '../../ui/layout/card.tsx';

/** The latest progress text of a reset or move. Null before the first one. */
function useDataProgress(): string | null {
  const [text, setText] = useState<string | null>(null);
  useEffect(() => desktopBridge()?.onDataProgress?.(setText), []);
  return text;
}

/**
 * Shows the progress of a reset or move. The desktop app first asks for confirmation in its own dialog and sends no
 * progress until then.
 */
export function DataProgress({ waitingText }: { waitingText: string }) {
  return (
    <p role="status" className="flex items-center gap-2 text-ui text-text-2">
      <Spinner />
      {useDataProgress() ?? waitingText}
    </p>
  );
}

/** All notices that the desktop app has sent since the dialog opened, without duplicates. */
export function useDataNotices(): readonly string[] {
  const [notices, setNotices] = useState<readonly string[]>([]);
  useEffect(
    () =>
      desktopBridge()?.onDataNotice?.((text) =>
        setNotices((old) => (old.includes(text) ? old : [...old, text])),
      ),
    [],
  );
  return notices;
}

export function DataNotices({ notices }: { notices: readonly string[] }) {
  if (notices.length === 0) return null;
  return (
    <Alert>
      {notices.map((notice) => (
        <p key={notice} className="wrap-anywhere">
          {notice}
        </p>
      ))}
    </Alert>
  );
}

import { useEffect, useState } from 'react';
import { desktopBridge } from '../../client/http.ts';
import { Alert } from '../../ui/card.tsx';
import { Spinner } from '../../ui/spinner.tsx';

/** The newest progress text of a data action; null before the first. */
function useDataProgress(): string | null {
  const [text, setText] = useState<string | null>(null);
  useEffect(() => desktopBridge()?.onDataProgress?.(setText), []);
  return text;
}

/** Says how far a data action is. The app asks its own question first, and sends nothing until it is answered. */
export function DataProgress({ waitingText }: { waitingText: string }) {
  return (
    <p role="status" className="flex items-center gap-2 text-ui text-text-2">
      <Spinner />
      {useDataProgress() ?? waitingText}
    </p>
  );
}

/** The notices that should stay visible since the dialog has opened, each once. */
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

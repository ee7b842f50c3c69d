import { Button } from '../../ui/controls/button.tsx';
import { Skeleton } from '../../ui/display/skeleton.tsx';
import { DownloadIcon } from '../../ui/icons.ts';

// Placeholders and messages that previews show instead of a file's content.

/** The placeholder of a preview that is loading. */
export function PreviewSkeleton() {
  return (
    <div role="status" aria-label="Vorschau wird geladen" className="grid gap-3 p-6">
      <Skeleton className="mb-2 h-6 w-2/5" />
      <Skeleton className="h-4 w-full" />
      <Skeleton className="h-4 w-11/12" />
      <Skeleton className="h-4 w-3/5" />
    </div>
  );
}

/** Says why a file couldn't be loaded; `retry` offers to try again. */
export function PreviewLoadError({ message, retry }: { message: string; retry?: () => void }) {
  return (
    <div
      role="alert"
      className="grid content-start justify-items-center gap-3 p-8 text-center text-ui text-text-2"
    >
      <p className="max-w-md break-words">
        {message.endsWith('.') ? message : `Konnte nicht geladen werden: ${message}`}
      </p>
      {retry && (
        <Button size="sm" onClick={retry}>
          Noch einmal
        </Button>
      )}
    </div>
  );
}

/** A message instead of a preview, with a link to download the file. */
export function PreviewNotice({ text, downloadUrl }: { text: string; downloadUrl?: string | undefined }) {
  return (
    <div className="grid content-start justify-items-center gap-3 p-8 text-center text-ui text-text-2">
      <p className="max-w-md break-words">{text}</p>
      {downloadUrl && (
        <Button asChild size="sm">
          <a href={downloadUrl} download>
            <DownloadIcon aria-hidden />
            Herunterladen
          </a>
        </Button>
      )}
    </div>
  );
}

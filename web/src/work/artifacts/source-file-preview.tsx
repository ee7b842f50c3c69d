import { useFileText } from '../../widgets/preview/file-text.ts';
import { PreviewLoadError, PreviewSkeleton } from '../../widgets/preview/states.tsx';
import { TextView, type TextViewProps } from '../../widgets/preview/text-preview.tsx';

/** Shows the text at a URL as source code, with the same limits as the preview of text files. */
export function SourceFilePreview({ url }: { url: string }) {
  const { text, isCut, error, reload } = useFileText(url);
  if (error) return <PreviewLoadError message={error} retry={reload} />;
  if (text === null) return <PreviewSkeleton />;
  return <SourceView text={text} isCut={isCut} />;
}

/** Source text whose long lines are wrapped at first. */
export function SourceView(props: TextViewProps) {
  return (
    <div className="h-full bg-quiet">
      <TextView {...props} wrapsAtFirst />
    </div>
  );
}

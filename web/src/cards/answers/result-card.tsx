/*
 * Shows the result of a task as a collapsed row or as a frame with text, files and links. Two
 * choices of the person, fold and text, stay undefined until they are made; until then the display
 * density and the card's returned flag decide. A new result can't be folded and offers a button to
 * mark it as seen.
 */
import { useState } from 'react';
import { useCardDisplay, useTasksView } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { CardFrame, CollapsedCardRow, type MessageCardProps } from '../card-frame.tsx';
import { CardTypeIcon } from '../card-type-icon.tsx';
import { ClampedContent } from '../clamped-content.tsx';
import { SeenButton } from '../seen-button.tsx';
import { TaskButton } from '../task-button.tsx';
import { filesToList } from './result-files.ts';
import { ResultFile, ResultLink } from './result-links.tsx';

/** The result of a task. */
export function ResultCard({ message, card }: MessageCardProps<'result'>) {
  const density = useCardDisplay(message.agentId);
  const isNew = useTasksView() && card.status === 'new';
  const [text, setText] = useState<boolean>();
  // A result that was new when the card appeared stays unfolded after the person has marked it as seen.
  const [fold, setFold] = useState(isNew ? false : undefined);

  // A returned result can be folded even in the detailed density, where others can't.
  const folds = !isNew && (density !== 'detailed' || card.returned === true);
  const icon = <CardTypeIcon type="result" />;
  const title = (
    <>
      Ergebnis · <span className="font-medium text-text">{card.title}</span>
      {card.returned && ' · zurückgegeben'}
    </>
  );
  // Without a choice, a foldable card starts collapsed if the density is minimal or the result was
  // returned. In the compact density, a result that was not returned therefore starts open but can
  // be collapsed.
  if (folds && (fold ?? (density === 'minimal' || card.returned === true))) {
    const unfold = () => {
      // Unfolding also turns the text on, because in the minimal density the card would otherwise
      // open without it.
      setFold(false);
      setText(true);
    };
    return (
      <CollapsedCardRow icon={icon} onExpand={unfold}>
        {title}
      </CollapsedCardRow>
    );
  }

  // The comparison binds tighter than ??, so this reads as text ?? (density !== 'minimal'): a
  // choice of false is kept.
  const textShown = text ?? density !== 'minimal';
  const { taskId } = card;
  // File addresses need the task's id, so a result without a task lists no files, though its links
  // still appear.
  const files = taskId ? filesToList(card.files, message.attachments ?? []) : [];

  return (
    <CardFrame
      icon={icon}
      header={title}
      tone={isNew ? 'highlight' : undefined}
      trailing={isNew && <ToneBadge tone="done">neu</ToneBadge>}
      onCollapse={folds ? () => setFold(true) : undefined}
      footer={
        <>
          {taskId && <TaskButton taskId={taskId} />}
          <Button size="sm" variant="ghost" onClick={() => setText(!textShown)}>
            {textShown ? 'Text ausblenden' : 'Text anzeigen'}
          </Button>
          {isNew && <SeenButton messageId={message.id} />}
        </>
      }
    >
      {textShown && card.content && (
        <ClampedContent maxHeight={density === 'compact' ? '4.3rem' : undefined} more="Weiterlesen">
          <MarkdownView text={card.content} />
        </ClampedContent>
      )}
      {(files.length > 0 || card.links.length > 0) && (
        <div className="flex flex-wrap gap-2">
          {taskId && files.map((file) => <ResultFile key={file.path} taskId={taskId} file={file} />)}
          {card.links.map((link, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the links of a result never change
            <ResultLink key={index} link={link} />
          ))}
        </div>
      )}
    </CardFrame>
  );
}

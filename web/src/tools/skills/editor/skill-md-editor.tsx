/*
 * Shows the text of a skill as a code field or as rendered Markdown, with a switch between the
 * two. The parent owns the text: typing goes out through `onChange` and comes back as `value`. The
 * preview renders the same `value`, so it includes changes that aren't saved yet.
 */
import { useState } from 'react';
import { Textarea } from '../../../ui/controls/field.tsx';
import { cx } from '../../../ui/cx.ts';
import { EyeIcon, type Icon, PencilIcon } from '../../../ui/icons.ts';
import { focusableWhileScrolling } from '../../../ui/layout/scroll-focus.ts';
import { SegmentedChoice } from '../../../widgets/forms/segmented-choice.tsx';
import { MarkdownView } from '../../../widgets/markdown/markdown-view.tsx';

export interface SkillMdEditorProps {
  value: string;
  onChange: (text: string) => void;
  /**
   * Blocks typing, while the text can still be selected and the preview still works.
   */
  readOnly?: boolean;
}

/** An editor for a SKILL.md file, which can also be read-only. */
export function SkillMdEditor({ value, onChange, readOnly }: SkillMdEditorProps) {
  const [view, setView] = useState<'edit' | 'preview'>('edit');
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <span className="font-mono text-label text-text-3">SKILL.md</span>
        <SegmentedChoice
          size="sm"
          label="Ansicht"
          value={view}
          onChange={setView}
          options={[
            { value: 'edit', label: <ViewLabel icon={PencilIcon} text="Bearbeiten" /> },
            { value: 'preview', label: <ViewLabel icon={EyeIcon} text="Vorschau" /> },
          ]}
        />
      </div>
      {/* Stays mounted during the preview, to keep the undo history and the scroll position. */}
      <Textarea
        code
        aria-label="SKILL.md"
        spellCheck={false}
        readOnly={readOnly}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className={cx('max-h-[55dvh] min-h-[45dvh]', view === 'preview' && 'hidden')}
      />
      {view === 'preview' && (
        <div
          ref={focusableWhileScrolling}
          className="max-h-[55dvh] min-h-48 overflow-auto rounded-control border border-line bg-raised px-4 py-3 outline-none focus-visible:outline-2 focus-visible:outline-focus"
        >
          <MarkdownView text={withoutFrontMatter(value)} className="text-head" />
        </div>
      )}
    </div>
  );
}

/**
 * The prop is renamed because JSX treats a lower-case tag as an HTML element and not as a
 * component.
 */
function ViewLabel({ icon: ViewIcon, text }: { icon: Icon; text: string }) {
  return (
    <span className="inline-flex items-center gap-1.5 align-middle">
      <ViewIcon aria-hidden />
      {text}
    </span>
  );
}

/** The text without its YAML front matter. */
function withoutFrontMatter(text: string): string {
  // The search needs a line break before the dashes, so it can't match the opening line. In "---",
  // "name: a", "---", "# Hi" on four lines the match is at index 11, and the preview starts with
  // "# Hi". Without a closing line the whole text is shown.
  const end = text.startsWith('---') ? text.indexOf('\n---') : -1;
  return end < 0 ? text : text.slice(end + '\n---'.length).replace(/^\n/, '');
}

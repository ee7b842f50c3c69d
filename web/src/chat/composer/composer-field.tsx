import type { Chat } from '@norv/shared/records/chat';
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react';
import { isTouchScreen } from '../../client/viewport.ts';
import { Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { isEnter } from '../../ui/keys.ts';
import { isCommandDialogOpen } from '../../ui/layers/command-field.tsx';
import { focusAfterDialog } from '../../ui/layers/focus-return.ts';
import { useMentionNames } from '../../widgets/records/rounds.tsx';
import { MentionHighlight } from '../mentions/mention-highlight.tsx';
import { useMentionAutocomplete } from '../mentions/use-mention-autocomplete.tsx';
import { pastedFiles } from './pasted-files.ts';

export interface ComposerFieldProps {
  ref: RefObject<HTMLTextAreaElement | null>;
  chat: Chat;
  text: string;
  onText: (text: string) => void;
  placeholder: string;
  hero: boolean;
  addFiles: (files: readonly File[]) => void;
  onSend: () => void;
  onLeave: () => void;
}

/** The text field. In chats with several members it also has the menu and the highlighting for mentions. */
export function ComposerField(props: ComposerFieldProps) {
  const { ref: input, chat, text, onText, placeholder, hero, addFiles, onSend, onLeave } = props;
  const names = useMentionNames(chat);
  const mentions = useMentionAutocomplete(chat, text, input);
  useCursor(input, text, !hero && chat.type === 'norv' && !chat.lastMessage);

  function onKeyDown(event: KeyboardEvent): void {
    if (mentions.onKeyDown(event) || !isEnter(event) || event.shiftKey) return;
    event.preventDefault();
    onSend();
  }

  function onPaste(event: ClipboardEvent): void {
    const { clipboardData } = event;
    const files = [...clipboardData.files];
    // Office programs add a picture of the copied text. With copied files, only their names come as text, without HTML.
    const isText =
      clipboardData.getData('text/html') !== '' && clipboardData.getData('text/plain').trim() !== '';
    if (files.length === 0 || isText) return;
    event.preventDefault();
    addFiles(pastedFiles(files));
  }

  return (
    <>
      {mentions.menu}
      <div className="relative isolate mt-1.5 flex min-w-0 flex-1">
        <Textarea
          {...mentions.fieldProps}
          ref={input}
          rows={1}
          data-draft
          aria-label={placeholder}
          placeholder={placeholder}
          enterKeyHint="send"
          value={text}
          onChange={(event) => onText(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onBlur={onLeave}
          className={cx(
            'max-h-55 border-0 bg-transparent px-4 py-1.5 text-read focus:shadow-none max-xs:placeholder:truncate pointer-coarse:text-[1rem]/6',
            hero ? 'min-h-16' : 'min-h-11',
          )}
        />
        {/* Must stand after the field: React sets refs in document order, and the highlight needs the field's. */}
        {chat.type === 'group' && <MentionHighlight text={text} names={names} target={input} />}
      </div>
    </>
  );
}

/** Focuses the field when it appears, and keeps the cursor's position when a returned text is inserted before it. */
function useCursor(
  input: { readonly current: HTMLTextAreaElement | null },
  text: string,
  begins: boolean,
): void {
  const before = useRef({ text, end: 0 });
  // Don't focus on touch screens, where the keyboard would cover the messages, unless the person is about to begin
  // the conversation.
  const wanted = useRef(begins || !isTouchScreen());

  useEffect(() => {
    const field = input.current;
    if (!field) return;
    if (wanted.current && isCommandDialogOpen()) focusAfterDialog(field);
    else if (wanted.current) field.focus({ preventScroll: true });
    field.setSelectionRange(field.value.length, field.value.length);
  }, [input]);

  useLayoutEffect(() => {
    const field = input.current;
    if (!field) return;
    const { text: old, end } = before.current;
    if (old && text !== old && text.endsWith(`\n${old}`) && document.activeElement === field) {
      field.setSelectionRange(text.length - end, text.length - end);
    }
    const remember = () => {
      before.current = { text, end: text.length - field.selectionEnd };
    };
    remember();
    document.addEventListener('selectionchange', remember);
    return () => document.removeEventListener('selectionchange', remember);
  }, [input, text]);
}

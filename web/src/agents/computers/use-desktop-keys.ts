import type { DesktopBridge } from '@norv/shared/installation/desktop-bridge';
import { type RefObject, useEffect } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';

/**
 * Connects a controlled computer with the desktop app, if the page runs in it. While the frame has the focus, shortcuts
 * such as ⌘W go to the agent's computer. What is copied there is written to the device's clipboard.
 */
export function useDesktopKeys(frame: RefObject<HTMLIFrameElement | null>): void {
  useEffect(() => {
    const bridge = desktopBridge();
    const view = frame.current;
    if (!bridge?.keyboardCapture || !view) return;
    // If this fails, the desktop app simply keeps handling its shortcuts.
    const capture = (on: boolean) => void bridge.keyboardCapture?.(on).catch(() => {});

    let timer = 0;
    const update = () => {
      clearTimeout(timer);
      // `document.activeElement` is updated only after these events.
      timer = window.setTimeout(() => capture(document.activeElement === view));
    };
    const unsubscribe = bridge.onCapturedKey?.((shortcut) => {
      view.contentWindow?.postMessage({ ...shortcut, norv: 'key' }, location.origin);
    });
    const onMessage = (event: MessageEvent) => {
      // Other frames, such as artifacts, also send messages to this window.
      if (event.source !== view.contentWindow || event.origin !== location.origin) return;
      void answerClipboard(bridge, event.data, view);
    };

    update();
    window.addEventListener('focus', update);
    window.addEventListener('blur', update);
    window.addEventListener('message', onMessage);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('focus', update);
      window.removeEventListener('blur', update);
      window.removeEventListener('message', onMessage);
      unsubscribe?.();
      capture(false);
    };
  }, [frame]);
}

interface ClipboardRequest {
  norv?: unknown;
  id?: unknown;
  text?: unknown;
  image?: unknown;
}

/**
 * Writes the text copied on the agent's computer to the clipboard, and tells the page in the frame whether that
 * worked.
 */
async function answerClipboard(bridge: DesktopBridge, data: unknown, view: HTMLIFrameElement): Promise<void> {
  if (typeof data !== 'object' || data === null) return;
  const { norv, id, text, image }: ClipboardRequest = data;
  if (norv !== 'clipboard') return;
  const ok = await write(bridge, text, image);
  if (id === undefined || id === null) return;
  view.contentWindow?.postMessage({ norv: 'clipboard-done', id, ok }, location.origin);
}

async function write(bridge: DesktopBridge, text: unknown, image: unknown): Promise<boolean> {
  try {
    if (typeof text === 'string') return (await bridge.clipboardWrite?.(text)) === true;
    if (typeof image === 'string') return (await bridge.clipboardWriteImage?.(image)) === true;
  } catch {
    // Ignored: the page in the frame reports that copying has failed.
  }
  return false;
}

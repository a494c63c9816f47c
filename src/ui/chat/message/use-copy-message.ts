import { useNotify } from 'react-admin';
import type { ChatMessage } from '#shared/records/chat';

/** Copies a message as formatted text or as Markdown. */
export function useCopyMessage({ id, content }: ChatMessage) {
  const notify = useNotify();
  const copy = async (write: () => Promise<void>) => {
    try {
      await write();
      notify('chat.message.copySuccess', { type: 'info', autoHideDuration: 2000 });
    } catch (error) {
      console.error('Clipboard copy failed:', error);
      notify('chat.message.copyError', { type: 'error' });
    }
  };
  return {
    copyRich: () =>
      copy(async () => {
        const selector = `[data-chat-message-content="${CSS.escape(id)}"]`;
        // The end of a very long message may still be missing on the page.
        while (document.querySelector(`${selector} [aria-busy]`)) await new Promise(requestAnimationFrame);
        const element = document.querySelector<HTMLElement>(selector);
        const asBlob = (type: string, text: string) => ({ [type]: new Blob([text], { type }) });
        // biome-ignore lint/performance/useDomNodeTextContent: innerText keeps the line breaks that the writer sees
        const text = asBlob('text/plain', element?.innerText || content);
        const html = asBlob('text/html', element?.innerHTML ?? '');
        await navigator.clipboard.write([new ClipboardItem({ ...text, ...html })]);
      }),
    copyMarkdown: () => copy(() => navigator.clipboard.writeText(content)),
  };
}

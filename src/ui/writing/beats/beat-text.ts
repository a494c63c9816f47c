import { useEffect, useState } from 'react';
import { blockText } from '../../editor/block-actions';
import type { Beat } from './use-beat';

const readAfter = 400;

/** What the writer asks for in a beat, a moment after they have written it. */
export function useBeatText({ editor, find }: Pick<Beat, 'editor' | 'find'>): string {
  const read = () => {
    const beat = find();
    return beat ? blockText(beat).trim() : '';
  };
  const [text, setText] = useState(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: reads whatever stands there by then
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(() => setText(read()), readAfter);
    };
    editor.on('update', readSoon);
    return () => {
      clearTimeout(timer);
      editor.off('update', readSoon);
    };
  }, [editor]);
  return text;
}

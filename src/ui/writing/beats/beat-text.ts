import { useEffect, useState } from 'react';
import { blockText } from '../../editor/block-actions';
import type { Beat } from './use-beat';

/** What the writer asks for in a beat, with every key: what depends on it shall not move the page a moment later. */
export function useBeatText({ editor, find }: Pick<Beat, 'editor' | 'find'>): string {
  const read = () => {
    const beat = find();
    return beat ? blockText(beat).trim() : '';
  };
  const [text, setText] = useState(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: reads whatever stands there by then
  useEffect(() => {
    let known = find();
    const follow = () => {
      const beat = find();
      if (beat === known) return;
      known = beat;
      setText(read());
    };
    editor.on('update', follow);
    return () => {
      editor.off('update', follow);
    };
  }, [editor]);
  return text;
}

import { useEffect, useState } from 'react';
import { blockText } from '../../editor/block-actions';
import type { Beat } from './use-beat';

/** The instruction in a beat. It is updated with every key, so that the warnings do not move the page later. */
export function useBeatText({ editor, find }: Pick<Beat, 'editor' | 'find'>): string {
  const read = () => {
    const beat = find();
    return beat ? blockText(beat).trim() : '';
  };
  const [text, setText] = useState(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `find` returns the latest version of the beat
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

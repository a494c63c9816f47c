import type { Editor } from '@tiptap/core';
import type { PluginKey } from '@tiptap/pm/state';
import { useLayoutEffect, useRef, useState } from 'react';
import { markPassiveUiSync, readCaret } from './transactions';

/**
 * Passes data to a plugin as transaction metadata, but only after a real change. Editors that show the same data should
 * share one `list` object, which is then compared only once.
 */
export function usePluginData<Item extends object>(
  editor: Editor,
  plugin: PluginKey,
  list: readonly Item[],
  fields: readonly (keyof Item)[],
  /** `initial` is the data that the plugin has had since the editor was created. */
  { initial = [] }: { initial?: readonly Item[] } = {},
) {
  const [initialKey] = useState(() => keyOf(initial, fields));
  const pushedKey = useRef(initialKey);
  useLayoutEffect(() => {
    const key = keyOf(list, fields);
    if (key === pushedKey.current || !editor.isEditable) return;
    pushedKey.current = key;
    readCaret(editor.view);
    editor.view.dispatch(markPassiveUiSync(editor.state.tr.setMeta(plugin, { source: list })));
  });
}

const keys = new WeakMap<object, string>();

function keyOf<Item extends object>(list: readonly Item[], fields: readonly (keyof Item)[]): string {
  const cached = keys.get(list);
  if (cached) return cached;
  const key = JSON.stringify(list.map((item) => fields.map((field) => item[field] ?? null)));
  keys.set(list, key);
  return key;
}

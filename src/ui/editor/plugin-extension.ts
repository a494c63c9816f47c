/*
 * Builds a Tiptap extension whose ProseMirror plugin is specified with the editor at hand.
 */
import { type Editor, Extension } from '@tiptap/core';
import { Plugin, PluginKey, type PluginSpec } from '@tiptap/pm/state';

/** An extension with a single plugin. */
export const pluginExtension = <State>(
  name: string,
  specOf: (editor: Editor) => PluginSpec<State>,
  { priority }: { priority?: number } = {},
) =>
  Extension.create({
    name,
    priority,
    addProseMirrorPlugins() {
      // A `key` in the spec replaces the default one, because the spec is spread last.
      return [new Plugin({ key: new PluginKey(name), ...specOf(this.editor) })];
    },
  });

import type { Editor } from '@tiptap/core';
import { useEditorRerender } from '../../editor/transactions';
import type { RewriteTarget } from '../../kit/window-events';
import { selectionTools } from '../selection-tools';

/** The tools of other areas for selected text, in the toolbar of a field. */
export function FieldTools({ editor, target }: { editor: Editor | null; target: RewriteTarget | undefined }) {
  useEditorRerender(editor);
  return selectionTools.map((Tool, index) => <Tool key={index} editor={editor} target={target} />);
}

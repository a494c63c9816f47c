import type { SelectionToolProps } from '../../editor/SelectionBubbleMenu';
import { useEditorRerender } from '../../editor/transactions';
import { selectionTools } from '../selection-tools';

/** The tools of other areas for selected text, in the toolbar of a field. */
export function FieldTools(props: SelectionToolProps) {
  useEditorRerender(props.editor);
  return selectionTools.map((Tool, index) => <Tool key={index} {...props} />);
}

import { Transform } from '@tiptap/pm/transform';
import { bringChanges, type Manners } from '#shared/documents/changes-of-others';
import { type EditorKind, editorSchemas } from '#shared/documents/editor-schema';
import type { EditorDocument } from '#shared/documents/index';

type Text = EditorDocument | null | undefined;

/**
 * Brings into a stored text what was changed between two others. Nothing when no editor can open them, which is a text that
 * nobody can have changed there.
 */
export function bringIntoText(
  kind: EditorKind,
  text: Text,
  [known, changed]: [Text, Text],
  manners?: Manners,
): EditorDocument | undefined {
  const schema = editorSchemas[kind];
  const read = (document: Text) => {
    if (!document?.content?.length) return schema.topNodeType.createAndFill()!;
    const node = schema.nodeFromJSON(document);
    node.check();
    return node;
  };
  try {
    const joined = new Transform(read(text));
    bringChanges(joined, read(known), read(changed), manners);
    return joined.docChanged ? (joined.doc.toJSON() as EditorDocument) : undefined;
  } catch {
    return undefined;
  }
}

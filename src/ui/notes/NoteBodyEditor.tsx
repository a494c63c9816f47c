/*
 * Edits the text of one note and keeps it in step with the stored record. `useTextSync` holds the
 * state: the editor reports changes to it, and it calls `save` and `read` below, whose answers
 * pass through `textOf`. The editor instance it exposes also serves the toolbar and the rewriting
 * tool.
 */
import { useMemo } from 'react';
import { notes } from '#shared/channels/lore';
import type { Note } from '#shared/records/notes';
import type { EditorValue } from '../editor/editor-value';
import { useTextSync } from '../editor/text-sync';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { requestOf } from '../kit/saving/unsent-requests';
import { useMarkedLore } from '../novel/lore-of-novel';
import { FieldTools } from '../writing/field/FieldTools';
import { SteadyEditor } from '../writing/field/SteadyEditor';
import { Rewriting } from '../writing/rewrite/Rewriting';
import { type OpenNoteProps, useNoteFailure } from './NoteDetail';

/**
 * The record on the page, the answer of a save and a fresh read are all reduced here, so the sync
 * gets the same three fields from each.
 */
const textOf = ({ content, updatedAt, hasDisplacedText }: Note) => ({
  text: content as EditorValue,
  updatedAt,
  hasDisplacedText,
});

export function NoteBodyEditor({ note, saved }: OpenNoteProps) {
  const { id, novelId, name } = note;
  const translate = useTexts();
  const reportFailure = useNoteFailure();
  const loreEntries = useMarkedLore(novelId);
  const sync = useTextSync({
    statusKey: `note-${id}`,
    thing: { entityType: 'note', entityId: id },
    stored: textOf(note),
    displacedNotice: 'editor.textDisplaced',
    isTyped: ({ actionType }) => actionType === 'note.content',
    // Describes the same update that `save` sends. A field added to one belongs in the other too.
    asRequest: (content, change) => requestOf(notes.update, id, { content, ...change }),
    // The request is sent once, though its promise is awaited twice: `saved` puts the answer on
    // the page, and the sync needs the stored text with its new `updatedAt`. A failed request
    // makes this function reject.
    async save(content, change) {
      const saving = bridge.notes.update(id, { content, ...change }).then(({ data }) => data);
      await saved(saving);
      return textOf(await saving);
    },
    async read() {
      const { data } = await bridge.notes.getOne(id);
      return data ? textOf(data) : undefined;
    },
    onFailure: reportFailure,
  });
  const { editor } = sync;
  // `tools` depends on this object, so it must stay the same until the id changes.
  const target = useMemo(() => ({ type: 'note', id }) as const, [id]);
  // A new element would have the whole toolbar render with each save.
  const tools = useMemo(() => <FieldTools editor={editor} target={target} />, [editor, target]);
  return (
    <>
      <SteadyEditor
        value={sync.initial}
        onChange={sync.change}
        onEditorReady={sync.onEditorReady}
        editorId={id}
        loreEntries={loreEntries}
        placeholder={translate('notes.detail.editorPlaceholder')}
        toolbarSlot={tools}
      />
      <Rewriting editor={editor} target={target} label={name || translate('notes.unnamed')} />
    </>
  );
}

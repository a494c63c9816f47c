import { useTranslate } from 'react-admin';
import { notes } from '#shared/channels/lore';
import { FieldTools } from '../editor/field/FieldTools';
import { SteadyEditor } from '../editor/field/SteadyEditor';
import { useTextSaving } from '../editor/field/text-saving';
import type { HostedValue } from '../editor/hosted-document';
import { bridge } from '../kit/bridge';
import { requestOf } from '../kit/last-words';
import { useMarkedLore } from '../novel/lore-of-novel';
import { Rewriting } from '../writing/rewrite/Rewriting';
import { type OpenNoteProps, useNoteFailure } from './NoteDetail';

export function NoteBodyEditor({ note: { id, novelId, name, content }, saved }: OpenNoteProps) {
  const translate = useTranslate();
  const reportFailure = useNoteFailure();
  const loreEntries = useMarkedLore(novelId);
  const { editor, ...text } = useTextSaving({
    statusKey: `note-${id}`,
    thing: { entityType: 'note', entityId: id },
    stored: content as HostedValue,
    asRequest: (changed, __undoGroupId, __known, __stepped) =>
      requestOf(notes.update, id, { content: changed, __undoGroupId, __known, __stepped }),
    save: (content, __undoGroupId, __known, __stepped) =>
      saved(bridge.notes.update(id, { content, __undoGroupId, __known, __stepped }).then(({ data }) => data)),
    read: async () => (await bridge.notes.getOne(id)).data?.content as HostedValue,
    onFailure: reportFailure,
  });
  const target = { type: 'note', id } as const;
  return (
    <>
      <SteadyEditor
        {...text}
        editorId={id}
        loreEntries={loreEntries}
        placeholder={translate('notes.detail.editorPlaceholder')}
        toolbarSlot={<FieldTools editor={editor} target={target} />}
      />
      <Rewriting editor={editor} target={target} label={name || translate('notes.unnamed')} />
    </>
  );
}

import type { SyntheticEvent } from 'react';
import { useNotify } from 'react-admin';
import { acts, chapters } from '#shared/channels/structure';
import { bridge } from '../kit/bridge';
import { isDefaultName } from '../kit/records/default-names';
import { useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import { type StructureAct, type StructureChapter, useOutlineChange } from './novel-structure';
import { useHistoryRefresh } from './structure-actions';
import { withPartFields } from './structure-changes';

/** The title of an act or a chapter in a text field, wherever that stands: on its page or on its card. */
export function useHeadingTitle(
  kind: 'act' | 'chapter',
  heading: Pick<StructureAct | StructureChapter, 'id' | 'title'>,
) {
  const notify = useNotify();
  const refreshHistory = useHistoryRefresh();
  const changeOutline = useOutlineChange();
  return useAutosave({
    statusKey: `${kind}-${heading.id}`,
    stored: heading.title,
    asRequest: (title, __undoGroupId) =>
      requestOf((kind === 'act' ? acts : chapters).update, heading.id, { title, __undoGroupId }),
    async save(title, __undoGroupId) {
      const headings = kind === 'act' ? bridge.acts : bridge.chapters;
      await changeOutline<unknown>(withPartFields(kind, heading.id, { title }), () =>
        headings.update(heading.id, { title, __undoGroupId }),
      );
      refreshHistory();
    },
    onFailure: (message) =>
      notify(`novels.notices.titleFailed.${kind}`, { type: 'warning', messageArgs: { message } }),
  });
}

/** For whoever has come into the field: a title that nobody has chosen gives way to the first one that is typed. */
export function offerNewTitle({
  currentTarget: field,
}: SyntheticEvent<HTMLInputElement | HTMLTextAreaElement>) {
  if (isDefaultName(field.value) && field.selectionStart === field.selectionEnd) field.select();
}

/*
 * Connects the title field of an act or a chapter to the autosave. `save` changes the outline
 * along with the update over the bridge, while `asRequest` describes the same update as a request.
 * Both carry the same fields, including the undo group.
 */
import type { SyntheticEvent } from 'react';
import { useNotify } from 'react-admin';
import { acts, chapters } from '#shared/channels/structure';
import { bridge } from '../kit/bridge';
import { selectDefaultName } from '../kit/keys/focus-new-field';
import { useAutosave } from '../kit/saving/autosave';
import { requestOf } from '../kit/saving/unsent-requests';
import { type StructureAct, type StructureChapter, useOutlineChange } from './novel-structure';
import { withPartFields } from './structure-changes';

export function useHeadingTitle(
  kind: 'act' | 'chapter',
  heading: Pick<StructureAct | StructureChapter, 'id' | 'title'>,
) {
  const notify = useNotify();
  const changeOutline = useOutlineChange();
  return useAutosave({
    statusKey: `${kind}-${heading.id}`,
    stored: heading.title,
    // This must stay in step with `save` below: same heading, same fields.
    asRequest: (title, __undoGroupId) =>
      requestOf((kind === 'act' ? acts : chapters).update, heading.id, { title, __undoGroupId }),
    save(title, __undoGroupId) {
      const headings = kind === 'act' ? bridge.acts : bridge.chapters;
      return changeOutline<unknown>(withPartFields(kind, heading.id, { title }), () =>
        headings.update(heading.id, { title, __undoGroupId }),
      );
    },
    onFailure: (message) =>
      notify(`novels.notices.titleFailed.${kind}`, { type: 'warning', messageArgs: { message } }),
  });
}

/** Selects a default title when its field gets the focus, so that typing replaces it. */
export function selectDefaultTitle({
  currentTarget: field,
}: SyntheticEvent<HTMLInputElement | HTMLTextAreaElement>) {
  // Only a bare caret leads to the selection. If the writer has already selected some of the
  // title, that selection stays.
  if (field.selectionStart === field.selectionEnd) selectDefaultName(field);
}

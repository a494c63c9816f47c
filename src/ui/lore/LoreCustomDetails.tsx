import { useState } from 'react';
import { useLocale } from 'react-admin';
import { flushSync } from 'react-dom';
import type { LoreEntry, LoreFieldValueContent } from '#shared/records/lore';
import { focusField } from '../kit/keys/focus-new-field';
import { isFocusLost } from '../kit/keys/last-place';
import { newId, useChange, withFields } from '../kit/records/pending-changes';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { AddDetailsMenu } from './AddDetailsMenu';
import { CustomDetailRow } from './CustomDetailRow';
import { detailsOf, useCustomDetails } from './custom-details';
import { type EntryChange, useEntryFailure, useOpenEntry } from './entry-saving';
import { LoreSettingsModal } from './settings/LoreSettingsModal';

const fieldOf = (detailId: string) =>
  `[data-lore-detail="${detailId}"] :is([role=combobox], input, .ProseMirror)`;

const isInDetail = (id: string) =>
  Boolean(document.activeElement?.closest(`[data-lore-detail="${CSS.escape(id)}"]`));

/** The custom details of the open entry, and the menu to add more. */
export function LoreCustomDetails() {
  const { entry, save } = useOpenEntry();
  const reportFailure = useEntryFailure();
  const { data: details = [], isPending } = useCustomDetails();
  const locale = useLocale();
  const changeEntries = useChange<LoreEntry[]>('loreEntries');
  /** The id of the detail whose settings are open. An empty string opens the settings of all. */
  const [managed, setManaged] = useState<string | null>(null);
  const contents = detailsOf(entry);
  const { compare } = new Intl.Collator(locale);
  const { globalStatus } = useSavingRegister();
  /** Whether the writer is typing in a detail. It then stays on the page, even if a model has removed it. */
  const isTyped = (id: string) => globalStatus !== 'saved' && isInDetail(id);
  const shownDetails = details
    .filter(({ id }) => contents.has(id) || isTyped(id))
    .sort((one, other) => compare(one.name, other.name));
  const saveChange = (change: EntryChange) =>
    save(change).catch((error: Error) => reportFailure(error.message));
  const { loreEntriesToLoreFields: values = [] } = entry;
  /** Shows the details as they are after a change, and saves it. */
  const show = (shown: typeof values, change: EntryChange) =>
    flushSync(() =>
      changeEntries(withFields<LoreEntry>(entry.id, { loreEntriesToLoreFields: shown }), () =>
        saveChange(change),
      ),
    );
  const remove = (id: string) => {
    // A detail with the caret stays on the page, and the next words would bring it back.
    if (isInDetail(id)) (document.activeElement as HTMLElement).blur();
    show(
      values.filter(({ loreFieldId }) => loreFieldId !== id),
      { removedFields: [id] },
    );
  };
  const add = (changedFields: Record<string, LoreFieldValueContent>) => {
    const added = Object.entries(changedFields).map(([loreFieldId, content]) => ({
      id: newId(),
      loreFieldId,
      loreField: details.find(({ id }) => id === loreFieldId)!,
      content,
    }));
    show([...values, ...added], { changedFields });
    // A single empty detail gets the focus, because the writer will fill it in next.
    if (added.length === 1 && !added[0]!.content) focusField(fieldOf(added[0]!.loreFieldId));
  };
  const closeSettings = () => {
    flushSync(() => setManaged(null));
    // The button that opened the settings is gone if the detail was deleted there or has a new type.
    if (isFocusLost()) focusField(`${fieldOf(managed!)}, [name=add-details]`);
  };
  return (
    <>
      {shownDetails.map((detail) => (
        <div key={`${detail.id} ${detail.type}`} data-lore-detail={detail.id}>
          <CustomDetailRow
            detail={detail}
            content={contents.get(detail.id)}
            onDelete={() => remove(detail.id)}
            onEdit={() => setManaged(detail.id)}
          />
        </div>
      ))}
      <AddDetailsMenu
        details={details}
        areDetailsKnown={!isPending}
        onAdd={add}
        onManage={(detailId = '') => setManaged(detailId)}
      />
      {managed !== null && (
        <LoreSettingsModal
          initialTab="customDetails"
          initialDetailId={managed || undefined}
          onClose={closeSettings}
        />
      )}
    </>
  );
}

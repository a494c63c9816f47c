import { useState } from 'react';
import { useLocale } from 'react-admin';
import type { LoreFieldValueContent } from '#shared/records/lore';
import { enterNew } from '../kit/enter';
import { AddDetailsMenu } from './AddDetailsMenu';
import { CustomDetailRow } from './CustomDetailRow';
import { detailsOf, useCustomDetails } from './custom-details';
import { useEntryFailure, useOpenEntry } from './entry-writing';
import { LoreSettingsModal } from './settings/LoreSettingsModal';

const fieldOf = (detailId: string) =>
  `[data-lore-detail="${detailId}"] :is([role=combobox], input, .ProseMirror)`;

/** What the open entry says in the details of its novel, and the way to more of them. */
export function LoreCustomDetails() {
  const { entry, save } = useOpenEntry();
  const reportFailure = useEntryFailure();
  const { data: details = [], isPending } = useCustomDetails();
  const locale = useLocale();
  /** The detail whose settings are shown; empty for all of them. */
  const [managed, setManaged] = useState<string | null>(null);
  const contents = detailsOf(entry);
  const { compare } = new Intl.Collator(locale);
  const shown = details
    .filter(({ id }) => contents.has(id))
    .sort((one, other) => compare(one.name, other.name));
  const change = (change: Parameters<typeof save>[0]) =>
    save(change).catch((error: Error) => reportFailure(error.message));
  const add = (changedFields: Record<string, LoreFieldValueContent>) => {
    const adding = change({ changedFields });
    const [[id, content] = [], ...others] = Object.entries(changedFields);
    // Whoever adds one that says nothing yet goes on with it.
    if (id && !content && !others.length)
      enterNew(
        adding.then(() => ({ id })),
        fieldOf,
      );
  };
  return (
    <>
      {shown.map((detail) => (
        <div key={`${detail.id} ${detail.type}`} data-lore-detail={detail.id}>
          <CustomDetailRow
            detail={detail}
            content={contents.get(detail.id)}
            onDelete={() => change({ removedFields: [detail.id] })}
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
          open
          initialTab={1}
          initialDetailId={managed || undefined}
          onClose={() => setManaged(null)}
        />
      )}
    </>
  );
}

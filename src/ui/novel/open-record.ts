import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { flushSync } from 'react-dom';
import type { LoreEntry } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import { bridge } from '../kit/bridge';
import { focusFieldWhenReady } from '../kit/keys/focus-new-field';
import { holdKeys, isFieldAwaited } from '../kit/keys/key-queue';
import { useChangesOfOne } from '../kit/records/pending-changes';

interface Records {
  notes: Note;
  loreEntries: LoreEntry;
}

/** An opened record, whose name gets the focus. Pass each save to `saved`, which applies its answer. */
export function useOpenRecord<Name extends keyof Records>(
  name: Name,
  id: string,
  { nameField, isDraft = false, onDeleted }: { nameField: string; isDraft?: boolean; onDeleted: () => void },
) {
  type Row = Records[Name];
  const client = useQueryClient();
  const saves = useRef({ sent: 0, answered: 0 });
  const select = useChangesOfOne<Row>(name, id);
  const { data: record, error } = useQuery({
    queryKey: [name, 'getOne', { id }],
    queryFn: async () => (await bridge[name].getOne(id)).data as Row | null,
    select,
    // A new record is shown before the program has stored it.
    placeholderData: () => (isDraft || select(null) ? null : undefined),
    // A record that others have changed since would be shown as it was, and the writer would continue the old name.
    gcTime: 0,
  });
  useEffect(() => {
    // A step of the undo history may have changed another field, in which the writer goes on.
    if (isFieldAwaited()) return;
    const keys = holdKeys('field');
    focusFieldWhenReady(nameField, keys);
    return keys.end;
  }, [nameField]);
  const isDeleted = record === null && !isDraft;
  useEffect(() => {
    if (isDeleted) onDeleted();
  });
  const closeBeforeDeletion = useEffectEvent(({ deletedIds }: { deletedIds: string[] }) => {
    if (deletedIds.includes(id)) flushSync(onDeleted);
  });
  useEffect(() => bridge.unsentRequests.onWanted(closeBeforeDeletion), []);
  const saved = useCallback(
    async (save: Promise<Row>) => {
      const { current: counts } = saves;
      counts.sent += 1;
      const { sent } = counts;
      const row = await save;
      // Each field saves separately, and an older answer may arrive after a newer one.
      if (sent < counts.answered) return;
      counts.answered = sent;
      const queryKey = [name, 'getOne', { id: row.id }];
      client.setQueryData(queryKey, row);
      // A read that is under way may have begun before this save.
      client.refetchQueries({ queryKey, exact: true, fetchStatus: 'fetching' });
    },
    [client, name],
  );
  return { record, error, saved };
}

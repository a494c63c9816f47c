import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useRef } from 'react';
import type { LoreEntry } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import { bridge } from '../shell/bridge';

interface Records {
  notes: Note;
  loreEntries: LoreEntry;
}

/**
 * A record that the writer has open, as the program keeps it: null when it is gone. `saved` takes the program's answer
 * to a save. Whatever was read before that tells of the past, and is not shown any more.
 */
export function useOpenRecord<Name extends keyof Records>(name: Name, id: string | null) {
  type Row = Records[Name];
  const client = useQueryClient();
  const shown = useRef<Row | null>(undefined);
  const saves = useRef(0);
  const { data, error } = useQuery({
    queryKey: [name, 'getOne', { id }],
    async queryFn() {
      const savesBefore = saves.current;
      const read = (await bridge[name].getOne(id!)).data as Row | null;
      const { current: row } = shown;
      // What an entry says in its details changes without a new date.
      const isOvertaken = saves.current !== savesBefore && read && row?.id === read.id;
      return isOvertaken && read.updatedAt <= row.updatedAt ? row : read;
    },
    enabled: id !== null,
  });
  const isOutdated =
    data && shown.current && data.id === shown.current.id && data.updatedAt < shown.current.updatedAt;
  if (!isOutdated) shown.current = data;
  const saved = useCallback(
    (row: Row) => {
      saves.current += 1;
      shown.current = row;
      client.setQueryData([name, 'getOne', { id: row.id }], row);
    },
    [client, name],
  );
  return { record: shown.current, error, saved };
}

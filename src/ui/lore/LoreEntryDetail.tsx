import { Alert, Box, InputBase, Tab, Tabs } from '@mui/material';
import { type ComponentType, useEffect, useMemo, useRef, useState } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { LoreEntry, LoreEntryType } from '#shared/records/lore';
import { messageOf } from '../kit/errors';
import { Waiting } from '../kit/lists/Waiting';
import { useNameFirst } from '../kit/name-first';
import { useOpenNovelId } from '../kit/refreshers';
import { TagsInput } from '../kit/TagsInput';
import { useAfterKeys } from '../kit/undo/after-keys';
import { offerNewTitle } from '../novel/heading-title';
import { useOpenRecord } from '../novel/open-record';
import { EntryOptionsMenu } from './EntryOptionsMenu';
import { draftTypeOf } from './entry-types';
import { EntryWriter, historyOfEntry, OpenEntryContext, useEntryField } from './entry-writing';
import { LoreDetailsTab } from './LoreDetailsTab';
import { LoreMentionsTab } from './LoreMentionsTab';
import { LoreResearchTab } from './LoreResearchTab';
import { LoreTrackingTab } from './LoreTrackingTab';
import { LoreTypeSelector } from './LoreTypeSelector';

interface LoreEntryDetailProps {
  /** A stored entry, or a draft. */
  activeEntryId: string;
  /** Told the id of the entry that a draft has become. */
  onSwitchToEditMode: (id: string) => void;
  onClose: () => void;
}

/** One entry of the codex, in the writer's hands. */
export function LoreEntryDetail(props: LoreEntryDetailProps) {
  const editingKey = useEditingKey(props.activeEntryId);
  return <EntryEditor key={editingKey} editingKey={editingKey} {...props} />;
}

/** The keys under which entries of this page were written before they had an id. */
const draftKeys = new Map<string, string>();

const newKey = (entryId: string) =>
  draftTypeOf(entryId) ? `${entryId}-${crypto.randomUUID()}` : (draftKeys.get(entryId) ?? entryId);

/** Stays the same when a draft becomes an entry: the writer goes on in the same field. */
function useEditingKey(entryId: string): string {
  const [editing, setEditing] = useState(() => ({ entryId, key: newKey(entryId) }));
  if (editing.entryId === entryId) return editing.key;
  const next = { entryId, key: newKey(entryId) };
  setEditing(next);
  return next.key;
}

const draftOf = (type: LoreEntryType): LoreEntry => ({
  id: '',
  name: '',
  type,
  aiVisibility: 'visible',
  promptInclusions: [],
  aliases: [],
  tags: [],
  state: 'active',
  createdAt: '',
  updatedAt: '',
});

function EntryEditor(props: LoreEntryDetailProps & { editingKey: string }) {
  const { activeEntryId, editingKey, onClose } = props;
  const draftType = draftTypeOf(activeEntryId);
  const [draft] = useState(() => draftType && draftOf(draftType));
  const { record, error, saved } = useOpenRecord('loreEntries', draftType ? null : activeEntryId);
  const { save, unsent } = useWriter(props, saved);
  const isGone = record === null && !draftType;
  useEffect(() => {
    if (isGone) onClose();
  });
  const entry = record ?? draft;
  const open = useMemo(
    () => entry && { entry, isDraft: entry === draft, editingKey, save, unsent },
    [entry, draft, editingKey, save, unsent],
  );
  if (error && !record) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (!open) return <Waiting />;
  return (
    <OpenEntryContext value={open}>
      <div data-lore-entry={open.entry.id}>
        <Box sx={{ p: 2, pb: 0 }}>
          <TypeField />
          <NameField />
          <TagsField />
        </Box>
        <EntryTabs menu={<EntryOptionsMenu onClose={onClose} />} />
      </div>
    </OpenEntryContext>
  );
}

function useWriter(
  { activeEntryId, editingKey, onSwitchToEditMode }: LoreEntryDetailProps & { editingKey: string },
  saved: (save: Promise<LoreEntry>) => Promise<void>,
) {
  const notify = useNotify();
  const novelId = useOpenNovelId()!;
  const latest = useRef<((id: string) => void) | null>(null);
  useEffect(() => {
    latest.current = onSwitchToEditMode;
    // Who has left the draft stays where they went.
    return () => {
      latest.current = null;
    };
  });
  const [writer] = useState(() => {
    const type = draftTypeOf(activeEntryId);
    return new EntryWriter(
      type ? null : activeEntryId,
      { novelId, type },
      {
        saved,
        created: async (entry) => {
          draftKeys.set(entry.id, editingKey);
          await saved(Promise.resolve(entry));
          notify('lore.entryDetail.createSuccess', { type: 'info', autoHideDuration: 2000 });
          latest.current?.(entry.id);
        },
      },
    );
  });
  return writer;
}

function TypeField() {
  const type = useEntryField('type');
  return <LoreTypeSelector value={type.value} onChange={type.change} />;
}

function NameField() {
  const translate = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const name = useEntryField('name');
  useNameFirst(input);
  return (
    <InputBase
      fullWidth
      inputRef={input}
      value={name.value ?? ''}
      onChange={(event) => name.change(event.target.value)}
      placeholder={translate('lore.unnamedEntry')}
      inputProps={{
        ...historyOfEntry,
        'aria-label': translate('lore.entryDetail.nameAriaLabel'),
        onClick: offerNewTitle,
      }}
      sx={{ my: 0.5, fontSize: '1.4rem', fontWeight: 500 }}
    />
  );
}

function TagsField() {
  const tags = useEntryField('tags');
  return <TagsInput value={tags.value} onChange={tags.change} countsAsTyped />;
}

const tabs: { label: string; content: ComponentType }[] = [
  { label: 'detailsTab', content: LoreDetailsTab },
  { label: 'researchTab', content: LoreResearchTab },
  { label: 'mentionsTab', content: LoreMentionsTab },
  { label: 'trackingTab', content: LoreTrackingTab },
];

function EntryTabs({ menu }: { menu: React.ReactNode }) {
  const translate = useTranslate();
  const [chosen, setChosen] = useState(0);
  const afterKeys = useAfterKeys();
  const Content = tabs[chosen]!.content;
  return (
    <>
      <Box
        sx={{ display: 'flex', alignItems: 'center', px: 2, pt: 1, borderBottom: 1, borderColor: 'divider' }}
      >
        <Tabs
          value={chosen}
          onChange={(_, next) => afterKeys(() => setChosen(next))}
          sx={{ border: 0, flexGrow: 1 }}
        >
          {tabs.map(({ label }, index) => (
            <Tab
              key={label}
              id={`lore-entry-tab-${index}`}
              aria-controls={`lore-entry-tabpanel-${index}`}
              label={translate(`lore.entryDetail.${label}`)}
              sx={{ minWidth: 0, px: 1.5 }}
            />
          ))}
        </Tabs>
        {menu}
      </Box>
      <Box
        role="tabpanel"
        id={`lore-entry-tabpanel-${chosen}`}
        aria-labelledby={`lore-entry-tab-${chosen}`}
        sx={{ p: 2 }}
      >
        <Content />
      </Box>
    </>
  );
}

/*
 * Opens one lore entry for editing, either a stored record or a draft. The editor joins the entry
 * with the functions that save it and provides both through a context. The fields read and change
 * the entry with hooks, so no values are passed down as props. The type and the name stand above
 * the tags and a row of tabs, and only the content of the chosen tab is mounted.
 */
import { Alert, Box, InputBase, Tab, Tabs } from '@mui/material';
import { type ComponentType, memo, useMemo, useState } from 'react';
import type { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { messageOf } from '../kit/errors';
import { TagsInput } from '../kit/fields/TagsInput';
import { DeferredContent } from '../kit/frame/DeferredContent';
import { LoadingIndicator } from '../kit/lists/LoadingIndicator';
import { selectDefaultTitle } from '../novel/heading-title';
import { useOpenRecord } from '../novel/open-record';
import { EntryOptionsMenu } from './EntryOptionsMenu';
import {
  draftOf,
  entryUndoScope,
  nameFieldOf,
  OpenEntryContext,
  useEntryField,
  useEntrySaving,
  useOpenEntry,
} from './entry-saving';
import { LoreDetailsTab } from './LoreDetailsTab';
import { LoreMentionsTab } from './LoreMentionsTab';
import { LoreResearchTab } from './LoreResearchTab';
import { LoreTrackingTab } from './LoreTrackingTab';
import { LoreTypeSelector } from './LoreTypeSelector';

interface LoreEntryDetailProps {
  /** The id of a stored entry or of a new draft. */
  activeEntryId: string;
  onClose: () => void;
  /** Called when another author has deleted it. The writer may be typing, so the focus must not move to a list. */
  onDeleted: () => void;
}

/** The editor of one lore entry. */
export const LoreEntryDetail = (props: LoreEntryDetailProps) => (
  <EntryEditor key={props.activeEntryId} {...props} />
);

/**
 * Mounted with the entry id as its key, so another id starts with new state. The hooks here never
 * see their id change, and the first tab is chosen again.
 */
function EntryEditor({ activeEntryId, onClose, onDeleted }: LoreEntryDetailProps) {
  const draft = draftOf(activeEntryId);
  const { record, error, saved } = useOpenRecord('loreEntries', activeEntryId, {
    nameField: nameFieldOf(activeEntryId),
    isDraft: draft !== undefined,
    onDeleted,
  });
  const saving = useEntrySaving(activeEntryId, saved);
  // The stored record wins as soon as there is one, and the draft fills in until then. With
  // neither, `open` below stays undefined and the loading indicator is shown.
  const entry = record ?? draft;
  const isDraft = !record;
  // The context value keeps its identity until one of these three parts is replaced. A new object
  // on every render would make every field that reads the context render again.
  const open = useMemo(() => entry && { entry, isDraft, ...saving }, [entry, isDraft, saving]);
  // An error replaces the editor only while there is no record. If one comes later, the fields
  // stay on the page with what the writer sees in them.
  if (error && !record) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (!open) return <LoadingIndicator />;
  return (
    <OpenEntryContext value={open}>
      <EntryFields id={activeEntryId} onClose={onClose} />
    </OpenEntryContext>
  );
}

/** The fields of the open entry. They do not render when a save is sent or answered, unless the entry changes. */
const EntryFields = memo(function EntryFields({ id, onClose }: { id: string; onClose: () => void }) {
  return (
    <div data-lore-entry={id}>
      <Box sx={{ p: 2, pb: 0 }}>
        <TypeField />
        <NameField />
      </Box>
      <DeferredContent height={599}>
        <Box sx={{ px: 2 }}>
          <TagsField />
        </Box>
        <EntryTabs menu={<EntryOptionsMenu onClose={onClose} />} />
      </DeferredContent>
    </div>
  );
});

function TypeField() {
  const { entry } = useOpenEntry();
  const type = useEntryField('type');
  const choose = (newType: LoreEntryType) => {
    type.change(newType);
    // An unnamed entry needs its name next.
    const name = document.querySelector<HTMLInputElement>(nameFieldOf(entry.id));
    // Reads the name from the input itself. If it holds "Mara", the focus stays where it is; if it
    // is empty, it gets the focus; if there is no such field, nothing happens.
    if (!name?.value) name?.focus();
  };
  return <LoreTypeSelector value={type.value} onChange={choose} />;
}

function NameField() {
  const translate = useTexts();
  const name = useEntryField('name');
  // A missing name becomes an empty string, because React treats an input whose value is null or
  // undefined as uncontrolled.
  return (
    <InputBase
      fullWidth
      value={name.value ?? ''}
      onChange={(event) => name.change(event.target.value)}
      placeholder={translate('lore.unnamedEntry')}
      inputProps={{
        ...entryUndoScope,
        'aria-label': translate('lore.entryDetail.nameAriaLabel'),
        onClick: selectDefaultTitle,
      }}
      sx={{ my: 0.5, fontSize: '1.4rem', fontWeight: 500 }}
    />
  );
}

function TagsField() {
  const tags = useEntryField('tags');
  return <TagsInput value={tags.value} onChange={tags.change} reportsTyping />;
}

/**
 * The position in this array is the tab index, and each label completes a key under
 * `lore.entryDetail`. The array holds components, not elements, so that a tab is created only when
 * it is shown.
 */
const tabs: { label: string; content: ComponentType }[] = [
  { label: 'detailsTab', content: LoreDetailsTab },
  { label: 'researchTab', content: LoreResearchTab },
  { label: 'mentionsTab', content: LoreMentionsTab },
  { label: 'trackingTab', content: LoreTrackingTab },
];

/**
 * The menu comes in as a finished element. A change of tab passes the same element on, so React
 * need not render the menu again.
 */
function EntryTabs({ menu }: { menu: React.ReactNode }) {
  const translate = useTexts();
  const [tabIndex, setTabIndex] = useState(0);
  // Each tab is a different component, so a change of tab unmounts the old content and drops its
  // local state.
  const Content = tabs[tabIndex]!.content;
  return (
    <>
      <Box
        sx={{ display: 'flex', alignItems: 'center', px: 2, pt: 1, borderBottom: 1, borderColor: 'divider' }}
      >
        <Tabs value={tabIndex} onChange={(_, next) => setTabIndex(next)} sx={{ border: 0, flexGrow: 1 }}>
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
        id={`lore-entry-tabpanel-${tabIndex}`}
        aria-labelledby={`lore-entry-tab-${tabIndex}`}
        sx={{ p: 2 }}
      >
        <Content />
      </Box>
    </>
  );
}

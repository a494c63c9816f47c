/*
 * Shows the custom details of the novel as a searchable list beside the form of the chosen one.
 * The choice is kept here as an id, and the detail itself is looked up in the loaded list on every
 * render, so the form follows changes of the data. The search narrows the list but not the lookup,
 * so the form stays open while its row is filtered out. Creating, clicking a row and deleting all
 * end in the same choice state.
 */
import AutoAwesome from '@mui/icons-material/AutoAwesomeOutlined';
import { Alert, Box, Chip, ListItemButton, ListItemIcon, ListItemText, Typography } from '@mui/material';
import { useState } from 'react';
import type { LoreField } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { type ListStop, useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { NothingFound } from '../../kit/lists/NothingFound';
import { NothingHere } from '../../kit/lists/NothingHere';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useNovelEditor } from '../../novel/NovelEditorProvider';
import { detailTypeIcon } from '../custom-detail-types';
import { useCustomDetails } from '../custom-details';
import { isLoreEntryType } from '../entry-types';
import { CustomDetailForm } from './CustomDetailForm';
import { NewDetailMenu } from './NewDetailMenu';
import { SettingsColumns } from './SettingsColumns';

/** The tab with all custom details of the novel and the settings of the chosen one. */
export function CustomDetailsTab({ initialDetailId }: { initialDetailId?: string }) {
  const text = useTexts('lore.customDetailsTab');
  const { novelStructure } = useNovelEditor();
  const { data: details, error } = useCustomDetails();
  // The id and isNew sit in one state so that they change together. Creating a detail sets isNew,
  // while clicking a row or deleting clears it.
  const [choice, setChoice] = useState({ id: initialDetailId, isNew: false });
  const [search, setSearch] = useState('');
  // Before the details are loaded this is an empty array, so the rows and the arrow keys need no
  // case of their own for that.
  const found = details?.filter(({ name }) => isSearchMatch(search, name)) ?? [];
  // Searches all details, not the found ones. A missing or unknown id falls back to the first
  // detail: with the details a and b and the id c, the form shows a. After a deletion the id is
  // undefined, which leads to the same fallback. The form gets isNew only if the shown id is also
  // the chosen one, so a fallback is not treated as new.
  const chosen = details?.find(({ id }) => id === choice.id) ?? details?.[0];
  // The arrow keys get the filtered ids in the order of the rows. The chosen id can be absent from
  // them when the search hides its row.
  const { list, stopOf } = useArrowKeyList(
    found.map(({ id }) => id),
    chosen?.id ?? null,
  );
  // The loading indicator needs both data and error to be missing, so a failed load shows the
  // alert alone. The key of the form is the id of the detail: choosing another one mounts a new
  // form, and no local state passes from one detail to the next.
  return (
    <SettingsColumns
      list={
        <>
          <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1, mb: 2 }}>
            <SearchField
              value={search}
              onChange={setSearch}
              label={text('searchPlaceholder_action_behavior')}
            />
            <NewDetailMenu onCreated={(id) => setChoice({ id, isNew: true })} />
          </Box>
          {error && <Alert severity="error">{`${text('error')}: ${messageOf(error)}`}</Alert>}
          {!details && !error && <LoadingIndicator />}
          {details?.length === 0 && (
            <NothingHere title={text('noDetails')} texts={[text('noDetailsDescription')]} />
          )}
          {Boolean(details?.length) && (
            <>
              <Typography variant="overline" component="h3" noWrap sx={{ display: 'block' }}>
                {novelStructure?.title || text('currentNovel')}
              </Typography>
              <NothingFound search={search} found={found} />
            </>
          )}
          <Box {...list}>
            {found.map((detail) => (
              <DetailItem
                key={detail.id}
                detail={detail}
                isChosen={detail === chosen}
                onChoose={() => setChoice({ id: detail.id, isNew: false })}
                stop={stopOf(detail.id)}
              />
            ))}
          </Box>
        </>
      }
    >
      {chosen ? (
        <CustomDetailForm
          key={chosen.id}
          detail={chosen}
          isNew={choice.isNew && chosen.id === choice.id}
          onDeleteSuccess={() => setChoice({ id: undefined, isNew: false })}
        />
      ) : (
        <NothingHere title={text('yourCustomDetails')} texts={[text('yourCustomDetailsDescription')]} />
      )}
    </SettingsColumns>
  );
}

interface DetailItemProps {
  detail: LoreField;
  /**
   * The parent compares the objects themselves. That works because the rows and the chosen detail
   * come from the same loaded array.
   */
  isChosen: boolean;
  onChoose: () => void;
  stop: ListStop;
}

function DetailItem({ detail, isChosen, onChoose, stop }: DetailItemProps) {
  // This one has no prefix, for texts that lie outside the group of this tab.
  const translate = useTexts();
  const text = useTexts('lore.customDetailsTab');
  // The capital letter matters: JSX would take a lowercase name for an HTML tag.
  const Icon = detailTypeIcon(detail.type);
  // Values that are no entry type are dropped before they become part of a text key. The names
  // that remain are joined with commas as the second line of the row.
  const types = detail.collects
    .filter(isLoreEntryType)
    .map((type) => translate(`lore.sidebar.groups.${type}`));
  // The props of the arrow keys come first, so the ones written after them win if a name occurs
  // twice. An undefined aria-current leaves the attribute out. The border is there in both states
  // and merely turns transparent, so a row keeps its size when it is chosen.
  return (
    <ListItemButton
      {...stop}
      selected={isChosen}
      aria-current={isChosen || undefined}
      aria-label={`${text('editDetail')}: ${detail.name}`}
      onClick={onChoose}
      sx={{
        mb: 0.5,
        px: 1.25,
        border: 1,
        borderColor: isChosen ? 'primary.light' : 'transparent',
        borderRadius: 1,
      }}
    >
      <ListItemIcon sx={{ minWidth: 32 }}>
        <Icon fontSize="small" />
      </ListItemIcon>
      <ListItemText
        primary={detail.name}
        secondary={types.join(', ')}
        slotProps={{
          primary: { noWrap: true, variant: 'body2' },
          secondary: { noWrap: true, variant: 'caption' },
        }}
      />
      {detail.aiContext === 'always' && (
        <AutoAwesome titleAccess={text('aiContext.always')} sx={{ fontSize: 16, color: 'text.secondary' }} />
      )}
      {detail.aiContext === 'nsfw' && (
        <Chip size="small" label={translate('prompts.nsfwLabel')} aria-label={text('aiContext.nsfw')} />
      )}
    </ListItemButton>
  );
}

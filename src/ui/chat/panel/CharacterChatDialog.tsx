/*
 * Lets the writer search the characters of a novel, select one and create a chat with it. The lore
 * hooks supply the entries, `isEligible` narrows them, and the search narrows them again for
 * display only. The dialog holds the search, the selection and the submitting flag, while
 * `Characters` just draws the rows and reports clicks. Creation is left to `onCreate`, whose
 * result decides whether the dialog closes.
 */
import {
  Alert,
  Box,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogContentText,
  DialogTitle,
  List,
  ListItemButton,
  ListItemText,
} from '@mui/material';
import { useState } from 'react';
import type { ChatConversationInput } from '#shared/records/chat';
import type { LoreEntryOutline } from '#shared/records/lore';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { useArrowKeyList } from '../../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useLoreByName, useLoreOfNovel } from '../../novel/lore-of-novel';

interface CharacterChatDialogProps {
  novelId: string | null;
  onClose: () => void;
  /** Creates a chat. The result is undefined when that fails, and the dialog stays open. */
  onCreate: (chat: ChatConversationInput) => Promise<unknown>;
}

/**
 * All three conditions must hold, so a character that is hidden from the AI or not active is never
 * offered.
 */
const isEligible = ({ type, aiVisibility, state }: LoreEntryOutline) =>
  type === 'character' && aiVisibility !== 'hidden' && state === 'active';

/** A dialog for choosing the character of a new chat. */
export function CharacterChatDialog({ novelId, onClose, onCreate }: CharacterChatDialogProps) {
  const translate = useTexts();
  const { isLoading, error } = useLoreOfNovel(novelId);
  // A list that is not there yet counts as empty. The "empty" notice therefore also waits for
  // `isLoading` and `error` to be unset.
  const characters = (useLoreByName(novelId) ?? []).filter(isEligible);
  const [search, setSearch] = useState('');
  // Only the id is kept. If the entry stops being eligible, `selected` becomes undefined and the
  // create button is disabled.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  // When this is empty but `characters` is not, the notice says that the search found nothing;
  // when both are empty, that there are no characters.
  const shownCharacters = characters.filter(({ name, aliases, tags }) =>
    isSearchMatch(search, name, ...aliases, ...tags),
  );
  // Searched in all characters, because the search field may hide the selected one.
  const selected = characters.find(({ id }) => id === selectedId);
  const [isSubmitting, setSubmitting] = useState(false);
  // Also handles Escape and clicks on the backdrop, so nothing dismisses the dialog while a chat
  // is being created.
  const close = () => isSubmitting || onClose();
  // `onCreate` has to report failure by resolving to undefined. A rejection would skip the reset
  // of `isSubmitting`, and the dialog could then no longer be closed from within.
  const create = async () => {
    if (!selected) return;
    setSubmitting(true);
    const created = await onCreate({ novelId, kind: 'character', characterLoreEntryId: selected.id });
    setSubmitting(false);
    if (created) onClose();
  };
  // `open` is constant, so the parent shows and hides the dialog by mounting it, and each mount
  // starts with an empty search and no selection.
  return (
    <Dialog open onClose={close} fullWidth maxWidth="xs" aria-labelledby="character-chat">
      <DialogTitle id="character-chat">{translate('chat.characterDialog.title')}</DialogTitle>
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}>
        <DialogContentText variant="body2">{translate('chat.characterDialog.description')}</DialogContentText>
        <SearchField
          autoFocus
          value={search}
          onChange={setSearch}
          label={translate('chat.characterDialog.searchPlaceholder_action_behavior')}
        />
        {isLoading && <LoadingIndicator />}
        {error && <Alert severity="error">{messageOf(error)}</Alert>}
        {!isLoading && !error && shownCharacters.length === 0 && (
          <Alert severity="info">
            {translate(`chat.characterDialog.${characters.length > 0 ? 'noResults' : 'empty'}`)}
          </Alert>
        )}
        <Characters characters={shownCharacters} selectedId={selectedId} onSelect={setSelectedId} />
      </DialogContent>
      <DialogActions>
        <Button disabled={isSubmitting} onClick={close}>
          {translate('ra.action.cancel')}
        </Button>
        <Button variant="contained" disabled={!selected || isSubmitting} onClick={create}>
          {translate('chat.characterDialog.create')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

interface CharactersProps {
  characters: LoreEntryOutline[];
  selectedId: string | null;
  onSelect: (id: string) => void;
}

/**
 * The second line of a row joins aliases and tags without blank entries: aliases "Red" and " "
 * with the tag "crew" give "Red • crew". If one group is empty, the bullet goes too.
 */
function Characters({ characters, selectedId, onSelect }: CharactersProps) {
  const translate = useTexts();
  // The ids are passed in the order of the rows. `selectedId` may be missing among them when the
  // search hides the selected character.
  const { list, stopOf } = useArrowKeyList(
    characters.map(({ id }) => id),
    selectedId,
  );
  return (
    <Box {...list} sx={{ maxHeight: 320, overflowY: 'auto' }}>
      <List dense disablePadding>
        {characters.map(({ id, name, aliases, tags }) => (
          <ListItemButton
            key={id}
            {...stopOf(id)}
            selected={id === selectedId}
            aria-current={id === selectedId || undefined}
            onClick={() => onSelect(id)}
          >
            <ListItemText
              primary={name?.trim() || translate('chat.characterDialog.untitled')}
              secondary={[aliases, tags]
                .map((names) => names.filter((other) => other.trim()).join(', '))
                .filter(Boolean)
                .join(' • ')}
            />
          </ListItemButton>
        ))}
      </List>
    </Box>
  );
}

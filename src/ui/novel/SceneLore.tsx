/*
 * Shows which lore entries are linked to a scene and lets the writer change these links. The chips
 * and the menu both take the entries from `useLoreOfNovel`, while the links are only ids that the
 * parent holds. A click hands an entry id to a handler of the parent, and the result comes back
 * through the props. The list in the menu is mounted only while the menu is open, so sorting and
 * grouping wait until then.
 */
import AutoStories from '@mui/icons-material/AutoStoriesOutlined';
import Check from '@mui/icons-material/Check';
import { Avatar, Chip, CircularProgress, ListItemIcon, ListSubheader, MenuItem } from '@mui/material';
import type { ReactNode } from 'react';
import type { LoreEntryOutline } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { focusAfterDeletion } from '../kit/keys/focus-after-deletion';
import { type MenuState, useMenu } from '../kit/lists/menu';
import { loreEntryTypeIcon } from './entry-type-icon';
import { useLoreByName, useLoreOfNovel } from './lore-of-novel';
import { SceneChoicesButton, SceneChoicesMenu } from './SceneChoicesMenu';

interface SceneLoreChipsProps {
  novelId: string;
  assignedEntryIds: readonly string[];
  handleDeleteEntry: (entryId: string) => void;
  children?: ReactNode;
}

/**
 * The chips come in the order of the loaded lore, not in that of `assignedEntryIds`. An id without
 * a loaded entry gets no chip, and the spinner appears only if there are ids to wait for.
 */
export function SceneLoreChips({
  novelId,
  assignedEntryIds,
  handleDeleteEntry,
  children,
}: SceneLoreChipsProps) {
  const translate = useTexts();
  const { data: entries, isLoading } = useLoreOfNovel(novelId);
  return (
    <>
      {isLoading && assignedEntryIds.length > 0 && <CircularProgress size={16} />}
      {entries
        ?.filter(({ id }) => assignedEntryIds.includes(id))
        .map(({ id, name, type }) => {
          const Icon = loreEntryTypeIcon(type);
          return (
            <Chip
              key={id}
              size="small"
              avatar={
                <Avatar>
                  <Icon sx={{ fontSize: 14 }} />
                </Avatar>
              }
              label={name || translate('search.sidebar.untitled')}
              onDelete={() => {
                // This comes before the handler, because the handler may take away the chip that
                // has the focus.
                focusAfterDeletion();
                handleDeleteEntry(id);
              }}
              sx={{ borderRadius: 2 }}
            />
          );
        })}
      {children}
    </>
  );
}

interface SceneLoreMenuProps {
  assignedEntryIds: ReadonlySet<string>;
  onAdd: (entryId: string) => void;
  onRemove: (entryId: string) => void;
  novelId: string;
}

/** The menu that links lore entries to a scene. Its text need not mention them. */
export function SceneLoreMenu(props: SceneLoreMenuProps) {
  const menu = useMenu();
  const { data: entries } = useLoreOfNovel(props.novelId);
  // Only a lore that has loaded and is empty hides the menu. While it loads, `entries` is
  // undefined and the button stays.
  if (entries?.length === 0) return null;
  return (
    <>
      <SceneChoicesButton texts="loreMenu" startIcon={<AutoStories />} {...menu.button} />
      {menu.props.open && <EntriesMenu {...props} menu={menu} />}
    </>
  );
}

type EntriesMenuProps = SceneLoreMenuProps & { menu: MenuState };

function EntriesMenu({ assignedEntryIds, onAdd, onRemove, novelId, menu }: EntriesMenuProps) {
  const translate = useTexts();
  const entries = useLoreByName(novelId);
  // Groups follow the first entry of each type in the list sorted by name: Anna (character),
  // Bridge (location), Carl (character) give character, then location. While `entries` is
  // undefined the set is empty, so the `entries!` below is not reached.
  const types = [...new Set(entries?.map(typeOf))];
  return (
    <SceneChoicesMenu {...menu.props} slotProps={{ paper: { sx: { maxHeight: 400 } } }}>
      {!entries && (
        <MenuItem disabled aria-label={translate('novels.loreMenu.loadingAria')}>
          <CircularProgress size={16} />
        </MenuItem>
      )}
      {types.flatMap((type) => [
        <ListSubheader key={type} sx={{ lineHeight: 2.4 }}>
          {translate(`novels.loreMenu.groups.${type}`, { _: type })}
        </ListSubheader>,
        ...entries!
          .filter((entry) => typeOf(entry) === type)
          .map(({ id, name }) => {
            const Icon = loreEntryTypeIcon(type);
            const label = name || translate('novels.loreMenu.untitledEntry');
            const isLinked = assignedEntryIds.has(id);
            return (
              <MenuItem
                key={id}
                selected={isLinked}
                aria-label={translate('novels.loreMenu.toggleEntryAria_action_command', { entry: label })}
                aria-checked={isLinked}
                role="menuitemcheckbox"
                onClick={() => (isLinked ? onRemove : onAdd)(id)}
              >
                <ListItemIcon>
                  <Icon fontSize="small" />
                </ListItemIcon>
                {label}
                {isLinked && <Check fontSize="small" sx={{ ml: 'auto', pl: 1 }} />}
              </MenuItem>
            );
          }),
      ])}
    </SceneChoicesMenu>
  );
}

/**
 * Grouping and filtering both use this, so an entry with an empty or missing type lands under
 * "other" instead of dropping out of the menu.
 */
const typeOf = ({ type }: LoreEntryOutline) => type || 'other';

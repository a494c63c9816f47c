/*
 * Shows a menu of the details that the open entry lacks and hands the writer's pick to the parent.
 * `missingDetails` compares the given details with the entry from `useOpenEntry`, and the result
 * decides both the items and whether everything can be added at once. A dropdown detail opens a
 * side menu, so its value is chosen while it is added; other details are added without a value.
 * Nothing is stored here: picks leave through `onAdd`, and requests for the settings through
 * `onManage`.
 */
import Add from '@mui/icons-material/Add';
import { Button, Divider, ListItemIcon, Menu, MenuItem } from '@mui/material';
import type { LoreField, LoreFieldValueContent } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { useMenu } from '../kit/lists/menu';
import { SideMenuItem } from '../kit/lists/SideMenuItem';
import { useSideMenus } from '../kit/lists/side-menus';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { detailTypeIcon } from './custom-detail-types';
import { missingDetails } from './custom-details';
import { useOpenEntry } from './entry-saving';

interface AddDetailsMenuProps {
  details: readonly LoreField[];
  /** False while the details are loading. The menu opens after that, so that its items do not move under the mouse. */
  areDetailsKnown: boolean;
  /**
   * The keys are detail ids, and null adds a detail without a value. Option `o1` of the dropdown
   * `d1` gives `{ d1: { select: { values: ['o1'] } } }`, a text detail `d2` gives `{ d2: null }`.
   * Adding all at once passes null for dropdowns too.
   */
  onAdd: (contents: Record<string, LoreFieldValueContent>) => void;
  /** Opens the settings of one detail, or of all. */
  onManage: (detailId?: string) => void;
}

/** The menu with the details that the open entry does not have yet. */
export function AddDetailsMenu({ details, areDetailsKnown, onAdd, onManage }: AddDetailsMenuProps) {
  const text = useTexts('lore.tabDetails');
  const { entry } = useOpenEntry();
  const menu = useMenu('add-details-menu');
  const sideMenus = useSideMenus(menu.props.open);
  // Worked out on every render from the current entry. If it is empty, the item that adds
  // everything is disabled, but the one for the settings remains usable.
  const missing = missingDetails(details, entry);
  return (
    <div>
      <Button
        name="add-details"
        size="small"
        variant="outlined"
        startIcon={<Add />}
        aria-label={text('addDetailsAriaLabel')}
        {...menu.button}
      >
        {text('addDetailsButton')}
      </Button>
      <Menu {...menu.props} open={menu.props.open && areDetailsKnown}>
        {missing.map((detail) =>
          detail.type === 'dropdown' ? (
            <SideMenuItem key={detail.id} sideMenus={sideMenus} label={detail.name} opensOnHover>
              {detail.selectOptions?.map(({ id, label, color }) => (
                <MenuItem
                  key={id}
                  onClick={menu.choose(() => onAdd({ [detail.id]: { select: { values: [id] } } }))}
                >
                  {color && <ColorSwatch color={color} sx={{ width: 16, height: 16, mr: 1 }} />}
                  {label}
                </MenuItem>
              ))}
              {Boolean(detail.selectOptions?.length) && <Divider />}
              <MenuItem onClick={menu.choose(() => onManage(detail.id))}>{text('manageOptions')}</MenuItem>
            </SideMenuItem>
          ) : (
            <MenuItem key={detail.id} onClick={menu.choose(() => onAdd({ [detail.id]: null }))}>
              <DetailIcon type={detail.type} />
              {detail.name}
            </MenuItem>
          ),
        )}
        {missing.length > 0 && <Divider />}
        <MenuItem
          disabled={!missing.length}
          onClick={menu.choose(() => onAdd(Object.fromEntries(missing.map(({ id }) => [id, null]))))}
        >
          {text('addAllMissingDetails')}
        </MenuItem>
        <MenuItem onClick={menu.choose(() => onManage())}>{text('manageCustomDetails')}</MenuItem>
      </Menu>
    </div>
  );
}

function DetailIcon({ type }: { type: string }) {
  // The capital letter matters: JSX would take `<icon>` for an HTML element instead of this
  // component.
  const Icon = detailTypeIcon(type);
  return (
    <ListItemIcon>
      <Icon fontSize="small" />
    </ListItemIcon>
  );
}

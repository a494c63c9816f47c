/*
 * Renders a static page in the two-column layout of the settings: a search field and a button
 * above an empty list on one side, a short explanation on the other. It takes no props, holds no
 * state and attaches no handlers, so what it shows depends on the translated texts alone.
 */
import Add from '@mui/icons-material/Add';
import { Box, Button, TextField } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { NothingHere } from '../../kit/lists/NothingHere';
import { SettingsColumns } from './SettingsColumns';

/** The tab for categories, which do not exist yet. Its controls are disabled. */
export function CategoriesTab() {
  // The keys used below are relative to this prefix.
  const text = useTexts('lore.categoriesTab');
  return (
    <SettingsColumns
      list={
        <>
          <Box sx={{ display: 'flex', gap: 1 }}>
            <TextField
              size="small"
              margin="none"
              fullWidth
              disabled
              placeholder={text('searchPlaceholder_action_behavior')}
              slotProps={{ htmlInput: { 'aria-label': text('searchAriaLabel') } }}
            />
            <Button variant="outlined" startIcon={<Add />} disabled sx={{ flexShrink: 0 }}>
              {text('newButton_category_action_command')}
            </Button>
          </Box>
          <NothingHere title={text('emptyState.title')} texts={[text('emptyState.description')]} />
        </>
      }
    >
      <NothingHere title={text('title')} texts={[text('description')]} />
    </SettingsColumns>
  );
}

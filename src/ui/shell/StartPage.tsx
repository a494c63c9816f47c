/*
 * Loads the novels, the most recently updated first, and shows their titles as plain text under a
 * heading.
 */
import { List, ListItem, ListItemText, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import { useWholeList } from './whole-list';

/**
 * Defined outside the component, so that every render passes the same object.
 */
const newestFirst = { sort: { field: 'updatedAt', order: 'DESC' } } as const;

/** The novels by name. */
export function StartPage() {
  const translate = useTranslate();
  // Until there is data, the heading stands above an empty list.
  const { data: novels = [] } = useWholeList('novels', newestFirst);
  return (
    <>
      <Typography variant="h4" component="h1" sx={{ py: 3 }}>
        {translate('system.nav.novels_title')}
      </Typography>
      <List>
        {novels.map(({ id, title }) => (
          <ListItem key={id} divider>
            <ListItemText primary={title} />
          </ListItem>
        ))}
      </List>
    </>
  );
}

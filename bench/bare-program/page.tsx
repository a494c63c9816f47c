/*
 * Draws a fixed set of controls around one live list: `ListBase` asks the data provider for the
 * novels, and `Shelf` reads them from the list context and draws a card for each. Once the cards
 * are drawn, the page requests `/shown`, at which the server prints the time and closes the
 * window.
 */
import '@fontsource-variable/roboto';
import {
  AppBar,
  Button,
  Card,
  CardActionArea,
  IconButton,
  List,
  ListItemButton,
  ListItemText,
  TextField,
  Toolbar,
  Tooltip,
  Typography,
} from '@mui/material';
import { useEffect } from 'react';
import { AdminContext, type DataProvider, ListBase, Notification, useListContext } from 'react-admin';
import { createRoot } from 'react-dom/client';

/** The least page that shows the shelf of novels with the libraries of the program. */

const dataProvider = {
  // The list calls only this method, so the cast lets the others stay absent.
  getList: async () => {
    const data = await (await fetch('/novels')).json();
    return { data, total: data.length };
  },
} as unknown as DataProvider;

function Shelf() {
  const { data = [] } = useListContext<{ id: string; title: string }>();
  const isShown = data.length > 0;
  // The dependency is a boolean, so going from 3 novels to 5 sends no second request. An empty
  // shelf sends none.
  useEffect(() => {
    // A frame callback runs before the browser paints. The timer inside it moves the request
    // behind that paint.
    if (isShown) requestAnimationFrame(() => setTimeout(() => fetch('/shown')));
  }, [isShown]);
  return data.map(({ id, title }) => (
    <Card key={id}>
      <CardActionArea>
        <Typography>{title}</Typography>
      </CardActionArea>
    </Card>
  ));
}

const names = ['Novels', 'Chats', 'Prompts', 'Models', 'Settings'];

createRoot(document.getElementById('root')!).render(
  <AdminContext dataProvider={dataProvider}>
    <AppBar position="static">
      <Toolbar>
        {names.map((name) => (
          <Tooltip key={name} title={name}>
            <IconButton>{name[0]}</IconButton>
          </Tooltip>
        ))}
      </Toolbar>
    </AppBar>
    <List>
      {names.map((name) => (
        <ListItemButton key={name}>
          <ListItemText primary={name} />
        </ListItemButton>
      ))}
    </List>
    <TextField label="Search" />
    <Button variant="contained">New novel</Button>
    <ListBase resource="novels" disableSyncWithLocation>
      <Shelf />
    </ListBase>
    <Notification />
  </AdminContext>,
);

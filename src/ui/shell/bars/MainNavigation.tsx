/*
 * Renders the links to the novels, chats and prompts as buttons. There is no state for the
 * selected one: each button compares its path with the current address and derives its icon, its
 * variant and `aria-current` from the result.
 */
import Forum from '@mui/icons-material/Forum';
import ForumOutlined from '@mui/icons-material/ForumOutlined';
import MenuBook from '@mui/icons-material/MenuBook';
import MenuBookOutlined from '@mui/icons-material/MenuBookOutlined';
import TextSnippet from '@mui/icons-material/TextSnippet';
import TextSnippetOutlined from '@mui/icons-material/TextSnippetOutlined';
import { Box, Button } from '@mui/material';
import type { ComponentType } from 'react';
import { useMatch } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { noDrag } from '../../kit/bars/WindowTitleBar';
import { useLink } from '../../kit/link';

/**
 * These are component types and not elements, since the button picks one and creates it itself.
 */
interface NavIcon {
  regular: ComponentType;
  solid: ComponentType;
}

/**
 * `text` is a translation key. It is looked up during rendering, which lets the list stay a
 * constant outside the component.
 */
const links = [
  { to: '/novels', text: 'system.nav.novels_title', icon: { regular: MenuBookOutlined, solid: MenuBook } },
  { to: '/chats', text: 'system.nav.chats_title', icon: { regular: ForumOutlined, solid: Forum } },
  {
    to: '/prompts',
    text: 'system.nav.prompts_title',
    icon: { regular: TextSnippetOutlined, solid: TextSnippet },
  },
];

export function MainNavigation() {
  const translate = useTexts();
  return (
    <Box component="nav" sx={{ display: 'flex', justifyContent: 'center', gap: 1 }}>
      {links.map(({ to, text, icon }) => (
        <MainNavButton key={to} to={to} label={translate(text)} icon={icon} />
      ))}
    </Box>
  );
}

function MainNavButton({ to, label, icon }: { to: string; label: string; icon: NavIcon }) {
  const isActive = useMatch(`${to}/*`) !== null;
  const Icon = isActive ? icon.solid : icon.regular;
  return (
    <Button
      {...useLink(to)}
      className="main-nav-button"
      variant={isActive ? 'contained' : 'text'}
      aria-current={isActive ? 'page' : undefined}
      startIcon={<Icon />}
      sx={{ ...noDrag, px: '14px', py: '6px', fontSize: 14, fontWeight: 600, whiteSpace: 'nowrap' }}
    >
      {label}
    </Button>
  );
}

/** @jsxImportSource @emotion/react */
import { useTheme } from '@mui/material/styles';
import type { ComponentProps } from 'react';
import { useFormatSettings } from './format-settings';
import { manuscriptStyles } from './manuscript-styles';

/** The page on which a text is drawn, in the novel's typography. */
export function EditorSurface(page: ComponentProps<'div'>) {
  const theme = useTheme();
  const { settings } = useFormatSettings();
  return <div {...page} css={manuscriptStyles(theme, settings)} />;
}

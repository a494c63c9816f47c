/** @jsxImportSource @emotion/react */
import { useTheme } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { useFormatSettings } from './format-settings';
import { manuscriptStyles } from './manuscript-styles';

/** The page on which a text is drawn, in the novel's typography. */
export function EditorSurface({ children }: { children: ReactNode }) {
  const theme = useTheme();
  const { settings } = useFormatSettings();
  return <div css={manuscriptStyles(theme, settings)}>{children}</div>;
}

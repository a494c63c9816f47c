/** @jsxImportSource @emotion/react */
import { useTheme } from '@mui/material/styles';
import type { ReactNode, Ref } from 'react';
import { useFormatSettings } from './format-settings';
import { manuscriptStyles } from './manuscript-styles';

interface EditorSurfaceProps {
  ref?: Ref<HTMLDivElement>;
  children?: ReactNode;
}

/** The page on which a text is drawn, in the novel's typography. */
export function EditorSurface({ ref, children }: EditorSurfaceProps) {
  const theme = useTheme();
  const { settings } = useFormatSettings();
  return (
    <div ref={ref} css={manuscriptStyles(theme, settings)}>
      {children}
    </div>
  );
}

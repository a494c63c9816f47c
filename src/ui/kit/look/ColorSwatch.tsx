import Check from '@mui/icons-material/Check';
import ButtonBase from '@mui/material/ButtonBase';
import type { SxProps, Theme } from '@mui/material/styles';
import type { MouseEvent } from 'react';
import { isLabelColor } from '#shared/records/labels';
import { useTexts } from '../../i18n/use-texts';
import { colorPalette } from './label-colors';
import { Tooltip } from './Tooltip';

interface ColorSwatchProps {
  /** The name of a label colour, or any CSS colour. */
  color: string;
  tooltip?: string;
  isChecked?: boolean;
  onClick?: (event: MouseEvent<HTMLElement>) => void;
  sx?: SxProps<Theme>;
}

export function ColorSwatch({ color, tooltip, isChecked = false, onClick, sx }: ColorSwatchProps) {
  const translate = useTexts();
  const state = isChecked ? 'swatchSelected' : 'swatchSelect';
  const swatch = (
    <ButtonBase
      aria-label={translate(`system.colorPicker.${tooltip ? state : 'swatch'}`, { name: tooltip })}
      aria-pressed={isChecked}
      // Without `onClick`, the swatch is part of a menu row, which takes the clicks and the focus.
      {...(onClick ? { onClick } : { component: 'span', tabIndex: -1 })}
      sx={[
        {
          width: 24,
          height: 24,
          flexShrink: 0,
          borderRadius: '50%',
          backgroundColor: isLabelColor(color) ? colorPalette[color].backgroundColor : color,
          color: '#ffffff',
          // The outline makes a black swatch visible on a dark page.
          boxShadow: ({ palette }) =>
            isChecked
              ? `0 0 0 2px ${palette.primary.main}`
              : `inset 0 0 0 1px ${palette.mode === 'dark' ? palette.text.secondary : palette.divider}`,
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      {isChecked && <Check sx={{ fontSize: '0.9rem' }} />}
    </ButtonBase>
  );
  return tooltip ? <Tooltip title={tooltip}>{swatch}</Tooltip> : swatch;
}

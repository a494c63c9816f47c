/*
 * Lets the user pick one label colour or clear it, from a row of swatches or from a button with a
 * menu. The outer component translates the colour names and hands them to the chosen variant.
 * Neither variant stores the choice: a pick goes out through `onChange`, with null for clearing,
 * and the mark moves only when the caller passes the new `value` back.
 */
import FormatColorReset from '@mui/icons-material/FormatColorReset';
import { Box, Divider, IconButton, ListItemIcon, Menu, MenuItem } from '@mui/material';
import type { LabelColor } from '#shared/records/labels';
import { useTexts } from '../../i18n/use-texts';
import { useMenu } from '../lists/menu';
import { ColorSwatch } from './ColorSwatch';
import { type colorOptions, colorPalette, useNamedColors } from './label-colors';
import { Tooltip } from './Tooltip';

interface ColorPickerMenuProps {
  /**
   * With null, undefined or a colour that is not in `colors`, no entry is marked.
   */
  value?: LabelColor | null;
  onChange: (color: LabelColor | null) => void;
  /**
   * If left out, the default of `useNamedColors` supplies every label colour.
   */
  colors?: typeof colorOptions;
  /** 'default' is a row of colours, 'compact' a button with a menu. */
  variant?: 'default' | 'compact';
}

export function ColorPickerMenu({ variant = 'default', colors, ...props }: ColorPickerMenuProps) {
  // Both candidates are defined at module level, so a new render keeps the mounted picker and its
  // menu state. Only a change of `variant` mounts another one.
  const Picker = variant === 'compact' ? ColorButton : ColorRow;
  return <Picker {...props} colors={useNamedColors(colors)} />;
}

type PickerProps = Omit<ColorPickerMenuProps, 'variant'> & { colors: typeof colorOptions };

function ColorRow({ value, onChange, colors }: PickerProps) {
  const text = useTexts('system.colorPicker');
  return (
    <Box
      role="group"
      aria-label={text('colorSelectorLabel_action_behavior')}
      sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}
    >
      {colors.map((color) => (
        <ColorSwatch
          key={color.value}
          color={color.value}
          tooltip={color.name}
          isChecked={color.value === value}
          onClick={() => onChange(color.value)}
        />
      ))}
      <Tooltip title={text('clearColor_action_command')}>
        <IconButton
          size="small"
          aria-label={text('clearColorSelectionLabel_action_command')}
          onClick={() => onChange(null)}
        >
          <FormatColorReset fontSize="small" />
        </IconButton>
      </Tooltip>
    </Box>
  );
}

function ColorButton({ value, onChange, colors }: PickerProps) {
  const text = useTexts('system.colorPicker');
  const menu = useMenu('color-picker-menu');
  // For 'red' this is the red entry, whose translated name goes into the button's label. For null
  // it is undefined, so the label asks for a choice and the dot is dashed.
  const current = colors.find((color) => color.value === value);
  const label = current
    ? text('changeColorCurrent_action_command', { colorName: current.name })
    : text('selectColor_action_command');
  return (
    <>
      <IconButton size="small" aria-label={label} {...menu.button}>
        <Box
          sx={[dot, current ? { backgroundColor: colorPalette[current.value].backgroundColor } : noColor]}
        />
      </IconButton>
      <Menu {...menu.props}>
        {colors.map((color) => (
          <MenuItem
            key={color.value}
            role="menuitemradio"
            aria-checked={color.value === value}
            selected={color.value === value}
            onClick={menu.choose(() => onChange(color.value))}
          >
            <ListItemIcon>
              <ColorSwatch
                color={color.value}
                isChecked={color.value === value}
                sx={{ width: 20, height: 20 }}
              />
            </ListItemIcon>
            {color.name}
          </MenuItem>
        ))}
        <Divider />
        <MenuItem onClick={menu.choose(() => onChange(null))}>
          <ListItemIcon>
            <FormatColorReset fontSize="small" />
          </ListItemIcon>
          {text('clearColor_action_command')}
        </MenuItem>
      </Menu>
    </>
  );
}

const dot = { width: 20, height: 20, borderRadius: '50%', border: 1, borderColor: 'divider' } as const;
/**
 * Stands after `dot` in the `sx` array, so its border colour replaces the divider colour while
 * size, shape and border width remain.
 */
const noColor = { borderStyle: 'dashed', borderColor: 'text.secondary' } as const;

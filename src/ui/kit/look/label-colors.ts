import { darken, getContrastRatio, lighten, type Theme } from '@mui/material/styles';
import { LABEL_COLORS, type LabelColor } from '#shared/records/labels';
import { useTexts } from '../../i18n/use-texts';

const solid: Record<LabelColor, string> = {
  purple: '#a855f7',
  orange: '#f97316',
  blue: '#3b82f6',
  green: '#22c55e',
  gray: '#6b7280',
  red: '#ef4444',
  yellow: '#eab308',
  pink: '#ec4899',
  brown: '#78350f',
  black: '#1f2937',
};

const translucent = (hex: string, opacity: number) => {
  const channels = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return `rgba(${channels.join(', ')}, ${opacity})`;
};

/** The background of labels, and the paler tint of entries and sections, for each label colour. */
export const colorPalette = Object.fromEntries(
  LABEL_COLORS.map((color) => [
    color,
    { backgroundColor: solid[color], tint: translucent(solid[color], 0.1) },
  ]),
) as Record<LabelColor, { backgroundColor: string; tint: string }>;

export const colorNames = Object.fromEntries(
  LABEL_COLORS.map((color) => [color, color[0]!.toUpperCase() + color.slice(1)]),
) as Record<LabelColor, string>;

export const colorOptions = LABEL_COLORS.map((value) => ({ name: colorNames[value], value }));

/**
 * A colour for text. It is made darker or lighter until it is readable on the page, even on a tint of the same colour.
 */
export const readableColor = (color: string, theme: Theme) => withContrast(color, theme, 5.5);

/** A colour for the stripe at the edge of a card. Without the change, black would be invisible on a dark page. */
export const stripeColor = (color: LabelColor, theme: Theme) => withContrast(solid[color], theme, 1.8);

function withContrast(color: string, { palette }: Theme, contrast: number): string {
  const change = palette.mode === 'dark' ? lighten : darken;
  let visible = color;
  while (getContrastRatio(visible, palette.background.paper) < contrast) visible = change(visible, 0.1);
  return visible;
}

export function useNamedColors(colors = colorOptions): typeof colorOptions {
  const translate = useTexts();
  return colors.map(({ name, value }) => ({
    value,
    name: translate(`system.colorPicker.names.${value}`, { _: name }),
  }));
}

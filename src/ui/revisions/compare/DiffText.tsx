/*
 * Turns the parts of a compared paragraph into plain text, `ins` and `del` elements. These carry
 * no styles themselves: `diffTextSx` goes on a surrounding box and colours them by element name.
 * `toneSx` holds the colours for both the text and other parts of the page.
 */
import VisibilityOff from '@mui/icons-material/VisibilityOff';
import { alpha, type Theme } from '@mui/material/styles';
import { useTexts } from '../../i18n/use-texts';
import type { DiffParagraph, DiffPart } from '../diff';

export type DiffTone = NonNullable<DiffPart['tone']>;

/** The colours of added and removed text. */
export const toneSx = ({ palette }: Theme) => {
  const isDark = palette.mode === 'dark';
  // Dark mode takes the light shade for the text and a stronger background, 0.2 instead of 0.08,
  // to keep the mark visible.
  const paint = ({ main, light, dark }: Theme['palette']['success']) => ({
    color: isDark ? light : dark,
    backgroundColor: alpha(main, isDark ? 0.2 : 0.08),
    border: `1px solid ${alpha(main, 0.35)}`,
  });
  return { added: paint(palette.success), removed: paint(palette.error) };
};

/** Styles for the box around the paragraphs. Styling thousands of paragraphs one by one would be slow. */
export const diffTextSx = (theme: Theme) => {
  const { added, removed } = toneSx(theme);
  // `clone` gives each line of a wrapped mark its own border, padding and corners.
  const mark = { borderRadius: '3px', padding: '0 2px', boxDecorationBreak: 'clone' };
  return {
    ...theme.typography.body1,
    '& p': { margin: '0 0 1em', whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' },
    '& ins': { ...added, ...mark, textDecoration: 'none' },
    '& del': { ...removed, ...mark, textDecoration: 'line-through' },
  };
};

const DiffText = ({ text, tone }: DiffPart) => {
  if (tone === 'added') return <ins>{text}</ins>;
  // Text without a tone is returned bare, so unchanged passages add no elements to the page.
  return tone ? <del>{text}</del> : text;
};

export const DiffParagraphText = ({ parts, isHidden }: Pick<DiffParagraph, 'parts' | 'isHidden'>) => (
  <p>
    {isHidden && <HiddenSign />}
    {parts.map((part, index) => (
      <DiffText key={index} {...part} />
    ))}
  </p>
);

function HiddenSign() {
  const translate = useTexts();
  return (
    <VisibilityOff
      titleAccess={translate('fancyEditor.collapsibleBlock.excludedFromAi')}
      fontSize="inherit"
      color="action"
      sx={{ mr: 0.75, verticalAlign: '-0.125em' }}
    />
  );
}

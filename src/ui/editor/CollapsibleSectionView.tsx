/*
 * Draws a section as a dashed, coloured frame with a title field, a button that hides it from the
 * AI, a fold button and a menu of options. What the controls set is stored in the node's
 * attributes, and the view draws what comes back from there. Two parts work differently: the title
 * field keeps its own copy of the text, and the word count is read from the document. Actions on
 * the whole section ask for its position when they run.
 */
import ExpandLess from '@mui/icons-material/ExpandLess';
import ExpandMore from '@mui/icons-material/ExpandMore';
import Visibility from '@mui/icons-material/Visibility';
import VisibilityOff from '@mui/icons-material/VisibilityOff';
import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import IconButton from '@mui/material/IconButton';
import InputBase from '@mui/material/InputBase';
import Switch from '@mui/material/Switch';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { ReactNodeViewProps } from '@tiptap/react';
import { useEffect, useMemo, useState } from 'react';
import { countWhitespaceWords, docToPlainText } from '#shared/documents/index';
import { isLabelColor } from '#shared/records/labels';
import { useTexts } from '../i18n/use-texts';
import { ColorSwatch } from '../kit/look/ColorSwatch';
import { colorPalette, readableColor, useNamedColors } from '../kit/look/label-colors';
import { shownTitle } from '../kit/records/default-names';
import { BlockContent, BlockDragHandle, BlockFrame, BlockHeader, useBlockCollapse } from './BlockFrame';
import { type BlockOption, BlockOptionsMenu } from './BlockOptionsMenu';
import { deleteBlock, dissolveBlock, enterBlock } from './block-actions';
import { SectionIcon } from './icons';

export function CollapsibleSectionView({ editor, node, getPos, updateAttributes }: ReactNodeViewProps) {
  const { title, hideFromAi, color } = node.attrs;
  const { border, background, foreground } = useSectionColors(color);
  const { isCollapsed, fold } = useBlockCollapse({ node, updateAttributes });
  const text = useTexts('fancyEditor.collapsibleBlock');
  const colors = useNamedColors();
  // The button is named after what a click will do, the caption beside it after the present state.
  // If hideFromAi is true, the button says 'includeInAi' and the caption 'excludedFromAi'.
  const aiAction = text(hideFromAi ? 'includeInAi' : 'excludeFromAi');
  // Built anew on each render, so the checked swatch follows the color attribute. The prefix in
  // the ids of the colours keeps them apart from the ids of the other options, as they all become
  // keys in one list.
  const options: BlockOption[] = [
    ...colors.map(({ name, value }) => ({
      id: `color-${value}`,
      label: name,
      icon: (
        <ColorSwatch
          color={value}
          tooltip={name}
          isChecked={value === color}
          sx={{ width: '1.3rem', height: '1.3rem' }}
        />
      ),
      action: () => updateAttributes({ color: value }),
    })),
    { id: 'divider-1', type: 'divider' },
    { id: 'dissolve', label: text('dissolveSection'), action: () => dissolveBlock(editor, getPos()) },
    {
      id: 'delete',
      label: text('deleteSection'),
      color: 'error.main',
      // The position is read on the click and not when the list is built, because edits above the
      // section may have moved it by then.
      action: () => deleteBlock(editor, getPos()),
    },
  ];
  return (
    <BlockFrame
      id={node.attrs.id}
      borderStyle="dashed"
      borderColor={border}
      backgroundColor={background}
      sx={{ marginLeft: '-0.5rem' }}
    >
      <BlockHeader
        isCollapsed={isCollapsed}
        sx={{ color: foreground, '& button, & svg, & input': { color: 'inherit' } }}
      >
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, flex: 1, minWidth: 0 }}>
          {editor.isEditable && <BlockDragHandle editor={editor} getPos={getPos} />}
          <SectionIcon fontSize="small" />
          <SectionTitle
            title={title}
            readOnly={!editor.isEditable}
            onChange={(changed) => updateAttributes({ title: changed })}
            onDone={() => enterBlock(editor, getPos())}
          />
        </Box>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.25 }}>
          <IconButton
            size="small"
            aria-label={aiAction}
            onClick={() => updateAttributes({ hideFromAi: !hideFromAi })}
          >
            {hideFromAi ? <VisibilityOff fontSize="small" /> : <Visibility fontSize="small" />}
          </IconButton>
          <Typography variant="caption" noWrap>
            {text(hideFromAi ? 'excludedFromAi' : 'includedInAi')}
          </Typography>
          <IconButton
            size="small"
            aria-expanded={!isCollapsed}
            aria-label={shownTitle('section', title) || text('untitledSection')}
            onClick={fold}
          >
            {isCollapsed ? <ExpandMore fontSize="small" /> : <ExpandLess fontSize="small" />}
          </IconButton>
          <BlockOptionsMenu
            label={text('sectionOptions')}
            items={options}
            header={<WordCountOption editor={editor} getPos={getPos} updateAttributes={updateAttributes} />}
          />
        </Box>
      </BlockHeader>
      <BlockContent isCollapsed={isCollapsed} />
    </BlockFrame>
  );
}

/**
 * Takes an unknown value, since the attribute comes from the document. Whatever is not a label
 * colour gets the neutral look: the theme's divider as border, no background and the inherited
 * text colour.
 */
function useSectionColors(color: unknown) {
  const theme = useTheme();
  const { divider } = theme.palette;
  // Gray and black get the neutral look as well. For 'black' the palette stays undefined, so the
  // border follows the theme.
  const isNeutral = color === 'gray' || color === 'black';
  // The check by isLabelColor also narrows the type, which the lookup in colorPalette needs.
  const palette = isLabelColor(color) && !isNeutral ? colorPalette[color] : undefined;
  return {
    border: palette?.backgroundColor ?? divider,
    background: palette?.tint ?? 'transparent',
    foreground: palette ? readableColor(palette.backgroundColor, theme) : 'inherit',
  };
}

interface SectionTitleProps {
  title: string;
  readOnly: boolean;
  /**
   * Gets the text of the field on every change, exactly as typed.
   */
  onChange: (title: string) => void;
  /**
   * Called on Enter, when the writer goes on from the title to the text of the section.
   */
  onDone: () => void;
}

/**
 * The name of a section. It shows typed text itself, since the document returns it a moment later, which moves the
 * caret.
 */
function SectionTitle({ title, readOnly, onChange, onDone }: SectionTitleProps) {
  const translate = useTexts();
  const [typed, setTyped] = useState(() => shownTitle('section', title));
  // Takes over a title that changed elsewhere, for example by undo. It also runs when typed text
  // comes back from the document; if that equals what is shown, React leaves the field alone.
  useEffect(() => setTyped(shownTitle('section', title)), [title]);
  return (
    <InputBase
      fullWidth
      value={typed}
      readOnly={readOnly}
      onChange={({ target }) => {
        setTyped(target.value);
        // The document has each change at once, so nothing is left to store when the field loses
        // focus.
        onChange(target.value);
      }}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        // While an input method is composing, Enter confirms the word and must not leave the
        // field. The native event is asked because React's own does not carry isComposing.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        // The browser acts on a key after the handlers have run, so Enter could otherwise still
        // take effect where onDone has put the focus.
        event.preventDefault();
        onDone();
      }}
      inputProps={{ 'aria-label': translate('fancyEditor.collapsibleBlock.sectionTitle') }}
      sx={{
        color: 'inherit',
        fontWeight: 'bold',
        fontSize: '0.75rem',
        letterSpacing: '0.05em',
        '& input': { textTransform: 'uppercase', padding: '2px 4px' },
      }}
    />
  );
}

type WordCountProps = Pick<ReactNodeViewProps, 'editor' | 'getPos' | 'updateAttributes'>;

/**
 * The word count of a section. It reads the document, because typing in the section does not render its header again.
 */
function WordCountOption({ editor, getPos, updateAttributes }: WordCountProps) {
  const translate = useTexts();
  // Null if no node starts at the position, which is why the lines below read it with optional
  // chaining.
  const section = editor.state.doc.nodeAt(getPos() ?? 0);
  // Nodes of the document are immutable, so an edit in the section gives a new node and a new
  // count, while a render with the same node skips the conversion to plain text.
  const wordCount = useMemo(() => countWhitespaceWords(docToPlainText(section?.toJSON())), [section]);
  // The attribute stores the exclusion and the switch shows the opposite, so a section without the
  // attribute is counted. Switching off writes the old value: isCounted is still true then, and
  // excludeFromWordCount becomes true.
  const isCounted = !section?.attrs.excludeFromWordCount;
  return (
    <>
      <FormControlLabel
        label={translate('fancyEditor.collapsibleBlock.includeInWordCount')}
        slotProps={{ typography: { variant: 'body2' } }}
        control={
          <Switch
            size="small"
            checked={isCounted}
            onChange={() => updateAttributes({ excludeFromWordCount: isCounted })}
          />
        }
      />
      <Typography variant="caption" component="div" color="text.secondary">
        {translate('fancyEditor.collapsibleBlock.wordsInSection', { count: wordCount })}
      </Typography>
    </>
  );
}

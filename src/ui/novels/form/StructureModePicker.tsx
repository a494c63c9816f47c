/*
 * Draws a card for each structure mode, with a title, a miniature of the hierarchy and a note on
 * what it is best for. No state is kept here: the parent passes the selected mode, and a click on
 * a card reports its mode back through `onSelect`. The miniatures are nested from the same few
 * pieces, captioned frames around chips for scenes. Texts are found through `structureModeNames`,
 * which turns a mode into the name used in the translation keys.
 */
import { Box, ButtonBase, Typography } from '@mui/material';
import { alpha } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { StructureMode } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';

interface PickerProps {
  selectedMode: StructureMode;
  /**
   * Without this handler the cards are shown but cannot be clicked, just as with `disabled`.
   */
  onSelect?: (mode: StructureMode) => void;
  disabled?: boolean;
}

/** The names of the modes in the translation keys. */
export const structureModeNames: Record<StructureMode, 'full' | 'chaptersOnly' | 'scenesOnly'> = {
  acts_chapters_scenes: 'full',
  chapters_scenes: 'chaptersOnly',
  scenes_only: 'scenesOnly',
};

/**
 * Gives the full key, so it goes with the translate function that has no prefix. For `scenes_only`
 * the key ends in `structure.scenesOnly`.
 */
const structureModeLabelKey = (mode: StructureMode) =>
  `novels.list.novelForm.structure.${structureModeNames[mode]}`;

/** Shows the three structure modes with a small drawing of each. */
export function StructureModePicker({ selectedMode, onSelect, disabled }: PickerProps) {
  const text = useTexts('novels.list.novelForm.structure.preview');
  return (
    <Box>
      <Typography variant="caption" color="text.secondary" component="p" sx={{ ...capitals, mt: 2, mb: 1 }}>
        {text('label')}
      </Typography>
      <Box
        sx={{
          display: 'grid',
          gap: 2,
          gridTemplateColumns: 'repeat(auto-fit, minmax(min(240px, 100%), 1fr))',
        }}
      >
        {StructureMode.options.map((mode) => (
          <StructureModeCard
            key={mode}
            mode={mode}
            isSelected={mode === selectedMode}
            onSelect={onSelect}
            disabled={disabled}
          />
        ))}
      </Box>
    </Box>
  );
}

/**
 * Defined below its first use, which works because the components read it while rendering, after
 * the module has been evaluated.
 */
const capitals = { textTransform: 'uppercase', letterSpacing: '0.08em', fontWeight: 600 } as const;

interface CardProps extends Omit<PickerProps, 'selectedMode'> {
  mode: StructureMode;
  isSelected: boolean;
}

function StructureModeCard({ mode, isSelected, onSelect, disabled = false }: CardProps) {
  const translate = useTexts();
  const text = useTexts('novels.list.novelForm.structure.preview');
  // An inert card still shows through its colours and `aria-pressed` whether it is the selected
  // one.
  const isInert = disabled || !onSelect;
  return (
    <ButtonBase
      aria-pressed={isSelected}
      data-structure-mode={mode}
      data-selected={isSelected}
      disabled={isInert}
      onClick={() => onSelect?.(mode)}
      sx={(theme) => {
        const selectedColor =
          theme.palette.mode === 'dark' ? theme.palette.primary.light : theme.palette.primary.main;
        // The selected card looks as if its border were two pixels wide. The second pixel is a
        // shadow, which takes no space, so the cards do not shift when the selection changes.
        return {
          display: 'flex',
          flexDirection: 'column',
          alignItems: 'stretch',
          justifyContent: 'flex-start',
          textAlign: 'left',
          gap: 1.5,
          p: 2,
          borderRadius: 2,
          border: `1px solid ${isSelected ? selectedColor : theme.palette.divider}`,
          boxShadow: isSelected ? `0 0 0 1px ${selectedColor}` : 'none',
          backgroundColor: isSelected ? alpha(selectedColor, 0.07) : 'transparent',
          transition: theme.transitions.create(['border-color', 'background-color'], { duration: 150 }),
          '&:hover': isSelected ? undefined : { backgroundColor: theme.palette.action.hover },
        };
      }}
    >
      <Typography component="span" sx={{ fontWeight: 600 }}>
        {translate(structureModeLabelKey(mode))}
      </Typography>
      <Box aria-hidden sx={{ minHeight: 124 }}>
        <Preview mode={mode} />
      </Box>
      <Typography component="span" variant="body2" color="text.secondary">
        <Box component="span" sx={{ ...capitals, fontSize: '0.7rem', display: 'block' }}>
          {text('bestForLabel')}
        </Box>
        {text(`bestFor.${structureModeNames[mode]}_novel_genitive`)}
      </Typography>
    </ButtonBase>
  );
}

/**
 * The three drawings hold five scenes each, either as 2 + 3 in two chapters or as one list of 5,
 * so the writer compares the grouping and not the amount.
 */
function Preview({ mode }: { mode: StructureMode }) {
  const text = useTexts('novels.list.novelForm.structure.preview');
  // There is no default case, so a new mode needs its own drawing here.
  switch (mode) {
    case 'acts_chapters_scenes':
      return (
        <StructurePreviewFrame caption={text('sampleAct', { index: 1 })}>
          <TwoChapters />
        </StructurePreviewFrame>
      );
    case 'chapters_scenes':
      return <TwoChapters />;
    case 'scenes_only':
      return (
        <StructurePreviewFrame caption={text('sceneList')}>
          <Scenes count={5} />
        </StructurePreviewFrame>
      );
  }
}

/**
 * The numbers 2 and 3 are the scenes in each chapter and also serve as keys, so they have to
 * differ. The captions count from the index: the chapter with 2 scenes is number 1, the one with 3
 * is number 2.
 */
function TwoChapters() {
  const text = useTexts('novels.list.novelForm.structure.preview');
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', alignItems: 'start', gap: 0.75 }}>
      {[2, 3].map((scenes, index) => (
        <StructurePreviewFrame key={scenes} caption={text('sampleChapter', { index: index + 1 })}>
          <Scenes count={scenes} />
        </StructurePreviewFrame>
      ))}
    </Box>
  );
}

/**
 * The chips share one label and are not reordered, so the index is enough as a key.
 */
function Scenes({ count }: { count: number }) {
  const label = useTexts('novels.list.novelForm.structure.preview')('sampleScene');
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 0.5 }}>
      {Array.from({ length: count }, (_, index) => (
        <StructurePreviewChip key={index} label={label} />
      ))}
    </Box>
  );
}

function StructurePreviewFrame({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <Box
      sx={{
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
        p: 0.75,
        backgroundColor: 'background.paper',
      }}
    >
      <Typography
        component="span"
        sx={{ display: 'block', fontSize: '0.68rem', mb: 0.5 }}
        color="text.secondary"
      >
        {caption}
      </Typography>
      {children}
    </Box>
  );
}

/**
 * `fontFamily` and `action.selected` are names of theme values that `sx` looks up, so the chip
 * follows the theme.
 */
function StructurePreviewChip({ label }: { label: string }) {
  return (
    <Box
      component="span"
      sx={{
        ...capitals,
        display: 'block',
        fontFamily: 'fontFamily',
        px: 0.75,
        py: 0.25,
        borderRadius: 0.5,
        fontSize: '0.58rem',
        backgroundColor: 'action.selected',
      }}
    >
      {label}
    </Box>
  );
}

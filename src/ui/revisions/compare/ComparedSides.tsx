/*
 * Lays out a finished comparison in two columns, with a heading for each side and then the
 * chapters with their scenes. Chapters enter through a growing list, and each one filters its
 * scenes by the badge that `badgeOf` gives them. The same badge decides the chip, the tint and
 * whether a card shows its text or a note that this side has none. Both cards of a scene work from
 * the same block, so they cannot disagree about what changed.
 */
import { Box, Chip, Paper, Typography } from '@mui/material';
import { alpha, type Theme } from '@mui/material/styles';
import { memo } from 'react';
import { useLocaleState } from 'react-admin';
import type { RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../../i18n/use-texts';
import { useGrowingList } from '../../kit/lists/growing-list';
import { formatDateTime } from '../dates';
import type { DiffParagraph } from '../diff';
import { useRevisionLabel } from '../revision-label';
import type { DiffChapterGroup, DiffSceneBlock } from './comparison';
import { DiffParagraphText, diffTextSx } from './DiffText';
import type { ComparedRevisions } from './read-comparison';

interface ComparedSidesProps {
  compared: ComparedRevisions;
  history: RevisionEntry[];
  /**
   * Null stands for the draft.
   */
  rightId: string | null;
  showsAll: boolean;
}

/** Both texts side by side, scene by scene: the older one on the left. */
export function ComparedSides({ compared, history, rightId, showsAll }: ComparedSidesProps) {
  const text = useTexts('novels.diffMock');
  const [locale] = useLocaleState();
  const optionOf = useRevisionLabel();
  // A null id matches no entry. `right` is then undefined, and the right heading names the draft
  // with its date.
  const right = history.find(({ id }) => id === rightId);
  const draftDate = formatDateTime(compared.comparisonDate, locale) ?? '—';
  // The chapters are drawn one after another, because drawing a whole novel twice takes long.
  const groups = useGrowingList(compared.comparison.groups, 1);
  return (
    <Box sx={{ containerType: 'inline-size' }}>
      <Box sx={sidesSx}>
        <DiffPaneHeader
          title={text('panes.revision')}
          subtitle={optionOf(compared.left)}
          badge={text('panes.badgeRevision')}
        />
        <DiffPaneHeader
          title={text(right ? 'panes.revision' : 'panes.current')}
          subtitle={right ? optionOf(right) : text('controls.currentOption', { date: draftDate })}
          badge={right ? undefined : text('panes.badgeCurrent')}
        />
      </Box>
      {groups.map((group) => (
        <ChapterGroup key={group.id} group={group} showsAll={showsAll} />
      ))}
    </Box>
  );
}

/**
 * Shared by the headings and every scene, so that their columns line up. The container query
 * measures the box around them and not the window, so a narrow panel on a wide screen also gets a
 * single column.
 */
const sidesSx = {
  display: 'grid',
  gridTemplateColumns: '1fr 1fr',
  gap: 2,
  mb: 2,
  '@container (max-width: 640px)': { gridTemplateColumns: '1fr' },
};

function DiffPaneHeader({ title, subtitle, badge }: { title: string; subtitle: string; badge?: string }) {
  return (
    <Paper variant="outlined" sx={{ display: 'flex', alignItems: 'center', gap: 1, px: 2, py: 1.5 }}>
      <Box sx={{ flexGrow: 1 }}>
        <Typography variant="subtitle1" component="h2" sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        <Typography variant="body2" color="text.secondary">
          {subtitle}
        </Typography>
      </Box>
      {badge && <Chip size="small" label={badge} />}
    </Paper>
  );
}

/**
 * Maps a tone to the palette name, which the chips, borders and tints all use.
 */
const toneColors = { added: 'success', removed: 'error' } as const;
type ChangeTone = keyof typeof toneColors;

/**
 * Returns a function of the theme, a form that `sx` accepts inside an array. Without a tone it
 * adds no styles.
 */
const tintSx = (tone: ChangeTone | undefined) => (theme: Theme) =>
  tone ? { backgroundColor: alpha(theme.palette[toneColors[tone]].main, 0.03) } : {};

function ChapterGroup({ group, showsAll }: { group: DiffChapterGroup; showsAll: boolean }) {
  const translate = useTexts();
  const { title, tone, blocks } = group;
  // With `showsAll` off, only scenes with a badge other than 'unchanged' remain.
  const shownBlocks = blocks.filter((block) => showsAll || badgeOf(block) !== 'unchanged');
  // A chapter without any scene to show loses its heading too, even when `showsAll` is on.
  if (!shownBlocks.length) return null;
  return (
    <section aria-label={title}>
      <Box
        sx={[
          { display: 'flex', alignItems: 'center', gap: 1, px: 2, py: 1, mb: 1, borderRadius: 1 },
          tintSx(tone),
        ]}
      >
        <Typography variant="subtitle1" component="h3" sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        {tone && (
          <Chip
            size="small"
            color={toneColors[tone]}
            label={translate(`novels.diffMock.chapterBadges.${tone}`)}
          />
        )}
      </Box>
      {shownBlocks.map((block) => (
        <SceneBlock key={block.id} block={block} />
      ))}
    </section>
  );
}

/** A scene on one side only is a change, even when it is empty. */
function badgeOf({ left, right, changed, tone }: DiffSceneBlock) {
  // The paragraphs are checked before the tone. None on the left and three on the right give
  // 'added'. When both sides are empty, neither check applies and the tone decides, so an empty
  // new scene can still be 'added'. Without a tone, `changed` chooses between 'edited' and
  // 'unchanged'.
  if (!left.length && right.length) return 'added';
  if (left.length && !right.length) return 'removed';
  return tone ?? (changed ? 'edited' : 'unchanged');
}

/**
 * `memo` keeps scenes from being drawn again when only the filter changes, as their blocks stay
 * the same objects. The browser skips the layout of scenes far outside the view and reserves 800px
 * for each until it has been drawn once, after which it uses the remembered height.
 */
const SceneBlock = memo(function SceneBlock({ block }: { block: DiffSceneBlock }) {
  return (
    <Box sx={[sidesSx, { contentVisibility: 'auto', containIntrinsicSize: 'auto 800px' }]}>
      <DiffBlockCard block={block} side="left" />
      <DiffBlockCard block={block} side="right" />
    </Box>
  );
});

function DiffBlockCard({ block, side }: { block: DiffSceneBlock; side: 'left' | 'right' }) {
  const translate = useTexts();
  const badge = badgeOf(block);
  // Only scenes that are on one side get a border colour and a tint. Edited ones show their
  // changes in the text itself.
  const tone = badge === 'added' || badge === 'removed' ? badge : undefined;
  return (
    <Paper
      variant="outlined"
      component="article"
      sx={[{ p: 2, ...(tone && { borderColor: `${toneColors[tone]}.main` }) }, tintSx(tone)]}
    >
      <Box sx={{ display: 'flex', alignItems: 'flex-start', gap: 1, mb: 1.5 }}>
        <Box sx={{ flexGrow: 1 }}>
          <Typography variant="subtitle2" component="h4">
            {block.title}
          </Typography>
          {block.subtitle && (
            <Typography variant="body2" color="text.secondary">
              {block.subtitle}
            </Typography>
          )}
        </Box>
        <Chip
          size="small"
          variant={block.changed ? 'outlined' : 'filled'}
          label={translate(`novels.diffMock.badges.${badge}`)}
        />
      </Box>
      {badge === (side === 'left' ? 'added' : 'removed') ? (
        <NoText badge={badge} />
      ) : (
        <SideText paragraphs={block[side]} />
      )}
    </Paper>
  );
}

/**
 * The styles sit on this one box and reach the paragraphs through selectors, so the paragraphs
 * must stay inside it.
 */
const SideText = ({ paragraphs }: { paragraphs: DiffParagraph[] }) => (
  <Box sx={diffTextSx}>
    {paragraphs.map(({ id, parts, isHidden }) => (
      <DiffParagraphText key={id} parts={parts} isHidden={isHidden} />
    ))}
  </Box>
);

/**
 * Fills the card on the side that lacks the scene: the left one for 'added', the right one for
 * 'removed'. The pair keeps its two columns that way.
 */
function NoText({ badge }: { badge: ChangeTone }) {
  const translate = useTexts();
  return (
    <Typography
      variant="body2"
      color="text.secondary"
      sx={{ p: 2, border: '1px dashed', borderColor: 'divider', borderRadius: 1 }}
    >
      {translate(`novels.diffMock.empty.${badge}`)}
    </Typography>
  );
}

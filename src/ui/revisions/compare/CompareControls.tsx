/*
 * Draws the controls above a comparison: menus for the left revision, the right side and the
 * scope, then the totals, a filter and a legend. The selection is not kept here. It arrives
 * through the props, and each change goes back through `choice` or `onShowAll`, after which the
 * new props redraw the menus. The only state of its own is in the menus, which track whether they
 * are open so that loading older revisions does not close them.
 */
import { Box, FormLabel, MenuItem, Paper, TextField, Typography } from '@mui/material';
import { type ReactNode, useRef, useState } from 'react';
import { useLocaleState } from 'react-admin';
import type { RevisionEntry } from '#shared/records/revisions';
import { useTexts } from '../../i18n/use-texts';
import { ChoiceButtons } from '../../kit/fields/ChoiceButtons';
import { formatDateTime, formatTimeBetween } from '../dates';
import { useRevisionLabel } from '../revision-label';
import { type DiffTone, toneSx } from './DiffText';
import type { ComparedRevisions } from './read-comparison';
import type { DiffScopeOption } from './scope-options';
import type { useCompareChoice } from './use-compare-choice';

interface CompareControlsProps {
  history: RevisionEntry[];
  /** Loads older revisions into `history`. Null when all are loaded. */
  showOlder: (() => void) | null;
  /**
   * Undefined while there is no comparison. The word and section totals then read 0, and no
   * revision is marked as current.
   */
  compared: ComparedRevisions | undefined;
  choice: ReturnType<typeof useCompareChoice>;
  scopes: DiffScopeOption[];
  /**
   * Has to be one of `scopes`, because its id is the selected value of the scope menu.
   */
  scope: DiffScopeOption;
  showsAll: boolean;
  onShowAll: (showsAll: boolean) => void;
}

/** The choice of the two revisions and of the scope, with a summary of the differences. */
export function CompareControls(props: CompareControlsProps) {
  return (
    <Paper variant="outlined" sx={{ p: 2.5, display: 'flex', flexDirection: 'column', gap: 2.5 }}>
      <Choices {...props} />
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'flex-end', columnGap: 4, rowGap: 2 }}>
        <Summary {...props} />
        <Filter {...props} />
        <Legend />
      </Box>
    </Paper>
  );
}

function Choices({ history, showOlder, compared, choice, scopes, scope }: CompareControlsProps) {
  const text = useTexts('novels.diffMock');
  const [locale] = useLocaleState();
  const optionOf = useRevisionLabel();
  // Relies on `history` having the newest revision first. Only that entry can be current, and only
  // when the comparison has found it so.
  const isCurrent = ({ id }: RevisionEntry) => id === history[0]?.id && compared?.isNewestCurrent;
  /** The newest revision may equal the draft. On the left it cannot be chosen then, as there is nothing to compare. */
  const optionsFor = (side: 'left' | 'right') =>
    history.map((entry) => (
      <MenuItem key={entry.id} value={entry.id} disabled={side === 'left' && isCurrent(entry)}>
        {optionOf(entry)}
        {isCurrent(entry) && ` (${text('controls.revisionCurrent')})`}
      </MenuItem>
    ));
  const draftDate = formatDateTime(compared?.draftDate, locale);
  // While nothing is chosen on the left, the menu shows the revision that the comparison used, or
  // stays empty without one. On the right a null id means the draft. Menu values are strings, so
  // null becomes 'draft' on the way in and 'draft' becomes null again on the way out.
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 2, '& > *': { flex: '1 1 340px' } }}>
      <Choice
        label={text('controls.revisionLabel')}
        value={choice.leftId ?? compared?.left.id ?? ''}
        onChange={choice.chooseLeft}
        showMore={showOlder}
        isDisabled={history.length === 0}
      >
        {optionsFor('left')}
      </Choice>
      <Choice
        label={text('controls.currentLabel')}
        value={choice.rightId ?? 'draft'}
        onChange={(id) => choice.chooseRight(id === 'draft' ? null : id)}
        showMore={showOlder}
      >
        {[
          <MenuItem key="draft" value="draft">
            {text('controls.currentOption', { date: draftDate ?? '—' })}
          </MenuItem>,
          ...optionsFor('right'),
        ]}
      </Choice>
      <Choice label={text('controls.scopeLabel')} value={scope.id} onChange={choice.chooseScope}>
        {scopes.map(({ id, label, level }) => (
          // The names of scenes differ only at their ends.
          <MenuItem
            key={id}
            value={id}
            sx={{ pl: 2 + 2 * level, whiteSpace: 'normal', overflowWrap: 'anywhere' }}
          >
            {label}
          </MenuItem>
        ))}
      </Choice>
    </Box>
  );
}

interface ChoiceProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** Loads more options. It is offered as the last option, and the menu stays open. */
  showMore?: (() => void) | null;
  isDisabled?: boolean;
  /**
   * Menu items or arrays of them. A MUI select does not accept a fragment as a child, which is why
   * the right side passes an array.
   */
  children: ReactNode;
}

/**
 * The value of the extra option that loads more. No real option may have this id, because choosing
 * it is never reported to `onChange`.
 */
const more = 'more';

function Choice({ label, value, onChange, showMore, isDisabled, children }: ChoiceProps) {
  const text = useTexts('novels.diffMock');
  const [isOpen, setOpen] = useState(false);
  // A ref and not state, because `onClose` reads it within the same click that sets it, before a
  // new render could deliver a changed state.
  const asksForMore = useRef(false);
  return (
    <TextField
      select
      margin="none"
      label={label}
      value={value}
      disabled={isDisabled}
      onChange={({ target }) => {
        // The select reports the extra option like any other. Without this check 'more' would be
        // taken for the id of a revision.
        if (target.value !== more) onChange(target.value);
      }}
      slotProps={{
        select: {
          open: isOpen,
          onOpen: () => setOpen(true),
          // For a click on an option MUI calls the item's `onClick`, then `onChange`, then
          // `onClose`. After the extra option the ref is true, so the menu stays open. Resetting
          // it lets the next close work, and an ordinary choice finds false and closes at once.
          onClose() {
            setOpen(asksForMore.current);
            asksForMore.current = false;
          },
        },
      }}
    >
      {children}
      {showMore && (
        <MenuItem
          value={more}
          onClick={({ currentTarget }) => {
            // There is always an option above to take the focus: the right menu begins with the
            // draft, and the left one is disabled while the history is empty.
            asksForMore.current = true;
            // The focus moves to the option above, so that the next arrow key leads to the first of the new ones.
            (currentTarget.previousElementSibling as HTMLElement).focus();
            // Comes after the move of the focus, because this item disappears once `showMore` is
            // null and would take the focus with it.
            showMore();
          }}
        >
          {text('controls.showOlder')}
        </MenuItem>
      )}
    </TextField>
  );
}

function Summary({ compared }: CompareControlsProps) {
  const text = useTexts('novels.diffMock');
  const [locale] = useLocaleState();
  // The empty object lets the fields be read before there is a comparison. Each of them is then
  // undefined.
  const { comparison, left, comparisonDate } = compared ?? {};
  const gap = formatTimeBetween(left?.createdAt, comparisonDate, locale);
  // The default covers a missing number. In English, 1234 added words give '+1,234', and no
  // comparison gives '+0'.
  const count = (sign: string, number = 0) => `${sign}${number.toLocaleString(locale)}`;
  return (
    <Box component="dl" sx={{ display: 'flex', flexWrap: 'wrap', gap: 4, m: 0, flexGrow: 1 }}>
      <DiffSummaryStat name={text('summary.wordsAdded')} tone="added">
        {count('+', comparison?.wordsAdded)}
      </DiffSummaryStat>
      <DiffSummaryStat name={text('summary.wordsRemoved')} tone="removed">
        {count('-', comparison?.wordsRemoved)}
      </DiffSummaryStat>
      <DiffSummaryStat name={text('summary.sectionsEdited')}>
        {count('', comparison?.sectionsEdited)}
      </DiffSummaryStat>
      <DiffSummaryStat name={text('summary.timeGap')}>{gap || '—'}</DiffSummaryStat>
    </Box>
  );
}

/**
 * Without a tone the colour is undefined, and the number keeps the normal text colour.
 */
function DiffSummaryStat({ name, tone, children }: { name: string; tone?: DiffTone; children: ReactNode }) {
  return (
    <div>
      <Typography component="dt" variant="caption" color="text.secondary">
        {name}
      </Typography>
      <Typography
        component="dd"
        sx={(theme) => ({ m: 0, fontWeight: 700, color: tone && toneSx(theme)[tone].color })}
      >
        {children}
      </Typography>
    </div>
  );
}

/**
 * Translates between the boolean of the props and the two option names, which also serve as text
 * keys.
 */
function Filter({ showsAll, onShowAll }: CompareControlsProps) {
  const text = useTexts('novels.diffMock');
  return (
    <Box>
      <FormLabel sx={{ mb: 0.5 }}>{text('controls.filterLabel')}</FormLabel>
      <ChoiceButtons
        options={['filterAll', 'filterChanges']}
        labelOf={(option) => text(`controls.${option}`)}
        value={showsAll ? 'filterAll' : 'filterChanges'}
        onChange={(chosen) => onShowAll(chosen === 'filterAll')}
        aria-label={text('controls.filterLabel')}
      />
    </Box>
  );
}

function Legend() {
  const text = useTexts('novels.diffMock');
  return (
    <Box>
      <DiffLegendItem tone="added">{text('legend.added')}</DiffLegendItem>
      <DiffLegendItem tone="removed">{text('legend.removed')}</DiffLegendItem>
    </Box>
  );
}

/**
 * Uses the same `toneSx` as the marks in the text, so the legend follows any change of their
 * colours. The swatch is hidden from screen readers, as the words beside it carry the meaning.
 */
const DiffLegendItem = ({ tone, children }: { tone: DiffTone; children: ReactNode }) => (
  <Typography variant="caption" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
    <Box
      component="span"
      aria-hidden
      sx={(theme) => ({ ...toneSx(theme)[tone], width: 18, height: 18, borderRadius: 0.5 })}
    />
    {children}
  </Typography>
);

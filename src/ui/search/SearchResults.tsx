/*
 * Lists the hits of a search in groups for lore, notes and chats, as rows for the mouse and the
 * arrow keys. The list hook receives the keys of all hits as one flat list and gives back the
 * props for the list and for each row. The selection is not kept here: the parent passes the
 * selected key, and a click reports the key of its row. A row shows the type, title and number of
 * occurrences, and its excerpts with the matches marked.
 */
import { Box, ButtonBase, Chip, Stack, Typography } from '@mui/material';
import { alpha, type Theme } from '@mui/material/styles';
import { Fragment } from 'react';
import type { EntitySearchHit, EntitySearchResult, SearchExcerpt } from '#shared/records/search';
import { useTexts } from '../i18n/use-texts';
import { type ListStop, useArrowKeyList } from '../kit/lists/arrow-key-list';
import { listCardSx } from '../kit/lists/list-card';
import { useBranchLabel } from './branch-label';
import { hitsOf, searchResultKey } from './use-search';

interface SearchResultsProps {
  results: EntitySearchResult;
  selectedKey: string | null;
  onSelect: (key: string) => void;
}

export function SearchResults({ results, selectedKey, onSelect }: SearchResultsProps) {
  // `hitsOf` puts lore first, then notes, then chats, and the groups below are rendered in the
  // same order. Change both together, or the order for the keyboard will differ from the one on
  // the screen.
  const { list, stopOf } = useArrowKeyList(hitsOf(results).map(searchResultKey), selectedKey);
  return (
    <Stack spacing={2} {...list}>
      {(['lore', 'notes', 'chats'] as const).map((kind) => (
        <SearchResultGroup key={kind} kind={kind} hits={results[kind]}>
          {(hit) => {
            // This one key marks the selected row, is reported on a click and finds the row's
            // stop. It must come from the same function as the keys given to `useArrowKeyList`.
            const key = searchResultKey(hit);
            return (
              <SearchResultRow
                key={key}
                hit={hit}
                isSelected={key === selectedKey}
                onSelect={() => onSelect(key)}
                stop={stopOf(key)}
              />
            );
          }}
        </SearchResultGroup>
      ))}
    </Stack>
  );
}

interface SearchResultGroupProps {
  kind: keyof EntitySearchResult;
  hits: EntitySearchHit[];
  /**
   * Passed straight to `hits.map`, so the element it returns must carry its own React key.
   */
  children: (hit: EntitySearchHit) => React.ReactNode;
}

function SearchResultGroup({ kind, hits, children }: SearchResultGroupProps) {
  const translate = useTexts();
  const title = translate(`search.sidebar.groups.${kind}`);
  // Hooks have to stay above this return. A group can be empty in one search and filled in the
  // next, and React needs the same hooks in both renders.
  if (hits.length === 0) return null;
  return (
    <Box component="section" aria-label={title}>
      <Typography variant="subtitle2" component="h2" color="text.secondary" sx={{ mb: 1 }}>
        {title}
      </Typography>
      <Stack spacing={1}>{hits.map(children)}</Stack>
    </Box>
  );
}

interface SearchResultRowProps {
  hit: EntitySearchHit;
  isSelected: boolean;
  onSelect: () => void;
  stop: ListStop;
}

/**
 * The row is a button, in which block elements and headings are not valid HTML. Its parts are
 * therefore spans, set to `block` or `flex` where they need a line of their own. `stop` is spread
 * first, so the props after it win if both set the same one.
 */
function SearchResultRow({ hit, isSelected, onSelect, stop }: SearchResultRowProps) {
  const branchLabel = useBranchLabel();
  const text = useTexts('search.sidebar');
  return (
    <ButtonBase
      {...stop}
      aria-current={isSelected || undefined}
      onClick={onSelect}
      sx={listCardSx(isSelected)}
    >
      <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Typography component="span" variant="caption" sx={{ fontWeight: 700 }}>
          {text(`entity.${hit.entityType}`)}
        </Typography>
        {hit.entityType === 'chat' && (
          <Chip component="span" size="small" label={branchLabel(hit.branchLabel)} />
        )}
        <Typography component="span" variant="caption" color="text.secondary" sx={{ ml: 'auto' }}>
          {text('occurrences', { count: hit.occurrenceCount })}
        </Typography>
      </Box>
      <Typography component="span" variant="subtitle2" sx={{ display: 'block' }}>
        {hit.title.trim() || text('untitled')}
      </Typography>
      {hit.snippets.map((snippet, index) => (
        <Typography key={index} component="span" variant="body2" color="text.secondary" sx={snippetSx}>
          <HighlightedSnippet {...snippet} />
        </Typography>
      ))}
    </ButtonBase>
  );
}

/**
 * A function of the theme, because `alpha` needs a real colour and cannot work with a palette path
 * such as `text.primary`.
 */
const snippetSx = ({ palette }: Theme) => ({
  display: 'block',
  mt: 0.5,
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  '& mark': {
    color: 'text.primary',
    backgroundColor: alpha(palette.warning.light, 0.4),
    borderRadius: '2px',
  },
});

/**
 * Cuts the text into plain and marked pieces; `to` is exclusive. For "the red fox" with the range
 * 4 to 7, the pieces are "the ", the marked "red" and " fox". Without ranges, the whole text comes
 * out plain. Ranges must not overlap, or the shared part would appear twice, and each needs its
 * own `from`, which is the React key.
 */
function HighlightedSnippet({ text, highlightRanges }: SearchExcerpt) {
  // `toSorted` makes a new array, so the hit that came in as a prop keeps its own order.
  const ranges = highlightRanges.toSorted((one, other) => one.from - other.from);
  return (
    <>
      {ranges.map(({ from, to }, index) => (
        <Fragment key={from}>
          {text.slice(ranges[index - 1]?.to ?? 0, from)}
          <mark>{text.slice(from, to)}</mark>
        </Fragment>
      ))}
      {text.slice(ranges.at(-1)?.to ?? 0)}
    </>
  );
}

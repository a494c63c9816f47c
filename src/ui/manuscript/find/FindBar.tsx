/*
 * Renders the controls of the search and keeps no state of its own. Buttons and switches call
 * methods of the shared `NovelSearch`, which replaces its state and notifies its subscribers;
 * `useNovelSearch` then renders the parts here again with the new query, matches and options. The
 * summaries option also depends on the outline sidebar and is switched off when that is closed.
 */
import Close from '@mui/icons-material/Close';
import EditOutlined from '@mui/icons-material/EditOutlined';
import KeyboardArrowDown from '@mui/icons-material/KeyboardArrowDown';
import KeyboardArrowUp from '@mui/icons-material/KeyboardArrowUp';
import NotesOutlined from '@mui/icons-material/NotesOutlined';
import { Box, Typography } from '@mui/material';
import { useEffect } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { FindButton, FindField, FindOption, FindSurface } from '../../kit/find/FindControls';
import { useOutlineSidebar } from '../outline-preference';
import { useNovelSearch } from './NovelSearchProvider';

/** The controls of the search in the manuscript. They replace the toolbar. */
export function FindBar() {
  const text = useTexts('editor.novelEditor.appBar.search');
  // Stepping needs two matches: with one, `step` would come back to it, as (0 + 1 + 1) % 1 is 0. A
  // total from the index enables neither stepping nor writing, because it brings no matches to go
  // to.
  const { search, matches, activeMatch } = useNovelSearch();
  // The methods of `search` can be passed as handlers without a wrapper because they are arrow
  // functions, which keep their `this`.
  return (
    <FindSurface
      search={search}
      sx={{ display: 'flex', flexGrow: 1, flexWrap: 'wrap', columnGap: 0.5, minWidth: 0 }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, flex: '1 1 240px' }}>
        <QueryField />
        <Options />
      </Box>
      {/* In a narrow window, this is a second row. */}
      <Box sx={{ display: 'flex', alignItems: 'center', ml: 'auto' }}>
        <Results />
        <FindButton
          label={text('previous')}
          testId="novel-search-previous"
          disabled={matches.length <= 1}
          onClick={search.goToPreviousMatch}
        >
          <KeyboardArrowUp />
        </FindButton>
        <FindButton
          label={text('next')}
          testId="novel-search-next"
          disabled={matches.length <= 1}
          onClick={search.goToNextMatch}
        >
          <KeyboardArrowDown />
        </FindButton>
        <FindButton
          label={text('write')}
          testId="novel-search-write"
          disabled={!activeMatch}
          onClick={search.writeAtMatch}
        >
          <EditOutlined />
        </FindButton>
        <FindButton
          label={text('close_action_command')}
          testId="novel-search-close"
          onClick={search.closeSearch}
        >
          <Close />
        </FindButton>
      </Box>
    </FindSurface>
  );
}

function QueryField() {
  const text = useTexts('editor.novelEditor.appBar.search');
  // The key grows with every `openSearch`, even if the search is already open, so the shortcut can
  // bring the focus back to the field.
  const { search, query, searchInputFocusKey } = useNovelSearch();
  return (
    <FindField
      search={search}
      query={query}
      focusKey={searchInputFocusKey}
      placeholder={text('placeholder')}
      label={text('inputAria_action')}
      testId="novel-search-input"
    />
  );
}

function Options() {
  const text = useTexts('editor.novelEditor.appBar.search');
  const { isOutlineSidebarOpen } = useOutlineSidebar();
  const { search, caseSensitive, wholeWord, searchSummaries } = useNovelSearch();
  const areSummariesHidden = searchSummaries && !isOutlineSidebarOpen;
  // Without this, the option would stay on while its switch is disabled. Closing the search keeps
  // the options, so this also covers a sidebar that was closed between two searches. It runs once
  // per change, since `searchSummaries` is false afterwards.
  useEffect(() => {
    if (areSummariesHidden) search.setOptions({ searchSummaries: false });
  }, [search, areSummariesHidden]);
  return (
    <>
      <FindOption
        label={text('caseSensitive_action_behavior')}
        help={text('caseSensitiveHelp')}
        testId="novel-search-case-toggle"
        isOn={caseSensitive}
        onToggle={() => search.setOptions({ caseSensitive: !caseSensitive })}
      >
        Aa
      </FindOption>
      <FindOption
        label={text('wholeWord_action_behavior')}
        help={text('wholeWordHelp')}
        testId="novel-search-whole-word-toggle"
        isOn={wholeWord}
        onToggle={() => search.setOptions({ wholeWord: !wholeWord })}
      >
        <Box component="span" sx={{ borderBottom: 2, lineHeight: 1.2, px: '1px' }}>
          ab
        </Box>
      </FindOption>
      <FindOption
        label={text('summaries_action_behavior')}
        help={isOutlineSidebarOpen ? text('summaries_action_behavior') : text('summariesUnavailableHelp')}
        testId="novel-search-summary-toggle"
        isOn={searchSummaries}
        disabled={!isOutlineSidebarOpen}
        onToggle={() => search.setOptions({ searchSummaries: !searchSummaries })}
      >
        <NotesOutlined fontSize="small" />
      </FindOption>
    </>
  );
}

function Results() {
  const text = useTexts('editor.novelEditor.appBar.search');
  const { query, matches, activeMatch, indexedTotal } = useNovelSearch();
  // `indexedTotal` counts only while there are no matches on the page. `show` resets it to 0 at
  // each search.
  const total = matches.length || indexedTotal;
  // Counts from 1: the third of 12 matches gives 3. With 0, the text shows the total alone.
  const current = activeMatch ? matches.indexOf(activeMatch) + 1 : 0;
  // A blank query comes first, or it would be reported as having no results. After a key, the
  // numbers belong to the former query until the delayed search has run.
  const result = () => {
    if (!query.trim()) return '';
    if (!total) return text('resultsNone');
    return current ? text('resultsActive', { current, total }) : text('resultsTotal', { total });
  };
  return (
    <Typography
      variant="body2"
      role="status"
      data-testid="novel-search-results"
      sx={{ minWidth: 110, textAlign: 'center', color: 'text.secondary', fontVariantNumeric: 'tabular-nums' }}
    >
      {result()}
    </Typography>
  );
}

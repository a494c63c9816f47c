/*
 * Draws the controls of a chat search and the text that counts its matches. Neither component here
 * keeps state of its own: both read it through `useChatSearch` and render again when the search
 * emits a change. The option switches and buttons call methods of the same `ChatSearch`, and the
 * result comes back as its next state. Both need a `ChatSearchProvider` above them.
 */
import Close from '@mui/icons-material/Close';
import KeyboardArrowDown from '@mui/icons-material/KeyboardArrowDown';
import KeyboardArrowUp from '@mui/icons-material/KeyboardArrowUp';
import { Box, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { FindButton, FindField, FindOption, FindSurface } from '../../kit/find/FindControls';
import { useChatSearch } from './ChatSearchProvider';

/** The search bar above the messages of a chat. */
export function ChatSearchBar() {
  const text = useTexts('chat.search');
  const { search, isOpen, query, matches, caseSensitive, wholeWord, focusKey } = useChatSearch();
  // This return has to stay below the hooks, because React expects the same hooks on each render,
  // whether the bar is open or closed.
  if (!isOpen) return null;
  // With a single match, both arrows would lead back to it. With none, they have no target.
  const hasNoOtherMatch = matches.length <= 1;
  return (
    <FindSurface search={search} sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 0.5 }}>
      <FindField
        {...{ search, query, focusKey }}
        placeholder={text('placeholder')}
        label={text('inputAria')}
      />
      <FindOption
        label={text('caseSensitive_action_behavior')}
        help={text('caseSensitiveHelp')}
        isOn={caseSensitive}
        onToggle={() => search.setOptions({ caseSensitive: !caseSensitive })}
      >
        Aa
      </FindOption>
      <FindOption
        label={text('wholeWord_action_behavior')}
        help={text('wholeWordHelp')}
        isOn={wholeWord}
        onToggle={() => search.setOptions({ wholeWord: !wholeWord })}
      >
        <Box component="span" sx={{ borderBottom: 2, lineHeight: 1.2, px: '1px' }}>
          ab
        </Box>
      </FindOption>
      <Box sx={{ display: 'flex', alignItems: 'center', ml: 'auto' }}>
        <Results />
        <FindButton label={text('previous')} disabled={hasNoOtherMatch} onClick={search.goToPreviousMatch}>
          <KeyboardArrowUp />
        </FindButton>
        <FindButton label={text('next')} disabled={hasNoOtherMatch} onClick={search.goToNextMatch}>
          <KeyboardArrowDown />
        </FindButton>
        <FindButton label={text('close_action_command')} onClick={search.closeSearch}>
          <Close />
        </FindButton>
      </Box>
    </FindSurface>
  );
}

function Results() {
  const text = useTexts('chat.search');
  const { query, matches, activeId } = useChatSearch();
  const total = matches.length;
  // `findIndex` gives -1 when no match is active, so `current` becomes 0, which counts as false in
  // the next line. If the third match is active, it is 2 + 1 = 3.
  const current = matches.findIndex(({ id }) => id === activeId) + 1;
  // With 12 matches, the text is `resultsActive` while one of them is active, and `resultsTotal`
  // while none is, as just after `setQuery` has cleared `activeId`. A blank query shows no text at
  // all, not `resultsNone`.
  const name = !total ? 'resultsNone' : current ? 'resultsActive' : 'resultsTotal';
  return (
    <Typography variant="body2" role="status" color="text.secondary" sx={{ px: 1 }}>
      {query.trim() && text(name, { current, total })}
    </Typography>
  );
}

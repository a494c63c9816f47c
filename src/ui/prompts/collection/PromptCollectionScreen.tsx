import { Box, Card, Tab, Tabs, type Theme, Typography, useMediaQuery } from '@mui/material';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { useTexts } from '../../i18n/use-texts';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { isFocusLost } from '../../kit/keys/last-place';
import { PromptEditor } from '../editor/PromptEditor';
import { PromptLibraryDetail } from '../library/PromptLibraryDetail';
import { PromptLibraryList } from '../library/PromptLibraryList';
import { NoPromptSelected } from './NoPromptSelected';
import { PromptCollectionMaster } from './PromptCollectionMaster';

interface PromptCollectionScreenProps {
  /** The height of the list and of the editor. */
  height?: string;
  hasHeader?: boolean;
}

type CollectionTab = 'my' | 'library';
/** At first, no prompt is selected in either tab, and both searches are empty. */
const blankTabs = { my: '', library: '' };

/** The writer's prompts and the library, each as a list with the selected prompt beside it. */
export function PromptCollectionScreen({
  height = 'calc(100vh - 190px)',
  hasHeader = true,
}: PromptCollectionScreenProps) {
  const translate = useTexts();
  const [tab, setTab] = useState<CollectionTab>('my');
  const [selected, setSelected] = useState(blankTabs);
  const [searched, setSearched] = useState(blankTabs);
  const show = (next: CollectionTab, id: string) => {
    setTab(next);
    setSelected((ids) => ({ ...ids, [next]: id }));
  };
  /** Selects the copy of one of the writer's prompts, unless they have selected another one since. */
  const selectCopy = (originalId: string, copyId: string) =>
    setSelected((ids) => (ids.my === originalId ? { ...ids, my: copyId } : ids));
  /** Shows the copy of a library prompt. The library is left without a selection, since the writer has taken it. */
  const showCopy = (promptId: string) => {
    setTab('my');
    setSelected({ my: promptId, library: '' });
  };
  useLinkedPrompt(show);
  const shownId = selected[tab];
  useEffect(() => {
    // The button that copied or opened this prompt is gone with the one shown before.
    if (shownId && isFocusLost()) focusFieldWhenReady(`[data-stop="${shownId}"]`);
  }, [shownId]);

  const list = {
    selectedId: shownId,
    onSelect: (id: string) => show(tab, id),
    search: searched[tab],
    onSearch: (text: string) => setSearched((texts) => ({ ...texts, [tab]: text })),
  };
  const panes = {
    my: () => ({
      list: <PromptCollectionMaster {...list} />,
      detail: <PromptCollectionDetail promptId={selected.my} show={show} selectCopy={selectCopy} />,
    }),
    library: () => ({
      list: <PromptLibraryList {...list} onAdded={showCopy} />,
      detail: <PromptLibraryDetail key={selected.library} promptId={selected.library} onAdded={showCopy} />,
    }),
  };
  return (
    <>
      {hasHeader && <Header />}
      <Panes
        {...panes[tab]()}
        tabs={
          <Tabs value={tab} onChange={(_, next: CollectionTab) => setTab(next)} variant="fullWidth">
            <Tab value="my" label={translate('prompts.tabs.myPrompts')} />
            <Tab value="library" label={translate('prompts.tabs.promptLibrary')} />
          </Tabs>
        }
        shownId={shownId}
        height={height}
      />
    </>
  );
}

function Header() {
  const text = useTexts('prompts.list');
  return (
    <Box component="header" sx={{ py: 2 }}>
      <Typography variant="h5" component="h1">
        {text('title_title')}
      </Typography>
      <Typography variant="body2" color="text.secondary">
        {text('description')}
      </Typography>
    </Box>
  );
}

interface PanesProps {
  tabs: ReactNode;
  list: ReactNode;
  detail: ReactNode;
  shownId: string;
  height: string;
}

/** The list and the selected prompt, side by side or, in a narrow window, one below the other. */
function Panes({ tabs, list, detail, shownId, height }: PanesProps) {
  const isWide = useMediaQuery((theme: Theme) => theme.breakpoints.up('md'));
  const detailCard = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (shownId && !isWide) detailCard.current?.scrollIntoView({ behavior: 'smooth' });
  }, [shownId, isWide]);
  return (
    <Box
      sx={{ display: 'grid', gap: 2, ...(isWide && { gridTemplateColumns: '360px minmax(0, 1fr)', height }) }}
    >
      <Card variant="outlined" sx={{ display: 'flex', flexDirection: 'column', minHeight: 0 }}>
        {tabs}
        <Box sx={{ overflowY: 'auto', flexGrow: 1, ...(!isWide && { maxHeight: '50vh' }) }}>{list}</Box>
      </Card>
      <Card
        ref={detailCard}
        variant="outlined"
        sx={{
          overflowY: 'auto',
          // Some tabs of a prompt are longer than others. Their buttons stay in place.
          scrollbarGutter: 'stable',
          p: { xs: 2, sm: 3 },
          ...(!isWide && { scrollMarginTop: 80, minHeight: 'calc(100vh - 100px)' }),
        }}
      >
        {detail}
      </Card>
    </Box>
  );
}

type Show = (tab: CollectionTab, id: string) => void;

interface PromptCollectionDetailProps {
  promptId: string;
  show: Show;
  selectCopy: (originalId: string, copyId: string) => void;
}

function PromptCollectionDetail({ promptId, show, selectCopy }: PromptCollectionDetailProps) {
  if (!promptId) return <NoPromptSelected hint="prompts.detailView.selectPromptDescription" />;
  return (
    <PromptEditor
      key={promptId}
      promptId={promptId}
      onDeleted={() => show('my', '')}
      onDuplicated={(copyId) => selectCopy(promptId, copyId)}
      onOpenLibraryPrompt={(id) => show('library', id)}
    />
  );
}

interface LinkState {
  focusPromptId?: string;
  focusLibraryPromptId?: string;
}

/** Selects the prompt that another screen has linked to. The link is removed, so that it does not apply again later. */
function useLinkedPrompt(show: Show) {
  const { state, pathname, search } = useLocation();
  const navigate = useNavigate();
  const { focusPromptId, focusLibraryPromptId } = (state ?? {}) as LinkState;
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each link
  useEffect(() => {
    const id = focusLibraryPromptId || focusPromptId;
    if (!id) return;
    show(focusLibraryPromptId ? 'library' : 'my', id);
    navigate(pathname + search, { replace: true });
  }, [focusPromptId, focusLibraryPromptId]);
}

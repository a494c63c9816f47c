/*
 * Lists the ignored findings of a novel and lets the writer remove one or clear them all. The list
 * comes from a query over the bridge, and both actions go through run, which sends the request,
 * loads the list again and reports a failure. Each row looks up the name of its scene in the open
 * novel and puts the stored pieces of text back together.
 */
import { Box, Button, Divider, Typography } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { IgnoredGrammarOccurrence } from '#shared/records/ignored-grammar';
import { useTexts } from '../../../i18n/use-texts';
import { bridge } from '../../../kit/bridge';
import { messageOf } from '../../../kit/errors';
import { focusAfterDeletion } from '../../../kit/keys/focus-after-deletion';
import { useNovelEditor } from '../../../novel/NovelEditorProvider';
import { chaptersOf } from '../../../novel/novel-structure';
import { useSceneName } from '../../../novel/part-names';
import { SettingsGroup } from './SettingsGroup';

/** The findings that the writer has ignored. Removing one from the list shows it in the text again. */
export function IgnoredOccurrences({ novelId }: { novelId: string }) {
  const notify = useNotify();
  const text = useTexts('novels.settings.spellcheck.ignoredOccurrences');
  // The id of the finding that is being removed, 'all' while the list is being cleared, or null.
  const [busy, setBusy] = useState<string | null>(null);
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: ['ignoredGrammarOccurrences', 'getList', { novelId }],
    queryFn: async () => (await bridge.ignoredGrammarOccurrences.list({ novelId })).data,
    staleTime: 0,
  });
  // The button stays busy until the new list has arrived, not just until the request is done. A
  // failed request skips the reload and shows its own message, or the text under the key in
  // failure if it has none. The finally block frees the button in both cases.
  const run = async (name: string, request: () => Promise<unknown>, failure: string) => {
    setBusy(name);
    try {
      await request();
      await refetch();
    } catch (reason) {
      notify(messageOf(reason) || text(failure), { type: 'warning' });
    } finally {
      setBusy(null);
    }
  };
  const clear = () => bridge.ignoredGrammarOccurrences.clearForNovel({ novelId });
  return (
    <SettingsGroup title={text('title')} help={text('description')}>
      {!data?.length && (
        <Typography variant="body2">{text(isLoading ? 'loading' : error ? 'loadError' : 'empty')}</Typography>
      )}
      {data?.map((occurrence) => (
        <Box key={occurrence.id}>
          <Occurrence occurrence={occurrence}>
            <Button
              size="small"
              // Disabled, the button would lose the focus before it disappears.
              aria-disabled={busy === occurrence.id}
              onClick={({ currentTarget }) => {
                // A button with aria-disabled still receives clicks, so a second click during the
                // request has to be stopped here.
                if (busy === occurrence.id) return;
                // This comes before the request, while the button and its row are still in the
                // list.
                focusAfterDeletion(currentTarget);
                run(
                  occurrence.id,
                  () => bridge.ignoredGrammarOccurrences.delete({ id: occurrence.id }),
                  'deleteError',
                );
              }}
            >
              {text('remove')}
            </Button>
          </Occurrence>
          <Divider sx={{ mt: 1 }} />
        </Box>
      ))}
      <Button
        variant="outlined"
        size="small"
        disabled={!data?.length || busy === 'all'}
        onClick={() => run('all', clear, 'clearError')}
        sx={{ alignSelf: 'flex-start' }}
      >
        {text('clearAll')}
      </Button>
    </SettingsGroup>
  );
}

interface OccurrenceProps {
  occurrence: IgnoredGrammarOccurrence;
  children: React.ReactNode;
}

/**
 * The children are the button at the end of the row. Between the pieces of text, a blank appears
 * only where a letter or digit meets another: "he" and "go" become "he go", but "he" and ","
 * become "he,".
 */
function Occurrence({ occurrence, children }: OccurrenceProps) {
  const text = useTexts('novels.settings.spellcheck.ignoredOccurrences');
  const { sceneId, surface, ruleId, prefix, matchedText, suffix } = occurrence;
  // Only undefined is replaced. The empty name of a novel that is still loading stays empty, so
  // the row does not claim for a moment that its scene is unknown.
  const sceneName = useNameOfScene(sceneId) ?? text('unknownScene');
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
      <Box sx={{ flexGrow: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
        <Typography variant="subtitle2">{sceneName}</Typography>
        <Typography variant="caption" color="text.secondary" component="p">
          {text(`surface.${surface}`)} • {ruleId}
        </Typography>
        <Typography variant="body2">
          {prefix}
          {gapBetween(prefix, matchedText)}
          <strong>{matchedText}</strong>
          {gapBetween(matchedText, suffix)}
          {suffix}
        </Typography>
      </Box>
      {children}
    </Box>
  );
}

/** The name of a scene of the open novel. It is empty while the novel loads, and undefined when the scene is gone. */
function useNameOfScene(id: string): string | undefined {
  const { novelStructure } = useNovelEditor();
  // Hooks must run in the same order in every render, so this one comes before the early return
  // and needs a mode even without a novel.
  const nameOf = useSceneName(novelStructure?.structureMode ?? 'acts_chapters_scenes');
  if (!novelStructure) return '';
  // The chapter is found by the scene it contains, which is why the second search by the same id
  // cannot come back empty.
  const chapter = chaptersOf(novelStructure).find(({ scenes }) => scenes.some((scene) => scene.id === id));
  return chapter && nameOf(chapter.scenes.find((scene) => scene.id === id)!, chapter);
}

/** Returns the blank between two stored pieces of text. They are stored without blanks at their ends. */
const gapBetween = (before: string, after: string) =>
  /[\p{L}\p{N}]$/u.test(before) && /^[\p{L}\p{N}]/u.test(after) ? ' ' : '';

/*
 * Listens to the store of runs and puts a sentence into a hidden status region when a run enters a
 * new phase.
 */
import { visuallyHidden } from '@mui/utils';
import { useEffect, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';
import { messageOf } from '../kit/errors';
import { listRuns, subscribeRuns } from './runs';
import type { TextRun, TextRunState } from './text-run';

type Translate = (key: string, values?: object) => string;

/**
 * The order matters: writing comes before an error, and an error before the word count. Null means
 * that nothing is said and the last sentence stays.
 */
function messageFor(translate: Translate, { phase, words, error }: TextRunState): string | null {
  if (phase === 'writing') return translate('ai.generationControls.beingWritten');
  if (error) return messageOf(error);
  if (phase !== 'over' || !words) return null;
  return translate('ai.generationControls.textReady', { count: words, smart_count: words });
}

/** Tells screen readers when a text is being written, and when it is ready. */
export function RunAnnouncements() {
  const translate = useTranslate();
  const [news, setNews] = useState('');
  // Holds the last phase handled for each run, so a growing word count is not announced. Being
  // weak, it does not keep finished runs in memory.
  const told = useRef(new WeakMap<TextRun, string>());
  useEffect(
    () =>
      subscribeRuns(() => {
        for (const run of listRuns()) {
          const { phase } = run.state;
          if (told.current.get(run) === phase) continue;
          told.current.set(run, phase);
          const said = messageFor(translate, run.state);
          if (said) setNews(said);
        }
      }),
    [translate],
  );
  return (
    <div role="status" style={visuallyHidden}>
      {news}
    </div>
  );
}

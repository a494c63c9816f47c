import * as channels from '#shared/channels/index';
import type { Database } from '../storage/database';
import type { IgnoredGrammarOccurrencesModel } from '../story/ignored-grammar';
import { SpellcheckService } from '../textcheck/spellcheck-service';
import { settleLanguageDataPaths, startTextChecks } from '../textcheck/start';
import type { Ground } from './services';
import { TextRechecks } from './text-rechecks';

/** The writing checks of the running program, and what checks a text again after the story has changed. */
export function buildTextChecks(
  db: Database,
  ignoredGrammar: IgnoredGrammarOccurrencesModel,
  { dataFolder, broadcast, isScripted, isQuitting, onWillQuit }: Ground,
) {
  settleLanguageDataPaths(dataFolder, isScripted);
  const { runTextCheck, resetTextCheckCaches, dispose } = startTextChecks({ isScripted });
  onWillQuit(dispose);
  const spellcheck = new SpellcheckService(db, ignoredGrammar, {
    runTextCheck,
    onAsyncSceneRefresh: (result) => broadcast(channels.textCheck.onUpdated, result),
  });
  if (!isScripted) void spellcheck.warmup();
  return {
    spellcheck,
    rechecks: new TextRechecks({ spellcheck, broadcast, isQuitting, resetTextCheckCaches }),
  };
}
